/*
 * Runs the project store on real folders, links and small disks, and checks that assets keep their
 * identity, notes and clips while files are moved, replaced, lost or copied beneath it. A test
 * builds a studio, saves a list of assets, changes the disk through a shell or node:fs, opens the
 * project again, and compares the asset list, the folders and the manifest. The shell works in the
 * project's "media" folder, so "../generated" is its neighbour. Some tests swap functions of
 * node:fs for ones that fail or wait; named imports see such a swap, and its undoing, only after
 * syncBuiltinESMExports.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import fs, { rename } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { type Asset, makeFilm, studio } from "../../tests/creator.ts";
import { holdOpen } from "../../tests/held-open.ts";
import { until } from "../../tests/processes.ts";
import { smallDisk } from "../../tests/small-disk.ts";
import { disks } from "./media/reach-file.ts";
import { transcriptAt } from "./project-media/asset-notes.ts";
import { createPanel } from "./project-panel.ts";

/**
 * Joins id and label, so that one comparison shows both which asset it is and what its file is
 * called now; the order of the list counts too.
 */
const names = (assets: Asset[]) => assets.map(({ assetId, label }) => `${assetId}: ${label}`);

test("assets and their notes follow files that change names and places", async () => {
  const at = studio();
  const films = [await at.film("red"), await at.film("green"), await at.film("blue")];
  await at.save(films);
  assert.deepEqual(at.files(), ["blue.mp4", "green.mp4", "red.mp4"]);
  // Each film gets its own index as its shots: red [0], green [1], blue [2]. The later check can
  // thus tell whose note went where.
  for (const [i, { contentSig }] of films.entries()) await at.projects.noteShots(contentSig, [i]);
  // Lies beside the notes and is named much like red's, "red.mp4.json". It must still be there
  // after that note has moved away.
  writeFileSync(join(at.state, "assets/media/red.mp4.pointer.json"), "{}");

  // The names move in a ring: blue becomes c, green becomes blue, and red becomes green inside
  // "Day". Two of the new names belonged to another film a moment ago, so matching files to assets
  // by name alone would swap them.
  at.shell("mv blue.mp4 c.mp4; mv green.mp4 blue.mp4; mkdir Day; mv red.mp4 Day/green.mp4");
  // This look comes before the first open and already has to know the moved files as old ones:
  // nothing may be reported as added.
  assert.equal((await at.projects.groups("trip"))?.added, undefined);
  const opened = await at.open();
  assert.deepEqual(names(opened), ["red: green.mp4", "green: blue.mp4", "blue: c.mp4"]);
  // Green lies at "blue.mp4" by now, and its note may still lie under the former name. The later
  // write has to win over the moved note, so green ends with [7] and not with its first [1].
  await at.projects.noteShots(String(films[1]?.contentSig), [7]); // before its note has moved
  await at.noted("media/Day/green.mp4");
  // The notes may follow after the open has returned, hence the wait until the old place is empty
  // before the notes are read.
  await until(() => !existsSync(join(at.state, "assets/media/red.mp4.json")));
  const shots = ["Day/green.mp4", "blue.mp4", "c.mp4"].map((name) => at.note(`media/${name}`));
  assert.deepEqual(
    shots.map(({ assetId, analysis }) => [assetId, analysis.shots]),
    [
      ["red", [0]],
      ["green", [7]],
      ["blue", [2]],
    ],
  );
  assert.equal(shots[0].media.video.width, 64);
  assert.ok(existsSync(join(at.state, "assets/media/red.mp4.pointer.json")));

  // Now two known names are exchanged through a passing third one. No name is new and none is
  // missing, so only what the links themselves are can tell green from blue.
  at.shell("mv blue.mp4 x.mp4; mv c.mp4 blue.mp4; mv x.mp4 c.mp4");
  assert.deepEqual(names(await at.open()), ["red: green.mp4", "green: c.mp4", "blue: blue.mp4"]);
});

test("an asset follows its link also when that was aimed later at a file inside the project", async () => {
  const at = studio();
  await at.save([await at.film("red")]);
  await at.noted("media/red.mp4");
  await sleep(1100); // the new link is evidently younger than its asset
  // The original moves into the project's own folder, next to "media". Registering its new path is
  // what lets the next open aim the link there.
  at.shell(`mkdir ../edit; mv '${at.own}/red.mp4' ../edit`);
  await at.registry.register(join(at.folder, "edit/red.mp4"));
  await at.open();
  // Inside the project the link is relative, so it goes on working when the whole folder is moved
  // or gets another title.
  assert.equal(readlinkSync(join(at.folder, "media/red.mp4")), "../edit/red.mp4");
  // One level deeper "../edit/red.mp4" would mean "media/edit/red.mp4", which doesn't exist. The
  // existsSync below follows the link, so it holds only if the open has aimed the link anew.
  at.shell("mkdir Day; mv red.mp4 Day/sea.mp4");
  assert.deepEqual(names(await at.open()), ["red: sea.mp4"]);
  assert.ok(existsSync(join(at.folder, "media/Day/sea.mp4")));
});

test("what was generated stays the same asset under another name, and in a media group", async () => {
  const at = studio();
  const films = [await at.keep("gen:1"), await at.keep("gen:2")];
  await at.save(films, { clips: films });
  at.shell(
    'mkdir Day; mv "../generated/gen 1.mp4" ../generated/sea.mp4; mv "../generated/gen 2.mp4" Day',
  );
  // The first file has a new name, which becomes the label. The second only changed its folder, so
  // its label stays "gen:2" although the file is called "gen 2.mp4".
  assert.deepEqual(names(await at.open()), ["gen:1: sea.mp4", "gen:2: gen:2"]);
  // Once it lies in "media", a generated file is entered as a copy: the kind follows the top
  // folder, while the asset's id stays.
  assert.deepEqual(
    at.manifest().media.map((entry: { path: string; kind: string }) => [entry.path, entry.kind]),
    [
      ["generated/sea.mp4", "generated"],
      ["media/Day/gen 2.mp4", "copy"],
    ],
  );
});

test("a clip keeps what an agent made when another computer's file of that name comes", async () => {
  const at = studio();
  await at.save([]);
  const made = join(at.folder, "generated");
  mkdirSync(made);
  makeFilm(join(made, "take.mp4"), "red");
  // Files in "generated" have to be older than APP_SETTLED_MS, ten seconds, to count as finished.
  // The date an hour back lets the very next open take the film up.
  at.shell("touch -d '1 hour ago' ../generated/take.mp4");
  const [take] = await at.open();
  await at.save([take], { clips: [{ assetId: take?.assetId }] });

  makeFilm(join(at.own, "take.mp4"), "blue");
  // The agent's film gives up its name and another film takes it, as when a sync program settles a
  // conflict. The path says "same file", the content says otherwise.
  at.shell(`
    touch -d '1 hour ago' '${at.own}/take.mp4'
    cd ../generated; mv take.mp4 'take (conflict).mp4'; mv '${at.own}/take.mp4' .`);
  const [other, ...others] = await at.open();
  assert.equal(other?.label, "take.mp4");
  assert.deepEqual(names(others), [`${take?.assetId}: take (conflict).mp4`]);
  // Nothing took the place of the clip's asset, as its own file is still there under another name;
  // an entry here would turn the clip to the foreign film.
  assert.equal(at.manifest().replaced, undefined);
});

