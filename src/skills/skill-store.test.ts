/*
 * Tests SkillStore on real folders against a SkillShelf that plays the site. A test fills the
 * shelf, syncs a store from it, then changes the shelf, the clock or the files and looks at what
 * can still be read. Stores made over one folder share nothing but the disk, so a second one shows
 * what would survive a restart. The cases cover updates, faulty downloads, damaged archives, how
 * often the site is asked, setting packages out, and a sync that is cut short.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { killedAnywhere } from "../../tests/killed-at.ts";
import { type SkillPackage, SkillShelf, skillPackage } from "../../tests/site/skills.ts";
import { SkillMissing, SkillStore, SkillsUnavailable } from "./skill-store.ts";

const HOUR_MS = 60 * 60_000;

async function shelfWith(...packages: (SkillPackage | Promise<SkillPackage>)[]) {
  const shelf = new SkillShelf();
  shelf.packages = await Promise.all(packages);
  return shelf;
}

/**
 * The version stays "1" unless given, so two texts can differ in their checksum alone.
 */
const cut = (text: string, version = "1") => skillPackage("cut", { "SKILL.md": text }, { version });

/**
 * Only the tool "look" exists here. The shelf's answer method is looked up at each request, so a
 * test may replace it after the store was made.
 */
function storeIn(dir: string, shelf: SkillShelf, more: { now?: () => number } = {}) {
  const log: string[] = [];
  const note = (line: string) => void log.push(line);
  const get = async (path: string) => shelf.answer(path);
  const tools = new Set(["look"]);
  return Object.assign(
    new SkillStore({ dir, get, tools, log: { info: note, warn: note }, ...more }),
    {
      lines: log,
    },
  );
}
const textOf = async (store: SkillStore, path: string) => (await store.read(path))?.toString();

test("packages follow the site: new, changed, withdrawn and held back", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const later = await skillPackage("later", { "SKILL.md": "later" }, { needs: ["look", "fly"] });
  const shelf = await shelfWith(cut("one"), skillPackage("old", { "SKILL.md": "old" }), later);
  const store = storeIn(temp.path, shelf);
  assert.deepEqual(await store.sync(), { status: "updated", updated: ["cut", "old"] });
  assert.equal(await textOf(store, "cut/SKILL.md"), "one");
  // The package needs look and fly, and fly isn't among the tools, so it is held back without
  // being downloaded.
  assert.match(store.lines.join("\n"), /not have: later \(not installed\) needs fly$/);

  // The checksum alone shows the change. The name cut-1.tgz is still taken, so the new archive
  // gets part of its checksum in its name, and the old one goes once the index no longer names it.
  shelf.packages = [await cut("two")]; // of the same version
  assert.deepEqual(await store.sync(), { status: "updated", updated: ["cut"] });
  assert.equal(await textOf(store, "cut/SKILL.md"), "two");
  assert.equal(await textOf(store, "old/SKILL.md"), undefined);
  // A name that plain objects inherit must not pass for a package; the index keeps its packages in
  // a Map.
  assert.equal(await textOf(store, "constructor/SKILL.md"), undefined);
  assert.equal((await readdir(temp.path)).length, 2); // the index and one archive

  shelf.isSignedIn = false;
  const again = storeIn(temp.path, shelf);
  assert.deepEqual(await again.sync(), { status: "signed-out" });
  assert.equal(await textOf(again, "cut/SKILL.md"), "two");
});

test("a list or a package that isn't as it should be changes nothing", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const shelf = await shelfWith(cut("one"));
  const store = storeIn(temp.path, shelf);
  await store.sync();

  const two = await cut("two", "2");
  // The first three are refused while the list is parsed, before a package is asked for. The last
  // two pass that and fail on the download: one has a well-formed checksum of something else, the
  // other is no gzip archive.
  const faults: [Partial<SkillPackage>, string][] = [
    [{ name: "Cut" }, "a package has a name it should not: Cut"],
    [{ version: "../2" }, "cut: no usable version"],
    [{ sha256: "0" }, "cut: no usable checksum"],
    [{ sha256: "0".repeat(64) }, "cut: the download does not match its checksum"],
    [{ archive: Buffer.from("<html>") }, "cut: the download does not match its checksum"],
  ];
  for (const [fault, error] of faults) {
    shelf.packages = [{ ...two, ...fault }];
    assert.deepEqual(await store.sync(), { status: "offline", error });
    // A new store has to read the index and the archive from disk, so this shows that the failed
    // sync left both usable.
    assert.equal(await textOf(storeIn(temp.path, shelf), "cut/SKILL.md"), "one");
  }
});

