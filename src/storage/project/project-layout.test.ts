/*
 * Checks how typed group names become paths below the media folder, and how paths give their group
 * back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { groupOf, mediaPath, normalizeGroup, under } from "./project-layout.ts";

/**
 * "Day 1/" splits into "Day 1" and an empty segment, and one empty segment refuses the whole name.
 */
const groups: [text: string, group: string | null][] = [
  [" ", ""],
  ["Day 1/ a:b ", "Day 1/a b"],
  ["Day 1/", null],
  ["../Day 1", null],
  ["Day 1/./x", null],
];
for (const [text, group] of groups) {
  test(`the media group '${text}'`, () => assert.equal(normalizeGroup(text), group));
}

test("a file's path tells its group", () => {
  for (const group of ["", "Day 1", "Day 1/Night"]) {
    assert.equal(groupOf(mediaPath(group, "clip.mov")), group);
  }
  assert.equal(groupOf("renders/Day 1/clip.mov"), "");
  assert.ok(under("media/Day 1/clip.mov", "Day 1"));
  // The slash after the group keeps "Day 10" out.
  assert.ok(!under("media/Day 10/clip.mov", "Day 1"));
});