for (const where of ["outside", "inside"]) {
  test(`clips go on with films that are rendered anew in turn, also where copies of the former ones lie ${where} the project`, async () => {
    const at = studio();
    // Outside, the project holds links to films that lie elsewhere. Inside, it starts empty and
    // the films are made right in "media".
    await at.save(where === "outside" ? [await at.film("red"), await at.film("blue")] : []);
    const renders = where === "outside" ? at.own : join(at.folder, "media");
    const [first, second] = [join(renders, "red.mp4"), join(renders, "blue.mp4")];
    if (where === "inside")
      for (const color of ["red", "blue"]) makeFilm(join(renders, `${color}.mp4`), color);
    const clips = await at.open();
    // The clips stay those of the first open throughout, so they go on naming the first ids while
    // the list moves on. That forces the manifest to remember which asset stands in for which.
    const look = async () => at.save(await at.open(), { clips });
    // Cuts the film down to its first 36 bytes, like a render that has only begun, and dates it
    // back a minute so that it passes for settled. The next look therefore meets a broken film
    // under the known name.
    const begin = (film: string) =>
      at.shell(
        `head -c 36 '${film}' > ../begun; cat ../begun > '${film}'; touch -d '1 minute ago' '${film}'`,
      );
    await look();

    // A second blue film now lies beside "blue.mp4". When that one is rendered anew, its clips
    // must go on with the path and not turn to this lookalike.
    makeFilm(join(renders, "blue, first version.mp4"), "blue");
    begin(first);
    await look();
    makeFilm(first, "green");
    begin(second);
    await look();
    makeFilm(second, "yellow");
    await look();

    // Each clip is looked up in one step only. If red went to the half-written file and that one
    // to green, the manifest has to say red to green directly, or the lookup would end at an asset
    // that is no longer listed.
    const heirs = new Map<string, string>();
    for (const { from, to } of at.manifest().replaced) heirs.set(from, to);
    const listed = await at.open();
    for (const { assetId, label } of clips) {
      const shown = listed.find((one) => one.assetId === heirs.get(assetId));
      const { contentSig } = await at.registry.register(join(renders, label));
      assert.equal(shown?.contentSig, contentSig);
    }
  });
}

/**
 * Each row has the rest of the test's name, the length of the new green film, and whether the
 * clips go on with the new folder. With 1 both new films match the former lengths; with 2 only
 * "red.mp4" does, and one match isn't enough.
 */
const folders: [what: string, seconds: number, isTaken: boolean][] = [
  [
    "go on with the graded films where their folder took the place of the former, which is kept",
    1,
    true,
  ],
  [
    "keep their films where the next shoot has the names, also if one film of it is as long",
    2,
    false,
  ],
];
for (const [what, seconds, isTaken] of folders) {
  test(`clips ${what}`, async () => {
    const at = studio();
    const folder = join(at.own, "Ceremony");
    mkdirSync(folder);
    const films = ["red", "green"].map((color) => ({ assetId: color, label: `${color}.mp4` }));
    const listed: Asset[] = [];
    for (const film of films) {
      const path = join(folder, film.label);
      makeFilm(path, film.assetId);
      const { contentSig = "" } = await at.registry.register(path);
      listed.push({ ...film, contentSig });
    }
    await at.save(listed);
    await sleep(1100); // the clocks of disks are coarse
    // The project's links still name paths in "Ceremony". Soon other films lie at exactly these
    // paths, while the former ones go on in "Ceremony ungraded".
    await rename(folder, `${folder} ungraded`);
    mkdirSync(folder);
    makeFilm(join(folder, "red.mp4"), "orange");
    makeFilm(join(folder, "green.mp4"), "lime", seconds);
    await at.open();
    // A film may be shown as offline until it has been reached, so the panel is asked until none
    // is. An empty list would end the wait as well, but then the comparison below fails.
    const shown = await until(async () => {
      const { files = [] } = (await createPanel(at.projects).panel("trip")) ?? {};
      return files.every(({ offline }) => !offline) ? files : null;
    });
    const now = isTaken ? folder : `${folder} ungraded`;
    const expected = await Promise.all(
      ["green.mp4", "red.mp4"].map((name) => at.registry.register(join(now, name))),
    );
    const sigs = expected.map(({ contentSig }) => contentSig);
    // Both sides are sorted, since only the contents matter here and not the order in which the
    // panel gives them.
    assert.deepEqual(shown.map(({ sig }) => sig).sort(), sigs.sort());
  });
}

test("what the creator removed stays so when the library is copied to another disk", async () => {
  const at = studio();
  await at.save([]);
  for (const color of ["red", "blue"]) makeFilm(join(at.folder, "media", `${color}.mp4`), color);
  at.shell("touch -d '1 hour ago' *.mp4");
  const films = await at.open();
  await at.save(films);
  const [left] = films;
  // The other film leaves the list while its file stays in "media". The project has to remember
  // that, or the file would look like a new one at the next open.
  await at.save([left]);
  await sleep(1100); // the copies are evidently younger
  // The flag -a keeps the dates, but every copied file gets a new inode. What was removed must be
  // recognised without the inode noted for it.
  at.shell(`cp -a '${at.root}' '${at.root} 2'; rm -r '${at.root}'; mv '${at.root} 2' '${at.root}'`);
  assert.deepEqual(await at.open(), [left]);
  assert.equal(at.files().length, 2);
});

test("films that are linked stay in the project when its folder is copied without links", async () => {
  const at = studio();
  const films = [await at.film("red"), await at.film("blue")];
  await at.save(films);
  at.shell("mkdir Day; mv red.mp4 Day");
  await at.open();
  const copy = `cp -a '${at.root}' '${at.root} 2'; rm -r '${at.root}'; mv '${at.root} 2' '${at.root}'`;
  // All links vanish at once, as when a folder is copied by something that can't carry links, and
  // blue's original goes too. That isn't the creator removing films, so the open has to make the
  // links again, each in its group.
  at.shell(`${copy}; find '${at.root}' -type l -delete; rm '${at.own}/blue.mp4'`);
  assert.deepEqual(await at.open(), films);
  assert.deepEqual(at.files("media/Day"), ["red.mp4"]);
  assert.deepEqual(at.files(), ["Day", "blue.mp4"]); // its original may come back
  // This time a single link is deleted in a folder that is otherwise intact. That counts as a
  // removal, so blue leaves the list.
  at.shell("rm blue.mp4");
  assert.deepEqual(names(await at.open()), ["red: red.mp4"]);
});

