import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "./pages.ts";
import { type Box, workAreas } from "./screens.ts";
import { defaultSession, resume, type Target } from "./session.ts";
import { Window } from "./windows.ts";

const DOCUMENT_MS = 10_000;
const LOOK_EVERY_MS = 20;

/**
 * Opens a small window that stays above those of all applications. It belongs to a page that nobody sees,
 * whose scripts have it as `documentPictureInPicture.window`, and closes with it.
 */
export async function openOnTop(placeIn: (workArea: Box) => Box): Promise<Window> {
  const [workArea = { x: 0, y: 0, width: 1280, height: 800 }] = await workAreas();
  const { x, y, width, height } = placeIn(workArea);
  const window = new Window({ hidden: true, width, height });
  try {
    const opened = Promise.withResolvers<Target>();
    window.page.takesWindow = (target) => {
      resume(target);
      opened.resolve(target);
    };
    await hasDocument(window.page);
    const size = JSON.stringify({ width, height, disallowReturnToOpener: true });
    await window.page.run(`documentPictureInPicture.requestWindow(${size}).then(() => true)`);
    const { targetId } = (await opened.promise).info;
    const { root } = (await defaultSession.start()).browser;
    const { windowId } = await root.call("Browser.getWindowForTarget", { targetId });
    const bounds = { left: x, top: y, width, height };
    await root.call("Browser.setWindowBounds", { windowId, bounds });
    return window;
  } catch (error) {
    await window.destroy();
    throw error;
  }
}

/** The empty document that a page begins with may still be on its way. */
async function hasDocument(page: Page) {
  const isThere = () => page.run('"documentPictureInPicture" in globalThis').catch(() => false);
  for (const end = Date.now() + DOCUMENT_MS; !(await isThere()); await wait(LOOK_EVERY_MS)) {
    if (page.isDestroyed || Date.now() > end) throw new Error("no window can stay on top here");
  }
}
