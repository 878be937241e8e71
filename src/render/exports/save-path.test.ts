/*
 * Runs sanitizeFileName over a table of given and expected names, one test per row, covering
 * folder parts, forbidden characters, leading dots and a name that ends up empty.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeFileName } from "./save-path.ts";

const names: [given: string, safe: string][] = [
  ["a/b:c.mp4", "b_c.mp4"],
  ["..\\.hidden.wav", "hidden.wav"],
  ['What? "Yes" | <no>\n.mov', "What_ _Yes_ _ _no__.mov"],
  [" Reise 🏔. ", " Reise 🏔. "],
  ["films/", "export"],
];
for (const [given, safe] of names) {
  test(`${JSON.stringify(given)} is saved as ${JSON.stringify(safe)}`, () => {
    assert.equal(sanitizeFileName(given), safe);
  });
}
