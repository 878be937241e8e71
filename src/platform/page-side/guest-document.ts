import { askBeforeLeaving, hearLinks } from "./leaving.ts";
import { showLists } from "./shown-lists.ts";
import { tell } from "./words.ts";

/** Runs in every document of an outside site that the application shows, in a world of its own. */
if (window === window.top) {
  askBeforeLeaving();
  tellTitle();
}
hearLinks({ opensWindows: true });
if ("isHidden" in globalThis) showLists();

/** The debugger doesn't say when a script changes it. */
function tellTitle() {
  let told = "";
  const look = () => {
    if (document.title !== told) tell({ titled: document.title });
    told = document.title;
  };
  document.addEventListener("DOMContentLoaded", () => {
    look();
    const changes = { childList: true, characterData: true, subtree: true };
    if (document.head) new MutationObserver(look).observe(document.head, changes);
  });
}
