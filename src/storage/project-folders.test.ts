/*
 * Runs the project store against real folders in a temporary directory and checks what is on disk
 * after each step. The studio helper gives a test two places: the root that the creator sees, with
 * one folder per project named by title, and the data root, with one state folder per project
 * named by id. A second store started on the same two places shares no memory with the first, so
 * it stands for the next run of the application and knows just what was saved. Timing is steered
 * through an injected clock, promises that the test resolves itself, and the shared set of files
 * being written, which holds a folder at its name. Tests that need a mount skip themselves where
 * none can be made.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import {
  cp,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  statfs,
  symlink,
  truncate,
  utimes,
  writeFile,
} from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { test } from "node:test";
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { killSaves } from "../../tests/kill-saves.ts";
import { killedAnywhere } from "../../tests/killed-at.ts";
import { otherSystem } from "../../tests/other-system.ts";
import { smallDisk } from "../../tests/small-disk.ts";
import { beingWritten } from "../platform/files/being-written.ts";
import { ProjectDocuments } from "./documents/project-documents.ts";
import { readUnchanged } from "./media/read-unchanged.ts";
import { ProjectFolders } from "./project-folders.ts";

/**
 * Neither folder is made here, so a test can see what the first write creates or put something of
 * its own there beforehand. A root or data root passed in lies outside the temporary directory and
 * isn't removed at disposal.
 */
async function studio(on: { root?: string; dataRoot?: string } = {}) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-projects-"));
  const { root = join(temp.path, "Videos"), dataRoot = join(temp.path, "projects") } = on;
  const logged: string[] = [];
  const trashed: string[] = [];
  // The overrides are spread last, so a test can replace the clock or a media source and still
  // share the folders and both recording arrays with the first store.
  const start = (more: Partial<ConstructorParameters<typeof ProjectFolders>[0]> = {}) =>
    new ProjectFolders({
      root,
      dataRoot,
      // Really deletes what it is given, so a later look at the disk shows the removal. There is
      // no force option: trashing a path that doesn't exist rejects.
      trash: async (path) => {
        trashed.push(basename(path));
        await rm(path, { recursive: true });
      },
      log: (line) => logged.push(line),
      ...more,
    });
  return {
    root,
    projects: start(),
    logged,
    trashed,
    /** The store as the next run of the application has it. */
    restart: start,
    state: (...path: string[]) => join(dataRoot, ...path),
    [Symbol.asyncDispose]: () => temp.remove(),
  };
}

/**
 * The extra fields come after the defaults, so a comp given there replaces the empty one.
 */
const film = (title: string, more: object = {}) => JSON.stringify({ title, comp: {}, ...more });
/**
 * For a project that doesn't exist, read answers null, which passes through String and JSON.parse
 * as null again. A test that then asks for a field fails at once.
 */
const opened = async (projects: ProjectFolders, id: string) =>
  JSON.parse(String(await projects.read(id, "project")));
/**
 * Sorted because the order in which projects are listed is no part of what the tests promise.
 */
const titles = async (projects: ProjectFolders) =>
  (await projects.list()).map(({ id, meta }) => `${id}: ${JSON.parse(meta).title}`).sort();

test("a project lives in a folder named after it until it is removed", async () => {
  await using at = await studio();
  const { projects } = at;
  // The data root doesn't exist yet. That counts as "can't be told" and not as an empty list, so
  // nobody clears up after projects that may merely be out of reach.
  assert.equal(await projects.known(), null);
  // Two ids have two queues, so both creations compete for one name. Which of them gets the number
  // is open, hence the ids are cut off before comparing: "a: Trip" becomes "Trip".
  await Promise.all(["a", "b"].map((id) => projects.write(id, "project", film("Trip"))));
  assert.deepEqual((await titles(projects)).map((line) => line.slice(3)).sort(), [
    "Trip",
    "Trip 2",
  ]);

  const folder = String(await projects.folderOf("a"));
  await writeFile(join(folder, "media", "clip.txt"), "clip");
  // The same title is no new title, even if this project's folder is "Trip 2": the folder name
  // differs from "Trip", but the stored title doesn't, so nothing moves.
  await projects.write("a", "project", film("Trip"));
  assert.equal(await projects.folderOf("a"), folder);
  // The colon and the slash can't stay in the folder name, which becomes "Sea day night". The
  // field "cloud" in the meta written next doesn't come back when meta is read.
  await projects.write("a", "project", film("Sea: day/night"));
  await projects.write("a", "meta", '{"version":7,"cloud":1}');

  let now = Date.now();
  const next = at.restart({ now: () => now });
  assert.equal(await next.folderOf("a"), join(at.root, "Sea day night"));
  assert.equal(await readFile(join(at.root, "Sea day night/media/clip.txt"), "utf8"), "clip");
  const meta = JSON.parse(String(await next.read("a", "meta")));
  assert.deepEqual(meta, { version: 7, id: "a", title: "Sea day night" });

  // The creator may delete a folder by hand while the state folder remains. The next save under a
  // new title then makes a fresh folder with an empty media folder in it.
  await rm(join(at.root, "Sea day night"), { recursive: true });
  await next.write("a", "project", film("Sea"));
  assert.deepEqual(await readdir(join(at.root, "Sea")), ["media"]);

  await next.remove("a");
  // The injected clock hasn't moved since the removal, so this save falls within the 60,000 ms in
  // which a removed project refuses to be made again.
  const late = next.write("a", "project", film("Sea")); // an agent's editor was still at work on it
  await assert.rejects(late, { message: "this project was removed" });
  assert.deepEqual(at.trashed, ["Sea"]);
  assert.deepEqual(await next.known(), ["b"]);
  assert.deepEqual(await readdir(at.state()), ["b"]);
  // 120,000 ms is past that limit, so the same write now counts as a new project.
  now += 120_000;
  await next.write("a", "project", film("Sea")); // the editor has it from elsewhere
  assert.deepEqual((await next.known())?.sort(), ["a", "b"]);
});

