/*
 * Checks that files are replaced whole or not at all: under writes at the same time, refused
 * renames, killed processes and a full disk. Most tests end by listing the folder, since a part
 * left beside the file would be a failure as well.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { mkdir, mkdtempDisposable, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { killedAt } from "../../../tests/killed-at.ts";
import { otherSystem } from "../../../tests/other-system.ts";
import { smallDisk } from "../../../tests/small-disk.ts";
import { moveToNew } from "./new-files.ts";
import { placeBeside, removeUnfinished } from "./unfinished.ts";
import { buildFile, writeAtomic, writeAtomicNow } from "./write-file.ts";

test("of writes at the same time the last one stays, and a reader sees whole texts", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-write-"));
  const path = join(temp.path, "notes.json");
  // Large enough that reads fall between the writes, and each of one letter, so that a mixed or
  // cut text matches none.
  const texts = ["a", "b", "c", "d"].map((letter) => letter.repeat(1_000_000));
  await writeAtomic(path, "the first text");
  let isWriting = true;
  const writes = Promise.all(texts.map((text) => writeAtomic(path, text)));
  // The flag also falls when a write fails, so the loop ends and the error comes out at `await
  // written`.
  const written = writes.finally(() => {
    isWriting = false;
  });
  while (isWriting) {
    const text = await readFile(path, "utf8");
    assert.ok(text === "the first text" || texts.includes(text));
  }
  await written;
  // Writes of one path take turns in the order of their calls, so "d" must be last.
  assert.equal(await readFile(path, "utf8"), texts.at(-1));
  assert.deepEqual(await readdir(temp.path), ["notes.json"]);
});

test("a file that an antivirus program looks at on Windows takes its place a moment later", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-write-"));
  using _ = otherSystem("win32");
  const path = join(temp.path, "notes.json");
  const codes = ["EBUSY", "EPERM", "EACCES"];
  // Fails three times, once with each code; the fourth call finds the list empty and really
  // renames.
  const put = async (part: string) => {
    const code = codes.shift();
    if (code) throw Object.assign(new Error("looked at"), { code });
    await rename(part, path);
  };
  await buildFile(path, (part) => writeFile(part, "saved"), put);
  assert.equal(await readFile(path, "utf8"), "saved");

  const { renameSync } = fs;
  // The first two calls throw, at 2 and 1, and the third goes through to the real function taken
  // above.
  let looks = 2;
  const { mock } = t.mock.method(fs, "renameSync", (from: string, to: string) => {
    if (looks-- > 0) throw Object.assign(new Error("looked at"), { code: "EPERM" });
    renameSync(from, to);
  });
  // Modules that import renameSync by name see the replacement only after this, and the real one
  // again only after the same call at the end.
  syncBuiltinESMExports();
  t.after(() => {
    mock.restore();
    syncBuiltinESMExports();
  });
  writeAtomicNow(path, "a setting");
  assert.equal(await readFile(path, "utf8"), "a setting");
  // A refusal that never ends must reach the caller, with the old text kept and the part removed.
  const refuse = () => Promise.reject(Object.assign(new Error("not allowed"), { code: "EPERM" }));
  await assert.rejects(
    buildFile(path, (part) => writeFile(part, "lost"), refuse),
    /not allowed/,
  );
  assert.deepEqual(await readdir(temp.path), ["notes.json"]);
});

test("what killed processes had begun is cleared, and nothing else", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-write-"));
  const file = join(temp.path, "docs", "notes.md");
  await mkdir(dirname(file));
  await killedAt(2, () => writeAtomic(file, "killed before it is renamed"));
  await killedAt(2, () => moveToNew(temp.path, file));
  const work = placeBeside(join(dirname(file), "work"));
  await mkdir(join(work, "half"), { recursive: true });
  // Another computer, which shares the folder, has begun it just now.
  const elsewhere = basename(work).replace(/\w(?=\w{7}\.tmp)/, (digit) =>
    digit === "0" ? "1" : "0",
  );
  // The first three lack the leading dot or the eight digits before ".tmp" that mark a part; the
  // last has them, but with another maker's digits.
  const others = [".hidden.tmp", "film.12345678.tmp", ".notes.md.tmp", elsewhere];
  for (const name of others) await writeFile(join(temp.path, "docs", name), "");
  // These four, the work folder, and one entry from each killed process.
  assert.equal((await readdir(dirname(file))).length, 7);
  // Neither call may remove anything: the first doesn't look into "docs", and for the second all
  // entries are too new.
  await removeUnfinished(temp.path, Date.now() + 1000, false);
  await removeUnfinished(temp.path, Date.now() - 60_000);
  assert.equal((await readdir(dirname(file))).length, 7);
  // A second ahead, so that even entries made just now count as older. The foreign one is still
  // measured against a day ago and stays.
  await removeUnfinished(temp.path, Date.now() + 1000);
  assert.deepEqual((await readdir(dirname(file))).sort(), others.sort());
});

test("on a full disk the old file stays, and the next write can succeed", async (t) => {
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("needs root on Linux, to mount a small disk");
  const path = join(disk.path, "notes.json");
  await writeAtomic(path, "old");
  // The part runs out of room before it is put in place, so `path` isn't touched.
  await assert.rejects(writeAtomic(path, Buffer.alloc(128 * 1024)), { code: "ENOSPC" });
  assert.equal(await readFile(path, "utf8"), "old");
  // Needs the room that the failed part took, and a queue that goes on after a rejected write.
  await writeAtomic(path, "new");
  assert.equal(await readFile(path, "utf8"), "new");
  assert.deepEqual(await readdir(disk.path), ["notes.json"]);
});
