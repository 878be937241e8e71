/*
 * Checks that a project's folder, its media book and the assets and clips of the editor still
 * agree after something has disturbed them: a kill in the middle of a job, another program,
 * another computer or a save of outdated knowledge. A test sets up a light studio, mostly with
 * withFilms, changes files behind the studio's back, and then opens the project or asks the panel
 * for news. The results are compared by content signature, by asset id and by the "replaced"
 * pairs, which tell the editor what asset a clip goes on with. Where the dates on disk matter the
 * tests really wait, and elsewhere they push the studio's own clock forward with at.clock.laterMs.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  constants,
  cpSync,
  Dirent,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { killedAnywhere } from "../../tests/killed-at.ts";
import { type Listed, lightStudio } from "../../tests/light-studio.ts";
import { otherSystem } from "../../tests/other-system.ts";
import { expandOpenPaths } from "../shell/open-paths.ts";

/**
 * Taken from the helper's return value, so it follows any change there.
 */
type Studio = Awaited<ReturnType<typeof lightStudio>>;

/** A project with a linked film and one of the creator's own; another has just come into its folder. */
async function withFilms() {
  const at = await lightStudio();
  const red = await at.original("red.mp4");
  await at.save([red]);
  at.film(join(at.media, "lake.mp4"));
  const { assets } = await at.open();
  await at.save(assets, ["red.mp4"]);
  // Comes after the last save, so the returned assets are two, red and lake, while the folder
  // holds three films. Tests that count assets or compare labels rely on this third one being
  // found later.
  at.film(join(at.media, "new.mp4"));
  return { at, assets };
}

/**
 * Each key is also the end of a test title, and each job is run against a fresh set-up by the loop
 * below. A job may use only what withFilms gives it, as nothing carries over from one to the next.
 */
const jobs: Record<string, (at: Studio, assets: Listed[]) => Promise<unknown>> = {
  async "lists a film that the panel found"(at, assets) {
    const added = (await at.panel.panel("trip"))?.added ?? [];
    await at.save([...added, ...assets], ["red.mp4"]);
  },
  "opens the project": (at) => at.open(),
  "renames a file": (at) => at.panel.renameFile("trip", "media/lake.mp4", "sea"),
  "moves files": (at) =>
    at.panel.moveFiles("trip", ["media/lake.mp4", "media/red.mp4"], "media/Day"),
  "gives an asset another label": (at, assets) =>
    at.save(assets.map((one) => ({ ...one, label: `${one.label} 2.mp4` }))),
};
// The kill can fall before, within or after the job's own change, so the check can't expect one
// certain name for the film. It asks instead for three assets whose labels are just the names of
// the files on disk, whichever side of the change the studio came to rest on.
for (const [what, job] of Object.entries(jobs)) {
  test(`killed at any moment while it ${what}, the studio still has every film`, async () => {
    await killedAnywhere(
      withFilms,
      ({ at, assets }) => job(at, assets),
      async ({ at }) => {
        // Disposes of the studio at the end of this round, also when an assertion throws.
        await using _ = at;
        await at.restart();
        const { assets, files } = await at.openWhole();
        assert.equal(assets.length, 3);
        const names = files.map(({ name }) => name).sort();
        assert.deepEqual(assets.map(({ label }) => label).sort(), names);
      },
    );
  });
}

// The set-up moves the film outside, so that opening the project has to lead the link to the new
// place, and the kill interrupts that. The check then renames the link and moves the film once
// more. The studio can follow both only if what it had noted about the link is still right.
test("killed while a link is led to a film's new place, the studio knows the link wherever it is moved", async () => {
  await killedAnywhere(
    async () => {
      const { at } = await withFilms();
      at.moveOutside();
      return at;
    },
    (at) => at.open(),
    async (at) => {
      await using _ = at;
      await at.restart();
      renameSync(join(at.media, "red.mp4"), join(at.media, "moved.mp4"));
      at.moveOutside();
      const { clips } = await at.open();
      const { files } = await at.openWhole();
      // The empty object lets a missing file fail in the comparison below, with a readable
      // difference, instead of here.
      const { assetId, offline } = files.find(({ name }) => name === "moved.mp4") ?? {};
      // The renamed link must still be the asset that the first clip uses, and its film must be
      // found.
      assert.deepEqual([assetId, offline], [clips[0], false]);
    },
  );
});

// Two things are to be put right in one opening: links whose films have changed names, and a clip
// whose film was overwritten by another one in the media folder. A kill between them must not lose
// the knowledge that lake.mp4 was replaced.
test("killed while films get their links back, the studio knows what became of the others' clips", async () => {
  await killedAnywhere(
    async () => {
      const at = await lightStudio();
      await at.save([await at.original("take 1.mp4"), await at.original("take 2.mp4")]);
      for (const name of ["lake.mp4", "new.mp4"]) at.film(join(at.media, name));
      const { assets } = await at.open();
      const lake = assets.find(({ label }) => label === "lake.mp4")?.assetId;
      await at.save(assets, [String(lake)]);
      const [first = "", second = ""] = at.outside().sort();
      // The second film has to make way first. Afterwards "take 3" holds what was "take 2", "take
      // 2" holds what was "take 1", and nothing is left under the name "take 1".
      renameSync(second, join(second, "../take 3.mp4"));
      renameSync(first, second);
      // Overwrites the film that the clip uses with one that has an asset of its own.
      renameSync(join(at.media, "new.mp4"), join(at.media, "lake.mp4"));
      return { at, lake };
    },
    ({ at }) => at.open(),
    async ({ at, lake }) => {
      await using _ = at;
      await at.restart();
      const { assets, replaced } = await at.openWhole();
      const next = replaced.find(({ from }) => from === lake)?.to;
      assert.equal(assets.find(({ assetId }) => assetId === next)?.label, "lake.mp4");
    },
  );
});

// The save hands in a list from before the rename and before red.mp4 was binned. Neither the old
// label nor the deleted film may come back through it, and new.mp4, which the list doesn't have,
// must stay as well.
test("an editor that saves what it knew earlier undoes nothing", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  await at.panel.renameFile("trip", "media/lake.mp4", "sea");
  at.bin(join(at.media, "red.mp4"));
  await at.save(assets);
  const news = await at.panel.panel("trip");
  assert.deepEqual(news?.removed, ["red.mp4"]);
  const { assets: opened } = await at.openWhole();
  assert.deepEqual(opened.map(({ label }) => label).sort(), ["new.mp4", "sea.mp4"]);
});

test("a render that is made again under its name takes the place of the former", async () => {
  const { at } = await withFilms();
  await using _ = at;
  const renders = join(at.media, "../renders");
  mkdirSync(renders);
  at.film(join(renders, "cut.mp4"));
  const former = (await at.openWhole()).assets.find(({ label }) => label === "cut.mp4");
  await at.save((await at.open()).assets, [String(former?.assetId)]);
  // Two rounds, and in both the replacement starts from the first asset. The project was saved
  // with a clip of that one and isn't saved again, so the second render has to be reported for the
  // first id too, not for that of the render in between.
  for (const _ of [1, 2]) {
    at.bin(join(renders, "cut.mp4"));
    at.film(join(renders, "cut.mp4"));
    const { assets, replaced } = await at.openWhole();
    const next = assets.find(({ label }) => label === "cut.mp4");
    // Makes sure that the film made anew has other content, or the test would prove nothing.
    assert.notEqual(next?.contentSig, former?.contentSig);
    assert.deepEqual(replaced, [{ from: former?.assetId, to: next?.assetId }]);
  }
});

