/*
 * The tests drive the media panel against real files: each sets up a project called "trip",
 * changes its folder through the panel or behind its back, and compares the panel's answers with
 * what then lies on the disk and stands in the book. Steps within a test carry on from the state
 * that the earlier ones left. Shell commands run in the project's `media` folder, so `../luts` and
 * `../renders` are its neighbours. Some tests replace functions of `fs` or the `PATH` of the whole
 * process, and have to put them back for the tests after them.
 */
import assert from "node:assert/strict";
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { basename, join } from "node:path";
import { test } from "node:test";
import { type Asset, makeFilm, studio } from "../../tests/creator.ts";
import { holdOpen } from "../../tests/held-open.ts";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import { createPanel } from "./project-panel.ts";
import { createStorage } from "./storage.ts";

/** A creator's computer, with the media panel of its one project. */
function desk() {
  // The panel works on the same projects as the studio's own calls, so what a test saves there is
  // what the panel answers from.
  const at = studio();
  const panel = createPanel(at.projects);
  const trashed = () => readdirSync(join(at.own, "data/Trash/files")).sort();
  return {
    ...at,
    panel,
    trashed,
    /** The paths of the panel, with what the given columns say. */
    async rows(...columns: ("kind" | "source" | "assetId" | "offline")[]) {
      // A column without a value is joined as an empty string, which is why some expected rows
      // have two spaces in a row. A project that isn't there gives no rows.
      const files = (await panel.panel("trip"))?.files ?? [];
      return files.map((file) => [file.path, ...columns.map((column) => file[column])].join(" "));
    },
  };
}

/**
 * Names an asset the way a clip does, by its id and by its signature, so that it counts as in use
 * whichever of the two is looked for.
 */
const asShown = ({ assetId, contentSig }: Asset) => ({
  assetId,
  locator: { localSig: contentSig },
});

test("the panel shows all that lies in the folder, and what came and went meanwhile", async () => {
  const at = desk();
  const made = await at.keep("gen:made");
  await at.save([await at.film("red"), made]);
  at.shell(`
    mkdir -p Day/Noon ../luts ../renders/Title; touch notes.md Day/half.mp4.part Day/list.pdf .hidden
    touch ../luts/warm.CUBE ../luts/readme.txt ../renders/Title/page.html`);
  // The unfinished `.part`, the hidden file, the text among the LUTs and the page of a render are
  // not listed. Neither the paper nor the LUT has an asset, so that column stays empty.
  assert.deepEqual(await at.rows("kind", "source", "assetId", "offline"), [
    "media/notes.md doc file  false",
    "media/red.mp4 video link red false",
    "media/Day/list.pdf file file  false",
    "generated/gen made.mp4 video generated gen:made false",
    "luts/warm.CUBE lut   false",
  ]);
  const folders = (await at.panel.panel("trip"))?.folders;
  // A folder counts what lies in its subfolders, too: the 3 of `media` are the notes, the red film
  // and `Day/list.pdf`. An empty folder such as `Day/Noon` is still shown.
  assert.deepEqual(
    folders?.map(({ path, count }) => `${path} ${count}`),
    ["media 3", "media/Day 1", "media/Day/Noon 0", "generated 1", "renders 0", "luts 1"],
  );

  // Three changes at once, between two looks: a new film, a link that was moved and renamed, and a
  // deleted copy. The moved one has to come out as a new name of `red`, not as one asset gone and
  // another added.
  makeFilm(join(at.folder, "media/lake.mp4"), "blue");
  at.shell("mv red.mp4 Day/sea.mp4; rm '../generated/gen made.mp4'");
  const news = await at.panel.panel("trip");
  assert.deepEqual(
    [news?.added?.map(({ label }) => label), news?.renamed, news?.removed],
    [["lake.mp4"], { red: "sea.mp4" }, ["gen:made"]],
  );
  // Opening finds the film again, as no stored timeline lists it yet. It has to get the id that
  // the panel has already told, or the page would list an asset that the project doesn't know.
  const [lake] = await at.open(); // before the page that was told has listed it
  assert.equal(lake?.assetId, news?.added?.[0]?.assetId);
  assert.equal(await at.panel.panel("none"), null);
});