test("files that come, go and change are assets that come, go and change", async () => {
  const at = studio();
  const red = await at.film("red");
  await at.save([red]);

  const drop = (name: string, color: string) => makeFilm(join(at.folder, "media", name), color);
  drop("lake.mp4", "blue");
  at.shell("touch -d '2 hours' lake.mp4"); // a camera whose clock is wrong
  // The date lies in the future, so the file's age comes out negative. It has to be listed all the
  // same, not wait two hours until it counts as settled.
  const [lake] = await at.open();
  assert.deepEqual(names(await at.open()), [`${lake?.assetId}: lake.mp4`, "red: red.mp4"]);

  await at.save([lake, red], { clips: [{ assetId: "red" }, { assetId: lake?.assetId }] });
  await sleep(1100); // as old as its inode may be when another file gets it
  makeFilm(join(at.own, "hills.mp4"), "green");
  // Puts another film on the lake's freed inode. The lake is kept aside with its date, its file
  // deleted, and copies of the hills are made until one gets that inode; the failed tries stay
  // meanwhile, so that their inodes are taken. With an equal inode, only the other traits show
  // that this is a different file. If none of the 99 hits, the last one is used.
  at.shell(`
    inode=$(stat -c %i lake.mp4); cp -p lake.mp4 ../../lake; rm lake.mp4
    for n in {1..99}; do
      cp -p "${at.own}/hills.mp4" try$n
      [ $(stat -c %i try$n) != $inode ] || break
    done
    mv try$n hills.mp4; rm -f try*`);
  const [hills, ...others] = await at.open();
  assert.equal(hills?.label, "hills.mp4");
  assert.notEqual(hills?.assetId, lake?.assetId);
  assert.deepEqual(names(others), ["red: red.mp4"]);
  assert.equal(at.manifest().replaced, undefined); // it doesn't take the lake's place

  // The lake comes back with the same content and name, but its asset is gone from the list by
  // now. It gets a new id, and the pair in "replaced" leads the clip that still names the old one
  // to it.
  at.shell("mv ../../lake lake.mp4");
  const [back] = await at.open();
  assert.equal(back?.label, "lake.mp4");
  assert.notEqual(back?.assetId, lake?.assetId);
  const isBack = { from: lake?.assetId, to: back?.assetId };
  assert.deepEqual(at.manifest().replaced, [isBack]);

  drop("take 2.mp4", "yellow");
  // Moving a file over a link replaces the link itself, not the original it leads to. So "red.mp4"
  // is now a file of the project, and a new asset takes over from "red".
  at.shell("mv 'take 2.mp4' red.mp4");
  const [next] = await at.open();
  assert.equal(next?.label, "red.mp4");
  assert.deepEqual(at.manifest().replaced, [isBack, { from: "red", to: next?.assetId }]);
  // The saved clip names the new id, so no clip needs the two pairs any more and both leave the
  // manifest.
  await at.save(await at.open(), { clips: [{ assetId: next?.assetId }] });
  assert.equal(at.manifest().replaced, undefined);
});

test("films that lie in a new project's folder are listed although it has no list yet", async () => {
  const at = studio();
  // The document has no "context", thus no list of assets at all. That must not be read as an
  // empty list from which the creator removed everything.
  await at.projects.write("trip", "project", JSON.stringify({ title: "Trip", comp: {} }));
  mkdirSync(join(at.folder, "media"), { recursive: true });
  makeFilm(join(at.folder, "media", "lake.mp4"), "blue");
  assert.deepEqual(
    (await at.open()).map(({ label }) => label),
    ["lake.mp4"],
  );
});

test("a project opens while one of its new films is fetched from a cloud, and lists that when it is there", async (t) => {
  const at = studio();
  await at.save([]);
  makeFilm(join(at.folder, "media/lake.mp4"), "blue");
  at.shell("truncate -s 1M cloud.mp4; touch -d '1 minute ago' cloud.mp4"); // takes no room on the disk
  const fetched = Promise.withResolvers<void>();
  const { register } = at.registry;
  // Only the cloud's film has to wait; others go straight through. The real method was taken off
  // its object, so it needs the registry handed back as its "this".
  t.mock.method(at.registry, "register", async (path: string) => {
    if (path.endsWith("cloud.mp4")) await fetched.promise;
    return register.call(at.registry, path);
  });
  const labels = async () => (await at.open()).map(({ label }) => label);
  assert.deepEqual(await labels(), ["lake.mp4"]);
  // The listener has to be there before the film is let go. The other way round, "known" could be
  // emitted first and the test would wait forever.
  const heard = once(at.projects, "known");
  fetched.resolve();
  await heard;
  assert.deepEqual(await labels(), ["cloud.mp4", "lake.mp4"]);
});

test("a film that grows while a page hears of it is listed once", async () => {
  const at = studio();
  await at.save([]);
  const write = (color: string) => {
    makeFilm(join(at.folder, "media/lake.mp4"), color);
    at.shell("touch -d '1 minute ago' lake.mp4");
  };
  write("blue");
  // The page learns of the blue state here and would save that asset, though the file goes on
  // changing before it does so.
  const { added = [] } = (await at.projects.groups("trip")) ?? {};
  assert.equal(added.length, 1);
  write("green");
  const listed = await at.open();
  // The page saves both what it heard first and what the open gave it. The two stand for one file,
  // so only the asset of its present content may remain.
  await at.save([...added, ...listed]);
  const [lake, ...others] = await at.open();
  assert.notEqual(lake?.assetId, added[0]?.assetId);
  assert.deepEqual(names(others), []);
});

test("a film that is moved while the folder is looked at stays the same", async (t) => {
  const at = studio();
  const films = [await at.film("red"), await at.film("blue")];
  await at.save(films);
  at.shell(`touch -d '2 minutes ago' "${at.own}/blue.mp4"`); // so that it is read again
  const { register } = at.registry;
  // The first call moves red in the middle of the open, when its old place may already have been
  // read, and then takes itself out. The count of one below proves that the move really happened
  // during that look.
  const { mock } = t.mock.method(at.registry, "register", (path: string) => {
    at.shell("mkdir -p Day; mv red.mp4 Day");
    mock.restore();
    return register.call(at.registry, path);
  });
  await at.open();
  assert.deepEqual([mock.callCount(), at.files("media/Day")], [1, ["red.mp4"]]);
  // What the first open returned is left open, as red was on its way then. The second one has to
  // find both films with their old ids.
  assert.deepEqual(await at.open(), films);
});

test("a project whose disk is away keeps everything until it is back", async () => {
  const at = studio();
  await at.save([await at.film("red")]);
  makeFilm(join(at.folder, "media", "lake.mp4"), "blue");
  await at.open();
  const assets = await at.open();
  const before = at.manifest();

  // Renaming the root makes all projects' folders vanish at once, as when a disk is unplugged.
  // Opening and saving go on; only what needs the folder itself, such as a new group, is refused.
  await rename(at.root, `${at.root} away`);
  assert.deepEqual(await at.open(), assets);
  await at.save(assets.toReversed());
  await assert.rejects(at.projects.createGroup("trip", "Day"), /disk is away/);
  // The save during the absence must neither change the manifest nor make the root again, or an
  // empty folder would stand where the disk belongs.
  assert.deepEqual([at.manifest(), existsSync(at.root)], [before, false]);
  await rename(`${at.root} away`, at.root);
  assert.deepEqual(await at.open(), assets.toReversed());

  // Now the root is there and only this project's folder is gone. Links can be made again, so
  // "red.mp4" returns. The lake lay in the folder itself, so it stays listed without a file, and
  // the former book is kept beside the new one.
  await rename(at.folder, join(at.own, "taken out"));
  assert.deepEqual(await at.open(), assets.toReversed());
  assert.deepEqual(at.files(), ["red.mp4"]);
  const kept = readdirSync(at.state).find((name) => name.startsWith("project.kept-"));
  assert.deepEqual(JSON.parse(readFileSync(join(at.state, String(kept)), "utf8")), before);

  rmSync(at.folder, { recursive: true });
  mkdirSync(at.folder); // where a disk was, its empty folder stays
  assert.deepEqual(await at.open(), assets.toReversed());
  assert.deepEqual(at.files(), ["red.mp4"]);
});