test("many new films hold up nobody, and come when it is known what they are", async () => {
  await using at = await studio();
  // The test holds this promise open, so the store can register the films but not learn what they
  // are until the test says so.
  const probed = Promise.withResolvers<null>();
  const projects = at.restart({
    register: async (path) => ({ contentSig: basename(path), mime: "video/mp4", size: 4 }),
    sidecars: { probe: () => probed.promise, transcript: async () => null },
  });
  await projects.write("a", "project", film("Trip"));
  const media = join(String(await projects.folderOf("a")), "media");
  for (let i = 0; i < 9; i++) {
    await writeFile(join(media, `${i}.mp4`), "film");
    await utimes(join(media, `${i}.mp4`), 1, 1);
  }
  // Not awaited on purpose. The read meets nine unknown films, is put off and gives up its turn in
  // the project's queue, so the write below gets in between. Had the read kept its turn, it would
  // answer without the field "saved".
  const opening = opened(projects, "a");
  await projects.write("a", "project", film("Trip", { saved: "meanwhile" }));
  assert.equal((await opening).saved, "meanwhile");
  // Nothing is known of the films yet, so none is offered, but the question is answered without
  // waiting for them.
  assert.equal((await projects.groups("a"))?.added, undefined);

  // The listener has to be there before the probe answers, or the event could pass unheard.
  const known = once(projects, "known");
  probed.resolve(null);
  await known;
  assert.equal((await projects.groups("a"))?.added?.length, 9);
});

test("new films are listed at once also on a disk that doesn't tell how much room files take", async () => {
  await using at = await studio();
  const projects = at.restart({
    register: async (path) => ({ contentSig: basename(path), mime: "video/mp4", size: 4 }),
  });
  await projects.write("a", "project", film("Trip"));
  const path = join(String(await projects.folderOf("a")), "media", "lake.mp4");
  await writeFile(path, "");
  // Lengthening an empty file writes no data: its size is 4 while it takes 0 blocks. That is how a
  // disk looks that doesn't report the room used, and the check on blocks below confirms that this
  // one behaves so.
  await truncate(path, 4);
  await utimes(path, 1, 1);
  assert.equal((await stat(path)).blocks, 0);
  assert.equal((await projects.groups("a"))?.added?.length, 1);
});

