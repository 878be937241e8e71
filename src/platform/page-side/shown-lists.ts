const MARK = "data-shown-list";
const LOOK_EVERY_MS = 100;
/** A list that has not opened by then was not meant to. */
const NOT_OPENED_MS = 1000;

const STYLE = `
  select[${MARK}], select[${MARK}]::picker(select) { appearance: base-select !important; }
  select[${MARK}]::picker(select) { max-height: 60vh; overflow-y: auto; }
  select[${MARK}] { box-sizing: border-box !important; }`;

let sheet: CSSStyleSheet | undefined;

/**
 * The browser draws the list of a select outside of its page, where no picture has it. While it is open
 * it becomes a part of the page, at the select's old size.
 */
export function showLists() {
  const hear = (event: Event) => {
    const [at] = event.composedPath();
    const select = at instanceof HTMLOptionElement ? at.closest("select") : at;
    if (!(select instanceof HTMLSelectElement) || select.multiple || select.size > 1) return;
    if (event instanceof KeyboardEvent && !opensList(event)) return;
    if (!select.disabled && !select.hasAttribute(MARK)) show(select);
  };
  window.addEventListener("pointerdown", hear, true);
  window.addEventListener("keydown", hear, true);
}

const opensList = ({ key, altKey }: KeyboardEvent) =>
  key === " " || key === "Enter" || (altKey && /^Arrow(Up|Down)$/.test(key));

function show(select: HTMLSelectElement) {
  const root = select.getRootNode() as Document | ShadowRoot;
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.replaceSync(STYLE);
  }
  if (!root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet);
  const { width, height } = select.getBoundingClientRect();
  const before = select.getAttribute("style");
  select.style.setProperty("width", `${width}px`, "important");
  select.style.setProperty("height", `${height}px`, "important");
  select.setAttribute(MARK, "");

  let wasOpen = false;
  const begun = performance.now();
  const timer = setInterval(() => {
    const isOpen = select.isConnected && select.matches(":open");
    wasOpen ||= isOpen;
    if (isOpen || (!wasOpen && performance.now() - begun < NOT_OPENED_MS)) return;
    clearInterval(timer);
    select.removeAttribute(MARK);
    if (before === null) select.removeAttribute("style");
    else select.setAttribute("style", before);
  }, LOOK_EVERY_MS);
}
