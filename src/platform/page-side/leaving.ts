import { afterPage } from "./after-page.ts";
import { tell } from "./words.ts";

/** Lets the main process decide whether a document may be left, and not the browser's own question. */
export function askBeforeLeaving() {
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

  Object.assign(globalThis, { objects });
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
}

/**
 * Tells of links that the browser would follow by itself: to other programs, and into windows unless the
 * document's windows open by the browser.
 */
export function hearLinks({ opensWindows = false } = {}) {
  for (const kind of ["click", "auxclick"] as const) {
    afterPage(kind, (event) => {
      if (event.defaultPrevented || event.button === 2) return;
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!link?.href || link.hasAttribute("download")) return;
      const isWindow =
        event.button === 1 ||
        event.ctrlKey ||
        event.metaKey ||
        event.shiftKey ||
        link.target === "_blank";
      const isForeign = !/^(https?|javascript|blob|data|about):$/.test(link.protocol);
      if (!isForeign && (!isWindow || opensWindows)) return;
      event.preventDefault();
      tell(isWindow ? { opens: link.href } : { leads: link.href });
    });
  }
}