test("transcripts and captions come and go with the timeline that names them", async () => {
  await using at = await studio();
  const { projects } = at;
  const said = [{ start: 0, end: 1, text: "hello" }];
  // The style depends on the clips: one clip gives { size: 2 }, none gives { size: 2, on: true }.
  // So comparing with a comp without clips checks two things at once: the caption clips were taken
  // out, and "on" was set to remember that there were captions.
  const comp = (transcripts: object, clips: object[] = []) => ({
    semantics: { managedCaptionTrackId: "t", transcripts },
    timeline: { tracks: [{ id: "t", clips }] },
    appearance: { captionStyle: clips.length ? { size: 2 } : { size: 2, on: true } },
  });
  await projects.write("a", "project", film("Talk", { comp: comp({ abc: said }, [{ at: 0 }]) }));

  const stored = JSON.parse(await readFile(at.state("a/timeline.json"), "utf8"));
  // The timeline on disk holds this stub in place of the text, with the number of segments. The
  // file name follows from the key and not from what was said, for it is the same below when the
  // transcript is empty.
  const stub = { file: "transcripts/abc-ba7816bf8f.json", segments: 1 };
  assert.deepEqual(stored.comp, comp({ abc: stub }));
  assert.deepEqual((await opened(projects, "a")).comp, comp({ abc: said }));

  // Transcripts are saved apart from the timeline and before it. The timeline that follows names
  // "abc" but not "other", so the file of "other" goes and "abc" opens with its new, empty
  // content.
  await projects.write("a", "transcripts", JSON.stringify({ abc: [], other: said }));
  await projects.write("a", "project", JSON.stringify(stored));
  assert.deepEqual(await readdir(at.state("a/transcripts")), ["abc-ba7816bf8f.json"]);
  assert.deepEqual((await opened(projects, "a")).comp, comp({ abc: [] }));

  // A missing transcript file doesn't keep the project shut: it opens with an empty list and a
  // line in the log.
  await rm(at.state("a/transcripts"), { recursive: true });
  assert.deepEqual((await opened(projects, "a")).comp, comp({ abc: [] }));
  // The array is joined into one string and the pattern is anchored at its start, so this must
  // also be the first line logged in the whole test.
  assert.match(String(at.logged), /^transcripts\/abc-ba7816bf8f.json of Talk is missing/);
});

test("a process killed while it saves leaves the former project or the new one", async () => {
  await killSaves(8);
});

test("killed while it is removed, a project is all there or all gone", async () => {
  await killedAnywhere(
    async () => {
      // Not disposed of here, because the folders must outlive this function. The check that runs
      // last takes them over and removes them.
      const at = await studio();
      await at.projects.write("a", "project", film("Film"));
      await writeFile(join(at.root, "Film/media/clip.txt"), "clip");
      return at;
    },
    (at) => at.restart().remove("a"),
    async (at) => {
      await using _ = at;
      // Undefined if the project isn't listed. The list, the state folder and the visible folder
      // must then agree: all three have it, or none has.
      const [isListed] = await titles(at.restart());
      assert.deepEqual(await readdir(at.state()), isListed ? ["a"] : []);
      assert.deepEqual(await readdir(at.root), isListed ? ["Film"] : []);
      if (isListed) await readFile(join(at.root, "Film/media/clip.txt"));
    },
  );
});

test("killed while it is made, the first project still gets its folder", async () => {
  await killedAnywhere(
    () => studio(),
    (at) => at.projects.write("a", "project", film("Film")),
    async (at) => {
      await using _ = at;
      const next = at.restart();
      // Must succeed whether or not the killed write got through. What it left may not take the
      // name either: the folder is "Film" and not "Film 2".
      await next.write("a", "project", film("Film"));
      await next.createGroup("a", "Day");
      assert.deepEqual(await readdir(join(at.root, "Film/media")), ["Day"]);
    },
  );
});

test("what is left of a removed project takes no folder that another has by now", async () => {
  await using at = await studio();
  await at.projects.write("a", "project", film("Film"));
  // Imitates what a removal that was cut short leaves behind. Its manifest still names the folder
  // "Film", which belongs to "a", so clearing up by that name alone would take the folder of a
  // living project.
  await cp(at.state("a"), at.state("b.1.removed"), { recursive: true });
  assert.deepEqual(await titles(at.restart()), ["a: Film"]);
  assert.deepEqual([await readdir(at.root), await readdir(at.state())], [["Film"], ["a"]]);
});

test("transcripts outlast an opening between their own save and their timeline's", async () => {
  await using at = await studio();
  const said = [{ start: 0, end: 1, text: "hello" }];
  const comp = (abc: unknown) => ({ semantics: { transcripts: { abc } } });
  await at.projects.write("a", "project", film("Film", { context: { localAssets: [] } }));
  await at.projects.write("a", "transcripts", JSON.stringify({ abc: said }));
  // The new clip gives the opening below something to add to the project, so that it does more
  // than read.
  const clip = join(at.root, "Film/media/clip.mp4");
  await writeFile(clip, "film");
  await utimes(clip, 1, 1);
  // A second store with its own queue on the same folders. It opens the project while the stored
  // timeline doesn't name the new transcript yet, and must leave its file alone.
  const other = at.restart({
    register: async () => ({ contentSig: "1", mime: "video/mp4", size: 4 }),
  });
  assert.equal((await opened(other, "a")).context.localAssets.length, 1);
  const stub = { file: "transcripts/abc-ba7816bf8f.json", segments: 1 };
  // The timeline brings just the stub. The text can therefore come from nowhere but the file saved
  // before the other store's opening.
  await at.projects.write("a", "project", film("Film", { comp: comp(stub) }));
  assert.deepEqual((await opened(at.projects, "a")).comp, comp(said));
});

