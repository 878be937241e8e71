/*
 * Drives the media store on temporary folders through its two ways in: a page's open, write and
 * finish, and a reserved file that is then placed. An item lies on disk as two files, its bytes
 * and its notes, and most of the effort goes into showing that they stay a pair through races,
 * kills and a full disk. Several tests therefore use one text as both name and content, so that a
 * mixed pair gives itself away. The rest covers damaged items, pruning and the clearing of
 * leftovers.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import {
  mkdtempDisposable,
  readdir,
  readFile,
  truncate,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { killedAnywhere } from "../../../tests/killed-at.ts";
import { until } from "../../../tests/processes.ts";
import { smallDisk } from "../../../tests/small-disk.ts";
import { DAY_MS } from "../../platform/files/prune-files.ts";
import { setLogLevels } from "../../platform/log.ts";
import { contentSigForFile } from "./content-signature.ts";
import { MediaStore, removeLeftoverParts } from "./media-keep.ts";

setLogLevels({ console: "error" });

/**
 * Two owners of writes, to show that neither can reach the other's.
 */
const PAGE = 1;
const OTHER_PAGE = 2;

const notes = (sig: string, name = "film") => ({ sig, name, type: "video/mp4", lastModified: 5 });

const openFolder = () => mkdtempDisposable(join(tmpdir(), "tavren-keep-"));

/**
 * One whole write by a page. It returns what finish returns: the notes, or null when the size
 * isn't the promised one.
 */
async function keep(store: MediaStore, sig: string, text: string, name?: string) {
  const id = await store.open(PAGE, notes(sig, name));
  await store.write(PAGE, id, Buffer.from(text));
  return store.finish(PAGE, id);
}

async function textOf(store: MediaStore, sig: string) {
  const found = await store.find(sig);
  return found && (await readFile(found.path, "utf8"));
}

/** What is discarded goes in the background. */
async function noPartsIn(folder: string) {
  await until(async () => !(await readdir(folder)).some((name) => name.endsWith(".part")));
}

test("what a page streams is kept, found again and removed", async () => {
  await using temp = await openFolder();
  const stored: string[] = [];
  const folder = join(temp.path, "media");
  const store = new MediaStore(folder, { stored: (sig) => stored.push(sig) });

  const id = await store.open(PAGE, { ...notes("gen:7"), source: "https://media.example/7" });
  for (const text of ["one ", "film"]) await store.write(PAGE, id, Buffer.from(text));
  await assert.rejects(store.write(OTHER_PAGE, id, Buffer.from("!")), /unknown save stream/);
  await assert.rejects(store.finish(OTHER_PAGE, id), /unknown media write/);
  // An abort by a page that doesn't own the write has no effect, as the finish below still
  // succeeds.
  await store.abort(OTHER_PAGE, id);
  const meta = await store.finish(PAGE, id);
  await assert.rejects(store.write(PAGE, id, Buffer.from("!")), /unknown save stream/);

  // A new store on the same folder has nothing in memory, so the item must come from disk.
  const found = await new MediaStore(folder).find("gen:7");
  assert.deepEqual([found?.name, found?.mime, found?.meta], ["film", "video/mp4", meta]);
  assert.equal(await textOf(store, "gen:7"), "one film");
  assert.deepEqual(stored, ["gen:7"]);

  assert.equal(await store.remove("gen:7"), found?.path);
  assert.equal(await store.remove("gen:7"), null);
  assert.deepEqual(await readdir(folder), []);
});

test("a write of another size than promised stores nothing", async () => {
  await using temp = await openFolder();
  const store = new MediaStore(temp.path);
  // The 4 at the end is the promised size. The seven bytes of the second write are refused, and
  // the first item stays.
  const sig = "tavren2:0123456789abcdef0123456789abcdef:4";
  assert.equal((await keep(store, sig, "four"))?.size, 4);
  assert.equal(await keep(store, sig, "seven.."), null);
  assert.equal(await textOf(store, sig), "four");

  // The 7 in this name promises nothing; the third argument does, with 3 bytes, and 4 come.
  const id = await store.open(PAGE, notes("gen:7"), 3);
  await store.write(PAGE, id, Buffer.from("four"));
  assert.equal(await store.finish(PAGE, id), null);
  // Only the bytes and notes of the first item are left, with no part of the refused writes.
  assert.equal((await readdir(temp.path)).length, 2);
});

