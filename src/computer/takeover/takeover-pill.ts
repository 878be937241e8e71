/*
 * Shows the pill in a window on top of the others and passes on what is pressed in it. The page is
 * filled by one script, PAGE, whose nextPress and __updatePill are then called from here by name.
 * Presses are fetched one at a time until the window closes, while updates go the other way
 * without being waited for.
 */
import { openOnTop } from "../../platform/browser/on-top-window.ts";
import type { Box } from "../../platform/browser/screens.ts";
import { formatPillCopy, type PillState } from "./pill-copy.ts";
import type { PillHandle, PillPress } from "./takeover-monitor.ts";

const SIZE = { width: 300, height: 40 };
const FROM_RIGHT = 20;
const FROM_TOP = 16;

/**
 * On a screen at 0, 0 that is 1440 wide, x is 1440 - 300 - 20 = 1120 and y is 16.
 */
const inTopRightCorner = ({ x, y, width }: Box): Box => ({
  x: Math.round(x + width - SIZE.width - FROM_RIGHT),
  y: Math.round(y + FROM_TOP),
  ...SIZE,
});

/** Opens the small bar that says what an agent does outside of the studio, with a button that stops it. */
export async function openTakeoverPill(
  state: PillState,
  pressed: (press: PillPress) => void,
): Promise<PillHandle> {
  const window = await openOnTop(inTopRightCorner);
  const { page } = window;
  const show = (next: PillState) =>
    page.run(`__updatePill(${JSON.stringify(formatPillCopy(next))})`);
  // Each call stays open until something is pressed. A "stop" is passed on and the loop goes on
  // listening; "closed" is passed on too, and then ends it.
  const hear = async () => {
    for (let press = ""; press !== "closed"; ) {
      press = (await page.run("nextPress()")) as PillPress;
      pressed(press as PillPress);
    }
    await window.destroy();
  };
  try {
    await page.run(PAGE);
    await show(state);
  } catch (error) {
    // The caller gets no handle when this fails, so nobody else could close the window.
    await window.destroy();
    throw error;
  }
  // If the page can't be asked any more, the caller hears "lost" instead of waiting for a press
  // that can't come.
  hear().catch(() => pressed("lost"));
  return {
    update(next) {
      show(next).catch(() => {});
    },
    close() {
      window.destroy().catch(() => {});
    },
  };
}

/**
 * A press made while no nextPress waits is queued, so a click between two calls isn't lost. "A · B
 * · C" is parted at its last separator into "A · B" and "C", each cut off by its own ellipsis.
 */
const PAGE = `
const pill = documentPictureInPicture.window;
pill.document.body.innerHTML = \`<style>
  body { display: flex; align-items: center; gap: 8px; height: 100vh; margin: 0; padding: 0 8px 0 12px;
    box-sizing: border-box; background: #1b1c20; color: #f2f2f4; user-select: none;
    font: 12px/15px system-ui, sans-serif; }
  i { flex: none; width: 8px; height: 8px; border-radius: 50%; background: #ff4d4f; }
  div { flex: 1; min-width: 0; }
  p { margin: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  button { flex: none; padding: 5px 12px; border: 0; border-radius: 99px; background: #ff4d4f33;
    color: #ff8a8b; font: inherit; }
</style><i></i><div><p></p><p></p></div><button></button>\`;
const presses = [];
let waiting = null;
function press(how) {
  if (waiting) waiting(how);
  else presses.push(how);
  waiting = null;
}
function nextPress() {
  return presses.shift() ?? new Promise((resolve) => { waiting = resolve; });
}
function __updatePill({ statusText, stopLabel }) {
  // However long an application's name is, the clock and how to take over can be read.
  const end = statusText.lastIndexOf(" · ");
  const [first, second] = pill.document.querySelectorAll("p");
  first.textContent = statusText.slice(0, end);
  second.textContent = statusText.slice(end + 3);
  pill.document.querySelector("button").textContent = stopLabel;
}
pill.document.querySelector("button").onclick = () => press("stop");
pill.addEventListener("pagehide", () => press("closed"));
true`;
