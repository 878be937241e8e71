/*
 * Checks that repeated failed searches through one folder don't pile up its listings on the heap,
 * with a mocked clock so that a search a minute later lists it anew.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempDisposableSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { RenamedFiles } from "./renamed-files.ts";

test("a film that stays away all day fills no memory, however often it is looked for", async (t) => {
  using temp = mkdtempDisposableSync(join(tmpdir(), "tavren-renamed-"));
  const folder = join(temp.path, "footage ".repeat(25));
  mkdirSync(folder);
  // Sizes run from 0 to 499, so none matches the 5000 asked for and `isIt` is never called.
  for (let i = 0; i < 500; i++) writeFileSync(join(folder, `${i}.jpg`), "x".repeat(i));
  setFlagsFromString("--expose-gc");
  const collect = runInNewContext("gc") as () => void;
  const heldBytes = () => {
    collect();
    return process.memoryUsage().heapUsed;
  };
  let now = 0;
  t.mock.method(performance, "now", () => now);

  const files = new RenamedFiles();
  const look = () => files.find(join(folder, "away.mp4"), 5000, async () => true);
  await look();
  const before = heldBytes();
  // Steps of a minute outlast the ten seconds that a listing stays good for.
  for (; now < 60 * 60_000; now += 60_000) await look();
  const grown = heldBytes() - before;
  assert.ok(grown < 3_000_000, `${grown} bytes`);
});
