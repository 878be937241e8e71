/*
 * Checks how titles become folder names and how a wanted file name gives way to a numbered one.
 * The first two tables need no disk; the later tests work in temporary folders, where each file
 * written takes a name and so changes what freeName answers next. The last one lets several copies
 * compete for a name.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { folderSegment, freeName } from "./file-names.ts";
import { cloneInto, makeUnderFreeName } from "./new-files.ts";

/**
 * Lengths count UTF-16 units, at most 80: 79 x and an emoji make 81, and the cut would halve the
 * emoji, so its first half goes too and 79 remain.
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

const onWindows: [title: string, folder: string][] = [
  ["Con", "Con_"],
  ["aux.take", "aux_.take"],
  ["Wait. ..", "Wait"],
  ["Console 1.5", "Console 1.5"],
  ["?.", "project"],
];
for (const [title, folder] of onWindows) {
  test(`the folder of the title ${title} on Windows, and only there`, () => {
    assert.equal(folderSegment(title, "project", "win32"), folder);
    // The "?" turns into a blank, and stripping leading blanks and dots leaves nothing, so the
    // fallback is used on both systems.
    const elsewhere = title === "?." ? "project" : title;
    assert.equal(folderSegment(title, "project", "linux"), elsewhere);
  });
}

const family = "👨‍👩‍👧";
/**
 * Names may have 255 bytes: 83 signs of 3 bytes and ".webm" make 254, but " 2.webm" needs 7 and
 * leaves 248, enough for 82 signs.
 */
const longNames: [what: string, name: string, second: string][] = [
  ["Chinese", `${"話".repeat(83)}.webm`, `${"話".repeat(82)} 2.webm`],
  ["Hindi", `${"कि".repeat(41)}abcde.mp4`, `${"कि".repeat(41)}abc 2.mp4`],
  ["emoji", `x${family.repeat(13)}yz.mp4`, `x${family.repeat(13)}yz 2.mp4`],
  ["a sentence without an extension", `Mr. ${"x".repeat(251)}`, `Mr. ${"x".repeat(249)} 2`],
];
for (const [what, name, second] of longNames) {
  test(`the longest name has a second, too: ${what}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-names-"));
    for (const expected of [name, second]) {
      assert.equal(await freeName(temp.path, name), expected);
      await writeFile(join(temp.path, expected), "");
    }
  });
}

test("a name is free when not even a dead link has it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-names-"));
  await writeFile(join(temp.path, "clip.mov"), "");
  await symlink("gone", join(temp.path, "clip 2.mov"));
  assert.equal(await freeName(temp.path, "clip.mov"), "clip 3.mov");
  // A dot at the very start begins no extension, so the number goes to the end.
  await writeFile(join(temp.path, ".hidden"), "");
  assert.equal(await freeName(temp.path, ".hidden"), ".hidden 2");
});

test("what is made of a file that a Mac has named is written in one piece, and not beside its like", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "names-"));
  const [name, asMacsDo] = ["가을 café.mp4", "가을 café.mp4".normalize("NFD")];
  assert.equal(await freeName(temp.path, asMacsDo), name);
  // On a disk that compares bytes, lstat misses this spelling; nameIn then finds it by composing
  // the listed names.
  await writeFile(join(temp.path, asMacsDo), "");
  assert.equal(await freeName(temp.path, asMacsDo), "가을 café 2.mp4");
});

test("of those who want one name at the same time each gets its own", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-names-"));
  const copies = ["a", "b", "c", "d"].map(async (text) => {
    const source = join(temp.path, text);
    await writeFile(source, text);
    await makeUnderFreeName(temp.path, "clip.mov", (path) => cloneInto(source, path));
  });
  await Promise.all(copies);
  const names = (await readdir(temp.path)).filter((name) => name.startsWith("clip"));
  // Which copy gets which name is open, so the texts are compared sorted; an overwritten copy
  // would leave one missing.
  const texts = names.map((name) => readFile(join(temp.path, name), "utf8"));
  assert.deepEqual((await Promise.all(texts)).sort(), ["a", "b", "c", "d"]);
});
