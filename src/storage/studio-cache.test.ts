/*
 * Checks that the cache outlives restarts, a changed table and damage, with real SQLite files in
 * temporary folders that go when a test ends. Closing a store and then using the same file again
 * plays the part of a restart.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { CacheStore } from "./studio-cache.ts";

test("what pages cached is there after a restart, as they gave it", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-cache-"));
  const file = join(temp.path, "studio-cache", "kv.sqlite");
  // Holds what JSON would lose or change: undefined, negative infinity, and a byte view that
  // starts one byte into its buffer.
  const value = {
    segments: [{ fromSec: 0.5, text: "Grüße 🎬" }],
    peaks: new Uint8Array([0, 128, 255]).subarray(1),
    missing: undefined,
    none: null,
    level: Number.NEGATIVE_INFINITY,
  };

  const cache = new CacheStore(file);
  cache.set("asr:one", ["an older value"]);
  cache.set("asr:one", value);
  cache.set("asr:two", false);
  cache.set("gone", 1);
  cache.delete("gone");
  cache.delete("never there");
  cache.close();

  const later = new CacheStore(file);
  assert.deepEqual(later.keys().sort(), ["asr:one", "asr:two"]);
  assert.deepEqual(later.get("asr:one"), value);
  assert.equal(later.get("asr:two"), false);
  assert.equal(later.get("gone"), undefined);
  later.close();
});

test("a cache that another version has written is no fault", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-cache-"));
  const file = join(temp.path, "kv.sqlite");
  const cache = new CacheStore(file);
  cache.set("asr:one", ["said"]);
  cache.close();
  const other = new DatabaseSync(file);
  other.exec("UPDATE entries SET value = x'ff7f'");
  assert.equal(cache.get("asr:one"), undefined);
  cache.close();
  // `CREATE TABLE IF NOT EXISTS` accepts the altered table, so the fault shows when `set` names
  // the missing `updated_at`: SQLite answers code 1, and the store puts the file aside and repeats
  // the write in a new one.
  other.exec("ALTER TABLE entries RENAME COLUMN updated_at TO used_at");
  other.close();
  cache.set("asr:one", ["said again"]);
  assert.deepEqual(cache.get("asr:one"), ["said again"]);
  cache.close();
});

test("a damaged cache makes room for a new one", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-cache-"));
  const file = join(temp.path, "kv.sqlite");
  // The order matters: the 10,000 characters stored in the first round fill pages beyond the first
  // 4096 bytes, and those pages are what the second round overwrites.
  for (const damage of [
    () => writeFile(file, "no database at all".repeat(100)),
    async () => {
      const whole = await readFile(file);
      await writeFile(file, whole.fill(7, 4096)); // all but its first page
    },
  ]) {
    await damage();
    const cache = new CacheStore(file);
    cache.set("asr:one", "x".repeat(10_000));
    assert.deepEqual(cache.keys(), ["asr:one"]);
    cache.close();
  }
  // Two rounds leave one damaged file, as the second takes the place of the first.
  assert.deepEqual((await readdir(temp.path)).sort(), ["kv.sqlite", "kv.sqlite.damaged"]);
});