test("clips go on with what another program saves in a link's place, also while it is still new", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const link = join(at.media, "red.mp4");
  // Writing a temporary file and renaming it puts a plain file where the link was. Writing to the
  // link's path directly would go through the link and change the film outside instead.
  writeFileSync(`${link}.tmp`, "red, graded");
  renameSync(`${link}.tmp`, link);
  const early = await at.panel.panel("trip");
  // Acts as an editor that has heard the news: it drops the assets reported as removed, but its
  // clip still names "red.mp4". The id has to be remembered until the new film can take over.
  await at.save(
    assets.filter(({ assetId }) => !early?.removed?.includes(assetId)),
    ["red.mp4"],
  );
  // Ages the new file in the eyes of the studio without a wait.
  at.clock.laterMs += 5000;
  const { assets: later, replaced } = await at.openWhole();
  const graded = later.find(({ label }) => label === "red.mp4");
  assert.equal(graded?.contentSig, await at.sigOf(link));
  assert.deepEqual(replaced, [{ from: "red.mp4", to: graded?.assetId }]);
});

test("projects and footage that OneDrive keeps on Windows are whole, though all of it is listed as links", async (t) => {
  const { readdir } = fs;
  // Assigning to fs changes only the default export. Without the second sync, modules that import
  // readdir by name would go on with the replaced function in later tests.
  t.after(() => {
    fs.readdir = readdir;
    syncBuiltinESMExports();
  });
  using _system = otherSystem("win32");
  // Asks for plain names, and wraps each into a directory entry of the link type if the caller
  // wanted entries. Object() around the options matters because Reflect.has throws for undefined,
  // which is what a call without options passes.
  const asLinks = async (...args: Parameters<typeof readdir>) => {
    const names = (await readdir(args[0])) as string[];
    const link = Reflect.get(constants, "UV_DIRENT_LINK");
    const asLink = (name: string) => Reflect.construct(Dirent, [name, link, args[0]]);
    return Reflect.has(Object(args[1]), "withFileTypes") ? names.map(asLink) : names;
  };
  Object.assign(fs, { readdir: asLinks });
  // Has to come before withFilms, so that all the listing in this test already sees links.
  syncBuiltinESMExports();

  const { at, assets } = await withFilms();
  await using _ = at;
  const day = join(at.media, "Day");
  mkdirSync(day);
  at.film(join(day, "sky.mp4"));
  const opened = await at.openWhole();
  const labels = opened.assets.map(({ label }) => label).sort();
  // sky.mp4 lies in a subfolder, so it is found only if a folder that is listed as a link is
  // entered all the same.
  assert.deepEqual(labels, ["lake.mp4", "new.mp4", "red.mp4", "sky.mp4"]);
  const isKept = ({ assetId }: Listed) => opened.assets.some((one) => one.assetId === assetId);
  assert.ok(assets.every(isKept));
  // Files opened from outside take another way through the code, which needs the same care. The
  // one true link, red.mp4, isn't in its result, while the others are, though they are listed
  // alike.
  const found = await expandOpenPaths([at.media], (name) => name.endsWith(".mp4"));
  assert.deepEqual(
    found.map((path) => basename(path)),
    ["lake.mp4", "new.mp4", "sky.mp4"],
  );
});

// Removal must not bar a name or a content for good. The loop removes lake.mp4 twice and brings it
// back first with the same text, then with another, and the film has to be listed both times.
test("a film that the creator removed can come back, and so can its name", async () => {
  const { at } = await withFilms();
  await using _ = at;
  const lake = join(at.media, "lake.mp4");
  // Read before anything is removed, as the first round needs the very same content again.
  const text = readFileSync(lake, "utf8");
  await sleep(1100);
  cpSync(lake, `${lake}.part`, { preserveTimestamps: true }); // as backups and clouds bring files anew
  renameSync(`${lake}.part`, lake);
  for (const next of [text, "another film"]) {
    await at.panel.removeFiles("trip", ["media/lake.mp4"], []);
    // Leaves red and new. The file is binned only afterwards, so this also shows that a removed
    // film isn't listed again while it may still lie in the folder.
    assert.equal((await at.openWhole()).assets.length, 2);
    at.bin(lake);
    await sleep(1100); // the clocks of disks are coarse
    at.film(lake, next);
    const { files } = await at.openWhole();
    assert.ok(
      files.some(({ name }) => name === "lake.mp4"),
      next,
    );
  }
});

// The editor's undo and redo are nothing but saves with a shorter or a longer list of assets. The
// film first becomes part of the media folder, then is left out, and the next save that names it
// must bring its file back.
test("a film that an agent made is there again after an undo", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  mkdirSync(join(at.media, "../generated"));
  at.film(join(at.media, "../generated/made.mp4"));
  const all = (await at.open()).assets;
  await at.save(all);
  await at.panel.moveFiles("trip", ["generated/made.mp4"], "media/Night");
  await at.save(assets);
  await at.save(all);
  assert.equal((await at.openWhole()).files.length, all.length);
  await at.save(assets);
  await at.openWhole();
  // Left out once more, the film has no file in the project any longer.
  assert.ok(!at.files().some((file) => file.endsWith("made.mp4")));
});

// The stale save comes between the copy and the opening. It names lake.mp4, which is gone, and
// knows nothing of sea.mp4, yet the clip must be led from one to the other because their content
// is the same.
test("a film that was copied to its new place keeps its clips also when the editor saves first", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const lake = assets.find(({ label }) => label === "lake.mp4");
  await at.save(assets, [String(lake?.assetId)]);
  const text = readFileSync(join(at.media, "lake.mp4"), "utf8");
  at.bin(join(at.media, "lake.mp4"));
  at.film(join(at.media, "sea.mp4"), text);
  await at.save(assets, [String(lake?.assetId)]);
  const { replaced, files } = await at.openWhole();
  const sea = files.find(({ name }) => name === "sea.mp4");
  assert.deepEqual(replaced, [{ from: lake?.assetId, to: sea?.assetId }]);
});

/** What other programs do with a film, such as one that keeps a folder alike on two computers. */
const absences: [string, (at: Studio, film: string) => void, name: string][] = [
  ["in the trash", (at, film) => at.bin(film), "lake.mp4"],
  ["deleted before it came under its new name", (at, film) => at.bin(film), "Night/Lake.MP4"],
  ["there in part", (at, film) => at.film(film, "fi"), "lake.mp4"],
];
/**
 * Pairs each absence with both orders, with and without a save before the opening, which makes six
 * tests of the three rows.
 */
