/*
 * Draws the application's menu inside the page and lets its entries be chosen by pointer, by arrow
 * keys or by their own short cuts. The entries arrive through the global takeMenu; Alt, or a call
 * of openEdits, then builds a dialog from them and keeps its handle in `bar`. While `bar` is set,
 * key events steer the dialog. A choice closes it and tells the main process no more than the
 * entry's path.
 */
import { shortCutKey } from "./short-cut-key.ts";
import { type MenuEntry, tell } from "./words.ts";

/**
 * Focus alone decides which lists are open: one shows while its entry, or anything inside it, has
 * the focus. The rules for `one` hide the outer entry's button and keep its list open.
 */
const STYLE = `
  :host { all: initial; }
  dialog { position: fixed; inset: 0 0 auto; width: 100%; max-width: none; margin: 0; padding: 0;
    border: 0; overflow: visible; outline: none; font: 13px/1.4 system-ui, sans-serif;
    color: #eee; background: #232327; box-shadow: 0 1px 6px #0008; }
  dialog::backdrop { background: none; }
  ul { list-style: none; margin: 0; padding: 4px; }
  dialog > ul { display: flex; padding: 2px 4px; }
  li { position: relative; }
  li > ul { display: none; position: absolute; top: -5px; left: 100%; min-width: 230px;
    background: #232327; border: 1px solid #45454c; border-radius: 6px;
    box-shadow: 0 4px 14px #0009; }
  dialog > ul > li > ul { top: 100%; left: 0; }
  li:focus-within > ul { display: block; }
  button { all: unset; display: flex; gap: 6px; box-sizing: border-box; width: 100%;
    padding: 4px 10px; border-radius: 4px; white-space: nowrap; cursor: default; }
  li li > button::before { content: ""; width: 14px; }
  li li > button[aria-checked=true]::before { content: "✓"; }
  li li span { margin-left: auto; padding-left: 24px; opacity: 0.7; }
  li:focus-within > button { background: #3d6be0; color: #fff; }
  li > button[aria-disabled=true] { background: none; color: #85858c; }
  dialog.one { width: 0; box-shadow: none; }
  .one > ul { padding: 0; }
  .one > ul > li > button { display: none; }
  .one > ul > li > ul { display: block; top: 0; }
  hr { margin: 4px 8px; border: 0; border-top: 1px solid #45454c; }`;

type Place = { x: number; y: number };
type Listen = (kind: "keydown" | "keyup", listener: (event: KeyboardEvent) => void) => void;

let menu: MenuEntry[] = [];
/** The bar while it is open. */
let bar: { press(key: string): void; close(): void } | undefined;

/** Alt alone opens the menu, and an entry's own keys choose it without. */
export function listenForMenu(afterPage: Listen) {
  const takeMenu = (entries: MenuEntry[]) => {
    menu = entries;
  };
  /** Opens what the menu has for texts at a place of the document. */
  const openEdits = (at: Place) => {
    // The edit menu is known by its entry for pasting, not by its label, which may be in any
    // language.
    const all = menu.find(({ entries }) =>
      entries?.some(({ keys = "" }) => /^(Ctrl|Cmd)\+V$/.test(keys)),
    );
    const entries = all?.entries?.filter(({ hasOwnKeys }) => !hasOwnKeys) ?? [];
    // Leaving out entries can put a separator first: of undo, separator, cut, with undo left out,
    // the list starts at index 1, with cut.
    const first = entries.findIndex(({ label }) => label);
    // A second bar would overwrite `bar`, and nothing could close the first one any more.
    bar?.close();
    if (entries.length) bar = openBar([{ path: "", label: "", entries: entries.slice(first) }], at);
  };
  Object.assign(globalThis, { takeMenu, openEdits });
  // Asked for only now that takeMenu is in place to receive the answer.
  tell({ wants: "menu" });

  let isAltAlone = false;
  // Behind the open bar the page gets no keys, so that its own short cuts rest.
  for (const kind of ["keydown", "keyup", "keypress"] as const) {
    const steer = (event: KeyboardEvent) => {
      // Here no page can keep a key from being seen. Of the desktop's short cuts only the rest comes.
      const isAlt = event.key === "Alt" && !event.ctrlKey && !event.shiftKey;
      // An Alt that closes the open bar doesn't count, or its own keyup would open the bar again.
      if (kind === "keydown") isAltAlone = isAlt && !bar;
      else if (!isAlt) isAltAlone = false;
      if (!bar) return;
      // This also stops what the browser does by itself, such as clicking a focused button on
      // Enter, so press has to do that.
      event.preventDefault();
      event.stopImmediatePropagation();
      if (kind === "keydown") bar.press(event.key);
    };
    window.addEventListener(kind, steer, true);
  }

  for (const kind of ["pointerdown", "pointermove", "pointerup", "wheel", "blur"]) {
    const other = (event: Event) => {
      // Mere hovering leaves Alt alone; a move with a button held is a drag and does not.
      if (event instanceof PointerEvent && kind === "pointermove" && !event.buttons) return;
      isAltAlone = false;
      // Capturing also brings the blur of single elements here. Only that of the window itself
      // closes the bar.
      if (kind === "blur" && event.target === window) bar?.close();
    };
    window.addEventListener(kind, other, { capture: true, passive: true });
  }
  afterPage("keydown", (event) => {
    // An input method has short cuts of its own while it composes a word.
    if (event.defaultPrevented || event.isComposing || event.key === "Process") {
      isAltAlone = false;
      return;
    }
    const chosen = allOf(menu).find((entry) => entry.hasOwnKeys && isPressed(entry, event));
    if (!chosen) return;
    // The keys of a disabled entry are used up as well, though nothing is chosen.
    event.preventDefault();
    if (!chosen.isDisabled) tell({ chosen: chosen.path });
  });
  afterPage("keyup", (event) => {
    if (event.key !== "Alt" || !isAltAlone || event.defaultPrevented || !menu.length) return;
    event.preventDefault();
    bar = openBar(menu);
  });
}

