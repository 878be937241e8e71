import type { Word } from "./words.ts";

declare const tellShell: (word: string) => void;

/**
 * Runs in every document that a window shows, in a world of its own. The main process learns here
 * what the browser would otherwise decide alone: leaving a page, and links that open windows.
 */
(() => {
  if (window !== window.top) return;
  const tell = (word: Word) => tellShell(JSON.stringify(word));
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
    tell({ leaving: objects() });
    event.preventDefault();
    event.returnValue = "ask";
  });

  // After the page's own listeners, which may have dealt with the click.
  for (const kind of ["click", "auxclick"] as const) {
    window.addEventListener(kind, (event) => {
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