const alsoSaved = absences.flatMap((one) => [[...one, false] as const, [...one, true] as const]);
for (const [where, leave, name, isSaved] of alsoSaved) {
  const before = isSaved ? ", and the project is saved first" : "";
  test(`a film that was ${where} for a while has its clips again${before}`, async () => {
    const { at, assets } = await withFilms();
    await using _ = at;
    const lake = assets.find(({ label }) => label === "lake.mp4");
    const film = join(at.media, "lake.mp4");
    const text = readFileSync(film, "utf8");
    await at.save(assets, [String(lake?.assetId)]);
    leave(at, film);
    // The panel has to notice the absence, and the save after it makes it part of the project.
    // Only then does the film return, so the studio must know it again from what it kept about an
    // asset that was already gone.
    await at.panel.panel("trip");
    const opened = await at.open();
    await at.save(opened.assets, opened.clips);
    mkdirSync(join(at.media, "Night"));
    at.film(join(at.media, name), text);
    // Uses the lists from during the absence, which say nothing of the film's return.
    if (isSaved) await at.save(opened.assets, opened.clips);
    const { replaced, files } = await at.openWhole();
    // Looked up by its full path, since one row brings the film back in another folder and with
    // other capitals.
    const back = files.find(({ path }) => path === `media/${name}`);
    // The content proves that it is the same film, whatever asset id it has got now.
    assert.equal(back?.sig, lake?.contentSig);
    assert.deepEqual(replaced, [{ from: lake?.assetId, to: back?.assetId }]);
  });
}

/**
 * The last value tells whether the clips move to what is now in the place. A film written there
 * anew takes over, but one that was an asset beside it before keeps to itself, and the clips
 * aren't given to it just for its new name.
 */
const placed: [string, (at: Studio, place: string) => void, boolean][] = [
  ["go on with the new film", (at, place) => at.film(place), true],
  [
    "take none that was beside it",
    (at, place) => renameSync(join(at.media, "new.mp4"), place),
    false,
  ],
];
for (const [how, put, isTaken] of placed) {
  test(`clips whose film was seen deleted before something came in its place ${how}`, async () => {
    const { at, assets } = await withFilms();
    await using _ = at;
    const lake = assets.find(({ label }) => label === "lake.mp4");
    const place = join(at.media, "lake.mp4");
    // Saves what a fresh opening lists, so new.mp4 is a known asset by the time the second row
    // renames it.
    await at.save((await at.open()).assets, [String(lake?.assetId)]);
    at.bin(place);
    // The deletion must have been seen and reported before the place is filled again; that is the
    // case the test is about.
    assert.deepEqual((await at.panel.panel("trip"))?.removed, [lake?.assetId]);
    put(at, place);
    const { assets: later, replaced } = await at.openWhole();
    const there = later.find(({ label }) => label === "lake.mp4");
    assert.ok(there);
    assert.deepEqual(replaced, isTaken ? [{ from: lake?.assetId, to: there.assetId }] : []);
  });
}

/**
 * Functions rather than paths, because the folders exist only once a studio has been set up.
 */
const putAway: [string, (at: Studio) => string][] = [
  ["of footage", (at) => dirname(at.outside()[0] ?? "")],
  ["of the project", (at) => dirname(at.media)],
];
for (const [which, folderOf] of putAway) {
  test(`the folder ${which} can be put into another one, and its films are still there`, async () => {
    const { at, assets } = await withFilms();
    await using _ = at;
    await at.save((await at.open()).assets, [String(assets[0]?.assetId)]);
    const folder = folderOf(at);
    mkdirSync(join(folder, "../2026"));
    // The folder moves one level down, into a new sibling, and keeps its own name. For footage
    // this breaks the link, for the project it takes away the whole media folder.
    renameSync(folder, join(folder, "../2026", basename(folder)));
    await at.restart();
    await at.open();
    const { files = [], removed } = (await at.panel.panel("trip")) ?? {};
    const there = files.filter(({ offline, assetId }) => !offline && assetId);
    // All three films must be online under an asset id, and the panel must have nothing to report
    // as removed.
    assert.deepEqual([there.length, removed], [3, undefined]);
  });
}

/** A disk that tells no births of files. Null where none can be mounted. */
function birthless(folder: string) {
  try {
    // Mounting usually needs special rights and a system that knows ramfs. Any failure ends in
    // null, and the callers then skip their test.
    execFileSync("mount", ["-t", "ramfs", "ramfs", folder], { stdio: "ignore" });
  } catch {
    return null;
  }
  // Gives back something for a "using" declaration, so the disk is unmounted when the caller's
  // block ends, also after a failed assertion.
  return { [Symbol.dispose]: () => void execFileSync("umount", [folder]) };
}

/**
 * The second value is the folder between the shoot and its film, where "." puts the film directly
 * into the shoot. The third chooses how the disk treats births: left out, nothing special is done.
 */
const shoots: [what: string, inside: string, births?: "none" | "kept"][] = [
  ["its folder", "."],
  ["the copy of its card", "PRIVATE/M4ROOT/CLIP"],
  ["its folder on a disk that tells no births", ".", "none"],
  ["the copy of its card on a Mac", "DCIM", "kept"],
];
for (const [what, inside, births] of shoots) {
  test(`clips keep their film when ${what} was put away and the next shoot has its name`, async (t) => {
    await using at = await lightStudio();
    const library = join(at.media, "../../../outside");
    // Declared after the studio, and therefore disposed of before it: the disk is unmounted while
    // the studio's folders still exist.
    using disk = births === "none" ? birthless(library) : undefined;
    if (disk === null) return t.skip("no disk can be mounted here");
    const film = join("Shoot", inside, "C0001.mp4");
    mkdirSync(dirname(join(library, film)), { recursive: true });
    await at.save([await at.original(film)], [film]);
    await sleep(1100); // the clocks of disks are coarse
    // From here on the path that the link knows will lead to a different film of the same name.
    // The right one has moved along with its folder and is now under "Spring".
    renameSync(join(library, "Shoot"), join(library, "Spring"));
    mkdirSync(dirname(join(library, film)), { recursive: true });
    at.film(join(library, film));
    if (births === "kept") {
      // The folder is as old as on the card, where the film was recorded later.
      utimesSync(join(library, film), new Date(), new Date());
      await sleep(1100);
      // Setting the mode anew moves the file's change time on while the time of its content stays,
      // so the two differ by more than a second.
      chmodSync(join(library, film), 0o600);
      at.clock.laterMs += 10_000;
    }
    await at.restart();
    await at.open();
    const { files = [], replaced } = (await at.panel.panel("trip")) ?? {};
    const own = await at.sigOf(join(library, "Spring", inside, "C0001.mp4"));
    // The asset keeps its own content and is online, and no replacement is reported, although
    // another film lies under the old path.
    assert.deepEqual([files[0]?.sig, files[0]?.offline, replaced], [own, false, undefined]);
    // Looks through the link itself as well. slice(6) cuts "media/" off, so "media/C0001.mp4" is
    // joined to the media folder as "C0001.mp4".
    assert.equal(await at.sigOf(join(at.media, files[0]?.path.slice(6) ?? "")), own);
  });
}

