import { afterPage } from "./after-page.ts";
import { askBeforeLeaving, hearLinks } from "./leaving.ts";
import { isMac } from "./mac-keys.ts";
import { listenForMenu } from "./menu-bar.ts";
import { shortCutKey } from "./short-cut-key.ts";
import { tellOfUse } from "./user-presence.ts";

/** With Ctrl, the browser opens a window or a dialog of its own at these. */
const BROWSERS_KEYS = /^(n|t|h|j|s|p|o|u|d|shift (n|t|p|o|d|delete))$/;

// A link or file dropped where the page does not want it would open in a window.
afterPage("dragover", (event) => {
  const [at] = event.composedPath();
  const takesText = at instanceof HTMLElement && at.matches("input, textarea, :read-write");
  if (event.defaultPrevented || takesText) return;
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
});

tellOfUse();

/**
 * Runs in every document that a window shows, in a world of its own. The main process learns here
 * what the browser would otherwise decide alone: leaving a page, and links that open windows.
 */
(() => {
  if (window !== window.top) return;
  listenForMenu(afterPage);
  askBeforeLeaving();

  /** Whether a script or style of the page's own host did not come, or not whole. */
  let hasLost = false;
  const heard = (event: Event) => {
    const part = event.target;
    const address =
      part instanceof HTMLScriptElement
        ? part.src
        : part instanceof HTMLLinkElement && /^(stylesheet|modulepreload)$/.test(part.rel)
          ? part.href
          : "";
    hasLost ||= address.startsWith(`${location.origin}/`);
  };
  window.addEventListener("error", heard, true);

  /** Whether another try may bring what the page lacks. A document that was cut off is "loading" for good. */
  function lacksParts(): boolean {
    const loads = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
    // What is forbidden will be allowed: with each load, the browser is given its cookie again.
    const isMissing = loads.some(({ responseStatus: status }) => status >= 400 && status !== 403);
    const isCutOff = document.readyState === "loading" || "unanswered" in globalThis;
    return isCutOff || (hasLost && !isMissing);
  }

  Object.assign(globalThis, { lacksParts });
  hearLinks();
})();

// The menu may have the key first.
afterPage("keydown", (event) => {
  const { shiftKey, ctrlKey, metaKey, altKey } = event;
  const name = `${shiftKey ? "shift " : ""}${shortCutKey(event)}`;
  // A Mac hides the application at Cmd+H, and has Ctrl for moving in texts.
  const isHeld = isMac() ? metaKey && name !== "h" : ctrlKey || metaKey;
  const isBrowsers = isHeld && !altKey && BROWSERS_KEYS.test(name);
  // Japanese writers press F7 for katakana. The browser would ask whether a caret shall move in the whole page.
  if (isBrowsers || /^(f1|f7|shift escape)$/.test(name)) event.preventDefault();
});
