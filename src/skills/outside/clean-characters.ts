import { sliceUtf16Safe } from "../../platform/files/file-names.ts";

const UNICODE_TAG_RE = /[\u{E0000}-\u{E007F}]/gu;
const BIDI_CONTROL_RE = /[\u202A-\u202E\u2066-\u2069\u200E\u200F\u061C]/g;
const ZERO_WIDTH_RE = /\u200B|\u200C|\u200D|\u2060|\u00AD|\uFEFF/g;

/** Tabs and line breaks are the only control characters that a text needs. */
export const isDisallowedControlCode = (code: number) =>
  code === 127 || (code < 32 && code !== 9 && code !== 10 && code !== 13);

export function hasDisallowedControlChars(text: string): boolean {
  for (let at = 0; at < text.length; at++) {
    if (isDisallowedControlCode(text.charCodeAt(at))) return true;
  }
  return false;
}

export function countAndStripControlChars(text: string, replacement: string) {
  let count = 0;
  if (!hasDisallowedControlChars(text)) return { text, count };
  const kept = Array.from(text, (character) => {
    if (!isDisallowedControlCode(character.charCodeAt(0))) return character;
    count++;
    return replacement;
  });
  return { text: kept.join(""), count };
}

/** Takes out what a person who reads the text doesn't see. Tells how much of each kind there was. */
export function stripInvisible(text: string) {
  const strip = (from: string, kind: RegExp) => {
    let count = 0;
    const rest = from.replace(kind, () => {
      count++;
      return "";
    });
    return { rest, count };
  };
  const tags = strip(text, UNICODE_TAG_RE);
  const directions = strip(tags.rest, BIDI_CONTROL_RE);
  const widths = strip(directions.rest, ZERO_WIDTH_RE);
  const controls = countAndStripControlChars(widths.rest, "");
  const hiding = tags.count + directions.count;
  return { text: controls.text, hiding, all: hiding + widths.count + controls.count };
}

/** One clean line, for a name, a description and the like. */
export function cleanSingleLine(value: string, maxLength: number): string {
  const visible = [UNICODE_TAG_RE, BIDI_CONTROL_RE, ZERO_WIDTH_RE].reduce(
    (text, kind) => text.replace(kind, ""),
    value,
  );
  const { text } = countAndStripControlChars(visible, " ");
  return sliceUtf16Safe(text.replace(/\s+/g, " ").trim(), maxLength);
}