/**
 * Two choices on two kinds of disk give four tests.
 */
const edits = [false, true].flatMap((isBirthless) =>
  [false, true].map((isKept) => ({ isBirthless, isKept })),
);
for (const { isBirthless, isKept } of edits) {
  const disk = isBirthless ? "a disk that tells no births" : "any disk";
  test(`clips go on with what was edited in a card's restored copy on ${disk}, the former ${isKept ? "kept" : "gone"}`, async (t) => {
    await using at = await lightStudio();
    const library = join(at.media, "../../../outside");
    using mounted = isBirthless ? birthless(library) : undefined;
    if (mounted === null) return t.skip("no disk can be mounted here");
    const card = join(library, "Friday");
    const film = join(card, "DCIM/C0001.mp4");
    mkdirSync(dirname(film), { recursive: true });
    const former = await at.original("Friday/DCIM/C0001.mp4");
    await at.save([former], [former.assetId]);
    await sleep(1100); // the clocks of disks are coarse
    // After these three steps the card has its old path and its old dates, but is made of new
    // files and folders. The studio can't recognise the film by its identity on disk any more.
    cpSync(card, join(library, "Backup"), { recursive: true, preserveTimestamps: true });
    rmSync(card, { recursive: true });
    renameSync(join(library, "Backup"), card);
    // When the former is kept, the unedited content still exists beside the edited film. Even then
    // the clips must go on with the path that they had, not with the content that they had.
    if (isKept) renameSync(film, join(card, "DCIM/C0001 raw.mp4"));
    writeFileSync(film, "the edited film");
    at.clock.laterMs += 10_000;
    await at.restart();
    const { files, replaced } = await at.openWhole();
    assert.deepEqual([files[0]?.sig, files[0]?.offline], [await at.sigOf(film), false]);
    assert.deepEqual(replaced, [{ from: former.assetId, to: files[0]?.assetId }]);
  });
}

// The song is first overwritten with other content and then gets its first content back. After
// each change the link has to show what lies there now, and neither time may it be taken for a
// film that is away.
test("clips go on with an older version of their film, and with the film once it is back", async () => {
  await using at = await lightStudio();
  at.clock.laterMs = 10_000; // nothing is younger than its link, as on sticks where copies keep all dates
  await at.save([await at.original("song.mp3")], ["song.mp3"]);
  const song = join(at.media, "../../../outside/song.mp3");
  // The whole list is made before the first round, so its second value is the text from before the
  // song was overwritten.
  for (const text of [undefined, readFileSync(song, "utf8")]) {
    at.film(song, text);
    await at.restart();
    const { files } = await at.openWhole();
    assert.deepEqual([files[0]?.sig, files[0]?.offline], [await at.sigOf(song), false]);
  }
});

// The folder isn't renamed but deleted and made anew, so the archived film can't be found anywhere
// near. The asset must keep its signature and be offline, and the new film of the same name must
// not be offered as a replacement.
test("a film is away, and not the next card's, when its copied card was archived elsewhere", async () => {
  await using at = await lightStudio();
  const film = "DCIM/C0001.mp4";
  const folder = join(at.media, "../../../outside/DCIM");
  mkdirSync(folder);
  const { contentSig } = await at.original(film);
  await at.save([{ assetId: film, contentSig, label: film }], [film]);
  await sleep(1100); // the clocks of disks are coarse
  rmSync(folder, { recursive: true });
  mkdirSync(folder);
  at.film(join(folder, "C0001.mp4"));
  await at.restart();
  await at.open();
  const { files = [], replaced } = (await at.panel.panel("trip")) ?? {};
  assert.deepEqual([files[0]?.sig, files[0]?.offline, replaced], [contentSig, true, undefined]);
});

// The steps are those of the shoot that was put away, but the outcome is the opposite: the logo
// under the old path takes over, and the one in the renamed folder is left.
test("a logo is the new one where its kit came anew and the old kit was put away", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("logo.png")], ["logo.png"]);
  const [logo = ""] = at.outside();
  await sleep(1100); // the clocks of disks are coarse
  renameSync(dirname(logo), join(dirname(logo), "../Old kit"));
  mkdirSync(dirname(logo));
  at.film(logo);
  await at.restart();
  const { files, replaced } = await at.openWhole();
  assert.equal(files[0]?.sig, await at.sigOf(logo));
  assert.deepEqual(replaced, [{ from: "logo.png", to: files[0]?.assetId }]);
});

// The link follows the film into "Day 1" at the first opening, and that new place is then the one
// that counts. When a graded film takes the name there, the clips go on with it, though the
// ungraded one is still beside it.
test("clips go on with the graded film where theirs was sorted into a folder, also if that is kept", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("C0001.mp4")], ["C0001.mp4"]);
  const [film = ""] = at.outside();
  await sleep(1100); // the clocks of disks are coarse
  const sorted = join(dirname(film), "Day 1/C0001.mp4");
  mkdirSync(dirname(sorted));
  renameSync(film, sorted);
  // Needed between the two renames, or the studio would never have seen the film under its sorted
  // path.
  await at.open();
  renameSync(sorted, join(dirname(sorted), "C0001 ungraded.mp4"));
  at.film(sorted);
  await at.open();
  const { files, replaced } = await at.openWhole();
  assert.equal(files[0]?.sig, await at.sigOf(sorted));
  assert.deepEqual(replaced, [{ from: "C0001.mp4", to: files[0]?.assetId }]);
});

/**
 * Each target is relative to the film's folder. The last row leaves that folder, and join resolves
 * the two dots.
 */
const tidyings: [what: string, to: string][] = [
  ["names where it lies", "Beach.mp4"],
  ["sorts into a folder there", "Beach/Best/Sunset.mp4"],
  ["takes out of its folder", "../IMG_0001.mp4"],
];
for (const [what, to] of tidyings) {
  test(`a film that its creator ${what} is still the one in the project`, async () => {
    await using at = await lightStudio();
    await at.save([await at.original("IMG_0001.mp4"), await at.original("IMG_0002.mp4")]);
    const [film = ""] = at.outside();
    const place = join(dirname(film), to);
    mkdirSync(dirname(place), { recursive: true });
    renameSync(film, place);
    // The names in the project stay those that the films came with. Only what the links lead to
    // has changed, and the film that wasn't touched must not be mixed up with the other.
    const { files } = await at.openWhole();
    assert.deepEqual(
      files.map(({ name, offline }) => [name, offline]),
      [
        ["IMG_0001.mp4", false],
        ["IMG_0002.mp4", false],
      ],
    );
  });
}

// A film in the trash still has its content and its identity, and it lies just below its former
// folder, so a search for moved films could come upon it. It must count as away.
test("a film that its creator threw away isn't taken out of its disk's trash", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("IMG_0001.mp4")]);
  const [film = ""] = at.outside();
  const trash = join(dirname(film), "$RECYCLE.BIN");
  mkdirSync(trash);
  renameSync(film, join(trash, "$R1.mp4"));
  await at.open();
  assert.equal((await at.panel.panel("trip"))?.files[0]?.offline, true);
});

