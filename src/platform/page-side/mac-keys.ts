import { shortCutKey } from "./short-cut-key.ts";

export const isMac = () => navigator.platform.startsWith("Mac");

const EDITS: Record<string, string> = {
  "Cmd+a": "selectAll",
  "Cmd+c": "copy",
  "Cmd+v": "paste",
  "Cmd+x": "cut",
  "Cmd+z": "undo",
  "Cmd+Shift+z": "redo",
  "Cmd+Shift+v": "pasteAndMatchStyle",
  "Cmd+Alt+Shift+v": "pasteAndMatchStyle",
  "Cmd+backspace": "deleteToBeginningOfLine",
  "Alt+backspace": "deleteWordBackward",
  "Alt+delete": "deleteWordForward",
};
/** With Shift, what lies on the way is selected. */
const MOVES: Record<string, string> = {
  "Cmd+arrowleft": "moveToLeftEndOfLine",
  "Cmd+arrowright": "moveToRightEndOfLine",
  "Cmd+arrowup": "moveToBeginningOfDocument",
  "Cmd+arrowdown": "moveToEndOfDocument",
  "Alt+arrowleft": "moveWordLeft",
  "Alt+arrowright": "moveWordRight",
};

/** What ends, hides and minimises an application there, wherever the keyboard is in it. */
export const isForMacItself = ({ metaKey, key }: KeyboardEvent) =>
  isMac() && metaKey && /^[qhm]$/.test(key);

/** Where Macs' browsers go at keys. With Alt, arrows go by words there. */
export function macPlaceOf(event: KeyboardEvent) {
  const places = { "[": "back", "]": "forward", r: "reload" } as const;
  const key = event.metaKey && !event.altKey && shortCutKey(event);
  return places[key as keyof typeof places];
}

/** What keys do in a text on a Mac: there the system says so, and only to a window that has the keyboard. */
export function macEditsOf(event: KeyboardEvent): string[] {
  const { metaKey, ctrlKey, altKey, shiftKey } = event;
  if (ctrlKey) return [];
  const key = shortCutKey(event);
  const held = `${metaKey ? "Cmd+" : ""}${altKey ? "Alt+" : ""}`;
  const move = MOVES[held + key];
  if (move) return [shiftKey ? `${move}AndModifySelection` : move];
  const edit = EDITS[`${held}${shiftKey ? "Shift+" : ""}${key}`];
  return edit ? [edit] : [];
}
