import { afterPage } from "./after-page.ts";
import { askBeforeLeaving, hearLinks } from "./leaving.ts";
import { showLists } from "./shown-lists.ts";
import { tell } from "./words.ts";

/** Runs in every document of an outside site that the application shows, in a world of its own. */
if (window === window.top) {
  askBeforeLeaving();
  tellTitle();
}
hearLinks({ opensWindows: true });
if ("isHidden" in globalThis) {
  showLists();
  keepFromPrograms();
  if (location.protocol === "chrome-error:") hideBrowsersLinks();
  tellPointer();
  tellWriting();
  hearZoom();
  hearMenu();
  const landed = ({ isTrusted }: Event) => isTrusted && tell({ landed: true });
  window.addEventListener("leavepictureinpicture", landed, true);
}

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

/** Whether another program may open, the browser would ask where nobody sees it, and hold the page meanwhile. */
function keepFromPrograms() {
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (/^(https?|blob|data|about|javascript):/.test(url)) return;
    event.preventDefault();
    tell({ leads: url });
  });
}

/** The browser would open its settings and help in a tab beside the pages that nobody sees. */
function hideBrowsersLinks() {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync("#learn-more-link, #enhanced-protection-message { display: none !important }");
  document.adoptedStyleSheets.push(sheet);
}

/** Browsers turn input methods off for passwords and dates. */
function tellWriting() {
  const look = (event: FocusEvent) => {
    const [at] = event.composedPath();
    const rests = at instanceof HTMLInputElement && /password|date|time|month|week/.test(at.type);
    tell({ composes: !rests || event.type === "focusout" });
  };
  window.addEventListener("focusin", look, true);
  window.addEventListener("focusout", look, true);
  if (window !== window.top) return;
  tell({ composes: true });
  window.addEventListener("input", tellComposed, true);
}

function tellComposed(event: Event) {
  const selection = getSelection();
  if (!(event as InputEvent).isComposing || !selection?.rangeCount) return;
  const caret = selection.getRangeAt(0).getBoundingClientRect();
  // Of a plain field nobody can say where in it one writes.
  if (caret.height) tell({ composed: { x: caret.left, y: caret.bottom } });
}

/** Keys that a browser hears after the page, but only from its own window. */
function hearZoom() {
  afterPage("keydown", (event) => {
    const { key, code, ctrlKey, metaKey, altKey, isTrusted } = event;
    if (!isTrusted || event.defaultPrevented || altKey || !(ctrlKey || metaKey)) return;
    if (key === "+" || key === "=") tell({ zooms: 1 });
    else if (key === "-") tell({ zooms: -1 });
    // French and Czech keyboards have it only with Shift.
    else if (key === "0" || code === "Digit0") tell({ zooms: 0 });
  });
}

/** The browser's own menu would open where nobody sees it. Its part that edits texts is there all the same. */
function hearMenu() {
  afterPage("contextmenu", (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const [at] = event.composedPath();
    const isField = at instanceof Element && at.matches("input, textarea, :read-write");
    if (isField || getSelection()?.type === "Range") tell({ wants: "edits" });
  });
}

/** The browser shows both only where it draws the page itself. */
function tellPointer() {
  let at: EventTarget | undefined;
  const look = () => {
    const place = at;
    at = undefined;
    if (!(place instanceof Element)) return;
    // Pictures of the site's own have a usual form after them.
    const form = getComputedStyle(place).cursor.split(" ").at(-1) ?? "auto";
    const isText = form === "auto" && place instanceof HTMLElement && place.isContentEditable;
    const tip = place.closest("[title]")?.getAttribute("title") ?? "";
    tell({ cursor: isText ? "text" : form, tip });
  };
  const moved = (event: MouseEvent) => {
    if (!event.isTrusted) return; // sites make such events too, by the thousand
    if (!at) requestAnimationFrame(look); // the page may give it another form, and stop the event
    [at] = event.composedPath();
  };
  window.addEventListener("mousemove", moved, true);
}