// Two changes lie on top of each other: one film got a new folder and name, and then the folder
// around both got another name. Neither the old path nor the old file name leads to Sunset.mp4.
test("films that were sorted as the folder around them got another name are found, too", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("C0001.mp4"), await at.original("C0002.mp4")]);
  const [film = ""] = at.outside().sort();
  mkdirSync(join(dirname(film), "Best"));
  renameSync(film, join(dirname(film), "Best/Sunset.mp4"));
  at.moveOutside();
  await at.open();
  const { files } = await at.openWhole();
  assert.deepEqual(
    files.map(({ offline }) => offline),
    [false, false],
  );
});

test("a shoot whose folder and films all get the date as their names is found", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("C0001.mp4"), await at.original("C0002.mp4")]);
  // "C0001.mp4" becomes "2027-01-01 001.mp4". With the folder renamed as well, no part of the old
  // name is left to search by.
  for (const film of at.outside()) renameSync(film, film.replace("C0", "2027-01-01 "));
  at.moveOutside();
  await at.open();
  const { files } = await at.openWhole();
  assert.deepEqual(
    files.map(({ offline }) => offline),
    [false, false],
  );
});

test("a film that is copied back under another name is in the project once it is whole", async (t) => {
  await using at = await lightStudio();
  await at.save([await at.original("IMG_0001.mp4")]);
  const [film = ""] = at.outside();
  const text = readFileSync(film, "utf8");
  rmSync(film);
  const copy = join(film, "../Beach.mp4");
  // Three characters stand for a copy that is still under way. Opening the project now must not
  // settle that the film is gone or tie the link to the unfinished copy.
  at.film(copy, text.slice(0, 3));
  await at.open();
  at.film(copy, text);
  const now = performance.now();
  // The mocked clock stands still twenty seconds ahead, so whatever the studio measures with it
  // appears to be long past.
  t.mock.method(performance, "now", () => now + 20_000);
  assert.equal((await at.openWhole()).files[0]?.offline, false);
});

test("a film that swaps names with its small stand-in, again and again, keeps its clip", async () => {
  await using at = await lightStudio();
  await at.original("small.mp4");
  await at.save([await at.original("film.mp4")], ["film.mp4"]);
  await at.open();
  const [film = "", small = ""] = at.outside();
  const contents = new Set();
  for (let times = 0; times < 4; times++) {
    // A swap needs a third name for a moment, since a rename onto an existing file would overwrite
    // it.
    renameSync(film, `${film} before`);
    renameSync(small, film);
    renameSync(`${film} before`, small);
    const { files = [], replaced = [] } = (await at.panel.panel("trip")) ?? {};
    const file = files.find(({ assetId }) => assetId === replaced[0]?.to);
    assert.equal(file?.path, "media/film.mp4", `after ${times + 1} swaps`);
    contents.add(file.sig);
  }
  // Four swaps give four signatures but only two different ones, which shows that the content
  // really went back and forth.
  assert.equal(contents.size, 2);
});

test("films that get each other's names where they lie keep their clips", async () => {
  await using at = await lightStudio();
  const listed: Listed[] = [];
  for (const number of [1, 2, 3]) listed.push(await at.original(`take ${number}.mp4`));
  await at.save(listed);
  await at.open();
  // Starts with the highest number: 3 becomes 4, then 2 becomes 3, then 1 becomes 2. The other way
  // round, the first rename would overwrite the second film.
  for (const film of at.outside().sort().reverse()) {
    renameSync(
      film,
      film.replace(/\d(?=\.)/, (number) => `${Number(number) + 1}`),
    );
  }
  const { assets, replaced } = await at.openWhole();
  // No asset changes and no replacement is needed, because each link is led to its own film under
  // the new name.
  assert.deepEqual([assets, replaced], [listed, []]);
  assert.deepEqual(
    await Promise.all(at.files().map(at.sigOf)),
    listed.map((one) => one.contentSig),
  );
});

// Here nothing is renamed. Each film is written anew under the next number, so only the content
// tells which is which, and most names end up with a different film than before.
test("films that another computer numbered anew keep their clips", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("take 2.mp4")]); // a link, which comes from there as a file
  const film = (number: number) => join(at.media, `take ${number}.mp4`);
  for (const number of [1, 3]) at.film(film(number));
  const { assets } = await at.open();
  const ids = assets.map(({ assetId }) => assetId);
  await at.save(assets, ids);
  // Each comes as a new file, and the first one's name is free in the end.
  for (const number of [3, 2, 1]) {
    const text = readFileSync(film(number), "utf8");
    if (number < 3) at.bin(film(number + 1));
    at.film(film(number + 1), text);
  }
  at.bin(film(1));
  const { assets: opened, replaced } = await at.openWhole();
  const next = new Map(replaced.map(({ from, to }) => [from, to]));
  // Follows each clip the way an editor does: to its replacement if there is one, otherwise under
  // its own id. The content found there must be what the clip had before.
  const shown = ids.map((id) => opened.find(({ assetId }) => assetId === (next.get(id) ?? id)));
  assert.deepEqual(
    shown.map((asset) => asset?.contentSig),
    assets.map(({ contentSig }) => contentSig),
  );
});

// The links change names and the films change folders at the same time, so a link can be
// recognised neither by its name nor by a film that it reaches. The ids must go with the links:
// what is now "take 2.mp4" is still the asset "take 1.mp4".
test("links that get each other's names while their films are away lead to the same films again", async () => {
  await using at = await lightStudio();
  const listed = [await at.original("take 1.mp4"), await at.original("take 2.mp4")];
  await at.save(listed, ["take 1.mp4", "take 2.mp4"]);
  const link = (number: number) => join(at.media, `take ${number}.mp4`);
  at.moveOutside();
  for (const number of [2, 1]) renameSync(link(number), link(number + 1));
  const { files } = await at.openWhole();
  assert.deepEqual(
    files.map(({ name, assetId }) => [name, assetId]),
    [
      ["take 2.mp4", "take 1.mp4"],
      ["take 3.mp4", "take 2.mp4"],
    ],
  );
});

test("clips that an undo brings back show what became of their film", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const film = join(at.media, "lake.mp4");
  const lake = String(assets.find(({ label }) => label === "lake.mp4")?.assetId);
  // Holds the asset that the clip is shown with at present, as undo last learned it from the
  // panel.
  let shown = lake;
  const undo = async () => {
    const { assets } = await at.open();
    // Listens before the save, or news sent while the save is running could be missed and the test
    // would hang.
    const told = once(at.projects, "known"); // the panel has news for the editor
    await at.save(assets, [lake]);
    await told;
    const { files = [], replaced = [] } = (await at.panel.panel("trip")) ?? {};
    shown = String(replaced.find(({ from }) => from === lake)?.to);
    assert.equal(files.find(({ assetId }) => assetId === shown)?.name, "lake.mp4");
  };
  // Plays an editor that has taken in all the news and saves. Afterwards the panel must have no
  // replacement left to tell, with or without clips in the project.
  const goOn = async (clips: string[]) => {
    await at.panel.panel("trip");
    await at.save((await at.open()).assets, clips);
    assert.equal((await at.panel.panel("trip"))?.replaced, undefined);
  };
  // First case: the film gets other content while no clip uses it. The undo then brings back a
  // clip with the old id, and the panel must say which asset it has become.
  at.film(film);
  await goOn([]);
  await undo();
  await goOn([shown]);

  // Second case: the film is deleted and later returns with the same content, with a save after
  // each step. An undo must lead the old id to it here as well.
  const text = readFileSync(film, "utf8");
  at.bin(film);
  await goOn([]);
  at.film(film, text);
  await goOn([]);
  await undo();
});