test("on a full disk nothing goes to the trash, and the creator hears that it is full", async (t) => {
  const at = studio();
  await at.save([await at.keep("gen:made")]);
  writeFileSync(join(at.own, "data"), ""); // where the trash would be made
  const full = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  // The trash folder can't be made, and the error says the disk is full. The file must then stay
  // where it is rather than be deleted outright.
  const { mock } = t.mock.method(fs, "mkdir", () => Promise.reject(full));
  syncBuiltinESMExports();
  const trashed = createPanel(at.projects).trashFiles("trip", ["generated/gen made.mp4"]);
  // Given an error to compare with, assert.rejects checks message and code. So the cause has to
  // reach the caller as it is, not wrapped in another error.
  await assert.rejects(trashed, full);
  mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual(at.files("generated"), ["gen made.mp4"]);
});

test("work is saved while the network with the projects' disk has failed", async (t) => {
  const at = studio();
  const red = await at.film("red");
  await at.save([red]);
  const { lstat, stat, realpath, readdir } = fs;
  // Only paths below the projects' root fail. The app's own state lies elsewhere, which is why the
  // timeline can still be written.
  const silent = (path: string) => String(path).startsWith(at.root);
  const failed = () => Promise.reject(Object.assign(new Error("no answer"), { code: "EIO" }));
  const mocks = Object.entries({ lstat, stat, realpath, readdir }).map(([name, call]) =>
    t.mock.method(fs, name as "stat", (path: string, ...rest: []) =>
      silent(path) ? failed() : (call as typeof stat)(path, ...rest),
    ),
  );
  syncBuiltinESMExports();
  await at.save([red], { take: 2 });
  assert.equal((await at.projects.list()).length, 1);
  for (const { mock } of mocks) mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual(await at.open(), [red]);
  assert.deepEqual(JSON.parse(readFileSync(join(at.state, "timeline.json"), "utf8")).comp.take, 2);
});

test("work is saved while a disk with linked films doesn't answer, and those of others are there", async (t) => {
  const at = studio();
  const films = [await at.film("red"), await at.film("blue")];
  // The two originals need different folders, so that one of them can be silent while the other
  // answers; blue must not count as offline because of red.
  const other = join(at.own, "Other disk");
  mkdirSync(other);
  await rename(join(at.own, "blue.mp4"), join(other, "blue.mp4"));
  await at.registry.register(join(other, "blue.mp4"));
  await at.save(films);
  const { stat } = fs;
  const waits = (path: string) => /red\.mp4$/.test(String(path));
  const answers = Promise.withResolvers<void>();
  const { mock } = t.mock.method(fs, "stat", async (path: string, ...rest: []) => {
    if (waits(path)) await answers.promise;
    return stat(path, ...rest);
  });
  syncBuiltinESMExports();
  const offline = async () => {
    const { files = [] } = (await createPanel(at.projects).panel("trip")) ?? {};
    return files.filter((file) => file.offline).map(({ name }) => name);
  };
  // Red's original is not answering at this moment. The save has to end anyway, or the test would
  // hang here, because "answers" is resolved only further down.
  await at.save(films, { take: 2 });
  assert.deepEqual(await at.open(), films);
  assert.deepEqual(await offline(), ["red.mp4"]);
  const answered = once(disks, "answered");
  answers.resolve();
  await answered;
  assert.deepEqual(await offline(), []);
  mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual([await at.open(), at.files()], [films, ["blue.mp4", "red.mp4"]]);
});

for (const isLinked of [false, true]) {
  const whose = isLinked ? "a disk that one project's folder leads to" : "the projects' disk";
  test(`while ${whose} doesn't answer, what needs it fails and holds up no save`, async (t) => {
    const at = studio();
    await at.save([]);
    // Three levels up from "media" is the root. The project's folder moves to "Archive" there, and
    // a link in its old place leads to it, so just this one project depends on the other disk.
    if (isLinked) at.shell("cd ../../..; mv Tavren/Trip Archive; ln -s ../Archive Tavren/Trip");
    const { stat, lstat, readdir, realpath } = fs;
    const answers = Promise.withResolvers<void>();
    const mocks = Object.entries({ stat, lstat, readdir, realpath }).map(([name, call]) => {
      // Reading the link itself with lstat needs only the disk it lies on, so that call answers at
      // once. With the slash added, only paths behind the link wait. The other three calls follow
      // the link, so for them its own path waits too.
      const ofLink = name === "lstat" ? join(at.folder, "/") : at.folder;
      const disk = isLinked ? ofLink : at.root;
      return t.mock.method(fs, name as "stat", async (path: string, ...rest: []) => {
        if (String(path).startsWith(disk)) await answers.promise;
        return (call as typeof stat)(path, ...rest);
      });
    });
    syncBuiltinESMExports();
    const make = () => at.projects.write("new", "project", '{"title":"New","comp":{}}');
    const documents = () => at.projects.inPlace("trip", (folder) => fs.readdir(folder));
    const groups = () => at.projects.groups("trip");
    // A new project needs the projects' disk but not the one that "Trip" leads to. So making one
    // is expected to fail only where the whole root is silent.
    for (const job of [documents, groups, ...(isLinked ? [] : [make])]) {
      await assert.rejects(job(), /connect it, then try again/);
    }
    await at.save([], { take: 2 });
    assert.equal((await at.projects.list()).length, 1);
    answers.resolve();
    await once(disks, "answered");
    // Works now in both cases. Where it was refused before, that attempt must have left nothing
    // behind: a second folder for the same title would show in the list below.
    await make();
    for (const { mock } of mocks) mock.restore();
    syncBuiltinESMExports();
    assert.deepEqual(readdirSync(join(at.root, "Tavren")), ["New", "Trip"]);
  });
}

test("a damaged timeline takes nothing along that is newer than its last kept version", async () => {
  const at = studio();
  const red = await at.film("red");
  await at.save([red], { take: 1 });
  // The kept version knows red alone. The lake, the generated film and the transcript all come
  // later, so going back to it must not treat them as files nobody wants.
  await at.projects.checkpoint("trip", 1);
  makeFilm(join(at.folder, "media", "lake.mp4"), "blue");
  const [lake] = await at.open();
  const made = await at.keep("gen:made");
  const said = { semantics: { transcripts: { red: [{ text: "newer" }] } } };
  await at.save([lake, red, made], said);
  at.shell("touch -d '1 minute ago' '../generated/gen made.mp4'");

  writeFileSync(join(at.state, "timeline.json"), "damaged");
  // The second round matters as much as the first: files that survive the fallback could still be
  // cleared away by the next look, once the older version has become the current one.
  for (const _ of [1, 2]) {
    const labels = (await at.open()).map(({ label }) => label);
    assert.deepEqual(labels.sort(), ["gen made.mp4", "lake.mp4", "red.mp4"]);
  }
  assert.deepEqual(
    [at.files(), at.files("generated")],
    [["lake.mp4", "red.mp4"], ["gen made.mp4"]],
  );
  // The newer transcript doesn't belong to the restored version. It is set aside under a name of
  // its own instead of being overwritten.
  const aside = readdirSync(at.state).find((name) => name.startsWith("transcripts.unreadable-"));
  const [transcript = ""] = readdirSync(join(at.state, String(aside)));
  assert.match(readFileSync(join(at.state, String(aside), transcript), "utf8"), /newer/);
});