test("the panel tells which films are damaged, empty or cut off, and of no other", async () => {
  const at = desk();
  await at.save([await at.film("red")]);
  // The same short film is written in several layouts, since a cut does something else to each.
  // With `+faststart` the index lies in front and survives the cut, while in `late-index.mov` it
  // lies at the end and is lost. The whole films, `live.mkv` among them, and the text are there to
  // show that nothing intact is reported.
  const source = "-v error -f lavfi -i testsrc=s=64x36:d=4 -c:v libx264";
  at.shell(`
    ffmpeg ${source} -movflags +faststart whole.mp4; ffmpeg ${source} -live 1 live.mkv
    ffmpeg ${source} whole.mkv; ffmpeg ${source} late-index.mov
    for film in whole.mp4 whole.mkv late-index.mov; do head -c 5000 $film >cut-$film; done
    head -c 9999 /dev/urandom >noise.mp4; touch -d "1 minute ago" empty.mp4; echo text >notes.md`);
  const broken = async () => {
    const files = (await at.panel.panel("trip"))?.files ?? [];
    return files.filter(({ isBroken }) => isBroken).map(({ name }) => name);
  };
  const all = ["cut-late-index.mov", "cut-whole.mkv", "cut-whole.mp4", "empty.mp4", "noise.mp4"];
  let found: string[] = [];
  // Whether a film is broken is found out in the background, so the first answers may name none or
  // just some. Waiting for at least as many as expected, not for exactly as many, lets a film that
  // is wrongly reported end the wait and show up in the comparison below.
  await until(async () => {
    found = await broken();
    return found.length >= all.length;
  });
  assert.deepEqual(found.sort(), all);
});

test("opening a project reads no known film that a cloud has only online, and so fetches none", async (t) => {
  const at = desk();
  const red = await at.film("red");
  await at.save([red, await at.film("blue")]);
  for (const name of ["red.mp4", "blue.mp4"]) await at.noted(`media/${name}`);
  const { stat, open } = fs;
  const read: string[] = [];
  // The red film seems to take up no blocks on the disk while it keeps its size, which is how a
  // file looks whose content is elsewhere. The blue one stays as it is.
  t.mock.method(fs, "stat", async (path: string) => {
    const found = await stat(path);
    return /red\.mp4$/.test(path) ? Object.assign(found, { blocks: 0 }) : found;
  });
  // Notes which films are opened and then really opens them, so reading goes on as usual.
  t.mock.method(fs, "open", (path: string, ...how: []) => {
    if (path.endsWith(".mp4")) read.push(basename(path));
    return open(path, ...how);
  });
  // Modules that import `stat` or `open` by name hold bindings of their own. Without this call
  // they would go on using the real functions, and the test would see no reads at all.
  syncBuiltinESMExports();
  // The bindings have to be brought up to date once more after the restore, or later tests in this
  // process would still get the replaced functions.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  // A new storage has none of what the first one remembered in memory, so it has to find out anew
  // whether the films are broken, though their notes are already on the disk.
  const { projects } = createStorage(); // the next start
  await projects.read("trip", "project");
  await createPanel(projects).panel("trip");
  // A patch starts a refresh that still waits for its timer, and then queues behind it for the
  // same project. That makes this a dependable end to wait for, without a pause of guessed length.
  await projects.noteShots(red.contentSig, [1]); // by then all notes have been looked through
  // That the blue film was read shows that the look did take place. Without it, an empty list
  // would prove nothing about the red one.
  assert.deepEqual(read, ["blue.mp4"]);
});

/**
 * Each row renames the file that the row before has left. The ending stays that of the file:
 * "Beach.mov" gets `.mp4` added, "Beach.MP4" has the right ending in other letters and is taken as
 * typed, and "a/b" then gets `.MP4` from it, with a space for the slash. The last row gives a name
 * of its own in capitals.
 */
