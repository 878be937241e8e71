/** Lets a test open pages that the studio's handlers answer, without the rest of the studio. */
import "./own-home.ts";
import { after, before } from "node:test";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { pageBridge } from "../src/shell/main-window.ts";

// Importing this module is enough to set these hooks, which run once around the tests of the
// importing file.
before(() => {
  registerSchemes([{ scheme: "tavren-app" }]);
  const html = { headers: { "content-type": "text/html" } };
  // The handler ignores the request, so each address of the scheme gives the same empty HTML
  // document.
  defaultSession.schemes.handle("tavren-app", () => new Response("", html));
  registerIpcHandlers({ agentsReady: () => true });
});
after(() => defaultSession.close());

/**
 * Gives the window once its page has loaded. Each call makes another one, and closing it is left
 * to the caller.
 */
export async function openEditorWindow(): Promise<Window> {
  const window = new Window({ width: 800, height: 600, bridge: pageBridge() });
  trustPageContents(window.page);
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
  return window;
}
