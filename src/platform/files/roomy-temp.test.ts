/*
 * Checks which folder tmpdir() names after keepLargeFilesOffMemory, with a mounted small disk as
 * the one in memory.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { test } from "node:test";
import { smallDisk } from "../../../tests/small-disk.ts";
import { keepLargeFilesOffMemory } from "./roomy-temp.ts";

test("temporary files lie on the disk where their usual folder is in memory", async (t) => {
  await using disk = await mkdtempDisposable("/var/tmp/tavren-roomy-");
  await using memory = await smallDisk(100);
  if (!memory) return t.skip("nothing can be mounted here");
  const before = process.env.TMPDIR;
  try {
    // Only the first row moves: in the second the roomy folder can't be reached, in the third the
    // usual one isn't in memory.
    for (const [usual, roomy, chosen] of [
      [memory.path, disk.path, disk.path],
      [memory.path, "/nowhere", memory.path],
      [disk.path, memory.path, disk.path],
    ] as const) {
      process.env.TMPDIR = usual;
      keepLargeFilesOffMemory({ usual, roomy });
      assert.equal(tmpdir(), chosen);
    }
  } finally {
    // Assigning undefined would store the text "undefined" as the folder.
    process.env.TMPDIR = before ?? "/tmp";
  }
});
