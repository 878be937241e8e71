/*
 * Runs the checkpoint functions on real files in temporary folders, to check which copies pruning
 * keeps and that an id can't name a file elsewhere.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import {
  keepCheckpoint,
  listCheckpoints,
  pruneCheckpoints,
  readCheckpoint,
} from "./checkpoints.ts";

test("the newest checkpoints stay, within their number and size", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-history-"));
  const keep = (at: number) => keepCheckpoint(temp.path, { at, comp: {} }, { at, turnAt: -1 });
  for (let at = 0; at <= 20; at++) await keep(at * 10);
  await writeFile(join(temp.path, "1-1-00000000.json.7.tmp"), "cut sh");

  const removed = await pruneCheckpoints(temp.path);
  // The loop made 21, stamped 0 to 200, so one is too many and the oldest goes. Its `turnAt` of -1
  // was stored as 0.
  assert.match(String(removed), /^0-0-[0-9a-f]{8}$/);
  const kept = await listCheckpoints(temp.path);
  assert.deepEqual(
    kept.map(({ at }) => at),
    Array.from({ length: 20 }, (_, index) => (index + 1) * 10),
  );
  assert.equal((await readdir(temp.path)).length, 20);
  assert.deepEqual(await readCheckpoint(temp.path, kept[0]?.id ?? ""), { at: 10, comp: {} });

  // Three files of 30 MiB make 90, above the limit of 64. Without the first of them 60 are left,
  // so two stay.
  for (const { id } of kept.slice(-3)) await truncate(join(temp.path, `${id}.json`), 30 * 2 ** 20);
  await pruneCheckpoints(temp.path);
  assert.equal((await listCheckpoints(temp.path)).length, 2);
  await truncate(join(temp.path, `${kept.at(-1)?.id}.json`), 100 * 2 ** 20);
  await pruneCheckpoints(temp.path);
  assert.equal((await listCheckpoints(temp.path)).length, 1);
});

test("an id can't lead out of the history", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-history-"));
  const { id } = await keepCheckpoint(temp.path, { comp: {} }, { at: 1, turnAt: 1 });
  assert.ok(await readCheckpoint(temp.path, id));
  // The joined path would lead back to the real file, so only the check of the id's form makes
  // this null.
  assert.equal(await readCheckpoint(join(temp.path, "x"), `../${id}`), null);
});
