/*
 * Runs the sweep on a temporary folder that holds one leftover of an ended process beside three
 * names that must survive, then checks both the count and what remains.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { mkdir, mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { sweepModelScratch } from "./model-scratch.ts";

test("folders of killed studios go, and those of running ones stay", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-sweep-"));
  // spawnSync returns only once the child has exited, so its number stands for a killed studio.
  const { pid: ended } = spawnSync("true");
  const own = `tavren-models-${process.pid}-models-0`;
  const kept = [own, "tavren-models-x-models-0", "tavren-web"];
  for (const name of [...kept, `tavren-models-${ended}-models-0`]) {
    await mkdir(join(temp.path, name, "deep"), { recursive: true });
  }
  assert.equal(await sweepModelScratch(temp.path), 1);
  assert.deepEqual(readdirSync(temp.path).sort(), kept.sort());
});
