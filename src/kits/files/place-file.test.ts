/*
 * Holds freeCopy to two promises, on real folders: the same content isn't copied twice, and a
 * finished copy outlasts a disk that is suddenly gone.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { pulledDisk } from "../../../tests/pulled-disk.ts";
import { freeCopy } from "./place-file.ts";

test("what comes from the web twice at once lies in the project once", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "tavren-place-"));
  // With isNamedAnew the copies queue for the whole folder rather than for a name, so whichever
  // comes second finds the other's by its content, though the names differ.
  const place = { home: home.path, dir: "library", elsewhere: "", isNamedAnew: true } as const;
  const fetched = ["first.jpg", "second.jpg"].map((name) => join(home.path, name));
  for (const path of fetched) await writeFile(path, "picture");
  const [first, second] = await Promise.all(fetched.map((path) => freeCopy(place, path)));
  assert.equal(first, second);
});

test("a picture that is paid for is there after a power cut", async (t) => {
  await using home = await mkdtempDisposable(join(tmpdir(), "tavren-place-"));
  await using disk = await pulledDisk("8M");
  if (!disk) return t.skip("no disk can be mounted here");
  const made = join(home.path, "made.png");
  await writeFile(made, "picture");
  const place = { home: disk.path, dir: "generated", elsewhere: "" };
  const path = await freeCopy(place, made);
  // Nothing is flushed here: the copy has to be on the disk once freeCopy has returned.
  await disk.pull();
  assert.equal(await readFile(path, "utf8"), "picture");
});