test("a group on a disk that is away keeps its assets", async () => {
  const at = studio();
  await at.save([]);
  at.shell("mkdir Day");
  makeFilm(join(at.folder, "media/Day/lake.mp4"), "blue");
  const assets = await at.open();
  // "Day" becomes a link to a folder elsewhere, and then its target disappears. A link that leads
  // nowhere means the disk is away, so the lake stays listed. Only when "Day" itself is gone, in
  // the last step, do its assets go.
  at.shell("mv Day ../../disk; ln -s ../../disk Day");
  assert.deepEqual(await at.open(), assets);
  at.shell("mv ../../disk ../../away");
  assert.deepEqual(await at.open(), assets);
  at.shell("rm Day; mv ../../away Day");
  assert.deepEqual(await at.open(), assets);
  at.shell("rm -r Day");
  assert.deepEqual(await at.open(), []);
});

test("a link follows an original that was moved", async () => {
  const at = studio();
  const red = await at.film("red");
  await at.save([red]);
  // Each row has the original's next place and whether the link should follow it there. In the
  // second round the link goes on naming "moved.mp4", the place before, although the file has left
  // it.
  const originals: [path: string, leadsThere: boolean][] = [
    ["moved.mp4", true],
    ["Tavren/of the system.mp4", false],
  ];
  let last = join(at.own, "red.mp4");
  for (const [path, leadsThere] of originals) {
    const next = join(at.own, path);
    await rename(last, next);
    await at.registry.register(next);
    await at.save([red]);
    assert.deepEqual(at.files(), ["red.mp4"]);
    assert.equal(readlinkSync(join(at.folder, "media/red.mp4")), leadsThere ? next : last);
    last = next;
  }
});

test("a film that was linked on a camera's card is away when the card has been used again", async (t) => {
  await using card = await smallDisk(1024);
  if (!card) return t.skip("no card can be mounted here");
  // The same steps run once on a mounted card and once in an ordinary folder with a card's layout.
  // Only the real card makes the outcome "away" instead of "replaced".
  for (const isCard of [true, false]) {
    const at = studio();
    const recordings = join(isCard ? card.path : at.own, "DCIM/100MEDIA");
    const recorded = join(recordings, "C0001.MP4");
    mkdirSync(recordings, { recursive: true });
    makeFilm(recorded, "red");
    const { contentSig = "" } = await at.registry.register(recorded);
    const red = { assetId: "red", contentSig, label: "C0001.MP4" };
    const clips = { clips: [{ assetId: "red", locator: { localSig: contentSig } }] };
    await at.save([red], clips);

    const archived = join(at.own, "archived.mp4");
    // The creator archives the film, and then the card's numbering starts again: another film lies
    // at the very path that the project's link names.
    cpSync(recorded, archived, { preserveTimestamps: true });
    rmSync(recorded);
    makeFilm(recorded, "blue");
    at.shell(`touch -d '1 hour ago' '${recorded}'`);
    const panel = createPanel(at.projects);
    if (!isCard) {
      // In a copy of a card it is the creator who changes a film, and clips go on with that.
      const { files, removed, replaced } = (await panel.panel("trip")) ?? {};
      assert.deepEqual([files?.[0]?.offline, removed], [false, ["red"]]);
      assert.deepEqual(replaced, [{ from: "red", to: files?.[0]?.assetId }]);
      continue;
    }
    // Looks twice, since the first look must not note anything that makes the second one take the
    // new recording for red.
    for (let look = 0; look < 2; look++) {
      const shown = await panel.panel("trip");
      const [film] = shown?.files ?? [];
      assert.deepEqual([film?.assetId, film?.offline], ["red", true]);
      assert.deepEqual([shown?.removed, shown?.replaced], [undefined, undefined]);
      assert.deepEqual(names(await at.open()), ["red: C0001.MP4"]);
    }
    // Registering the archived copy makes a second place for red's content known, and the next
    // open aims the link there.
    await at.registry.register(archived);
    await at.open();
    assert.equal(readlinkSync(join(at.folder, "media/C0001.MP4")), archived);
  }
});

test("a project that is removed takes no film of another one along", async () => {
  const at = studio();
  await at.save([]);
  makeFilm(join(at.folder, "media", "lake.mp4"), "blue");
  const localAssets = await at.open();
  const save = (id: string, title: string) =>
    at.projects.write(id, "project", JSON.stringify({ title, comp: {}, context: { localAssets } }));
  await save("second", "Second");
  await save("trip", "First"); // now the second one's link leads nowhere
  await save("third", "Third");
  await save("fourth", "Fourth");
  // Both go at once, while the other two projects share the film with them. The only real file lay
  // in "trip", so it has to pass to those that remain.
  await Promise.all([at.projects.remove("trip"), at.projects.remove("fourth")]);
  for (const [id, title] of Object.entries({ second: "Second", third: "Third" })) {
    // statSync follows links, so a size above zero shows that a film is really reached and not
    // just that a link is left.
    assert.ok(statSync(join(at.root, "Tavren", title, "media/lake.mp4")).size > 0);
    const { context } = JSON.parse(String(await at.projects.read(id, "project")));
    assert.deepEqual(context.localAssets, localAssets);
  }
});

test("what is tidied away stays where a project links to it", async () => {
  const at = studio();
  const panel = createPanel(at.projects);
  await at.save([]);
  at.shell("mkdir Day ../generated");
  const films = {
    "media/lake.mp4": "blue",
    "media/Day/sun.mp4": "red",
    "generated/moon.mp4": "gray",
  };
  for (const [path, color] of Object.entries(films)) makeFilm(join(at.folder, path), color);
  const localAssets = await at.open();
  await at.save(localAssets);
  const next = { title: "Next", comp: {}, context: { localAssets } };
  await at.projects.write("next", "project", JSON.stringify(next));
  // A link within the same project depends on the lake as well, so not only other projects have to
  // be asked who still needs a file.
  at.shell("ln -s lake.mp4 again.mp4");
  await at.save(await at.open());

  await panel.trashFiles("trip", ["media/lake.mp4"]);
  await at.projects.removeGroup("trip", "Day");
  await panel.removeFiles("trip", ["generated/moon.mp4"], []);
  // Emptying the trash shows that no link leads into it. If the films had merely been moved there
  // and the links aimed at them, they would break now.
  rmSync(join(at.own, "data/Trash"), { recursive: true });
  assert.deepEqual([at.files(), at.files("generated")], [["again.mp4"], []]);
  assert.ok(statSync(join(at.folder, "media/again.mp4")).size > 0);
  const inNext = (name: string) => statSync(join(at.root, "Tavren/Next/media", name)).size > 0;
  assert.deepEqual(["lake.mp4", "sun.mp4", "moon.mp4"].map(inNext), [true, true, true]);
  assert.equal(
    JSON.parse(String(await at.projects.read("next", "project"))).context.localAssets.length,
    3,
  );
});

