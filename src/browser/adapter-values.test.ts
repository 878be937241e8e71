/*
 * Pins down how paths into JSON, texts from sites and long numbers are handled at their edges.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { compareNumeric, normalizeComparableText, readJsonPath } from "./adapter-values.ts";

test("values are read from answers of sites, and compared as these write them", () => {
  const answer = { data: { items: [{ id: 7 }], none: null } };
  // The empty part between two dots is skipped. A path through null and an inherited name such as
  // `toString` both give undefined.
  const paths = ["data.items.0.id", "data..items.0.id", "data.none.id", "data.toString", "x"];
  assert.deepEqual(
    paths.map((path) => readJsonPath(answer, path)),
    [7, 7, undefined, undefined, undefined],
  );
  assert.equal(normalizeComparableText("\tＡｂｃ\n 1２ "), "Abc 12");
  // Too long to be exact as a number, so the digits themselves must be compared.
  const long = "9".repeat(29);
  const pairs = [
    ["007", "7"],
    ["10", "9"],
    ["", "0"],
    [`1${long}`, long],
    ["8", "9"],
  ] as const;
  assert.deepEqual(
    pairs.map(([a, b]) => compareNumeric(a, b)),
    [0, 1, 0, 1, -1],
  );
});
