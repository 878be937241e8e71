import { askBeforeLeaving, hearLinks } from "./leaving.ts";
import { showLists } from "./shown-lists.ts";

/** Runs in every document of an outside site that the application shows, in a world of its own. */
if (window === window.top) askBeforeLeaving();
hearLinks({ opensWindows: true });
if ("isHidden" in globalThis) showLists();
