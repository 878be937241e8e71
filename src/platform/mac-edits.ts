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

/**
 * What a key does in a text on a Mac, by the names of the debugger, as are its modifiers. There the system says
 * so, and only to a window that has the keyboard.
 */
export function macEdits(key: string, modifiers: number): string[] {
  const [alt, ctrl, cmd, shift] = [1, 2, 4, 8].map((bit) => (modifiers & bit) !== 0);
  if (ctrl) return [];
  const held = `${cmd ? "Cmd+" : ""}${alt ? "Alt+" : ""}`;
  const move = MOVES[held + key];
  if (move) return [shift ? `${move}AndModifySelection` : move];
  const edit = EDITS[`${held}${shift ? "Shift+" : ""}${key}`];
  return edit ? [edit] : [];
}
