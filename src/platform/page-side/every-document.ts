import { listenForMenu } from "./menu-bar.ts";
import { tellOfUse } from "./user-presence.ts";
import { tell } from "./words.ts";

/** With Ctrl, the browser opens a window or a dialog of its own at these. */
const BROWSERS_KEYS = /^(n|t|h|j|s|p|o|u|d|shift (n|t|p|o|d|delete))$/;

/**
 * Hears an event after the page's own listeners, which may have dealt with it: who is added last is
 * called last.
 */
function afterPage<K extends keyof WindowEventMap>(
  kind: K,
  listener: (event: WindowEventMap[K]) => void,
) {
  const moveToEnd = () => {
    window.removeEventListener(kind, listener);
    window.addEventListener(kind, listener);
  };
  window.addEventListener(kind, moveToEnd, true);
}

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
  let isAsking = false;

  /** Whether the page's own scripts object to leaving it. */
  function objects(): boolean {
    const event = document.createEvent("BeforeUnloadEvent") as BeforeUnloadEvent;
    event.initEvent("beforeunload", false, true);
    isAsking = true;
    try {
      window.dispatchEvent(event);
    } finally {
      isAsking = false;
    }
    return event.defaultPrevented || event.returnValue !== "";
  }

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

  Object.assign(globalThis, { objects, lacksParts });
  window.addEventListener("beforeunload", (event) => {
    if (isAsking) return;
    event.stopImmediatePropagation();
    const isOwn = objects();
    // The question would bring up the window of a page that nobody shall see.
    if (!isOwn && "isHidden" in globalThis) return;
    tell({ leaving: isOwn });
    event.preventDefault();
    event.returnValue = "ask";
  });

  for (const kind of ["click", "auxclick"] as const) {
    afterPage(kind, (event) => {
      if (event.defaultPrevented || event.button === 2) return;
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!link?.href || link.hasAttribute("download")) return;
      const opensWindow =
        event.button === 1 ||
        event.ctrlKey ||
        event.metaKey ||
        event.shiftKey ||
        link.target === "_blank";
      const isForeign = !/^(https?|javascript|blob|data|about):$/.test(link.protocol);
      if (!opensWindow && !isForeign) return;
      event.preventDefault();
      tell(opensWindow ? { opens: link.href } : { leads: link.href });
    });
  }
})();

// The menu may have the key first.
afterPage("keydown", (event) => {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
  const name = `${shiftKey ? "shift " : ""}${key.toLowerCase()}`;
  const isBrowsers = (ctrlKey || metaKey) && !altKey && BROWSERS_KEYS.test(name);
  if (isBrowsers || name === "f1" || name === "shift escape") event.preventDefault();
});
