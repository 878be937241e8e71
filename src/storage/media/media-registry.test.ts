/*
 * Runs the registry against real files in a temporary folder, so that moves, rewrites and
 * deletions are those of the file system. Registries of one test share one saved list, which each
 * reads only when it is constructed: flushing one and then making another plays a restart. Lookups
 * in the media keep and in projects are passed in as small functions, and most tests register
 * files, change the disk behind the registry's back and then ask again by signature or handle.
 */
import assert from "node:assert/strict";
import fs, {
  mkdir,
  mkdtempDisposable,
  readFile,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../tests/processes.ts";
import { contentSigForFile } from "./content-signature.ts";
import { type KeepLookup, LocalMediaRegistry, type OriginalsLookup } from "./media-registry.ts";

const DAY_MS = 24 * 60 * 60_000;

/**
 * The stack disposes in reverse order, so the registries are flushed, which also clears their
 * write timers, before the folder that holds their list is deleted. The `data` folder doesn't
 * exist at first: the first flush makes it, and until then a registry starts empty.
 */
async function openFolder() {
  const owned = new AsyncDisposableStack();
  const temp = owned.use(await mkdtempDisposable(join(tmpdir(), "tavren-registry-")));
  const file = join(temp.path, "data", "local-media.json");
  return {
    file,
    at: (name: string) => join(temp.path, name),
    async write(name: string, text: string) {
      await writeFile(join(temp.path, name), text);
      return join(temp.path, name);
    },
    /** A write that is still to come would make the folder again. */
    registry: (findKept?: KeepLookup, originalsFor?: OriginalsLookup) =>
      owned.adopt(new LocalMediaRegistry(file, findKept, originalsFor), (used) => used.flush()),
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}

test("a film is found by its content after a restart, also once it is rewritten", async () => {
  await using folder = await openFolder();
  const path = await folder.write("film.mp4", "the first cut");
  await symlink(path, folder.at("link.mp4"));

  // The three calls overlap, but the link resolves to the film's real path, so they queue under
  // one key. The first makes the handle, and the others find the entry by its path.
  const registry = folder.registry();
  const [entry, again, linked] = await Promise.all(
    [path, path, folder.at("link.mp4")].map((name) => registry.register(name)),
  );
  assert.ok(entry?.contentSig);
  assert.deepEqual([again?.handle, linked?.handle], [entry.handle, entry.handle]);
  assert.equal(registry.size, 1);
  await registry.flush();

  const later = folder.registry();
  assert.equal((await later.resolveBySig(entry.contentSig))?.handle, entry.handle);
  assert.equal(later.peek(entry.handle)?.path, path);

  // The text grows from 13 to 22 bytes, so the change shows even if the modification time were the
  // same. The look signs the file again under its old handle, and the old signature then matches
  // nothing.
  await writeFile(path, "the second cut, longer");
  assert.equal(await later.resolveBySig(entry.contentSig), null);
  const second = await later.resolveBySig(await contentSigForFile(path));
  assert.equal(second?.handle, entry.handle);

  // No entry carries the first signature now, but the registry remembers which handle had it
  // before. It looks at that file again and finds the old content back.
  await writeFile(path, "the first cut");
  assert.equal((await later.resolveBySig(entry.contentSig))?.handle, entry.handle);

  await assert.rejects(later.register(folder.at("gone.mp4")), { code: "ENOENT" });
  await assert.rejects(later.register(folder.at(".")), /^Error: not a file: /);
});

test("films on a disk that is connected elsewhere are found there, by the names that pages have", async () => {
  await using folder = await openFolder();
  const registry = folder.registry();
  for (const name of ["media/usb/Day 1", "media/other/Day 1"])
    await mkdir(folder.at(name), { recursive: true });
  // It has the name of a film that will be looked for, but 12 bytes instead of 10, so its size
  // already rules it out.
  await folder.write("media/other/Day 1/a.mp4", "another film");
  const films = [];
  for (const name of ["a.mp4", "b.mp4"]) {
    films.push(
      await registry.register(await folder.write(`media/usb/Day 1/${name}`, `film ${name}`)),
    );
  }
  await rename(folder.at("media/usb"), folder.at("media/usb1"));
  await mkdir(folder.at("media/usb")); // it often stays, or is another disk's by now
  await folder.write("media/usb/c.mp4", "another film");
  // The saved paths lead nowhere now, so each film is found by the search for moved files. Its
  // entry gets the new path and keeps its handle, which pages may still hold.
  for (const { handle, name, contentSig = "" } of films) {
    const found = await registry.originalBySig(contentSig, false);
    assert.deepEqual([found?.handle, found?.path], [handle, folder.at(`media/usb1/Day 1/${name}`)]);
    assert.equal((await registry.resolve(handle))?.contentSig, contentSig);
  }
});

test("a change writes the file by itself, and an unusable file starts an empty list", async () => {
  await using folder = await openFolder();
  const registry = folder.registry();
  const { handle } = await registry.register(await folder.write("film.mp4", "one"));
  // Nothing is flushed here: the delayed write has to come by itself, and each try reads the list
  // afresh.
  await until(() => folder.registry().size === 1);

  const row = { path: folder.at("film.mp4") };
  // Of the second list's three rows one survives, because `other` and the handle with a digit
  // added are not valid handles. Another version, a path that isn't a string and text that is cut
  // off each leave nothing.
  const files: [text: string, size: number][] = [
    [JSON.stringify({ version: 2, entries: { [handle]: row } }), 0],
    [
      JSON.stringify({ version: 1, entries: { [handle]: row, other: row, [`${handle}0`]: row } }),
      1,
    ],
    [JSON.stringify({ version: 1, entries: { [handle]: { path: 7 } } }), 0],
    ['{"version":1,"entr', 0],
  ];
  for (const [text, size] of files) {
    await writeFile(folder.file, text);
    assert.equal(folder.registry().size, size, text);
  }
});

test("when the film last used is gone, any other file with its content is found", async () => {
  await using folder = await openFolder();
  const registry = folder.registry(
    async () => null,
    async () => [folder.at("gone.mp4"), folder.at("other.mp4"), folder.at("original.mp4")],
  );
  const first = await registry.register(await folder.write("first.mp4", "a film"));
  const latest = await registry.register(await folder.write("latest.mp4", "a film"));
  const sig = first.contentSig ?? "";
  // Both files match, and the one last put is tried first.
  assert.equal((await registry.resolveBySig(sig))?.path, latest.path);

  await rm(latest.path);
  assert.equal((await registry.resolveBySig(sig))?.path, first.path);

  // With both known files gone, the projects' paths are tried in order. The first doesn't exist,
  // the second has the right size of 6 bytes but other content, and the third matches.
  await rm(first.path);
  await folder.write("other.mp4", "b film");
  await folder.write("original.mp4", "a film");
  assert.equal((await registry.resolveBySig(sig))?.path, folder.at("original.mp4"));
});

test("files without a signature are signed when their size fits", async () => {
  await using folder = await openFolder();
  const registry = folder.registry();
  const names = ["aa.mp4", "bb.mp4", "cc.mp4", "dd.mp4", "ee.mp4", "longer.mp4"];
  for (const name of names) await registry.register(await folder.write(name, name));
  // The flush also cancels the pending write, which could otherwise put the signatures back after
  // they are taken out below.
  await registry.flush();
  const saved = JSON.parse(await readFile(folder.file, "utf8"));
  for (const entry of Object.values<{ contentSig?: string }>(saved.entries))
    delete entry.contentSig;
  await writeFile(folder.file, JSON.stringify(saved));

  const later = folder.registry();
  // Five files have the 6 bytes that the signature tells. They are signed four at a time, so
  // `ee.mp4` comes in the second group, when the other four are signed already.
  const found = await later.resolveBySig(await contentSigForFile(folder.at("ee.mp4")));
  assert.equal(found?.name, "ee.mp4");
  // Pruning passes over unsigned entries, so the count tells how many were signed. The clock is
  // set 1 ms ahead because an age must exceed the limit of 0.
  assert.equal(later.prune(0, new Set(), Date.now() + 1), 5);
  assert.equal(later.size, 1); // of another size, so never read
});

test("an item of the media keep goes by the name it is kept under", async () => {
  await using folder = await openFolder();
  const sig = "gen:video:7";
  const path = await folder.write("0123", "made by a model");
  const meta = { sig, name: "Sunset", type: "video/mp4", lastModified: 0, size: 15 };
  const kept = { path, name: "Sunset", mime: "video/mp4", meta };
  // Without `mutable`, the signature, name and type are taken from the keep as given. The file
  // name `0123` has no extension and would yield only the general type.
  const registry = folder.registry(async () => kept);

  const found = await registry.resolveBySig(sig);
  assert.deepEqual([found?.name, found?.mime, found?.kept], ["Sunset", "video/mp4", true]);
  // A new modification time makes the creator's own file be signed again, but a kept one stays
  // under its `gen:` signature, which can't be computed from the bytes.
  await utimes(path, 1, 1);
  assert.equal((await registry.resolve(found?.handle ?? ""))?.contentSig, sig);
  assert.equal(await registry.originalBySig(sig), null);

  await rm(path);
  // The file's own real path can't be resolved any more, so its folder's is, and the name is
  // joined to it.
  await registry.forgetPath(path);
  assert.equal(registry.size, 0);
});

test("a project's copy counts only while it has the content asked for", async () => {
  await using folder = await openFolder();
  const path = await folder.write("copy.mp4", "a film");
  const sig = await contentSigForFile(path);
  const meta = { sig, name: "copy.mp4", type: "video/mp4", lastModified: 0, size: 6 };
  const copy = { path, name: "copy.mp4", mime: "video/mp4", mutable: true, meta } as const;
  // A mutable copy is registered like any file and signed from its bytes, so what the lookup
  // claims about it isn't enough.
  const registry = folder.registry(async () => copy);
  assert.equal((await registry.resolveBySig(sig))?.path, path);
  await writeFile(path, "b film");
  await utimes(path, 1, 1); // two writes within one tick of the clock would look alike
  assert.equal(await registry.resolveBySig(sig), null);
});

test("films whose disk lies at a wholly other place are found as soon as one of them is", async () => {
  await using folder = await openFolder();
  const registry = folder.registry();
  const names = ["one.mp4", "two.mp4"];
  const sigs: (string | undefined)[] = [];
  await mkdir(folder.at("home/anna/Films/Day 1"), { recursive: true });
  for (const name of names) {
    const { contentSig } = await registry.register(
      await folder.write(`home/anna/Films/Day 1/${name}`, name),
    );
    sigs.push(contentSig);
  }
  await mkdir(folder.at("disks/big/Ben"), { recursive: true });
  await rename(folder.at("home/anna/Films"), folder.at("disks/big/Ben/Films"));
  // Nothing yet links the old place to the new one.
  assert.equal(await registry.originalBySig(String(sigs[1])), null);
  // Registering the first film under an unknown path, while its former path is gone, tells the
  // registry where the folder went. The second film is then sought by the same change of path.
  await registry.register(folder.at("disks/big/Ben/Films/Day 1/one.mp4"));
  const found = await registry.originalBySig(String(sigs[1]));
  assert.equal(found?.path, folder.at("disks/big/Ben/Films/Day 1/two.mp4"));
});

test("films that another computer has at a wholly other place are found as soon as one of them is", async () => {
  await using folder = await openFolder();
  await mkdir(folder.at("disks/big/Films/Day 1"), { recursive: true });
  const originals = new Map<string, string>();
  for (const name of ["one.mp4", "two.mp4"]) {
    const sig = await contentSigForFile(await folder.write(`disks/big/Films/Day 1/${name}`, name));
    originals.set(sig, folder.at(`home/anna/Films/Day 1/${name}`));
  }
  const registry = folder.registry(undefined, async (sig) => [originals.get(sig) ?? ""]);
  const sigs = [...originals.keys()];
  // Each miss leaves an entry with the other computer's path and the size that the signature
  // tells. Such entries are then treated like films that were moved, which is why the last lookup
  // needn't ask the projects.
  for (const sig of sigs) assert.equal(await registry.resolveBySig(sig), null);
  await registry.register(folder.at("disks/big/Films/Day 1/one.mp4"));
  const found = await registry.originalBySig(String(sigs[1]), false);
  assert.equal(found?.path, folder.at("disks/big/Films/Day 1/two.mp4"));
});

test("who waits for the films of a folder whose disk doesn't answer holds up one thread", async (t) => {
  await using folder = await openFolder();
  const registry = folder.registry();
  const names = Array.from({ length: 40 }, (_, take) => `take ${take}.mp4`);
  const films = await Promise.all(
    names.map(async (name) => registry.register(await folder.write(name, name))),
  );
  // Taken before the mock is set, which would otherwise wait for itself.
  const { stat } = fs;
  const answers = Promise.withResolvers<void>();
  const { mock } = t.mock.method(fs, "stat", async (path: string) => {
    await answers.promise;
    return stat(path);
  });
  // The registry imports `stat` by name, and such imports see a replaced function only after this
  // call. The same holds for putting the real one back.
  syncBuiltinESMExports();
  const found = Promise.all(films.map(({ contentSig = "" }) => registry.resolveBySig(contentSig)));
  await wait(100);
  // Counted before the answer comes, since every film makes a `stat` call of its own once the
  // folder is reached. All 40 share one folder, so until then only one call may be pending.
  const waiting = mock.callCount();
  answers.resolve();
  assert.ok((await found).every((film) => film !== null));
  mock.restore();
  syncBuiltinESMExports();
  assert.equal(waiting, 1);
});

test("pruning drops what nobody used or needs", async () => {
  await using folder = await openFolder();
  const registry = folder.registry();
  const needed = await registry.register(await folder.write("needed.mp4", "needed"));
  await registry.register(await folder.write("stale.mp4", "stale"));
  const inUse = new Set([needed.contentSig ?? ""]);
  assert.equal(registry.prune(90 * DAY_MS, inUse), 0);
  // Both entries are 91 days old by this clock, over the limit of 90, but one is spared because
  // its signature is in use.
  assert.equal(registry.prune(90 * DAY_MS, inUse, Date.now() + 91 * DAY_MS), 1);
  assert.equal(registry.peek(needed.handle), needed);
});