test("a project that can't get its folder keeps no name", async (t) => {
  await using disk = await smallDisk(1024);
  if (!disk) return t.skip("no small disk can be mounted here");
  // Just the creator's root lies on the small disk. The state folders stay in the temporary
  // directory and can still be written while the root is read-only.
  await using at = await studio({ root: disk.path });
  const { projects } = at;
  const remount = (how: string) => execFileSync("mount", ["-o", `remount,${how}`, disk.path]);
  await projects.write("a", "project", film("Old"));
  remount("ro");
  // The folder can't be renamed, so the project must go on as "Old". The failed creation of "b"
  // may leave no state folder behind.
  await assert.rejects(projects.write("a", "project", film("New")), { code: "EROFS" });
  await assert.rejects(projects.write("b", "project", film("Other")), { code: "EROFS" });
  assert.deepEqual(await readdir(at.state()), ["a"]);
  assert.deepEqual(await titles(projects), ["a: Old"]);
  remount("rw");
  // "New" was asked for in vain by "a" before. If the failed attempt still held the name, this
  // project would get a number.
  await projects.write("c", "project", film("New"));
  await projects.write("b", "project", film("Other"));
  assert.deepEqual((await readdir(disk.path)).sort(), ["New", "Old", "Other"]);
});

test("a project that comes back from a Mac's archive has its title as people type it", async () => {
  await using at = await studio();
  await at.projects.write("a", "project", film("한강 café"));
  const folder = String(await at.projects.folderOf("a"));
  // Decomposed Unicode writes "é" as a letter and a combining accent, so the folder name has other
  // code units than the title although it looks the same.
  await rename(folder, join(at.root, "한강 café".normalize("NFD")));
  const projects = at.restart();
  assert.deepEqual(await titles(projects), ["a: 한강 café"]);
  const timeline = await opened(projects, "a");
  // Saves the project under the title it was just read with. That must count as no change of
  // title, or a second folder or a needless rename would follow.
  await projects.write("a", "project", JSON.stringify({ ...timeline, notes: "Boats" }));
  assert.equal((await opened(projects, "a")).title, "한강 café");
  assert.equal((await readdir(at.root)).length, 1);
});

test("whoever makes a project while the disk for it is away is told to connect that", async () => {
  await using at = await studio();
  const disk = `${at.root} disk`;
  // The link's target doesn't exist yet, which is how a root looks when it leads to a disk that
  // isn't connected. Creating the target below connects it.
  await symlink(disk, at.root);
  await assert.rejects(at.projects.write("a", "project", film("Film")), /disk is away: connect it/);
  await mkdir(disk);
  await at.projects.write("a", "project", film("Film"));
  assert.deepEqual(await readdir(disk), ["Film"]);
});

test("a move of the folder that was cut short is made good", async () => {
  await using at = await studio();
  await at.projects.write("a", "project", film("Old"));
  const manifest = JSON.parse(await readFile(at.state("a/project.json"), "utf8"));
  // The state between the two steps of a rename: the manifest already has the new name and
  // remembers the old one, but the folder on disk is still "Old".
  const moving = JSON.stringify({ ...manifest, folder: "New", movedFrom: "Old" });
  await writeFile(at.state("a/project.json"), moving);

  // With "New" taken by a folder that isn't the project's, the move can't be finished and the
  // project opens as "Old". The move stays pending, as the later openings show.
  await mkdir(join(at.root, "New")); // the creator's, made before the project's could move there
  await writeFile(join(at.root, "New", "notes.txt"), "");
  assert.equal((await opened(at.restart(), "a")).title, "Old");
  await rm(join(at.root, "New"), { recursive: true });

  // Without the root nobody can tell how far the move got, so the project answers with the name it
  // was to have. Once the root is back, the next opening finishes the rename.
  await rename(at.root, `${at.root} away`); // first its volume is missing
  assert.equal((await opened(at.restart(), "a")).title, "New");
  await rename(`${at.root} away`, at.root);
  assert.equal((await opened(at.restart(), "a")).title, "New");
  assert.deepEqual(await readdir(at.root), ["New"]);
});