test("files that the editor doesn't take up leave the book, and those it placed the folder", async (t) => {
  const clock = Date.now;
  let laterMs = 0;
  t.mock.method(Date, "now", () => clock() + laterMs);
  const at = studio();
  await at.save([]);
  const { contentSig: sig } = await at.film("red");
  const placed = { assetId: "red", sig, label: "red", group: "Day" };
  await at.projects.placeMedia("trip", [placed]);
  makeFilm(join(at.folder, "media", "lake.mp4"), "blue");
  const found = await at.projects.groups("trip");
  // The limit is UNCONFIRMED_MS, 60 seconds. After 30 both files are still in the book; after 61
  // both have left it, and the placed red has left the folder too.
  for (const [seconds, files, assets] of [
    [30, ["red.mp4"], 2],
    [61, [], 0],
  ] as const) {
    laterMs = seconds * 1000;
    await at.save([]);
    assert.deepEqual(at.files("media/Day"), files);
    assert.equal(at.manifest().media.length, assets);
  }
  // The lake is the creator's own file, so it was only taken out of the book. It is found again as
  // a new one, hence with another id.
  const [lake] = await at.open();
  assert.equal(lake?.label, "lake.mp4");
  assert.notEqual(lake?.assetId, found?.added?.[0]?.assetId);
});

test("a full disk keeps away what doesn't fit, and nothing else", async (t) => {
  await using disk = await smallDisk(2048);
  if (!disk) return t.skip("no small disk can be mounted here");
  const at = studio({ videos: disk.path });
  const red = await at.film("red");
  const [small, large] = [await at.keep("gen:small"), await at.keep("gen:large", 3_000_000)];
  for (const round of [1, 2]) {
    // The error tells of the film that didn't fit, yet the round number is stored and the small
    // film lands. The second round shows that a repeated save meets the same state and not a
    // half-written file.
    await assert.rejects(at.save([red, small, large], { round }), { code: "ENOSPC" });
    const { comp } = JSON.parse(String(await at.projects.read("trip", "project")));
    assert.deepEqual(comp, { round });
    assert.deepEqual(at.files(), ["red.mp4"]);
    assert.deepEqual(at.files("generated"), ["gen small.mp4"]);
  }
  // With more room, the next save brings the large film in without any further request.
  execFileSync("mount", ["-o", "remount,size=8m", disk.path]);
  await at.save([red, small, large]);
  assert.deepEqual(at.files("generated"), ["gen large.mp4", "gen small.mp4"]);
  await at.noted("generated/gen large.mp4");
});

test("media that can't be noted in the book don't stay behind", async (t) => {
  await using disk = await smallDisk(1024);
  if (!disk) return t.skip("no small disk can be mounted here");
  const at = studio({ stateDisk: disk.path });
  await at.save([]);
  const red = await at.film("red");
  const filler = join(disk.path, "filler");
  // The write is meant to fail: the part that did fit stays and uses up the disk with the app's
  // state, while the one with the projects has room.
  assert.throws(() => writeFileSync(filler, Buffer.alloc(2 ** 20)), { code: "ENOSPC" });
  for (const _ of [1, 2]) await assert.rejects(at.save([red]), { code: "ENOSPC" });
  // The link could have been made, but the book couldn't be written. A link without an entry would
  // later pass for a file of the creator's, so it must go again.
  assert.deepEqual(at.files(), []);
  assert.deepEqual(await at.open(), []);
  rmSync(filler);
  await at.save([red]);
  assert.deepEqual(at.files(), ["red.mp4"]);
  await at.noted("media/red.mp4");

  // Now a removal can't be noted. The book still holds red, and the save after it has to bring
  // everything back in line.
  assert.throws(() => writeFileSync(filler, Buffer.alloc(2 ** 20)), { code: "ENOSPC" });
  await assert.rejects(at.save([]), { code: "ENOSPC" });
  rmSync(filler);
  await at.save([red]); // as after an undo
  assert.deepEqual(await at.open(), [red]);
});

test("a link that a killed process left is its asset's, and no new one", async () => {
  const at = studio();
  await at.save([]);
  const book = readFileSync(join(at.state, "project.json"));
  const red = await at.film("red");
  await at.save([red]);
  // Puts back the book from before the link was made, which is the state left when a process ends
  // between the two steps. The link must be matched to "red" again.
  writeFileSync(join(at.state, "project.json"), book);
  assert.deepEqual(await at.open(), [red]);
  assert.deepEqual(at.files(), ["red.mp4"]);
});

test("what was copied into the project is listed once, although its original is read again then", async () => {
  const { own, film, folder, registry, save, files, open } = studio();
  await save([]);
  const red = await film("red");
  const copy = join(folder, "generated", "red.mp4");
  mkdirSync(join(folder, "generated"), { recursive: true });
  cpSync(join(own, "red.mp4"), copy, { preserveTimestamps: true });
  // The order counts: the original is registered last, so it is the latest place known for this
  // content. Even so the save must find the copy in "generated" and make no link in "media".
  await registry.register(copy);
  await registry.register(join(own, "red.mp4"));
  await save([red]);
  assert.deepEqual([files("generated"), files()], [["red.mp4"], []]);
  assert.equal((await open()).length, 1);
});

test("a film that an agent renders over and lists anew each time is one file, and its clips show the latest", async () => {
  const at = studio();
  await at.save([]);
  const film = join(at.folder, "generated", "mix.mp4");
  mkdirSync(join(at.folder, "generated"), { recursive: true });
  const listed: Asset[] = [];
  const told: string[] = [];
  at.projects.on("known", (id) => told.push(id));
  for (const color of ["red", "green", "blue"]) {
    makeFilm(film, color);
    const { contentSig = "" } = await at.registry.register(film);
    // The newest comes first while the older entries stay in the list. In the end three assets
    // name the same path, but only the last one matches what lies there.
    listed.unshift({ assetId: color, contentSig, label: "mix.mp4" });
    await at.save(listed, { clips: [{ assetId: "red" }] });
  }
  assert.deepEqual([at.files("generated"), at.files()], [["mix.mp4"], []]);
  assert.ok(told.includes("trip")); // the page asks what took its clips' place
  const { replaced } = (await createPanel(at.projects).panel("trip")) ?? {};
  // The clip was never changed, so the pair has to lead from red straight to blue, past green,
  // which is no longer listed.
  assert.deepEqual(replaced, [{ from: "red", to: "blue" }]);
  assert.deepEqual(names(await at.open()), ["blue: mix.mp4"]);
});

test("an asset that is listed twice has one file", async () => {
  const at = studio();
  const red = await at.film("red");
  await at.save([red, red]);
  assert.deepEqual(at.files(), ["red.mp4"]);
});

