/*
 * Measures how long a key press takes to change the picture of a page, shown through a CanvasView
 * in a host window and shown in a plain window. Both load the same page, whose colour flips with
 * each key, and pressAndSee presses a key and takes screenshots until one differs. Before keys can
 * be sent to the view, its guest is opened, the host page prepared, the view begun and clicked.
 */
import { registerSchemes } from "../src/platform/addresses.ts";
import type { Page } from "../src/platform/browser/pages.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { CanvasView, prepareViews } from "../src/platform/guests/canvas-view.ts";
import { closePartitions, partition } from "../src/platform/guests/partition.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { mediansMs } from "../tests/medians.ts";

const ROUNDS = 60;
const SIZE = { width: 1280, height: 816 };
/** Each key gives the page another colour. */
const PAGE = `data:text/html,${encodeURIComponent(`<body style="background: rgb(0,0,0)"><script>
  let red = 0;
  addEventListener("keydown", () => { document.body.style.background = "rgb(" + (red = 255 - red) + ",0,0)"; });
</script>`)}`;

/** From a key to its picture: an outside page in a view, against the same page in a window of its own. */
export default async function guestKey(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  registerSchemes([{ scheme: "own" }]);
  const outside = partition("bench");
  outside.rules = { addressesOf: async () => [], savesFiles: false, mayUse: () => false };
  try {
    const window = new Window(SIZE);
    await window.page.loadURL(PAGE);
    const host = new Window(SIZE);
    await host.page.loadURL("data:text/html,<title>Host</title>");
    const guest = await outside.open(SIZE);
    await guest.page.loadURL(PAGE);
    await prepareViews(host.page);
    const number = Number((await host.page.runBeside("guestViews.below(0)"))?.value);
    // The view is disposed when the try block ends, before the finally block closes the partition
    // its guest came from.
    using view = new CanvasView(host.page, number, guest);
    // Listening starts before begin, so that words the host page sends while the view starts reach
    // it too.
    host.page.on("word", (word) => "view" in word && view.take(word.act));
    await view.begin(SIZE, async () => undefined);
    const { debugger: connection } = await host.page.ready;
    // Keys go to whatever has the focus, so a click inside the picture comes before the first key.
    for (const type of ["mousePressed", "mouseReleased"] as const) {
      const event = { type, x: 600, y: 400, button: "left", clickCount: 1 } as const;
      await connection.call("Input.dispatchMouseEvent", event);
    }
    const [viewMs = 0, windowMs = 0] = await mediansMs(
      ROUNDS,
      () => pressAndSee(host.page),
      () => pressAndSee(window.page),
    );
    return [
      `from a key to its picture in a view: ${viewMs.toFixed(1)} ms`,
      `in a window of its own: ${windowMs.toFixed(1)} ms`,
      `ratio: ${(viewMs / windowMs).toFixed(2)} (at most 4)`,
    ];
  } finally {
    await closePartitions();
    await defaultSession.close();
  }
}

/** Until the window has another colour than before. */
async function pressAndSee(page: Page) {
  const { debugger: connection } = await page.ready;
  // The page's whole background changes, so one pixel is enough, and it keeps the screenshots
  // small.
  const clip = { x: 600, y: 400, width: 1, height: 1, scale: 1 };
  const look = async () =>
    (await connection.call("Page.captureScreenshot", { format: "png", clip })).data;
  const before = await look();
  const key = { key: "a", code: "KeyA", text: "a" };
  await connection.call("Input.dispatchKeyEvent", { type: "keyDown", ...key });
  // The page's red goes from 0 to 255 and back, so each press gives another picture than the last.
  // The loop ends only when a screenshot differs from the one taken before the key.
  while ((await look()) === before);
  // The release lets the next round begin with a fresh press.
  await connection.call("Input.dispatchKeyEvent", { type: "keyUp", key: "a", code: "KeyA" });
}
