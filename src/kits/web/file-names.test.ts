/*
 * Checks the names made from titles in several scripts, without the time stamp after the last
 * dash, which differs from run to run.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { slugFileName } from "./file-names.ts";

const titles: [title: string, name: string][] = [
  ["第1話：再会／前編 🎬", "第1話-再会-前編"],
  ["ＳＨＯＷ", "SHOW"],
  ["हिन्दी में!", "हिन्दी-में"],
  ["Love ❤️ you", "Love-you"],
  ["🎬", "video"],
];
for (const [title, name] of titles) {
  test(`'${title}' names a file`, () =>
    assert.equal(slugFileName(title, "video").replace(/-[^-]+$/, ""), name));
}