test("names that a disk spells otherwise or has little room for", async () => {
  const at = studio();
  const long = { ...(await at.keep("gen:long")), label: "長".repeat(100) };
  await at.save([long]);
  // The character takes three bytes in UTF-8, so 80 of them and ".mp4" make 244 bytes, within the
  // 255 that common file systems allow for a name. All 100 would make 304.
  assert.deepEqual(at.files("generated"), [`${"長".repeat(80)}.mp4`]);
  await at.noted(`generated/${"長".repeat(80)}.mp4`);

  // The accent is a character of its own here, as some disks give names back. The label has it
  // joined to the letter, so that both spellings count as one name.
  makeFilm(join(at.folder, "media", "Cafe\u0301.mp4"), "red");
  const [cafe] = await at.open();
  assert.equal(cafe?.label, "Caf\u00e9.mp4");
  assert.deepEqual(await at.open(), [cafe, long]);
  await at.save([{ ...cafe, label: "Pla\u0301ge" }, long]);
  assert.deepEqual(at.files(), ["Pl\u00e1ge.mp4"]);

  // 83 characters of three bytes and ".mp4" make 253 bytes. A note is otherwise named after its
  // film with ".json" added, which would be 258 and too long, so such a film's note needs a
  // shorter name that is still found by the film's path.
  const post = `${"話".repeat(83)}.mp4`; // no disk takes a longer one
  makeFilm(join(at.folder, "media", post), "green");
  const sig = String((await at.open())[0]?.contentSig);
  await at.projects.noteTranscript(sig, [{ start: 0, end: 1, text: "hello" }]);
  const said = await transcriptAt(at.state, `media/${post}`);
  assert.deepEqual(said, [{ start: 0, end: 1, text: "hello" }]);
});

test("a project's own films keep their addresses when it gets a new title", async () => {
  const at = studio();
  await at.save([]);
  const entries = [];
  for (const [color, folder] of [
    ["red", "media"],
    ["blue", "library"],
  ] as const) {
    mkdirSync(join(at.folder, folder), { recursive: true });
    makeFilm(join(at.folder, folder, `${color}.mp4`), color);
    entries.push(await at.registry.register(join(at.folder, folder, `${color}.mp4`)));
  }
  const listed = entries.map(({ contentSig, name }, i) => ({
    assetId: `film${i}`,
    contentSig,
    label: name,
  }));
  const timeline = { title: "Voyage", comp: {}, context: { localAssets: listed } };
  await at.projects.write("trip", "project", JSON.stringify(timeline));
  // The title moves the folder from "Trip" to "Voyage". Handles given out before must lead to the
  // new path, without the films being registered again.
  for (const { handle, path } of entries) {
    assert.equal(at.registry.peek(handle)?.path, path.replace("/Trip/", "/Voyage/"));
  }
  // The paths in the book start at the project's folder, so the move leaves them as they were.
  const book = at.manifest().media.map((entry: { path: string }) => entry.path);
  assert.deepEqual(book, ["media/red.mp4", "library/blue.mp4"]);
});

test("a medium lands as soon as the media keep has it", async () => {
  const at = studio();
  // The list names content that the media keep doesn't have yet. That is no error: the save goes
  // through and no file is made until the content arrives.
  await at.save([{ assetId: "a", contentSig: "gen:later", label: "Later" }]);
  assert.deepEqual(at.files(), []);
  await at.keep("gen:later");
  await until(() => existsSync(join(at.folder, "generated", "Later.mp4")));
});

test("a dub's many lines land together, and don't hold up the project one by one", async (t) => {
  const at = studio();
  const lines = Array.from({ length: 40 }, (_, i) => {
    return { assetId: `${i}`, contentSig: `gen:line ${i}`, label: `Line ${i}` };
  });
  await at.save(lines);
  // Without a replacement the mock calls the real function and only records it, so the reads of
  // the timeline can be counted.
  const { mock } = t.mock.method(fs, "readFile");
  syncBuiltinESMExports();
  t.after(() => {
    mock.restore();
    syncBuiltinESMExports();
  });
  await Promise.all(lines.map(({ contentSig }) => at.keep(contentSig)));
  await at.open(); // after all that was to be done before
  assert.equal(at.files("generated").length, 40);
  const looks = mock.calls.filter(({ arguments: [path] }) => /timeline\.json$/.test(String(path)));
  // Forty arrivals, each handled alone, would read the timeline at least forty times. Fewer than
  // twenty shows that they are gathered into common passes.
  assert.ok(looks.length < 20, `the project was gone through ${looks.length} times`);
});

test("where there are no links, originals are shared or copied", async (t) => {
  let code = "EPERM";
  // Reads "code" at each call, so the change at the end of the loop makes the second round fail
  // with the other error.
  const refuse = async () => {
    throw Object.assign(new Error("no links"), { code });
  };
  const { mock } = t.mock.method(fs, "symlink", refuse);
  syncBuiltinESMExports();
  t.after(() => {
    mock.restore();
    syncBuiltinESMExports();
  });
  await using disk = await smallDisk(1024);
  // The first round has originals and projects on one disk, the second on two. It is left out
  // where no small disk can be mounted.
  for (const videos of disk ? ["", disk.path] : [""]) {
    const at = studio({ videos });
    const red = await at.film("red");
    await at.save([red]);
    const [own, copy] = [join(at.own, "red.mp4"), join(at.folder, "media", "red.mp4")];
    assert.deepEqual(readFileSync(copy), readFileSync(own));
    // On one disk both names share an inode, so the film takes no extra room. Across disks that
    // can't be done and the copy is a file of its own.
    assert.equal(statSync(copy).ino === statSync(own).ino, !videos);
    assert.deepEqual(await at.open(), [red]);
    await at.noted("media/red.mp4");
    await at.save([]);
    await at.open();
    assert.deepEqual([existsSync(own), existsSync(copy)], [true, false]);
    assert.ok(!existsSync(join(at.own, "data/Trash")), "only a link went");
    code = "ENOTSUP"; // as external disks say
  }
});

test("a screenshot that is dragged in from a Mac's corner stays when its passing file goes", async () => {
  const at = studio();
  const passing = join(at.own, "TemporaryItems", "NSIRD");
  mkdirSync(passing, { recursive: true });
  makeFilm(join(passing, "shot.mp4"), "red");
  const { contentSig } = await at.registry.register(join(passing, "shot.mp4"));
  const shot = { assetId: "a", contentSig, label: "shot.mp4" };
  await at.save([shot]);
  // A link to the passing file would lead nowhere from here on, so the save before must have
  // brought the film itself into "media".
  rmSync(passing, { recursive: true });
  await at.save([shot]);
  assert.deepEqual(await at.open(), [shot]);
  assert.ok(existsSync(join(at.folder, "media", "shot.mp4")));
});