test("a folder that a film is written into gets its new name afterwards", async () => {
  await using at = await studio();
  const { projects, root } = at;
  await projects.write("a", "project", film("Old"));
  const part = join(root, "Old", "renders", "film.part");
  // An entry in this set is enough to hold the folder; the file itself isn't created.
  beingWritten.add(part);
  // The title changes at once while the folder keeps its name. Of the two waiting names the last
  // one counts: the folder goes from "Old" straight to "Newer".
  for (const title of ["New", "Newer"]) {
    await projects.write("a", "project", film(title));
    assert.equal((await opened(projects, "a")).title, title);
    assert.equal(await projects.folderOf("a"), join(root, "Old"));
  }
  let noted: Promise<unknown> | undefined;
  await projects.inPlace("a", async (folder) => {
    beingWritten.delete(part);
    const recorded = { assetId: "r", sig: "r", path: "generated/r.mp4", facts: null };
    // Kept and not awaited: this job occupies the project's queue, and notePointer needs the same
    // queue, so waiting for it in here would never end. It is awaited after the job.
    noted = projects.notePointer("a", recorded, {});
    // Gives a rename that doesn't respect the queue time to happen, so that the next check would
    // notice it.
    await sleep(100);
    assert.deepEqual(await readdir(folder), ["media"]); // it doesn't go while others work there
  });
  await noted;
  assert.equal(await projects.folderOf("a"), join(root, "Newer"));
  assert.deepEqual(await readdir(root), ["Newer"]);
});

test("a project that gets a new title keeps its media in their place while they are read", async () => {
  await using at = await studio();
  const { projects, root } = at;
  await projects.write("a", "project", film("Old"));
  const path = join(root, "Old/media/voice.wav");
  await writeFile(path, "voice");
  // The new title arrives in the middle of the read. The project answers with it at once, but the
  // path handed out must stay valid until the job is over; the opening after that moves the
  // folder.
  const read = await readUnchanged([{ path }], async () => {
    await projects.write("a", "project", film("New"));
    assert.equal((await opened(projects, "a")).title, "New");
    return readFile(path, "utf8");
  });
  assert.equal(read, "voice");
  await opened(projects, "a");
  assert.deepEqual(await readdir(root), ["New"]);
});

test("a project is read with its new title whenever its folder gets free", async () => {
  await using at = await studio();
  await at.projects.write("a", "project", film("Old"));
  // Each round lets one more turn of the event loop pass before the folder is released, from 0 to
  // 29, so the release meets the reading at different points.
  for (let steps = 0; steps < 30; steps++) {
    // Asked for anew in each round, since the folder got another name in the round before.
    const part = join(String(await at.projects.folderOf("a")), "renders", "film.part");
    beingWritten.add(part);
    await at.projects.write("a", "project", film(`New ${steps}`));
    const reading = opened(at.projects, "a");
    for (let step = 0; step < steps; step++) await setImmediate();
    beingWritten.delete(part);
    assert.equal((await reading).title, `New ${steps}`);
  }
});

test("a project whose folder has gone takes none that waits for another project's new name", async () => {
  await using at = await studio();
  // Both films get the same signature, so the media in "Held" look just like those that the book
  // of "Gone" remembers. Contents alone can't tell whose folder it is.
  const register = async () => ({ contentSig: "tavren2:ab:4", mime: "video/mp4", size: 4 });
  const projects = at.restart({ register });
  const longAgo = new Date(Date.now() - 60_000);
  for (const name of ["Gone", "Held"]) {
    await projects.write(name, "project", film(name));
    await writeFile(join(at.root, name, "media/lake.mp4"), "lake");
    await utimes(join(at.root, name, "media/lake.mp4"), longAgo, longAgo);
    await opened(projects, name);
  }
  const part = join(at.root, "Held/renders/film.part");
  beingWritten.add(part);
  // "Held" now has the title "New" but keeps its folder, which therefore differs from its title
  // and could pass for one without an owner.
  await projects.write("Held", "project", film("New"));
  await rm(join(at.root, "Gone"), { recursive: true });
  // The answer is the project's own path, though nothing is there any more.
  assert.equal(await projects.folderOf("Gone"), join(at.root, "Gone"));
  beingWritten.delete(part);
  assert.equal(await projects.folderOf("Held"), join(at.root, "New"));
});

test("a folder that another program holds gets its new name when it is free", async (t) => {
  await using at = await studio();
  const { projects, root } = at;
  await projects.write("a", "project", film("Old"));
  const held = join(root, "Old");
  try {
    // Binding the folder onto itself makes it a mount point, and Linux refuses to rename one. This
    // stands in for a program that holds the folder, and it is unknown to the set of files being
    // written.
    execFileSync("mount", ["--bind", held, held], { stdio: "ignore" });
  } catch {
    return t.skip("nothing can be mounted here");
  }
  for (const title of ["New", "Newer"]) {
    await projects.write("a", "project", film(title));
    assert.deepEqual([await readdir(root), await titles(projects)], [["Old"], [`a: ${title}`]]);
  }
  // Nothing tells the store that the folder is free. The next opening tries the rename again and
  // goes straight to the last title.
  execFileSync("umount", [held]);
  assert.equal((await opened(projects, "a")).title, "Newer");
  assert.deepEqual(await readdir(root), ["Newer"]);
});

