/*
 * Tells which scripts a font can write from its table of character maps. One map is chosen, a
 * lookup is built over it, and sample characters of each script are put to that lookup. A read
 * outside of the table throws, so a broken table gives an error and not a wrong answer.
 */
import type { FontReader } from "./font-reader.ts";

const SCRIPT_PROBES = {
  latin: "AaBbEeRrSsZz",
  "zh-Hans": "的一是国们这个说时会为来过发对",
  "zh-Hant": "這們說時會為來過發對國個",
  ja: "あいうえおアイウエオ",
  ko: "한국어가나다라마",
};
/**
 * Of 12 Latin characters 11 must be there, as 10.8 is rounded up; of 8 Korean ones all 8, as 7.2
 * is.
 */
const LEAST_COVERED = 0.9;
const MAX_GROUPS = 200_000;
const UNICODE = 0;
const WINDOWS = 3;

type Covers = (codePoint: number) => boolean;

/** The scripts that a font can write, by a few characters of each. */
export function scriptsCovered(table: FontReader): string[] {
  const covers = cmapLookup(table);
  return Object.entries(SCRIPT_PROBES).flatMap(([script, probe]) => {
    const characters = [...probe];
    const covered = characters.filter((character) => covers(character.codePointAt(0) ?? 0));
    return covered.length >= Math.ceil(characters.length * LEAST_COVERED) ? script : [];
  });
}

function cmapLookup(table: FontReader): Covers {
  const maps = Array.from({ length: table.u16(2) }, (_, number) => {
    const at = 4 + number * 8;
    const offset = table.u32(at + 4);
    const [platform, encoding] = [table.u16(at), table.u16(at + 2)];
    return { platform, encoding, offset, format: table.u16(offset) };
  });
  // Format 12 goes first because format 4 ends at 0xFFFF. Of several that fit, the first in the
  // table wins.
  const wide = maps.find(
    ({ format, platform }) => format === 12 && [WINDOWS, UNICODE].includes(platform),
  );
  if (wide) return inGroups(table, wide.offset);
  const narrow = maps.find(
    ({ format, platform, encoding }) =>
      format === 4 && (platform === UNICODE || (platform === WINDOWS && encoding <= 1)),
  );
  return narrow ? inSegments(table, narrow.offset) : () => false;
}

function inGroups(table: FontReader, offset: number): Covers {
  const count = Math.min(table.u32(offset + 12), MAX_GROUPS);
  return (codePoint) => {
    // The search relies on groups in ascending order. Without groups, high starts at -1 and
    // nothing is covered.
    let [low, high] = [0, count - 1];
    while (low <= high) {
      const middle = (low + high) >> 1;
      const at = offset + 16 + middle * 12;
      if (codePoint < table.u32(at)) high = middle - 1;
      else if (codePoint > table.u32(at + 4)) low = middle + 1;
      else return true;
    }
    return false;
  };
}

function inSegments(table: FontReader, offset: number): Covers {
  // Twice the number of segments, so it is also the byte length of each of the arrays that follow.
  const size = table.u16(offset + 6);
  const ends = offset + 14;
  const starts = ends + size + 2;
  return (codePoint) => {
    if (codePoint > 0xffff) return false;
    for (let at = 0; at < size; at += 2) {
      // Segments are ordered by their ends: the first that reaches the character is the only one
      // that can hold it.
      if (table.u16(ends + at) < codePoint) continue;
      const start = table.u16(starts + at);
      if (codePoint < start) return false;
      const delta = table.u16(starts + size + at);
      const rangeAt = starts + 2 * size + at;
      const range = table.u16(rangeAt);
      // The sum wraps at 16 bits: character 65 with a distance of 65500 is glyph 29.
      if (range === 0) return ((codePoint + delta) & 0xffff) !== 0;
      // The range offset counts from the place where it is stored itself, not from the start of
      // the map.
      const glyphAt = rangeAt + range + 2 * (codePoint - start);
      return glyphAt + 2 <= table.bytes.length && table.u16(glyphAt) !== 0;
    }
    return false;
  };
}
