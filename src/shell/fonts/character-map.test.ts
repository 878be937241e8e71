/*
 * Builds small tables of character maps by hand and checks which map decides the scripts of a
 * font. Each map covers one range, so the script in the answer shows which map was picked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { scriptsCovered } from "./character-map.ts";
import { FontReader } from "./font-reader.ts";

type CharacterMap = [format: 4 | 12, platform: number, encoding: number, script: "latin" | "ko"];
const RANGES = { latin: [0x41, 0x7a], ko: [0xac00, 0xd7a3] } as const;
/**
 * Enough for either format: 16 bytes and one group of 12 for format 12, or 24 bytes for format 4
 * with one segment.
 */
const MAP_BYTES = 28;

/** A font's table of character maps, each of one range. */
function table(maps: CharacterMap[]): FontReader {
  // With two maps the first one starts at 4 + 16 = 20 and the second at 48.
  const first = 4 + 8 * maps.length;
  const bytes = Buffer.alloc(first + MAP_BYTES * maps.length);
  bytes.writeUInt16BE(maps.length, 2);
  for (const [number, [format, platform, encoding, script]] of maps.entries()) {
    const at = first + MAP_BYTES * number;
    const entry = 4 + 8 * number;
    bytes.writeUInt16BE(platform, entry);
    bytes.writeUInt16BE(encoding, entry + 2);
    bytes.writeUInt32BE(at, entry + 4);
    bytes.writeUInt16BE(format, at);
    const [start, end] = RANGES[script];
    if (format === 12) {
      // The group's glyph number stays 0, since the lookup does not read it.
      for (const [i, number] of [1, start, end].entries())
        bytes.writeUInt32BE(number, at + 12 + 4 * i);
    } else {
      // Twice the number of segments, the end, two empty bytes, the start and the glyph's distance.
      bytes.writeUInt16BE(2, at + 6);
      // A distance of 1 keeps every character of the range away from glyph 0, which counts as
      // missing. The range offset at 22 stays 0, so the distance is what counts.
      for (const [i, number] of [end, 0, start, 1].entries())
        bytes.writeUInt16BE(number, at + 14 + 2 * i);
    }
  }
  return new FontReader(bytes);
}

const [UNICODE, MAC, WINDOWS] = [0, 1, 3];
const fonts: [what: string, maps: CharacterMap[], scripts: string[]][] = [
  ["none", [], []],
  [
    "the one for all characters",
    [
      [4, WINDOWS, 1, "latin"],
      [12, WINDOWS, 10, "ko"],
    ],
    ["ko"],
  ],
  [
    "the first of two of a kind",
    [
      [12, UNICODE, 4, "ko"],
      [12, WINDOWS, 10, "latin"],
    ],
    ["ko"],
  ],
  [
    "none of another system",
    [
      [12, MAC, 0, "ko"],
      [4, MAC, 0, "ko"],
      [4, UNICODE, 3, "latin"],
    ],
    ["latin"],
  ],
  [
    "none of another encoding",
    [
      [4, WINDOWS, 2, "ko"],
      [4, WINDOWS, 0, "latin"],
    ],
    ["latin"],
  ],
];
for (const [what, maps, scripts] of fonts) {
  test(`of a font's character maps counts: ${what}`, () => {
    assert.deepEqual(scriptsCovered(table(maps)), scripts);
  });
}