const names: [typed: string, name: string][] = [
  ["Beach", "Beach.mp4"],
  ["Beach.mov", "Beach.mov.mp4"],
  ["Beach.MP4", "Beach.MP4"],
  ["a/b", "a b.MP4"],
  ["RED.mp4", "RED.mp4"],
];
test("files get the names that creators give them, and stay what they are", async () => {
  const at = desk();
  const red = await at.film("red");
  await at.save([red]);
  let path = "media/red.mp4";
  for (const [typed, name] of names) {
    const renamed = await at.panel.renameFile("trip", path, typed);
    path = `media/${name}`;
    assert.deepEqual([renamed.path, renamed.assetId, renamed.label], [path, "red", name]);
    assert.deepEqual(at.files(), [name]);
  }
  await at.save([{ ...red, label: "RED.mp4" }]);

  at.shell("touch other.md 'RED 2.mp4'; mkdir -p Day ../luts; touch ../luts/warm.cube");
  // `same.md` is a second name of the very same file. Renaming one such name to the other does
  // nothing on POSIX systems and yet reports success, so the panel has to refuse it beforehand,
  // and may not take a file of the same identity for the one being renamed.
  linkSync(join(at.folder, "media/other.md"), join(at.folder, "media/same.md"));
  // "RED 2" is typed without an ending and still meets `RED 2.mp4`, so the check has to come after
  // the ending is added.
  const refused: [path: string, name: string, message: RegExp][] = [
    ["media/RED.mp4", "RED 2", /a file of that name is there/],
    ["media/other.md", "same", /a file of that name is there/],
    ["media/other.md", "..", /not a file name/],
    ["luts/warm.cube", "cold", /a LUT keeps its name/],
    ["media/gone.mp4", "back", /^Error: ENOENT: /],
    ["media/Day", "Night", /not folders/],
  ];
  for (const [from, name, message] of refused) {
    await assert.rejects(at.panel.renameFile("trip", from, name), message);
  }
  // None of the refused calls has moved or overwritten anything.
  assert.deepEqual(at.files(), ["Day", "RED 2.mp4", "RED.mp4", "other.md", "same.md"]);
});

test("nothing outside of the project's folder can be reached", async () => {
  const at = desk();
  await at.save([await at.film("red")]);
  const outside = join(at.own, "outside");
  mkdirSync(outside);
  writeFileSync(join(outside, "a.txt"), "mine");
  // A folder in `media` that is a link leads out of the project although its path looks harmless,
  // so looking at the path alone isn't enough.
  symlinkSync(outside, join(at.folder, "media/Out"));
  const { panel } = at;
  // Between them these paths climb out, have an empty part, name a hidden file, lie in another
  // folder of the project, or name the media folder itself. The ones added below go through the
  // linked folder, start at the root or hold a backslash.
  const paths = ["media/../x.mp4", "media//x.mp4", "media/.hidden", "docs/a.md", "media"];
  for (const path of [...paths, "media/Out/a.txt", "/etc/passwd", "media/a\\b"]) {
    const message = "not a file of the media panel";
    await assert.rejects(panel.renameFile("trip", path, "x"), { message });
    await assert.rejects(panel.moveFiles("trip", [path], "media/Day"), { message });
    await assert.rejects(panel.removeFiles("trip", [path], []), { message });
    await assert.rejects(panel.trashFiles("trip", [path]), { message });
  }
  await assert.rejects(panel.fileOf("trip", "../x"), /not a file of the media panel/);
  // `media/Out/New` doesn't exist yet, so its parent has to be checked before it is made. `mediaX`
  // merely begins like `media`, which a comparison without the slash would let through.
  for (const into of ["media/Out", "media/Out/New", "generated", "media/..", "mediaX"]) {
    await assert.rejects(panel.moveFiles("trip", ["media/red.mp4"], into), /only into the media/);
    await assert.rejects(panel.addFiles("trip", [outside], into), /only into the media/);
  }
  // Nothing was moved out of there, and no `New` was made before the refusal.
  assert.deepEqual(readdirSync(outside), ["a.txt"]);
});

