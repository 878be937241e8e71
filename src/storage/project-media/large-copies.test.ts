/*
 * Checks that the same film is refused by `LargeCopies.put` but copied by `copyLarge`, which keeps
 * no room spare.
 */
import assert from "node:assert/strict";
import fs, { mkdtempDisposable, stat, truncate, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { copyLarge, LARGE_BYTES, LargeCopies, NoRoom } from "./large-copies.ts";

test("on a disk that is nearly full only those films are copied that somebody wants there", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-copies-"));
  const [film, copy] = [join(temp.path, "film.mp4"), join(temp.path, "copy.mp4")];
  await writeFile(film, "");
  await truncate(film, LARGE_BYTES);
  // Of 256 GiB, 4 are free. `put` spares 20 GiB, so even 64 MiB don't fit.
  t.mock.method(fs, "statfs", async () => ({ blocks: 2 ** 26, bavail: 2 ** 20, bsize: 4096 }));
  // Without this, the named import of `statfs` in the tested module would still reach the real
  // disk.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const byItself = new LargeCopies().put(film, copy, { id: "trip", folder: temp.path });
  await assert.rejects(byItself, NoRoom);
  await copyLarge(film, copy);
  assert.equal((await stat(copy)).size, LARGE_BYTES);
});
