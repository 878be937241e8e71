export type KeyDefinition = {
  key: string;
  /** The key on the keyboard; empty when none is meant. */
  code: string;
  windowsVirtualKeyCode: number;
  text?: string;
};

const named = (key: string, windowsVirtualKeyCode: number, text?: string): KeyDefinition => ({
  key,
  code: key === " " ? "Space" : key,
  windowsVirtualKeyCode,
  ...(text !== undefined && { text }),
});
const SPACE = named(" ", 32, " ");
const NAMED_KEYS = new Map([
  ["Space", SPACE],
  ...[
    named("Enter", 13, "\r"),
    named("Tab", 9),
    named("Escape", 27),
    named("Backspace", 8),
    named("Delete", 46),
    SPACE,
    named("ArrowUp", 38),
    named("ArrowDown", 40),
    named("ArrowLeft", 37),
    named("ArrowRight", 39),
    named("Home", 36),
    named("End", 35),
    named("PageUp", 33),
    named("PageDown", 34),
  ].map((definition) => [definition.key, definition] as const),
]);

/** Their numbers are those of other keys: a "." would delete the next character, a "]" open a menu. */
const ACTS = /[!-(\-.[-\]]/;

const SHIFT = 8;
const MODIFIER_BITS = new Map([
  ["Alt", 1],
  ["Control", 2],
  ["Ctrl", 2],
  ["Meta", 4],
  ["Command", 4],
  ["Cmd", 4],
  ["Shift", SHIFT],
]);

/** A key with the modifiers before it: "Control+Shift+a". */
export function parseKeyChord(chord: string): { def: KeyDefinition; modifiers: number } {
  const isPlus = chord === "+" || chord.endsWith("++");
  const pieces = (isPlus ? chord.slice(0, -1) : chord).split("+").filter(Boolean);
  if (isPlus) pieces.push("+");
  const key = pieces.pop() ?? chord;
  const modifiers = pieces.reduce((bits, name) => bits | (MODIFIER_BITS.get(name) ?? 0), 0);
  return { def: definitionOf(key, modifiers), modifiers };
}

function definitionOf(key: string, modifiers: number): KeyDefinition {
  const known = NAMED_KEYS.get(key);
  if (known) return known;
  if ([...key].length !== 1) return { key, code: key, windowsVirtualKeyCode: 0 };
  const isText = modifiers === 0 || modifiers === SHIFT;
  const text = isText && { text: key };
  const upper = key.toUpperCase();
  if (!/^[A-Z0-9]$/.test(upper)) {
    const windowsVirtualKeyCode = ACTS.test(key) ? 0 : key.charCodeAt(0);
    return { key, code: "", windowsVirtualKeyCode, ...text };
  }
  const code = `${/\d/.test(upper) ? "Digit" : "Key"}${upper}`;
  return { key, code, windowsVirtualKeyCode: upper.charCodeAt(0), ...text };
}
