/*
 * Runs the look store against a real temporary folder: parallel writes, then reads that must be
 * refused, then a write without a project folder. The name table needs no disk.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, symlink, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { LUT_TEXT_MAX, lutFileName, readProjectLut, writeProjectLut } from "./project-luts.ts";

test("each look is kept once, whoever writes it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-luts-"));
  const write = (text: string) => writeProjectLut(temp.path, "Film", text);
  // The second text meets a taken "Film.cube" with other content and goes on to number 2; repeats
  // stop at their equal.
  const paths = await Promise.all(["warm", "cold\ud800", "warm", "cold\ud800"].map(write));
  assert.deepEqual([paths[0], paths[1]], [paths[2], paths[3]]);
  assert.deepEqual((await readdir(join(temp.path, "luts"))).sort(), ["Film 2.cube", "Film.cube"]);
  assert.equal(await readProjectLut(temp.path, String(paths[1])), "cold\ufffd");

  await symlink("Film.cube", join(temp.path, "luts", "link.cube"));
  await writeFile(join(temp.path, "luts", "large.cube"), "");
  await truncate(join(temp.path, "luts", "large.cube"), LUT_TEXT_MAX + 1);
  // The first two fit the path pattern and fail on file type or size; the others fail the pattern
  // itself.
  for (const path of ["luts/link.cube", "luts/large.cube", "luts/../luts/Film.cube", "Film.cube"]) {
    assert.equal(await readProjectLut(temp.path, path), null);
  }
  await assert.rejects(writeProjectLut(join(temp.path, "gone"), "Film", "warm"), {
    code: "ENOENT",
  });
});

const names: [name: string, file: string][] = [
  ["Film.CUBE", "Film.cube"],
  [" ..a/b?", "a b.cube"],
  [". *", "LUT.cube"],
  ["x".repeat(100), `${"x".repeat(80)}.cube`],
];
for (const [name, file] of names) {
  test(`the file of a look named '${name}'`, () => assert.equal(lutFileName(name), file));
}