test("media move into groups, and what was done before a failure is kept", async () => {
  const at = desk();
  await at.save([await at.film("red"), await at.keep("gen:made"), await at.film("blue")]);
  // `Picks` already has a `red.mp4`, so the film that is moved there has to become `red 2.mp4`
  // instead of replacing it.
  at.shell(
    "mkdir ../renders; touch ../renders/Title.mov notes.md; mkdir Picks; touch Picks/red.mp4",
  );
  at.shell("mv blue.mp4 sea.mp4"); // outside, so the book has to find it
  const paths = ["media/red.mp4", "generated/gen made.mp4", "renders/Title.mov", "media/notes.md"];
  // The files are taken in the order given. The four before `gone.mp4` are dealt with, then the
  // call fails, and `sea.mp4` behind it stays where it is.
  await assert.rejects(
    at.panel.moveFiles("trip", [...paths, "media/gone.mp4", "media/sea.mp4"], "media/Picks"),
    /^Error: ENOENT: .*gone.mp4/,
  );
  const book = at.manifest().media as { assetId: string; kind: string; path: string }[];
  // The book has to say where the moved files lie now although the call failed, or the next look
  // would take them for vanished. It also has the new name of the blue film, which was never moved
  // by the panel.
  assert.deepEqual(
    book.map(({ assetId, kind, path }) => `${assetId} ${kind} ${path}`),
    [
      "red link media/Picks/red 2.mp4",
      "gen:made copy media/Picks/gen made.mp4",
      "blue link media/sea.mp4",
    ],
  );
  assert.deepEqual(at.files("media/Picks"), ["gen made.mp4", "notes.md", "red 2.mp4", "red.mp4"]);
  // A render stays in its folder, and asking to move it is no failure.
  assert.deepEqual(at.files("renders"), ["Title.mov"]);
});

test("removing spares the creator's files and what is in use, the trash spares only originals", async () => {
  const at = desk();
  const [red, used, spare] = [
    await at.film("red"),
    await at.keep("gen:used"),
    await at.keep("gen:spare"),
  ];
  await at.save([red, used, spare], { clips: [red, used].map(asShown) });
  makeFilm(join(at.folder, "media/own.mp4"), "blue");
  const [own] = await at.open();
  await at.save([own, red, used, spare], { clips: [red, used].map(asShown) });

  // All but the spare copy are removed: a film that the creator put there, a copy that a clip
  // shows, and a link that a clip shows.
  const all = (await at.rows()).filter((path) => !path.includes("spare"));
  const inUse = await at.panel.removeFiles("trip", all, []);
  assert.deepEqual(inUse.removed.sort(), [own?.assetId, "gen:used", "red"].sort());
  // All three assets are gone from the project, but just the link has left the folder. The
  // creator's own film stays, and so does the generated copy that a clip still needs.
  assert.deepEqual(
    [inUse.trashed, at.files(), at.files("generated")],
    [[], ["own.mp4"], ["gen spare.mp4", "gen used.mp4"]],
  );
  // No clip shows this copy and it isn't the creator's, so here removing does put the file into
  // the trash.
  const unused = await at.panel.removeFiles("trip", ["generated/gen spare.mp4"], []);
  assert.deepEqual([unused.trashed, unused.files], [["generated/gen spare.mp4"], []]);
  // `own.mp4` still lies in the folder, and yet opening may not make a new asset of it, or what
  // was removed would come back.
  assert.deepEqual(await at.open(), []);

  at.shell(`
    ln -s '${at.own}/red.mp4' again.mp4
    mkdir -p ../renders/Title; touch ../renders/Title.mov ../renders/Title/page.html`);
  // A file of the creator, a link, a render and a file that doesn't exist. The missing one is
  // passed over without an error.
  const given = ["media/own.mp4", "media/again.mp4", "renders/Title.mov", "media/gone.mp4"];
  const { trashed } = await at.panel.trashFiles("trip", given);
  // The link is taken away but not counted as trashed, since the film it leads to stays outside.
  // The render takes its folder `Title` along, which the answer doesn't name either.
  assert.deepEqual(trashed, ["media/own.mp4", "renders/Title.mov"]);
  assert.deepEqual(at.trashed(), ["Title", "Title.mov", "gen spare.mp4", "own.mp4"]);
  assert.deepEqual([at.files(), at.files("renders")], [[], []]);
  assert.ok(existsSync(join(at.own, "red.mp4")));
});