// With 121 assets the studio may need several openings until each film that was made anew has been
// matched. The loop therefore plays the editor, taking over replacements and saving, until every
// clip has an asset.
test("films that are all made anew keep their clips, however many they are", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("red.mp4")]);
  const names = Array.from({ length: 120 }, (_, number) => `${number}.mp4`);
  for (const name of names) at.film(join(at.media, name));
  let { assets } = await at.openWhole();
  let clips = assets.map(({ assetId }) => assetId);
  const labels = assets.map(({ label }) => label);
  await at.save(assets, clips);
  for (const name of names) at.film(join(at.media, name));
  // Ends when all clips are matched. Otherwise it waits for the next "known" event, and the five
  // seconds turn a studio that has no more news into a failure instead of an endless loop.
  for (let isAll = false; !isAll; ) {
    const opened = await at.openWhole();
    const next = new Map(opened.replaced.map(({ from, to }) => [from, to]));
    assets = opened.assets;
    clips = clips.map((clip) => next.get(clip) ?? clip);
    isAll = clips.every((clip) => assets.some(({ assetId }) => assetId === clip));
    const told = isAll || once(at.projects, "known", { signal: AbortSignal.timeout(5000) });
    await at.save(assets, clips);
    await told;
  }
  // Compared in order, so each clip must have ended up with the film of its own name, not merely
  // with some film.
  assert.deepEqual(
    clips.map((clip) => assets.find(({ assetId }) => assetId === clip)?.label),
    labels,
  );
});

test("a project's folder that was away for a moment brings each film back once", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const folder = join(at.media, "..");
  const away = join(folder, "../../away");
  renameSync(folder, away);
  await at.panel.panel("trip");
  // Deletes what the studio has put in the place of the folder that was away. Without "force" this
  // throws if there is nothing, so the test also relies on the folder having been made anew.
  rmSync(folder, { recursive: true });
  renameSync(away, folder);
  const added = (await at.panel.panel("trip"))?.added ?? [];
  await at.save([...added, ...assets]);
  assert.deepEqual(
    at
      .files()
      .map((file) => basename(file))
      .sort(),
    ["lake.mp4", "new.mp4", "red.mp4"],
  );
});

// "Another" lacks one film and "Trip 2026" has them all, though with damaged dates. The project
// must choose the complete copy, and then stay with that name even when the folder is deleted.
test("a project whose folder got another name elsewhere goes on in it, and in no other", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const root = join(at.media, "../..");
  await at.open();
  const copy = (name: string) => {
    cpSync(join(root, "Trip"), join(root, name), { recursive: true, preserveTimestamps: true });
  };
  copy("Another");
  rmSync(join(root, "Another/media/new.mp4"));
  copy("Trip 2026");
  for (const name of ["lake.mp4", "new.mp4"]) {
    const film = join(root, "Trip 2026/media", name);
    // Some programs keep of its time only this, and some nothing.
    const seconds = name === "new.mp4" ? 1 : Math.floor(statSync(film).mtimeMs / 1000);
    utimesSync(film, seconds, seconds);
  }
  rmSync(join(root, "Trip"), { recursive: true });
  const labels = (await at.open()).assets.map(({ label }) => label);
  assert.deepEqual(labels.sort(), ["lake.mp4", "new.mp4", "red.mp4"]);
  assert.deepEqual(readdirSync(root).sort(), ["Another", "Trip 2026"]);

  rmSync(join(root, "Trip 2026"), { recursive: true });
  // With the chosen folder gone, the save makes "Trip 2026" anew. It neither returns to "Trip" nor
  // moves into "Another".
  await at.save(assets);
  assert.deepEqual(readdirSync(root).sort(), ["Another", "Trip 2026"]);
});

// Eight films are in the folder at first. Once red.mp4 is gone seven renames follow, so with 8 the
// panel looks after each of them, and with 1 only after the last two.
for (const left of [8, 1]) {
  test(`a project goes along when another computer renames its folder file by file, seen from when ${left} are left`, async () => {
    const { at } = await withFilms();
    await using _ = at;
    const root = join(at.media, "../..");
    const panel = () => at.panel.panel("trip");
    for (let film = 0; film < 5; film++) at.film(join(at.media, `${film}.mp4`));
    const { assets } = await at.open();
    // The old path is kept in a variable because at.media changes once the project follows its
    // folder.
    const [from, to] = [at.media, join(root, "Quay", "media")];
    mkdirSync(to, { recursive: true });
    // A link comes there as the file that it led to.
    at.film(join(to, "red.mp4"), readFileSync(join(from, "red.mp4"), "utf8"));
    rmSync(join(from, "red.mp4"));
    for (const name of readdirSync(from)) {
      renameSync(join(from, name), join(to, name));
      if (readdirSync(from).length <= left) await panel();
    }
    await at.save(assets, ["red.mp4"]);
    const { files } = await at.openWhole();
    assert.equal(files.length, 8);
    assert.equal(dirname(at.media), join(root, "Quay"));

    // What is deleted goes all the same when the creator has a copy of the whole folder.
    rmSync(join(root, "Trip"), { recursive: true });
    // Now a second folder has every film, including the one that is deleted next. The project must
    // report that deletion and not take the copy for its own folder.
    cpSync(join(root, "Quay"), join(root, "Saved"), { recursive: true, preserveTimestamps: true });
    at.bin(join(at.media, "0.mp4"));
    await panel();
    at.clock.laterMs += 20_000;
    assert.equal((await panel())?.removed?.length, 1);
  });
}

// Most of the films that the project had are in the backup and hardly any are left in its own
// folder, which looks much like a folder renamed file by file. The one film that remains must keep
// the project where it is, whether or not the backup has it too.
for (const [kept, when] of [
  ["sea.mp4", "before"],
  ["new.mp4", "after"],
] as const) {
  test(`a project keeps its folder when only a film from ${when} its backup is left in it`, async () => {
    await using at = await lightStudio();
    await at.save([]);
    const trip = at.media;
    for (const name of ["lake.mp4", "sea.mp4", "sky.mp4"]) at.film(join(trip, name));
    await at.open();
    const folder = dirname(trip);
    cpSync(folder, `${folder} copy`, { recursive: true, preserveTimestamps: true });
    at.film(join(trip, "new.mp4"));
    await at.open();
    for (const name of readdirSync(trip)) if (name !== kept) at.bin(join(trip, name));
    // Gives the studio several looks with twenty seconds between them, so that a wrong move that
    // waits for some time to pass would show.
    for (const _ of [1, 2, 3]) {
      await at.panel.panel("trip");
      at.clock.laterMs += 20_000;
    }
    assert.deepEqual(readdirSync(trip), [kept]);
    assert.equal((await at.openWhole()).files.length, 1);
  });
}