for (const system of ["linux", "win32"]) {
  test(`on ${system}, what somebody at work puts under a former name of the folder lies in the project`, async (t) => {
    using _ = otherSystem(system);
    if (system === "win32") {
      // The real function is taken out before the mock replaces it; otherwise the replacement
      // would call itself.
      const { symlinkSync } = fs;
      const { mock } = t.mock.method(
        fs,
        "symlinkSync",
        (to: string, path: string, kind?: string) => {
          // Lets through junctions alone, the kind of link that Windows grants without special
          // rights. The target is made absolute from the link's own folder, as a junction needs
          // it.
          if (kind !== "junction") throw new Error("EPERM: only administrators may do that");
          symlinkSync(resolve(dirname(path), to), path);
        },
      );
      // Modules that import symlinkSync by name see the mock only after this call, and the real
      // function again only after the second one.
      syncBuiltinESMExports();
      t.after(() => {
        mock.restore();
        syncBuiltinESMExports();
      });
    }
    await using at = await studio();
    const { projects, root } = at;
    const retitle = (id: string, title: string) => projects.write(id, "project", film(title));
    await retitle("a", "Old");
    // Two people work in the project at once. The former names must last until both have finished,
    // not just the first.
    const first = projects.usePaths("a");
    const second = projects.usePaths("a");
    // The folder goes from "Old" by "New" to "Newer", and the two former names now lead to it.
    // Project "b" asks for "New" next and gets "New 2", because the name is still in use as a
    // link.
    for (const title of ["New", "Newer"]) await retitle("a", title);
    await retitle("b", "New");
    // Goes through the link "Old", so the folder is really made in "Newer". The three files below,
    // written under three names, all end up there.
    await mkdir(join(root, "Old", "docs"), { recursive: true });
    for (const title of ["Old", "New", "Newer"])
      await writeFile(join(root, title, "docs", title), "");
    assert.deepEqual((await readdir(join(root, "Newer", "docs"))).sort(), ["New", "Newer", "Old"]);

    const part = join(root, "Newer", "renders", "film.part");
    beingWritten.add(part);
    // The wanted name is held by the project's own link. While the film is being written the link
    // must go on working, as the file "late" shows; after that it makes way for the real folder.
    await retitle("a", "Old"); // its folder gets that name later, and not the link that has it
    assert.equal(await projects.folderOf("a"), join(root, "Newer"));
    await writeFile(join(root, "Old", "docs", "late"), "");
    beingWritten.delete(part);
    assert.equal(await projects.folderOf("a"), join(root, "Old"));
    first[Symbol.dispose]();
    // Four entries while the second user is at work: the folder "Old", its links "New" and
    // "Newer", and "New 2" of the other project.
    assert.deepEqual((await readdir(root)).sort(), ["New", "New 2", "Newer", "Old"]);
    second[Symbol.dispose]();
    // Disposal returns before the links are gone, so this waits until just the two project folders
    // remain. The four files counted afterwards are the three from above and "late".
    while ((await readdir(root)).length > 2) await sleep(5);
    assert.equal((await readdir(join(root, "Old", "docs"))).length, 4);
  });
}

test("killed while a project that somebody works on gets a new title, nothing is lost or left", async () => {
  await killedAnywhere(
    async () => {
      const at = await studio();
      // Never disposed of, so the killed process leaves its links behind. After the two titles
      // "Old" is a link to "New", and the rename under test has to put the folder where that link
      // is.
      at.projects.usePaths("a");
      for (const title of ["Old", "New"]) await at.projects.write("a", "project", film(title));
      await writeFile(join(at.root, "Old/media/clip.txt"), "clip");
      return at;
    },
    (at) => at.projects.write("a", "project", film("Old")),
    async (at) => {
      await using _ = at;
      const { title } = await opened(at.restart(), "a");
      // Either title will do, but the folder must bear it and be the one entry left: the next run
      // clears away the links.
      assert.deepEqual(await readdir(at.root), [title]);
      await readFile(join(at.root, title, "media/clip.txt"));
    },
  );
});

