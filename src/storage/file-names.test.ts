/*
 * Checks how a title becomes a folder name, from a table of cases, and how a free name is found in
 * a real temporary directory.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { folderSegment, freeName } from "./file-names.ts";

/**
 * The last two titles are 81 UTF-16 units long. Cut at 80, the first would keep half of its emoji,
 * so the whole emoji goes and 79 units stay; the second loses just its "z". Half a surrogate pair
 * inside a title is dropped too.
 */
const titles: [title: string, folder: string][] = [
  ["", "project"],
  ["??", "project"],
  ["..", "project"],
  [" a/b:\tc?\n", "a b c"],
  ["...notes", "notes"],
  ["Cafe\u0301 \uD83Cx\uD83C\uDFAC", "Café x🎬"],
  [`${"x".repeat(79)}🎬`, "x".repeat(79)],
  [`${"x".repeat(78)} yz`, `${"x".repeat(78)} y`],
];
for (const [title, folder] of titles) {
  test(`the folder of the title ${JSON.stringify(title)}`, () => {
    assert.equal(folderSegment(title, "project"), folder);
  });
}

test("a name is free when not even a dead link has it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-names-"));
  await writeFile(join(temp.path, "clip.mov"), "");
  await symlink("gone", join(temp.path, "clip 2.mov"));
  assert.equal(await freeName(temp.path, "clip.mov"), "clip 3.mov");
  // Nothing stands before the dot here, so the number goes to the end instead of before an
  // extension.
  await writeFile(join(temp.path, ".hidden"), "");
  assert.equal(await freeName(temp.path, ".hidden"), ".hidden 2");
});