test("folders and papers from outside are linked, without the project itself", async () => {
  const at = desk();
  await at.save([]);
  const shoot = join(at.own, "Shoot");
  for (const hidden of ["Day 1/.cache", "$RECYCLE.BIN"])
    mkdirSync(join(shoot, hidden), { recursive: true });
  const papers = ["a.pdf", "Day 1/b.txt", "Day 1/.cache/c", "half.part", "$RECYCLE.BIN/$R1.mp4"];
  for (const name of papers) {
    writeFileSync(join(shoot, name), name);
  }
  makeFilm(join(shoot, "Day 1/take.mp4"), "red");
  // A link without an ending of its own: in the project it gets the name of what it leads to, `Day
  // 1/a.pdf`.
  symlinkSync(join(shoot, "a.pdf"), join(shoot, "Day 1/plan"));
  // This link leads to a folder that holds the shoot itself. Following it would go round in
  // circles, so nothing below it may turn up.
  symlinkSync(at.own, join(shoot, "everything"));

  // The paper is given twice, within the folder and by itself, and gets a link in both places. The
  // film has one by way of the folder and gets no second one. The path that leads nowhere is
  // skipped.
  const { added } = await at.panel.addFiles(
    "trip",
    [shoot, join(shoot, "a.pdf"), join(shoot, "Day 1/take.mp4"), join(at.own, "gone")],
    "media",
  );
  assert.deepEqual(added.sort(), [
    "media/Shoot/Day 1/a.pdf",
    "media/Shoot/Day 1/b.txt",
    "media/Shoot/Day 1/take.mp4",
    "media/Shoot/a.pdf",
    "media/a.pdf",
  ]);
  assert.equal(readlinkSync(join(at.folder, "media/a.pdf")), join(shoot, "a.pdf"));
  // The papers are files of the panel, but just the film becomes an asset.
  assert.deepEqual(
    (await at.panel.panel("trip"))?.added?.map(({ label }) => label),
    ["take.mp4"],
  );

  const whole = await at.panel.addFiles("trip", [at.own], "media/All");
  const own = whole.added.filter((path) => /Trip|project\.json|local-media/.test(path));
  assert.deepEqual(own, []);
});

test("a link whose disk is away is still the creator's, and leads on to the same film only", async () => {
  const at = desk();
  const red = await at.film("red");
  const copy = await at.keep("gen:copy");
  await at.save([red, copy]);
  const [disk, away] = [join(at.own, "red.mp4"), join(at.own, "away.mp4")];
  // Renaming the film leaves the link leading nowhere, just as when its disk is unplugged.
  renameSync(disk, away);
  assert.deepEqual(await at.rows("offline"), [
    "media/red.mp4 true",
    "generated/gen copy.mp4 false",
  ]);
  // Renaming and moving have to work on the link itself, as there is no file behind it to look at.
  await at.panel.renameFile("trip", "media/red.mp4", "sea");
  await at.panel.moveFiles("trip", ["media/sea.mp4"], "media/Day");

  const place = join(at.folder, "media/Day/sea.mp4");
  const blue = join(at.own, "blue.mp4");
  makeFilm(blue, "blue");
  const inside = join(at.own, "Tavren", "red.mp4");
  // A hard link has the very content that is looked for. It is refused nevertheless in the table
  // below, so here the place decides and not the content.
  linkSync(away, inside);
  const spare = join(at.own, "spare link");
  // The link is put aside and a file of the creator takes its place, which relinking may not
  // overwrite.
  renameSync(place, spare);
  writeFileSync(place, "mine");
  const { result } = await at.panel.relinkFile("trip", "media/Day/sea.mp4", away);
  assert.deepEqual([result, readFileSync(place, "utf8")], ["not-linked", "mine"]);
  renameSync(spare, place);

  // The first three choices have to leave the link leading to its old target, though that is away.
  // Just the last one changes it.
  const choices: [chosen: string, result: string, target: string][] = [
    [blue, "different", disk],
    [inside, "different", disk],
    [join(at.own, "none.mp4"), "different", disk],
    [away, "relinked", away],
  ];
  for (const [chosen, result, target] of choices) {
    assert.equal((await at.panel.relinkFile("trip", "media/Day/sea.mp4", chosen)).result, result);
    assert.equal(readlinkSync(place), target);
  }
  const own = await at.panel.relinkFile("trip", "generated/gen copy.mp4", away);
  assert.equal(own.result, "not-linked");

  renameSync(away, disk); // what it leads to now is away too
  renameSync(disk, join(at.own, "elsewhere.mp4"));
  // A broken link is removed with its asset, without anything landing in the trash.
  const { trashed, removed } = await at.panel.trashFiles("trip", ["media/Day/sea.mp4"]);
  assert.deepEqual([trashed, removed, at.files("media/Day")], [[], ["red"], []]);
  assert.ok(lstatSync(join(at.own, "elsewhere.mp4")).isFile());
});