test("a document is written also while its project gets a new title", async () => {
  await using at = await studio();
  const { projects } = at;
  const inPlace: ProjectFolders["inPlace"] = (id, job) => projects.inPlace(id, job);
  // Any line in the log fails the test, so a write that succeeds after a logged mishap doesn't
  // pass.
  const documents = new ProjectDocuments({ inPlace, trash: async () => {}, log: assert.fail });
  await projects.write("a", "project", film("Trip"));
  const path = String((await documents.create("a", "Script"))?.path);
  for (let step = 0; step < 20; step++) {
    const { version = "" } = (await documents.read("a", path)) ?? {};
    const written = documents.write("a", path, `text ${step}`, version);
    // Each round waits one more microtask, so the new title arrives at another moment of the
    // write. The write must succeed with the version read just before, wherever the folder lies by
    // then.
    for (let i = 0; i < step; i++) await Promise.resolve(); // the new title comes at any moment
    await projects.write("a", "project", film(`Trip ${step}`));
    assert.ok((await written).ok);
  }
});

test("a clock that is set back makes no old checkpoint of the newest", async () => {
  await using at = await studio();
  let now = 0;
  const projects = at.restart({ now: () => now });
  // The clock goes 50, 60, 20, 30. A checkpoint that would be older than the last one is dated one
  // after it, so they are stored at 50, 60, 61 and 62 and keep the order in which they were made.
  const takes = [50, 60, 20, 30].map((take) => ({ take }));
  for (const comp of takes) {
    now = comp.take;
    await projects.write("a", "project", film("Film", { comp }));
    await projects.checkpoint("a", now);
  }
  assert.deepEqual(await projects.checkpoints("a"), takes);
});

test("a damaged timeline opens at its newest checkpoint", async () => {
  await using at = await studio();
  const { projects } = at;
  for (const take of [1, 2, 3]) {
    await projects.write("a", "project", film("Film", { comp: { take } }));
    // The third take gets no checkpoint, so damage to the timeline must lead back to take 2.
    if (take < 3) await projects.checkpoint("a", take);
  }
  assert.deepEqual(await projects.checkpoints("a"), [{ take: 1 }, { take: 2 }]);

  // Compared as bytes below. 0xff can't occur in UTF-8, so a copy made by way of decoded text
  // would differ from the damaged file.
  const damaged = Buffer.from([0x7b, 0xff, 0x00]);
  await writeFile(at.state("a/timeline.json"), damaged);
  assert.deepEqual((await opened(projects, "a")).comp, { take: 2 });
  const names = await readdir(at.state("a"));
  const kept = names.find((name) => name.startsWith("timeline.unreadable-"));
  assert.deepEqual(await readFile(at.state("a", String(kept))), damaged);

  // Without history there is nothing to go back to, so the reader gets the damaged text as it is.
  // It is read twice, yet just one more copy is kept: the same damage isn't set aside again at
  // each reading.
  await rm(at.state("a/history"), { recursive: true });
  await writeFile(at.state("a/timeline.json"), "{ nothing");
  for (const _ of [1, 2]) assert.equal(await projects.read("a", "project"), "{ nothing");
  const keptNow = (await readdir(at.state("a"))).filter((name) => name.includes("unreadable"));
  assert.equal(keptNow.length, names.filter((name) => name.includes("unreadable")).length + 1);
});

test("what can't be read is not taken for gone", async () => {
  await using at = await studio();
  const comp = { semantics: { transcripts: { abc: [{ text: "hello" }] } } };
  await at.projects.write("a", "project", film("Film", { comp }));
  await at.projects.write("b", "project", film("Other"));

  const files = ["project.json", "timeline.json", "transcripts/abc-ba7816bf8f.json"];
  for (const file of files.map((name) => at.state("a", name))) {
    await rename(file, `${file}.away`);
    // Opening it fails with ELOOP and not ENOENT. A store that took every error for absence would
    // create the project anew over the files that are there.
    await symlink(file, file); // a link to itself: there, and unreadable
    // A fresh store each time, so no manifest remembered from an earlier round can hide the error.
    // Writing must fail like reading, while the other project stays listed.
    const next = at.restart();
    await assert.rejects(next.read("a", "project"), { code: "ELOOP" });
    await assert.rejects(next.write("a", "project", film("New", { comp })), { code: "ELOOP" });
    assert.ok((await titles(next)).includes("b: Other"));
    assert.deepEqual((await next.known())?.sort(), ["a", "b"]);
    // Renaming replaces the link itself, so the original file is back for the next round.
    await rename(`${file}.away`, file);
  }
  await writeFile(at.state("b", "project.json"), "{");
  assert.deepEqual((await at.restart().known())?.sort(), ["a", "b"]);
  assert.deepEqual((await opened(at.restart(), "a")).comp, comp);

  // Unlike an unreadable manifest, a damaged one doesn't block a save: the project works again,
  // and the damaged text is kept under another name.
  await writeFile(at.state("a/project.json"), "damaged");
  await at.restart().write("a", "project", film("Film"));
  const names = await readdir(at.state("a"));
  const kept = names.find((name) => name.startsWith("project.kept-"));
  assert.equal(await readFile(at.state("a", String(kept)), "utf8"), "damaged");
});

