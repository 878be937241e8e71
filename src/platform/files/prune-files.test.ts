/*
 * Runs pruneFiles on temporary folders whose files have set sizes and ages, then compares the
 * count it returns and the names that are left. The table's cases share one budget of 100 bytes
 * and 30 days.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, truncate, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { DAY_MS, pruneFiles } from "./prune-files.ts";

const NOW = Date.now();

type File = [name: string, sizeBytes: number, ageDays: number];
/**
 * In the second case 60 + 40 bytes reach exactly 100, which still fits; in the third 60 + 60
 * don't, and equal ages keep the order by name, so b.idx goes.
 */
const folders: [rule: string, files: File[], left: string[]][] = [
  [
    "a file too large takes every older one with it",
    [
      ["a.idx", 101, 0],
      ["b.idx", 1, 1],
    ],
    [],
  ],
  [
    "what is too old uses no budget",
    [
      ["a.idx", 60, 1],
      ["b.idx", 90, 31],
      ["c.idx", 40, 2],
    ],
    ["a.idx", "c.idx"],
  ],
  [
    "of two files alike the first name stays",
    [
      ["b.idx", 60, 1],
      ["a.idx", 60, 1],
    ],
    ["a.idx"],
  ],
  [
    "other files stay",
    [
      ["a.idx", 101, 0],
      ["a.txt", 101, 99],
    ],
    ["a.txt"],
  ],
];
for (const [rule, files, left] of folders) {
  test(`pruning: ${rule}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-prune-"));
    for (const [name, sizeBytes, ageDays] of files) {
      const path = join(temp.path, name);
      await writeFile(path, "");
      // Growing the file changes its modification time, so the age is set afterwards.
      await truncate(path, sizeBytes);
      await utimes(path, new Date(NOW), new Date(NOW - ageDays * DAY_MS));
    }
    const limits = { maxBytes: 100, maxAgeMs: 30 * DAY_MS, now: NOW };
    assert.equal(await pruneFiles(temp.path, ".idx", limits), files.length - left.length);
    assert.deepEqual((await readdir(temp.path)).sort(), left);
  });
}

test("a folder that isn't there needs no pruning", async () => {
  const limits = { maxBytes: 0, maxAgeMs: 0 };
  // A failing readdir counts as an empty list.
  assert.equal(await pruneFiles(join(tmpdir(), "tavren-no-such-folder"), "", limits), 0);
});
