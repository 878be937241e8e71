/*
 * Collects the texts of a font's name table and gives them out by number. The records are gone
 * through once; the first English text is preferred, then the first readable one, and Chinese is
 * kept apart.
 */
import type { FontReader } from "./font-reader.ts";

const RECORD_BYTES = 12;
const UNICODE = 0;
const MACINTOSH = 1;
const WINDOWS = 3;
const ENGLISH = { [WINDOWS]: 1033, [MACINTOSH]: 0 } as Record<number, number>;
const SIMPLIFIED_CHINESE = 2052;
const ZH_LANGS = [SIMPLIFIED_CHINESE, 4100, 1028, 3076, 5124];

type Texts = { english?: string; chinese?: string; any: string };

/** What a font calls itself: names have numbers, and stand there in several languages. */
export function readNames(table: FontReader) {
  const names = new Map<number, Texts>();
  const count = table.u16(2);
  const storage = table.u16(4);
  for (let number = 0; number < count; number++) {
    const at = 6 + number * RECORD_BYTES;
    // Records follow one another, so after the first beyond the end no other can fit. A text
    // outside of the table costs only its own record.
    if (at + RECORD_BYTES > table.bytes.length) break;
    const [platform, encoding, language, id, length, offset] = [0, 2, 4, 6, 8, 10].map((field) =>
      table.u16(at + field),
    ) as [number, number, number, number, number, number];
    const start = storage + offset;
    if (start + length > table.bytes.length) continue;
    const text = textOf(table.slice(start, length), platform, encoding);
    if (!text) continue;
    const texts = names.get(id) ?? { any: text };
    names.set(id, texts);
    // Language numbers depend on the platform: English is 1033 for Windows and 0 for Macintosh.
    // Other platforms have no entry here and only fill the fallback.
    if (ENGLISH[platform] === language) texts.english ??= text;
    if (platform === WINDOWS && ZH_LANGS.includes(language)) {
      // Simplified Chinese wins in either order: 2052 replaces an earlier 1028, and a later 1028
      // does not replace it.
      if (!texts.chinese || language === SIMPLIFIED_CHINESE) texts.chinese = text;
    }
  }
  return {
    name: (id: number) => names.get(id)?.english ?? names.get(id)?.any ?? "",
    chineseName: (id: number) => names.get(id)?.chinese ?? "",
  };
}

function textOf(bytes: Uint8Array, platform: number, encoding: number): string {
  let text = "";
  if (platform === UNICODE || (platform === WINDOWS && [0, 1, 10].includes(encoding))) {
    // swap16 throws on an odd length, so of 5 bytes 4 are used. It also works in place, hence the
    // copy: the font's own bytes must stay as they are.
    const whole = bytes.subarray(0, bytes.length & ~1);
    text = Buffer.from(whole).swap16().toString("utf16le");
  } else if (platform === MACINTOSH && encoding === 0) {
    text = Buffer.from(bytes.filter((byte) => byte < 128)).toString("latin1");
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: those are what has to go
  return text.replaceAll(/[\0-\x1f\x7f]/g, "").trim();
}