test("a full disk loses nothing", async (t) => {
  await using disk = await smallDisk(4096);
  if (!disk) return t.skip("no small disk can be mounted here");
  await using at = await studio({ dataRoot: disk.path });
  // The words have three letters, so each text is 300,000 bytes.
  const text = (word: string) => word.repeat(100_000);
  const save = (word: string) => {
    const comp = { semantics: { transcripts: { a: [text(word)] } } };
    return at.projects.write("a", "project", film(word, { comp }));
  };
  const saved = async () =>
    (await opened(at.restart(), "a")).comp.semantics.transcripts.a[0] as string;

  await save("old");
  // With 100,000 bytes free, not even the new text fits. With 400,000 one copy fits and the save
  // fails all the same, so the two rounds break it off at different points.
  for (const freeBytes of [100_000, 400_000]) {
    const { bavail, bsize } = await statfs(disk.path);
    await writeFile(at.state("filler"), Buffer.alloc(bavail * bsize - freeBytes));
    await assert.rejects(save("new"), { code: "ENOSPC" });
    await rm(at.state("filler"));
    // Old or new are both right, but a mixture or a shortened text isn't. The filler goes first so
    // that the opening has room to write.
    assert.ok([text("old"), text("new")].includes(await saved()));
  }
  await save("new");
  assert.ok((await saved()) === text("new"));
});

test("a failure takes back only the media that came since the project was last stored", async () => {
  await using at = await studio();
  const kept = join(at.root, "kept.mp4");
  await mkdir(at.root);
  await writeFile(kept, "film");
  const projects = at.restart({
    // Supplies two media one after the other. The first takes over a second, by which time the
    // book is stored with the media before it; the second swaps the state folder for a plain file,
    // so that storing the book fails.
    async kept(sig) {
      if (sig === "gen:1")
        await sleep(1100); // after a second, the book is stored on the way
      else await rename(at.state("a"), at.state("away"));
      if (sig === "gen:2") await writeFile(at.state("a"), "");
      return { path: kept, name: `${sig.slice(4)}.mp4`, class: "generated" };
    },
  });
  await projects.write("a", "project", film("Film"));
  const localAssets = ["gen:1", "gen:2"].map((sig) => ({ assetId: sig, contentSig: sig }));
  await assert.rejects(projects.write("a", "project", film("Film", { context: { localAssets } })));
  // Each stored book empties the list of files to take back after a failure. So the first medium,
  // which the stored book has, stays, and the second is removed.
  assert.deepEqual(await readdir(join(at.root, "Film/generated")), ["gen 1.mp4"]);
});

/**
 * Null as the last item means that the write is accepted. In the long text "é" takes two bytes: 2
 * ** 23 of them make 16,777,216, exactly the limit, and the two quotes put it over. A count of
 * characters would let it pass.
 */
const refusals: [id: string, part: string, text: string, error: string | null][] = [
  ["a/b", "project", "{}", "invalid project id"],
  ["x".repeat(101), "project", "{}", "invalid project id"],
  ["a", "people", "{}", "invalid project part"],
  ["a", "project", "[]", "a project is an object"],
  ["a", "transcripts", "[]", "transcripts are an object"],
  ["a", "captions", "{}", "captions are a list"],
  ["a", "meta", "3", "meta is an object"],
  ["a", "meta", `"${"é".repeat(2 ** 23)}"`, "project too large"],
  ["a", "meta", "{}", null],
  ["a", "captions", "[]", null],
];
test("only a project's own parts are stored", async () => {
  await using at = await studio();
  for (const [id, part, text, message] of refusals) {
    const written = at.projects.write(id, part, text);
    // The accepted writes leave nothing behind, as the empty list at the end shows: captions
    // aren't stored, and meta alone doesn't make a project.
    await (message ? assert.rejects(written, { message }) : written);
  }
  // An invalid id is answered with null here, whereas reading and writing throw.
  assert.equal(await at.projects.folderOf("../a"), null);
  assert.deepEqual(await at.projects.list(), []);
});
