import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { z } from "zod";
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

test("a full disk leaves the stored record as it was", {
  skip: process.platform !== "linux" && "needs /dev/full",
}, async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "json-store-"));
  const file = join(temp.path, "notes.json");
  const store = new JsonStore(file, Notes, { title: "" });
  store.set({ title: "kept" });
  await symlink("/dev/full", `${file}.${process.pid}.tmp`);
  store.set({ title: "lost at the end" });
  assert.deepEqual(store.get(), { title: "lost at the end" });
  assert.deepEqual(JSON.parse(await readFile(file, "utf8")), { title: "kept" });
});