function allOf(entries: MenuEntry[]): MenuEntry[] {
  return entries.flatMap((entry) => [entry, ...allOf(entry.entries ?? [])]);
}

function isPressed({ keys = "" }: MenuEntry, event: KeyboardEvent): boolean {
  const named = keys.split("+");
  const key = named.at(-1)?.toLowerCase() ?? "";
  // With Shift, or on other keyboards, its place gives another sign.
  const isBackslash = key === "\\" && event.code === "Backslash";
  return (
    (shortCutKey(event) === key || isBackslash) &&
    !event.altKey &&
    event.ctrlKey === named.includes("Ctrl") &&
    event.metaKey === named.includes("Cmd") &&
    event.shiftKey === named.includes("Shift")
  );
}

/** A modal dialog stands above the page's own. The page's styles and scripts can't reach into it. */
function openBar(entries: MenuEntry[], at?: Place) {
  const host = document.createElement("div");
  host.style.setProperty("display", "contents", "important"); // whatever the page says of it
  const root = host.attachShadow({ mode: "closed" });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  root.adoptedStyleSheets = [sheet];
  const dialog = document.createElement("dialog");
  const close = () => {
    bar = undefined;
    dialog.close(); // gives the keyboard back to where it was
    host.remove();
  };
  const choose = ({ path, isDisabled, entries }: MenuEntry) => {
    if (isDisabled || entries) return;
    // Closing comes first, so that the focus is back in the page's text before an edit is asked
    // for.
    close();
    tell({ chosen: path });
  };
  dialog.append(listOf(entries, choose));
  // A press beside the menu lands on the backdrop, whose target is the dialog itself; one on an
  // entry has a deeper target.
  dialog.addEventListener("pointerdown", (event) => event.target === dialog && close());
  if (at) {
    dialog.className = "one";
    // Leaves room for the list at the right and lower edges: in a window 1000 wide, a click at x =
    // 900 opens it at 760.
    const [x, y] = [Math.min(at.x, innerWidth - 240), Math.min(at.y, innerHeight - 200)];
    dialog.style.inset = `${y}px auto auto ${x}px`;
  }
  root.append(dialog);
  document.documentElement.append(host);
  // showModal throws for a dialog outside a document, so the host is appended before.
  dialog.showModal();
  dialog.querySelector<HTMLElement>(at ? "li li button" : "button")?.focus();

  const press = (key: string) => {
    // The document's own activeElement would only name the host, so the shadow root is asked.
    const at = root.activeElement?.closest("li");
    if (key === "Escape" || key === "Alt" || !at) close();
    else if (key === "Enter" || key === " ") at.querySelector("button")?.click();
    else nextOf(at, key)?.querySelector("button")?.focus();
  };
  return { press, close };
}

function listOf(entries: MenuEntry[], choose: (entry: MenuEntry) => void): HTMLUListElement {
  const list = document.createElement("ul");
  for (const entry of entries) {
    const item = list.appendChild(document.createElement("li"));
    // A separator gets no button, and by that beside knows to skip it.
    if (entry.label === undefined) {
      item.append(document.createElement("hr"));
      continue;
    }
    const button = item.appendChild(document.createElement("button"));
    const keys = document.createElement("span");
    keys.textContent = entry.keys ?? "";
    button.append(entry.label, keys);
    // Not the real `disabled`, which would keep the button from taking the focus: arrows still
    // pass over such an entry, and choose ignores it.
    button.ariaDisabled = String(entry.isDisabled ?? false);
    button.ariaChecked = String(entry.isChecked ?? false);
    // Pointer and arrow keys move the same focus, so there is never a second highlighted entry.
    button.addEventListener("pointermove", () => button.focus());
    button.addEventListener("click", () => choose(entry));
    if (entry.entries) item.append(listOf(entry.entries, choose));
  }
  return list;
}

/** The item that an arrow key leads to: down and up within a list, left and right between them. */
function nextOf(item: Element, key: string): Element | null | undefined {
  const above = item.parentElement?.closest("li");
  const inner = item.querySelector("li");
  const last = inner && beside(inner, -1);
  // The bar's entry above the item: from a third-level item it is two steps up, from a
  // second-level one it is `above`, and on the bar the item itself.
  const top = (above?.parentElement?.closest("li") ?? above) || item;
  if (key === "ArrowDown") return above ? beside(item, 1) : inner;
  if (key === "ArrowUp") return above ? beside(item, -1) : last;
  if (key === "ArrowRight") return above && inner ? inner : beside(top, 1);
  // From a third-level list this goes back to the entry that opened it; from a second-level one,
  // to the bar's previous entry.
  if (key === "ArrowLeft") return above && above !== top ? above : beside(top, -1);
  return null;
}

/** The next item that is no separator, round the end. */
function beside(item: Element, step: 1 | -1): Element | undefined {
  const items = [...(item.parentElement?.children ?? [])].filter((one) =>
    one.querySelector("button"),
  );
  // The remainder keeps its sign: of five items, the last one's step down gives 5 % 5 = 0, the
  // first one's step up gives -1, which `at` reads as the last.
  return items.at((items.indexOf(item) + step) % items.length);
}