test("a film outside that is being written anew is looked at until it stands", async () => {
  const at = desk();
  await at.save([await at.film("red")]);
  await at.noted("media/red.mp4");
  // Each time the project is known anew the panel is asked again, which keeps the looks going
  // without a call from the test.
  at.projects.on("known", (id) => at.panel.panel(id)); // as pages do
  const film = join(at.own, "red.mp4");
  // This piece is no film yet. If its signature were kept, the book would never come to that of
  // the finished film, which the wait below asks for.
  writeFileSync(film, "a first piece");
  await at.panel.panel("trip");
  const { contentSig } = await at.film("blue");
  writeFileSync(film, readFileSync(join(at.own, "blue.mp4")));
  await until(() => at.manifest().media[0]?.sig === contentSig);
});

test("once the creator has found a film again, the panel has those that lay beside it, too", async () => {
  const at = desk();
  await at.save([await at.film("red"), await at.film("blue")]);
  const disk = join(home, "disks", "big");
  mkdirSync(disk, { recursive: true });
  for (const name of ["red.mp4", "blue.mp4"]) renameSync(join(at.own, name), join(disk, name));
  assert.deepEqual(await at.rows("offline"), ["media/blue.mp4 true", "media/red.mp4 true"]);
  // Just the red film is pointed out, and the blue one is found in the same folder.
  await at.panel.relinkFile("trip", "media/red.mp4", join(disk, "red.mp4"));
  assert.deepEqual(await at.rows("offline"), ["media/blue.mp4 false", "media/red.mp4 false"]);
});

test("many files go to the trash by one start of its program, which takes a second on Windows", async () => {
  const at = desk();
  await at.save([await at.keep("gen:a"), await at.keep("gen:b")]);
  const names = Array.from({ length: 9 }, (_, i) => `${i}.png`);
  const given = names.map((name) => `media/${name}`);
  const made = ["generated/gen a.mp4", "generated/gen b.mp4"];
  const calls = join(at.own, "calls");
  const path = process.env.PATH;
  process.env.PATH = `${at.own}:${path}`;
  try {
    // In the first round the real program does the work. In the second it fails at once, and the
    // `#` turns the arguments behind it into a comment.
    for (const end of ["exec gio", "exit 1 #"]) {
      // Each start adds one line break to `calls`, so the length of that file is the number of
      // starts. The script sets the old `PATH` again, or `exec gio` would start the script itself
      // over and over.
      const program = `#!/bin/sh\necho >>'${calls}'\nexport PATH='${path}'\n${end} "$@"`;
      writeFileSync(join(at.own, "gio"), program, { mode: 0o755 });
      for (const name of names) writeFileSync(join(at.folder, "media", name), "");
      assert.deepEqual((await at.panel.trashFiles("trip", given)).trashed, given);
    }
    assert.deepEqual((await at.panel.removeFiles("trip", made, [])).trashed, made);
  } finally {
    process.env.PATH = path;
  }
  // One start for each round of nine files, and one for the two copies, makes 3. Started for each
  // file, it would be 9 + 9 + 2 = 20.
  assert.equal(readFileSync(calls, "utf8").length, 3);
  const aside = readdirSync(join(at.root, "Tavren Trash")).sort();
  assert.deepEqual([at.trashed(), aside], [names, [...names, "gen a.mp4", "gen b.mp4"]]);
});