test("a package that is damaged is fetched again, and one that can't be read just now stays", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const shelf = await shelfWith(cut("one"), skillPackage("dub", { "SKILL.md": "dub" }));
  await storeIn(temp.path, shelf).sync();
  const archive = join(temp.path, "cut-1.tgz");

  // An archive cut to 50 bytes fails to decompress. That error names no system call, so open()
  // drops the entry and clears syncedAt, which makes ensure() sync though the last one was moments
  // ago.
  await writeFile(archive, (await readFile(archive)).subarray(0, 50));
  const store = storeIn(temp.path, shelf);
  assert.equal(await store.open("cut"), null);
  assert.equal(await textOf(store, "dub/SKILL.md"), "dub");
  await store.ensure(HOUR_MS);
  assert.equal(await textOf(store, "cut/SKILL.md"), "one");

  const { default: fs } = await import("node:fs/promises");
  const { syncBuiltinESMExports } = await import("node:module");
  const busy = Object.assign(new Error("too many open files"), { code: "EMFILE", syscall: "open" });
  const own = fs.readFile;
  const other = storeIn(temp.path, shelf);
  await other.packages();
  // The refetched archive has its old name again, since its entry was gone from the index. Reads
  // of other files go through to the real function.
  t.mock.method(fs, "readFile", (path: string) =>
    path === archive ? Promise.reject(busy) : own(path),
  );
  // The store imports readFile by name, and such imports see the mock, and later its removal, only
  // after this call.
  syncBuiltinESMExports();
  // EMFILE comes with a system call and isn't among the codes for a lost file, so the entry stays
  // and the next open reads the disk again.
  assert.equal(await other.open("cut"), null);
  t.mock.restoreAll();
  syncBuiltinESMExports();
  shelf.isSignedIn = false;
  assert.equal(await textOf(other, "cut/SKILL.md"), "one");
});

test("the site is asked when packages are old, and once for one that it doesn't have", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const shelf = await shelfWith(cut("one"));
  let now = 0;
  const store = storeIn(temp.path, shelf, { now: () => now });
  const runs = async (required?: string[]) => {
    const before = shelf.asked.length;
    await store.ensure(HOUR_MS, required);
    // Leaves out downloads of cut, so what is counted is how often the list was asked for.
    return shelf.asked.slice(before).filter((path) => !path.endsWith("cut")).length;
  };
  assert.equal(await runs(), 1);
  assert.equal(await runs(), 0);
  assert.equal(await runs(["cut", "gone"]), 1);
  assert.equal(await runs(["cut", "gone"]), 0);
  // The age is now exactly the limit, and fresh means less than it, so the list is asked for
  // again.
  now += HOUR_MS;
  assert.equal(await runs(), 1);
  now -= 1000 * HOUR_MS; // the clock was ahead
  assert.equal(await runs(), 1);
  shelf.isSignedIn = false;
  now += HOUR_MS;
  assert.equal(await runs(), 1); // old ones will do

  const empty = storeIn(join(temp.path, "none"), shelf);
  await assert.rejects(empty.ensure(HOUR_MS), new SkillsUnavailable("signed-out"));
});

test("packages are set out whole, or not at all when one is missing", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const files = { "SKILL.md": "cut", "references/deep/a.md": "a" };
  const shelf = await shelfWith(skillPackage("cut", files), skillPackage("dub", { a: "dub" }));
  const store = storeIn(join(temp.path, "store"), shelf);
  await store.sync();

  const target = join(temp.path, "target");
  // The check for missing packages comes after the folder is made but before anything in it is
  // removed or written, so the folder exists and is empty.
  await assert.rejects(store.writeTo(target, ["cut", "gone"]), new SkillMissing("gone"));
  assert.deepEqual(await readdir(target), []);
  await store.writeTo(target, ["cut"]);
  // A package's folder is removed before it is written again, so this file must not show up in the
  // listing below.
  await writeFile(join(target, "cut", "stale.md"), "");
  await store.writeTo(target);
  const found = await readdir(target, { recursive: true });
  assert.deepEqual(found.sort(), [
    "cut",
    "cut/SKILL.md",
    "cut/references",
    "cut/references/deep",
    "cut/references/deep/a.md",
    "dub",
    "dub/a",
  ]);
});

test("a sync that is killed or signed out in the middle loses no skill", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-skills-"));
  const before = await shelfWith(cut("one"), skillPackage("dub", { "SKILL.md": "one" }));
  const after = await shelfWith(cut("two"), skillPackage("dub", { "SKILL.md": "two" }));
  const away = new SkillShelf();
  away.isSignedIn = false;
  let worlds = 0;

  // Each package is stored and indexed by itself, so one may be new while the other is old, but
  // neither may be unreadable. A full sync must then leave three names: the index and two
  // archives.
  const check = async (dir: string) => {
    const store = storeIn(dir, away);
    for (const name of ["cut", "dub"]) {
      assert.match(String(await textOf(store, `${name}/SKILL.md`)), /^(one|two)$/);
    }
    await storeIn(dir, after).sync();
    const names = (await readdir(dir)).filter((name) => !name.startsWith("."));
    assert.equal(names.length, 3);
    await rm(dir, { recursive: true });
  };
  // A new folder each time, since check removes the one it was given.
  const world = async () => {
    const dir = join(temp.path, String(++worlds));
    await storeIn(dir, before).sync();
    return dir;
  };
  await killedAnywhere(world, (dir) => storeIn(dir, after).sync(), check);

  const dir = await world();
  const leaving = new SkillShelf();
  leaving.packages = after.packages;
  const store = storeIn(dir, leaving);
  const answer = leaving.answer.bind(leaving);
  // The list names cut first, so cut is already replaced when the request for dub signs the shelf
  // out. The bound answer keeps the shelf as its this.
  leaving.answer = (path) => {
    if (path.endsWith("/dub")) leaving.isSignedIn = false;
    return answer(path);
  };
  assert.deepEqual(await store.sync(), { status: "signed-out" });
  await check(dir);
});