test("a project is saved and gets a new title while a large film is copied to a disk without links", async (t) => {
  await using disk = await smallDisk(200 * 1024);
  if (!disk) return t.skip("no small disk can be mounted here");
  const { copyFile } = fs;
  // Two gates stop the copy halfway: "begun" tells the test that it has started, and "goOn" lets
  // it continue.
  const [begun, goOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  t.mock.method(fs, "symlink", async () => {
    throw Object.assign(new Error("no links"), { code: "EPERM" });
  });
  const copying = t.mock.method(fs, "copyFile", async (...args: Parameters<typeof copyFile>) => {
    begun.resolve();
    await goOn.promise;
    if (String(args[0]).includes("damaged")) throw Object.assign(new Error(), { code: "EIO" });
    return copyFile(...args);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const at = studio({ videos: disk.path });
  await at.save([]);
  const film = async (assetId: string, color: string, mib = 65) => {
    const label = `${assetId}.mp4`;
    const path = join(at.own, label);
    makeFilm(path, color);
    // Lengthens the file without writing data, so that it counts as large while the test stays
    // quick.
    truncateSync(path, mib * 2 ** 20);
    const { contentSig = "" } = (await at.registry.register(path)) ?? {};
    return { assetId, contentSig, label };
  };
  const place = (films: Asset[], group: string) =>
    at.projects.placeMedia(
      "trip",
      films.map(({ contentSig: sig, ...one }) => ({ ...one, sig, group })),
    );
  const concert = await film("concert", "red");

  const placing = place([concert], "Day 1");
  await begun.promise;
  // The new title moves the project's folder while the copy is still under way. The write must not
  // wait for it, and no half-copied film may show in the group.
  const tour = { title: "Tour", comp: { round: 1 }, context: { localAssets: [concert] } };
  await at.projects.write("trip", "project", JSON.stringify(tour));
  const { comp } = JSON.parse(String(await at.projects.read("trip", "project")));
  assert.deepEqual([comp, at.files("media/Day 1").length], [{ round: 1 }, 0]);

  goOn.resolve();
  assert.deepEqual((await placing).assets, { concert: "Day 1" });
  // The copy was begun for "Trip" and has to end in the folder's new place, not bring the old one
  // back.
  assert.ok(existsSync(join(at.folder, "../Tour/media/Day 1/concert.mp4")));
  await at.save([concert]);
  assert.deepEqual(await at.open(), [concert]);
  assert.deepEqual([at.files(), at.files("media/Day 1")], [["Day 1"], ["concert.mp4"]]);
  await at.noted("media/Day 1/concert.mp4");
  assert.equal(copying.mock.callCount(), 1);

  const opera = await film("opera", "green", 1024); // more than the disk has
  // The film that doesn't fit comes first and a damaged one second, so "ballet" lands only if
  // neither failure stops the rest.
  const others = [opera, await film("damaged", "yellow"), await film("ballet", "blue")];
  await assert.rejects(place(others, "Day 2"), { code: "ENOSPC" });
  assert.deepEqual(at.files("media/Day 2"), ["ballet.mp4"]);
  await at.save([concert, opera]); // it plays from where it lies, and keeps nothing from being saved
  assert.deepEqual(await at.open(), [concert, opera]);
  await at.noted("media/Day 2/ballet.mp4");
  // One copy for the concert, then one each for "damaged" and "ballet". Opera is refused before
  // any copying begins, and the saves in between don't copy again.
  assert.equal(copying.mock.callCount(), 3);
});

test("what the editor no longer lists leaves the folder, but for the creator's own files", async () => {
  const at = studio();
  const [red, made] = [await at.film("red"), await at.keep("gen:made")];
  await at.save([red, made]);
  makeFilm(join(at.folder, "media", "own.mp4"), "blue");
  const [own] = await at.open();
  await at.save([own, red, made]);
  await at.save([]);
  // The link to red goes with the save, while the generated film waits for the next open. That
  // leaves room for an undo before it moves to the trash.
  assert.deepEqual([at.files(), at.files("generated")], [["own.mp4"], ["gen made.mp4"]]);
  assert.deepEqual(await at.open(), []);
  assert.deepEqual([at.files(), at.files("generated")], [["own.mp4"], []]);
  assert.deepEqual(readdirSync(join(at.own, "data/Trash/files")), ["gen made.mp4"]);

  await at.save([own]); // as after an undo
  // There is no "added" in the answer, so the creator's film is known again as the asset it was;
  // the empty group stands for the top of "media".
  assert.deepEqual(await at.projects.groups("trip"), {
    groups: [],
    assets: { [String(own?.assetId)]: "" },
  });
});

test("media groups are folders", async () => {
  const at = studio();
  const [red, blue] = [await at.film("red"), await at.film("blue")];
  await at.save([red]);
  const { projects } = at;
  const put = (asset: Asset, group: string) => ({ ...asset, sig: asset.contentSig, group });
  await projects.createGroup("trip", "Day 1/Noon");
  // Blue is placed twice, the second time with a path that would leave "media". That entry has no
  // effect and doesn't fail the others, so blue stays in "Night".
  await projects.placeMedia("trip", [put(red, "Day 1"), put(blue, "Night"), put(blue, "../x")]);
  {
    // A file held open can block the renaming of its folder on Windows. The rename has to succeed
    // anyway, and the hold ends with this block.
    using _ = holdOpen(join(at.folder, "media/Day 1"), 1500); // one of its films has just been played
    await projects.renameGroup("trip", "Day 1", "Sun");
  }
  assert.deepEqual(await projects.groups("trip"), {
    groups: ["Night", "Sun", "Sun/Noon"],
    assets: { red: "Sun", blue: "Night" },
  });
  const refused: [from: string, to: string, message: string][] = [
    ["Sun", "Sun/x", "a group cannot go inside itself"],
    ["Sun", "Night", "a group of that name exists"],
    ["Sun", ".", "not a group name"],
  ];
  for (const [from, to, message] of refused) {
    await assert.rejects(projects.renameGroup("trip", from, to), { message });
  }
  await assert.rejects(projects.renameGroup("trip", "Rain", "Snow"), { code: "ENOENT" });

  const outside = join(at.own, "outside");
  mkdirSync(join(outside, "Day"), { recursive: true });
  // A link in "media" may look like a group but leads out of the project. Creating, renaming and
  // removing through it are refused, in either direction.
  symlinkSync(outside, join(at.folder, "media/Out"));
  const notOurs = { message: "not a group name" };
  await assert.rejects(projects.createGroup("trip", "Out/New"), notOurs);
  await assert.rejects(projects.renameGroup("trip", "Sun", "Out/Sun"), notOurs);
  await assert.rejects(projects.renameGroup("trip", "Out/Day", "Day"), notOurs);
  await assert.rejects(projects.removeGroup("trip", "Out/Day"), notOurs);
  // Placing doesn't fail here, but it must not write through the link either: the folder outside
  // still holds just its empty "Day".
  await projects.placeMedia("trip", [put(red, "Out")]);
  assert.deepEqual([readdirSync(outside), readdirSync(join(outside, "Day"))], [["Day"], []]);
  rmSync(join(at.folder, "media/Out"));

  // The group goes with its sub-group "Noon", and the ids that went with it are returned. "Night"
  // stays as a folder, though blue was never saved in the list and so isn't opened as an asset.
  const { removed } = await projects.removeGroup("trip", "Sun");
  assert.deepEqual([removed, at.files()], [["red"], ["Night"]]);
  assert.deepEqual(await at.open(), []);
  await assert.rejects(projects.createGroup("none", "x"), /no such project on this computer/);
});