test("a project goes along each time its folder is renamed file by file", async () => {
  await using at = await lightStudio();
  await at.save([]);
  const root = join(at.media, "../..");
  for (const name of ["lake", "sea", "sky"]) at.film(join(at.media, `${name}.mp4`));
  const { assets } = await at.open();
  // The second round starts from the folder that the first one led to, so having followed once
  // must not keep the project from following again.
  for (const next of ["Quay", "Pier"]) {
    const [from, to] = [at.media, join(root, next, "media")];
    await at.save(assets);
    mkdirSync(to, { recursive: true });
    for (const name of readdirSync(from)) {
      renameSync(join(from, name), join(to, name));
      if (readdirSync(from).length === 1) await at.panel.panel("trip");
    }
    rmSync(dirname(from), { recursive: true });
    assert.deepEqual((await at.openWhole()).assets, assets);
    assert.deepEqual(readdirSync(root), [next]);
    at.clock.laterMs += 60_000;
  }
});

// The other computer moves only the four films that it knows. The link and new.mp4 stay behind,
// and the studio has to bring them along itself.
test("a project takes along what only this computer has when another one renames its folder", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("red.mp4")]); // links aren't synchronised everywhere
  const theirs = ["bay.mp4", "lake.mp4", "sea.mp4", "sky.mp4"];
  for (const name of [...theirs, "new.mp4"]) at.film(join(at.media, name));
  const { assets } = await at.open();
  await at.save(assets);
  const [from, to] = [at.media, join(at.media, "../../Quay/media")];
  mkdirSync(to, { recursive: true });
  for (const name of theirs) {
    renameSync(join(from, name), join(to, name));
    if (name === "bay.mp4") at.bin(join(to, name)); // they have one film less there
    if (name === "sea.mp4") await at.panel.panel("trip");
  }
  for (const _ of [1, 2]) {
    await at.panel.panel("trip");
    at.clock.laterMs += 10_000; // by then the other computer's program has done what it does
  }
  await at.panel.panel("trip");
  const kept = assets.filter(({ label }) => label !== "bay.mp4");
  assert.deepEqual((await at.openWhole()).assets, kept);
  // These are lake, sea and sky from the other computer, and red and new from this one. The former
  // folder has to be gone as well.
  assert.equal(readdirSync(to).length, 5);
  assert.deepEqual(readdirSync(join(to, "../..")), ["Quay"]);
});

// Only one of four films can show where the project went, as the other three are links that stay
// behind. They have to follow it, including the one two folders deep.
test("a project of many links and one film of its own goes along, also where links aren't synchronised", async () => {
  await using at = await lightStudio();
  const links = ["bay.mp4", "lake.mp4", "sea.mp4"].map((name) => at.original(name));
  await at.save(await Promise.all(links));
  at.film(join(at.media, "drone.mp4"));
  mkdirSync(join(at.media, "Day 1/Boats"), { recursive: true });
  renameSync(join(at.media, "bay.mp4"), join(at.media, "Day 1/Boats/bay.mp4"));
  const { assets } = await at.open();
  await at.save(assets);
  const [from, to] = [at.media, join(at.media, "../../Quay/media")];
  mkdirSync(to, { recursive: true });
  renameSync(join(from, "drone.mp4"), join(to, "drone.mp4"));
  writeFileSync(join(to, "../script.md"), "");
  for (const _ of [1, 2, 3]) {
    await at.panel.panel("trip");
    at.clock.laterMs += 10_000;
  }
  assert.deepEqual((await at.openWhole()).assets, assets);
  assert.deepEqual(readdirSync(to).sort(), ["Day 1", "drone.mp4", "lake.mp4", "sea.mp4"]);
  assert.deepEqual(readdirSync(join(to, "../..")), ["Quay"]);
});

// The mirror image of the test before: again a single film is missing here and present in another
// folder, but now the script lies in the folder that stays. This is a deletion, and the links must
// not be carried off to "Voyage".
test("a project of links keeps its folder when its logo is deleted that another computer's project has, too", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("lake.mp4"), await at.original("sea.mp4")]);
  const [trip, logo] = [at.media, join(at.media, "logo.mp4")];
  at.film(logo);
  writeFileSync(join(trip, "../script.md"), "");
  const { assets } = await at.open();
  await at.save(assets);
  const theirs = join(trip, "../../Voyage/media");
  mkdirSync(theirs, { recursive: true });
  cpSync(logo, join(theirs, "logo.mp4"), { preserveTimestamps: true });
  at.bin(logo);
  for (const _ of [1, 2, 3]) {
    await at.panel.panel("trip");
    at.clock.laterMs += 10_000;
  }
  await at.openWhole();
  assert.deepEqual(readdirSync(trip), ["lake.mp4", "sea.mp4"]);
});

test("a project of links keeps its folder when one is deleted that a shorter copy has, too", async () => {
  await using at = await lightStudio();
  const links = ["bay.mp4", "lake.mp4", "sea.mp4"].map((name) => at.original(name));
  await at.save(await Promise.all(links));
  const trip = at.media;
  const copy = join(trip, "../../Trip, short/media");
  // Copies the links as they are written, so both folders lead to the same films. After the two
  // deletions each has two links, and only sea.mp4 is missing from the copy.
  cpSync(trip, copy, { recursive: true, verbatimSymlinks: true });
  rmSync(join(copy, "sea.mp4"));
  at.bin(join(trip, "bay.mp4"));
  await at.panel.panel("trip");
  at.clock.laterMs += 10_000;
  await at.panel.panel("trip");
  await at.panel.panel("trip");
  assert.deepEqual(readdirSync(trip), ["lake.mp4", "sea.mp4"]);
});

test("a project of links and an agent's films goes along, too", async () => {
  await using at = await lightStudio();
  const red = await at.original("red.mp4");
  await at.save([red]);
  const [root, link] = [join(at.media, "../.."), join(at.media, "red.mp4")];
  const name = "cafe\u0301.mp4"; // as a Mac spells it
  const sunset = join(root, "Trip/generated", name);
  mkdirSync(dirname(sunset));
  at.film(sunset);
  const { assets } = await at.open();
  for (const folder of ["media", "generated"])
    mkdirSync(join(root, "Quay", folder), { recursive: true });
  // The link arrives as a plain file with the film's content. The panel looks once in this state,
  // while the agent's film is still in the old folder, and again after it has moved.
  at.film(join(root, "Quay/media/red.mp4"), readFileSync(link, "utf8"));
  rmSync(link);
  await at.panel.panel("trip");
  renameSync(sunset, join(root, "Quay/generated", name));
  await at.panel.panel("trip");
  await at.save(assets);
  assert.equal((await at.openWhole()).files.length, 2);
});