test("where there is no trash, what the creator removes is put aside next to the projects", async () => {
  const at = desk();
  await at.save([await at.keep("gen:made")]);
  makeFilm(join(at.folder, "media/sea.mp4"), "blue");
  mkdirSync(join(at.own, "data"), { recursive: true });
  // With a plain file where the trash should be, nothing can be put into it.
  writeFileSync(join(at.own, "data/Trash"), ""); // in place of the folder
  const film = "generated/gen made.mp4";
  // The block ends the hold on the render: `using` lets go of it here, before the steps that
  // follow.
  {
    mkdirSync(join(at.folder, "renders/Title"), { recursive: true });
    for (const name of ["renders/Title.mov", "media/shore.png"])
      writeFileSync(join(at.folder, name), "");
    using _ = holdOpen(join(at.folder, "renders/Title.mov"), 60_000);
    const both = at.panel.trashFiles("trip", ["renders/Title.mov", "media/shore.png"]);
    // The failure is told, but `shore.png` was still put aside, as the list further down shows.
    await assert.rejects(both, { code: "EBUSY" });
    assert.ok(existsSync(join(at.folder, "renders/Title")), "the page of a render that stays");
  }
  assert.deepEqual((await at.panel.trashFiles("trip", [film])).trashed, [film]);
  // A second file of the same name may not replace the first one, and becomes `gen made 2.mp4`.
  writeFileSync(join(at.folder, film), "another");
  await at.panel.trashFiles("trip", [film, "media/sea.mp4"]);
  const aside = readdirSync(join(at.root, "Tavren Trash")).sort();
  assert.deepEqual(aside, ["gen made 2.mp4", "gen made.mp4", "sea.mp4", "shore.png"]);

  // The projects' folder becomes a link to another place. What is removed then goes next to where
  // the folder really lies, not next to the link.
  renameSync(join(at.root, "Tavren"), join(at.own, "larger disk"));
  symlinkSync(join(at.own, "larger disk"), join(at.root, "Tavren"));
  await at.projects.remove("trip");
  assert.deepEqual(readdirSync(join(at.own, "larger disk Trash")), ["Trip"]);
});

test("two windows that do the same at once do it once", async () => {
  const at = desk();
  await at.save([await at.film("red"), await at.keep("gen:made")]);
  // Both calls start before either has ended, and a failure of one doesn't hide the outcome of the
  // other.
  const both = (job: () => Promise<unknown>) => Promise.allSettled([job(), job()]);
  const outcomes = [
    await both(() => at.panel.renameFile("trip", "media/red.mp4", "sea")),
    await both(() => at.panel.moveFiles("trip", ["media/sea.mp4"], "media/Day")),
    await both(() => at.panel.trashFiles("trip", ["generated/gen made.mp4"])),
  ];
  // The second rename and the second move find their file gone and fail, while trashing what is
  // already gone counts as done.
  assert.deepEqual(
    outcomes.map((two) => two.map(({ status }) => status).join()),
    ["fulfilled,rejected", "fulfilled,rejected", "fulfilled,fulfilled"],
  );
  assert.deepEqual(await at.rows("assetId"), ["media/Day/sea.mp4 red"]);
  assert.deepEqual(at.trashed(), ["gen made.mp4"]);
});