test("a page that goes away leaves no unfinished file", async () => {
  await using temp = await openFolder();
  const store = new MediaStore(temp.path);
  const other = await store.open(OTHER_PAGE, notes("gen:3"));
  const id = await store.open(PAGE, notes("gen:1"));
  const writing = store.write(PAGE, id, Buffer.alloc(64 * 1024 * 1024)); // longer than the buffer
  const opening = store.open(PAGE, notes("gen:2"));
  // Neither the write nor the open has been awaited, so the abort meets both while they are
  // pending. The other page's write must survive it.
  store.abortAllFor(PAGE);
  const closed = /save stream closed/;
  await Promise.all([assert.rejects(writing, closed), assert.rejects(opening, closed)]);
  await store.write(OTHER_PAGE, other, Buffer.from("still here"));
  await store.finish(OTHER_PAGE, other);
  await noPartsIn(temp.path);
  assert.equal(await textOf(store, "gen:3"), "still here");
});

test("of many writes of one key, one wins with both its bytes and its notes", async () => {
  await using temp = await openFolder();
  const store = new MediaStore(temp.path);
  for (let round = 0; round < 20; round++) {
    const texts = ["a", "bb", "ccc", "dddd", "eeeee"];
    // All five writes overlap under one key. Each has its text as its name too, so notes from one
    // write beside bytes from another would fail the comparison below.
    await Promise.all(texts.map((text) => keep(store, "gen:7", text, text)));
    const found = await store.find("gen:7");
    assert.ok(found);
    assert.equal(found.name, await readFile(found.path, "utf8"));
  }
});

test("a process killed at any moment leaves the old item or the new one", async () => {
  await using temp = await openFolder();
  const writer = join(import.meta.dirname, "fixtures", "endless-keep-writer.ts");
  for (let kill = 0; kill < 4; kill++) {
    const child = fork(writer, [temp.path], { stdio: ["ignore", "ignore", "inherit", "ipc"] });
    const gone = once(child, "exit");
    await once(child, "message"); // an item is there
    // A random wait of up to 30 ms lets each kill hit the writer at another moment.
    await setTimeout(Math.random() * 30);
    child.kill("SIGKILL");
    await gone;
    const found = await new MediaStore(temp.path).find("gen:film");
    assert.ok(found, "the item is lost");
    // The writer's name for an item is its length in bytes, so notes that belong to other bytes of
    // another length show up here.
    assert.equal((await readFile(found.path)).length, Number(found.name));
  }
  // The parts of a writer killed just now are fresh, so the limit lies a second ahead to make them
  // count as leftovers.
  await removeLeftoverParts(temp.path, Date.now() + 1000);
  await noPartsIn(temp.path);
});

test("killed while an item is replaced, its notes are those of its bytes", async () => {
  const place = async (folder: string, text: string) => {
    const store = new MediaStore(folder);
    // Reserving gives a path that the caller fills; placing then makes an item of that file and
    // the notes.
    const part = await store.reserve("gen:film");
    await writeFile(part, text);
    await store.place(part, notes("gen:film", text));
  };
  // The first function lays down the old item, the second replaces it, and the third checks what
  // is left.
  await killedAnywhere(
    async () => {
      const temp = await openFolder();
      await place(temp.path, "old");
      return temp;
    },
    (temp) => place(temp.path, "new"),
    async (temp) => {
      await using _ = temp;
      await removeLeftoverParts(temp.path, Date.now() + 1000);
      // One file of bytes and one of notes, whichever of the two items survived.
      assert.equal((await readdir(temp.path)).length, 2);
      const found = await new MediaStore(temp.path).find("gen:film");
      assert.equal(await readFile(found?.path ?? "", "utf8"), found?.name);
    },
  );
});

test("a full disk fails the write and loses nothing", async (t) => {
  await using disk = await smallDisk(1024);
  if (!disk) return t.skip("needs root on Linux, to mount a small disk");
  const store = new MediaStore(disk.path);
  await keep(store, "gen:7", "the old film");

  const tooLarge = await store.open(PAGE, notes("gen:7"));
  // Either call may be the one that meets the full disk, so both stand inside the expected
  // failure.
  await assert.rejects(
    async () => {
      await store.write(PAGE, tooLarge, Buffer.alloc(2 * 1024 * 1024));
      await store.finish(PAGE, tooLarge);
    },
    { code: "ENOSPC" },
  );
  await store.abort(PAGE, tooLarge);

  // Here the film still fits, and its notes no more.
  const fits = await store.open(PAGE, notes("gen:7"));
  await store.write(PAGE, fits, Buffer.alloc(4096));
  // The filler has to fail itself: that shows the disk is full before finish needs room for the
  // notes.
  await assert.rejects(writeFile(join(disk.path, "filler"), Buffer.alloc(1024 * 1024)));
  await assert.rejects(store.finish(PAGE, fits), { code: "ENOSPC" });
  assert.equal(await textOf(store, "gen:7"), "the old film");
  await noPartsIn(disk.path);
});