test("a project that another computer renamed has its new folder, also where links aren't synchronised", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("red.mp4")]);
  await at.open();
  const root = join(at.media, "../..");
  const manifest = join(root, "../projects/trip/project.json");
  mkdirSync(join(root, "Quay/media"), { recursive: true });
  // Edits the manifest as if it had come from the other computer: the folder has the new name, and
  // a 1 is put before its time of birth, so 5 would become 15. The number then fits no folder
  // here, and the name has to be enough.
  const text = readFileSync(manifest, "utf8").replace(/"Trip"/, '"Quay"');
  writeFileSync(manifest, text.replace(/"bornMs": ?/, "$&1")); // of that computer's folder
  await at.openWhole();
  assert.deepEqual(readdirSync(join(root, "Quay/media")), ["red.mp4"]);
});

test("a project of links goes with its folder's new name, also if there is a new folder of the old one", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("red.mp4")]);
  await at.open();
  const root = join(at.media, "../..");
  renameSync(join(root, "Trip"), join(root, "Quay"));
  mkdirSync(join(root, "Trip/docs"), { recursive: true });
  await at.openWhole();
  // The new folder "Trip" must get no media folder, as the project belongs to "Quay" now.
  assert.deepEqual(readdirSync(join(root, "Trip")), ["docs"]);
});

// While the folder is away, opening the project must neither forget the assets nor the groups that
// their links were sorted into. When the film of its own arrives, the link has to be in "Day 1"
// and not at the top.
test("films stay where their links were sorted when the project's folder is not there yet", async () => {
  await using at = await lightStudio();
  await at.save([await at.original("red.mp4")]);
  mkdirSync(join(at.media, "Day 1"));
  renameSync(join(at.media, "red.mp4"), join(at.media, "Day 1/red.mp4"));
  at.film(join(at.media, "drone.mp4"));
  const { assets } = await at.open();
  await at.save(assets);
  const folder = dirname(at.media);
  renameSync(folder, join(folder, "../../cloud"));
  await at.open();
  assert.deepEqual((await at.open()).assets, assets);
  cpSync(join(folder, "../../cloud/media/drone.mp4"), join(at.media, "drone.mp4"));
  const { files } = await at.openWhole();
  const paths = files.map(({ path }) => path).sort();
  assert.deepEqual(paths, ["media/Day 1/red.mp4", "media/drone.mp4"]);
});

// A logo is shared by many projects, so finding it in another folder doesn't make that folder this
// project's. The studio has to make "Trip" anew instead.
for (const others of ["films", "links"]) {
  test(`a project whose folder has gone takes none that only has its logo among other ${others}`, async () => {
    await using at = await lightStudio();
    await at.save([]);
    const root = join(at.media, "../..");
    at.film(join(at.media, "logo.mp4"));
    await at.open();
    cpSync(join(root, "Trip"), join(root, "Another"), {
      recursive: true,
      preserveTimestamps: true,
    });
    for (const name of ["sea.mp4", "lake.mp4"]) {
      const film = join(root, "Another/media", name);
      if (others === "films") at.film(film);
      else symlinkSync(`/films/${name}`, film);
    }
    rmSync(join(root, "Trip"), { recursive: true });
    await at.open();
    assert.deepEqual(readdirSync(root).sort(), ["Another", "Trip"]);
  });
}

test("where files and folders get new numbers each time the disk is connected, none is taken for another", async (t) => {
  // Gives two films one number and two folders another. Whatever isn't named here keeps its real
  // number.
  const numbers: Record<string, number> = { "lake.mp4": 5, "sea.mp4": 5, Trip: 3, Beach: 3 };
  for (const look of ["stat", "lstat"] as const) {
    const real = fs[look] as typeof fs.stat;
    const numbered = async (path: string) => {
      const found = await real(path);
      const ino = numbers[basename(path)] ?? found.ino;
      // Changes the object that the real call returned, so its methods, such as the one that tells
      // a folder, go on working.
      return Object.assign(found, { ino, birthtimeMs: 0 }); // such disks tell no births
    };
    t.mock.method(fs, look, numbered as never);
  }
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const { at, assets } = await withFilms();
  await using _ = at;
  const lake = assets.find(({ label }) => label === "lake.mp4");
  await at.save(assets, [String(lake?.assetId)]);
  at.bin(join(at.media, "lake.mp4"));
  at.film(join(at.media, "sea.mp4"));
  // sea.mp4 has the number of the deleted lake.mp4 but not its content, so it must not be taken
  // for the same film renamed.
  assert.deepEqual((await at.openWhole()).replaced, []);

  const root = join(at.media, "../..");
  // The same question for folders: "Beach" has the number of "Trip" and appears just before that
  // is deleted. The project must get its own folder back and leave "Beach" alone.
  mkdirSync(join(root, "Beach"));
  rmSync(join(root, "Trip"), { recursive: true });
  await at.open();
  assert.deepEqual(readdirSync(root).sort(), ["Beach", "Trip"]);
});

test("two assets of one content have a file each", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  // Only the ids differ, the signatures are the same. With the two twins and new.mp4 the two
  // assets become five, and none may share a path with another.
  const twins = assets.map((one) => ({ ...one, assetId: `${one.assetId} again` }));
  await at.save([...assets, ...twins]);
  const opened = await at.openWhole();
  assert.equal(opened.assets.length, 5);
  assert.equal(new Set(opened.files.map(({ path }) => path)).size, 5);
});

test("films whose names only look the same are not mixed up", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  // The accent is a character of its own here, yet the label looked for below has it in one letter
  // with the "e". The file written afterwards uses that composed spelling on disk, with other
  // content.
  at.film(join(at.media, "cafe\u0301.mp4"), "apart");
  const apart = (await at.open()).assets.find(({ label }) => label === "caf\u00e9.mp4");
  await at.save([...assets, apart as Listed], [String(apart?.assetId)]);
  at.film(join(at.media, "caf\u00e9.mp4"), "composed");
  const opened = await at.openWhole();
  assert.equal(opened.assets.length, 4);
  const kept = opened.assets.find(({ assetId }) => assetId === apart?.assetId);
  // The asset keeps the content that it was saved with, so the composed file hasn't slipped into
  // its place.
  assert.equal(kept?.contentSig, apart?.contentSig);
  assert.deepEqual(opened.replaced, []);
});

test("a film that was restored from a backup and renamed keeps its clips", async () => {
  const { at, assets } = await withFilms();
  await using _ = at;
  const lake = assets.find(({ label }) => label === "lake.mp4");
  await at.save(assets, [String(lake?.assetId)]);
  const text = readFileSync(join(at.media, "lake.mp4"), "utf8");
  at.bin(join(at.media, "lake.mp4"));
  at.film(join(at.media, "sea.mp4"), text);
  const opened = await at.openWhole();
  const sea = opened.assets.find(({ label }) => label === "sea.mp4");
  // Either outcome is right: the film may keep its id or get a new one that the clip is led to.
  // What matters is that the clip ends at sea.mp4.
  const to = opened.replaced.find(({ from }) => from === lake?.assetId)?.to ?? lake?.assetId;
  assert.equal(sea?.assetId, to);
});
