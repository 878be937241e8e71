/*
 * Checks line comparison on short texts and on one long talk, with each word of the table standing
 * for a line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { changedLines } from "./changed-lines.ts";

const signs = { same: " ", removed: "-", added: "+" };

/**
 * An empty text still counts as one empty line, which is why "-" comes first in the fifth case.
 */
const texts: [before: string, after: string, changes: string][] = [
  ["a b c", "a b c", " a  b  c"],
  ["a b c", "a x c", " a -b +x  c"],
  ["a b c d", "c d a b", "-a -b  c  d +a +b"],
  ["a a", "a a a", " a  a +a"],
  ["", "a", "- +a"],
  ["b a b c b d", "a x b d e", "-b  a -b -c +x  b  d +e"],
];
for (const [before, after, changes] of texts) {
  test(`from "${before}" to "${after}"`, () => {
    // The line ends differ on purpose, and that alone must not count as a change.
    const lines = changedLines(before.replaceAll(" ", "\n"), after.replaceAll(" ", "\r\n"));
    assert.equal(lines.map(({ kind, text }) => signs[kind] + text).join(" "), changes);
  });
}

test("a name that is corrected all through an hour's talk changes only its own lines", () => {
  const talk = Array.from({ length: 4000 }, (_, i) => (i % 100 ? `line ${i}` : `Cleo ${i}`));
  const before = talk.join("\n");
  const lines = changedLines(before, before.replaceAll("Cleo", "Chloé"));
  // Every hundredth of 4000 lines has the name, so 40 change and 3960 stay.
  assert.equal(lines.filter(({ kind }) => kind === "same").length, 3960);
});
