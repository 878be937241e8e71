import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { z } from "zod";
import { smallDisk } from "../../tests/small-disk.ts";
import { JsonStore } from "./json-store.ts";

const Notes = z.object({ title: z.string(), marks: z.array(z.number()).optional() });

test("a record is stored whole, and a bad one changes nothing", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "json-store-"));
  const file = join(temp.path, "new", "notes.json");
  const store = new JsonStore(file, Notes, { title: "untitled" });
  assert.deepEqual(store.get(), { title: "untitled" });

  store.update({ marks: [1, 2] });
  store.update({ marks: [3] });
  assert.throws(() => store.set({ title: 5 } as never), z.ZodError);
  assert.deepEqual(store.get(), { title: "untitled", marks: [3] });
  assert.deepEqual(new JsonStore(file, Notes, { title: "" }).get(), store.get());
});

test("what only another version can read is kept when this one writes", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "json-store-"));
  const file = join(temp.path, "notes.json");
  const newer = '{"title":{"en":"Trip"}}';
  await writeFile(file, newer);
  const store = new JsonStore(file, Notes, { title: "" });
  for (const title of ["Lake", "Sea"]) store.set({ title });
  const kept = (await readdir(temp.path)).filter((name) => name !== "notes.json");
  assert.equal(kept.length, 1);
  assert.equal(await readFile(join(temp.path, String(kept[0])), "utf8"), newer);
});

test("a full disk leaves the stored record as it was", async (t) => {
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("needs root on Linux, to mount a small disk");
  const file = join(disk.path, "notes.json");
  const store = new JsonStore(file, Notes, { title: "" });
  store.set({ title: "kept" });
  const long = "lost at the end".repeat(10_000);
  store.set({ title: long });
  assert.deepEqual(store.get(), { title: long });
  assert.deepEqual(JSON.parse(await readFile(file, "utf8")), { title: "kept" });
  assert.deepEqual(await readdir(disk.path), ["notes.json"]);
});