test("a damaged item is replaced by a project's copy with the same bytes", async () => {
  await using temp = await openFolder();
  // In this order: a file that is never written, one of 5 bytes instead of 6, one of the right
  // size with other bytes, and the true copy. The search must pass over the first three.
  const copies = ["gone.mp4", "short.mp4", "other.mp4", "copy.mp4"].map((name) => ({
    path: join(temp.path, name),
    name,
  }));
  const [, short, other, copy] = copies.map(({ path }) => path) as [string, string, string, string];
  await writeFile(short, "a fil");
  await writeFile(other, "b film");
  await writeFile(copy, "a film");
  const store = new MediaStore(join(temp.path, "media"), { copies: async () => copies });
  const sig = await contentSigForFile(copy);
  await keep(store, sig, "a film");

  const kept = await store.find(sig);
  assert.equal(kept?.mutable, undefined);
  // With 3 of its 6 bytes left, the kept file no longer counts, and the project's copy is given
  // instead, marked as mutable.
  await truncate(kept?.path ?? "", 3);
  const found = await store.find(sig);
  assert.deepEqual([found?.path, found?.mutable, found?.meta.size], [copy, true, 6]);
  assert.equal((await store.find("gen:7"))?.path, short); // such a name tells nothing of the bytes
});

test("separated sound goes when it was not used for long", async () => {
  await using temp = await openFolder();
  const store = new MediaStore(temp.path);
  const place = async (sig: string) => {
    const reserved = await store.reserve(sig);
    await writeFile(reserved, sig);
    assert.equal((await store.place(reserved, notes(sig))).size, sig.length);
    // Sets the last use 40 days back, beyond the 30 days allowed below.
    await store.touch(sig, Date.now() - 40 * DAY_MS);
  };
  for (const sig of ["sep1:used", "sep1:old", "gen:old"]) await place(sig);
  await store.touch("sep1:used");

  const limits = { maxBytes: 1024, maxAgeMs: 30 * DAY_MS };
  // The three items hold 24 bytes together, far below the limit of 1024, so age alone decides.
  // "gen:old" is just as old but stays, because the filter doesn't choose it.
  assert.equal(await store.prune(({ sig }) => sig.startsWith("sep"), limits), 1);
  const left = await Promise.all(
    ["sep1:used", "sep1:old", "gen:old"].map((sig) => store.find(sig)),
  );
  assert.deepEqual(
    left.map((found) => found?.meta.sig),
    ["sep1:used", undefined, "gen:old"],
  );
  // Nothing was written to the reserved path, so there is no file to place.
  await assert.rejects(store.place(await store.reserve("sep1:x"), notes("sep1:x")), {
    code: "ENOENT",
  });
});

test("only unfinished files of earlier runs are cleared", async () => {
  await using temp = await openFolder();
  const startedAt = Date.now();
  for (const name of ["old.part", "new.part", "old.json"])
    await writeFile(join(temp.path, name), "");
  // One second after the start of 1970, long before this run. The old JSON file stays
  // nevertheless, since only parts are cleared.
  for (const name of ["old.part", "old.json"]) await utimes(join(temp.path, name), 1, 1);
  await utimes(join(temp.path, "new.part"), new Date(), new Date(startedAt + 1000));
  assert.equal(await removeLeftoverParts(temp.path, startedAt), 1);
  assert.deepEqual((await readdir(temp.path)).sort(), ["new.part", "old.json"]);
  assert.equal(await removeLeftoverParts(join(temp.path, "none"), startedAt), 0);
});

test("a film that is kept while leftovers go is there with its notes", async () => {
  await using temp = await openFolder();
  const store = new MediaStore(temp.path);
  await keep(store, "gen:film", "0");
  const [notes = ""] = (await readdir(temp.path)).filter((name) => name.endsWith(".json"));
  const left = join(temp.path, `${notes}.next`);
  for (let n = 1; n < 50; n++) {
    await writeFile(left, "{}");
    await utimes(left, 1, 1);
    // Clearing and keeping overlap, with an old leftover lying there at the start of each round.
    // If the clearing took a file that the write still needs, the item would be missing or hold an
    // earlier number.
    await Promise.all([store.removeLeftovers(Date.now()), keep(store, "gen:film", String(n))]);
    assert.equal(await textOf(store, "gen:film"), String(n));
  }
});