test("a word is found where it is said", async () => {
  const at = desk();
  const red = await at.film("red");
  await at.save([red]);
  const say = (text: string, start: number) => ({ start, end: start + 1, text });
  const lines = ["Hello there", "Goodbye", "hello", "HELLO!", "hello again"];
  await at.projects.noteTranscript(red.contentSig, lines.map(say));
  // Spaces around the query and the case of letters don't matter. "hello again" at 4 would match
  // as well, but three places of this file are answered and no more.
  assert.deepEqual(await at.panel.searchFiles("trip", "  hELLo "), [
    { path: "media/red.mp4", at: 0, to: 1, text: "Hello there" },
    { path: "media/red.mp4", at: 2, to: 3, text: "hello" },
    { path: "media/red.mp4", at: 3, to: 4, text: "HELLO!" },
  ]);
  assert.deepEqual(await at.panel.searchFiles("trip", " "), []);
});

test("a misheard name is found as the creator has corrected it", async () => {
  const at = desk();
  const red = await at.film("red");
  const say = (text: string) => [{ start: 2, end: 5, text }];
  // The corrected text stands in the timeline under the asset's id, while the misheard one is
  // noted below under the film's signature. The search has to prefer the first.
  const transcripts = { red: say("Take metoprolol with water") };
  await at.save([red], { semantics: { transcripts } });
  await at.projects.noteTranscript(red.contentSig, say("Take metro pole all with water"));
  assert.deepEqual(await at.panel.searchFiles("trip", "metoprolol"), [
    { path: "media/red.mp4", at: 2, to: 5, text: "Take metoprolol with water" },
  ]);
});

test("what is said is found however it is typed", async () => {
  const at = desk();
  const red = await at.film("red");
  await at.save([red]);
  const lines = [
    "İSTANBUL'DA AÇILIŞ",
    "Instagram IŞIĞI",
    "Una canción",
    "Die Straße",
    "ＡＩ が 話す",
    "한국 사람",
    "今天天气很好",
    "They don’t",
    "Well, you know—it's 3.5 well-made",
    "films. So what? 10,000 likes",
    "The bike was a man's",
    "An E-Bike at 9 a.m.",
    "私のE-Bike(赤)です",
    "กล้อง ตัวนี้ 25,900 บาท",
    "Le Wi-Fi, ce week-end",
    "aux U.S.A.",
  ];
  // Each line starts at its own index, so the numbers in the table below are also the places in
  // the list above.
  const segments = lines.map((text, start) => ({ start, end: start + 1, text }));
  await at.projects.noteTranscript(red.contentSig, segments);
  // Accents, width, ß and Chinese script variants don't matter, but か isn't が, and 하 isn't 한. A
  // query has to begin and end with whole words: "e-bike" doesn't find "The bike", nor "a.m." the
  // "a man's". A phrase may run on into the next line and is then found where it begins, as "week
  // end aux" at 14. Signs alone find nothing, and "3 5" isn't 3.5.
  const found: [query: string, at: number[]][] = [
    ["istanbul", [0]],
    ["açılış", [0]],
    ["instagram", [1]],
    ["ışığı", [1]],
    ["CANCIO\u0301N", [2]],
    ["cancion", [2]],
    ["STRASSE", [3]],
    ["AI", [4]],
    ["が", [4]],
    ["か", []],
    ["한국".normalize("NFD"), [5]],
    ["하", []],
    ["한국사람", [5]],
    ["AIが 話す", [4]],
    ["i stanbul", []],
    ["天气", [6]],
    ["今天天氣", [6]],
    ["don't", [7]],
    ["dont", [7]],
    ["well you know, it's", [8]],
    ["3.5 well made films so", [8]],
    ["3 5", []],
    ["?!", []],
    ["e-bike", [11, 12]],
    ["e-bike(", [11, 12]],
    ["a.m.", [11]],
    ["กล้องตัวนี้ 25,900บาท", [13]],
    ["wifi ce", [14]],
    ["week end aux", [14]],
    ["usa", [15]],
  ];
  for (const [query, places] of found) {
    const hits = await at.panel.searchFiles("trip", query);
    // The query is compared along with its places, so a failure says which row it was.
    assert.deepEqual([query, hits.map((hit) => hit.at)], [query, places]);
  }
});
