/*
 * Sends small and empty pieces through DiskWriter and reads the file back, to see that order and
 * content survive.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { DiskWriter } from "./disk-writer.ts";

test("all that arrives is on the disk, whatever the sizes of its pieces", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-writer-"));
  const path = join(temp.path, "written");
  const pieces = ["", "a", "", "bcd", "e"].map((text) => Buffer.from(text));
  // The block ends the writer's life, so the file is closed before it is read back.
  {
    await using writer = await DiskWriter.open(path, "w");
    for (const piece of pieces) await writer.write(piece);
    await writer.finish();
  }
  assert.equal(await readFile(path, "utf8"), "abcde");
});
