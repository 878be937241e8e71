/*
 * Works the media panel as a creator would and compares it with the project's folder on disk,
 * which can also be changed from outside at any time. The first test takes one film through
 * adding, naming, moving, losing, finding, placing and removing, so each step needs the state that
 * the one before has left. The others deal with what happens at the same time or behind the
 * panel's back: files that come while a project is closed, a recording that vanishes while it
 * plays, and adding that goes on while projects change or an agent works. Conditions are mostly
 * polled, because the panel follows the disk with some delay.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject, toolHands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

/**
 * The folder is named after the title that the first test gives its project.
 */
const media = join(home, "Videos", "Tavren", "Harbour", "media");

/** A file of Linux that not even root may read. */
const CLOSED = "/sys/bus/platform/uevent";

test("a creator puts a project's media in order, and the folder on disk agrees", async () => {
  const film = join(home, "take 1.webm");
  const source = ["-f", "lavfi", "-i", "testsrc=duration=2:size=64x36:rate=10", "-c:v", "libvpx"];
  execFileSync("ffmpeg", ["-v", "error", ...source, film]);
  const twin = join(home, "twin.webm");
  // The same bytes under another name: the panel must see that this is no second medium.
  copyFileSync(film, twin);
  const paper = join(home, "plan.pdf");
  writeFileSync(paper, "plan");

  await using studio = new Studio(home);
  const { type, click, shows } = hands(studio, ".media-panel");
  const tile = (path: string) => `li[title="media/${path}"] button`;
  const isOnDisk = (path: string) => until(() => existsSync(join(media, path)));
  await studio.until("document.querySelectorAll('section').length > 0");
  await studio.run(`{
    document.querySelector("[name=title]").value = "Harbour";
    document.querySelector("form button").click();
  }`);

  // Not all machines have this file, so the check runs only where it exists. The link gives it the
  // name of a film, and the refusal to read it must reach the creator.
  if (existsSync(CLOSED)) {
    const closed = join(home, "closed.mp4");
    symlinkSync(CLOSED, closed);
    studio.choose(closed);
    await click("[name=add]");
    await shows("output", "EACCES");
  }
  studio.choose(twin, film, paper);
  await click("[name=add]");
  // The twin is answered with the name under which its content is already there, so only one film
  // and the paper end up in the folder.
  await shows("output", "In the project already: take 1.webm.");
  await click(tile("take 1.webm"));
  // The film was made 64 pixels wide, so this width shows that the player has really opened it.
  await studio.until("document.querySelector('.media-panel video').videoWidth === 64");
  assert.deepEqual(readdirSync(media).sort(), ["plan.pdf", "take 1.webm"]);

  // The name is typed without an ending, and the file keeps its own: Sea becomes Sea.webm.
  await type("name", "Sea");
  await click(tile("Sea.webm"));
  // A slash would make two folders, one within the other, so "Day 4/1" becomes "Day 4-1" on disk.
  await type("group", "Day 4/1");
  await click("[name=make] button");
  // The new folder has to be among the choices before the film can be moved there.
  await studio.until("document.querySelector('.media-panel [name=into]').length === 3");
  await type("into", "media/Day 4-1");
  await isOnDisk("Day 4-1/Sea.webm");

  await click('li[data-folder="media/Day 4-1"] button');
  await type("folder", "Night");
  await click('li[data-folder="media"] button'); // at once: the panel stays there
  await isOnDisk("Night/Sea.webm");
  // Moved and renamed by another program, not by the panel, which must find the film under its new
  // name.
  execFileSync("mv", ["Night/Sea.webm", "Lake.webm"], { cwd: media });
  await click(tile("Lake.webm"));

  const moved = join(home, "moved.webm");
  // The project's folder holds only a link to the film, so moving the original leaves the link
  // pointing at nothing.
  renameSync(film, moved);
  writeFileSync(join(media, "notes.txt"), "mine"); // the panel looks at the folder again
  await shows(tile("Lake.webm"), "Original is away");
  studio.choose(moved);
  await click("[name=relink]");
  await shows("output", "Found.");
  // Finding the film again points the link at its new place. The film itself is not copied or
  // moved back.
  assert.equal(readlinkSync(join(media, "Lake.webm")), moved);

  // True when the first clip on the timeline belongs to an asset that the project still lists.
  const isPlaced = `(async () => {
    const [{ id }] = await tavrenDesktop.projects.list();
    const { comp, context } = JSON.parse(await tavrenDesktop.projects.read(id, "project"));
    const [clip] = comp.clips ?? [];
    return context.localAssets.some(({ assetId }) => assetId === clip?.assetId);
  })()`;
  await click(tile("Lake.webm")); // on a busy machine the panel may have missed it for a moment
  await click("[name=place]");
  await studio.until(isPlaced);
  // The link leaves the folder and comes back. The clip must then belong to a listed asset again,
  // so the returned film has to get the same asset id as before.
  renameSync(join(media, "Lake.webm"), join(home, "Lake.webm"));
  await studio.until(`!document.querySelector('.media-panel ${tile("Lake.webm")}')`);
  renameSync(join(home, "Lake.webm"), join(media, "Lake.webm"));
  await click(tile("Lake.webm"));
  await studio.until(isPlaced);

  await studio.run(`(async () => {
    const [{ id }] = await tavrenDesktop.projects.list();
    const { files } = await tavrenDesktop.projects.panel(id);
    const { sig } = files.find(({ kind }) => kind === "video");
    await tavrenDesktop.cache.set("asr:" + sig, [{ start: 61, end: 62, text: "Cast off!" }]);
  })()`);
  await type("said", "cast");
  // The search is sent again on each round, as a single one might come before the panel can find
  // the line.
  await until(async () => {
    await click("[name=search] button");
    return studio.run("document.querySelector('.media-panel .hits').childElementCount > 0");
  });
  await shows(".hits", "1:01 Cast off!");

  await click(tile("notes.txt"));
  await click("[name=trash]");
  await shows("output", "In the trash.");
  // A file that lies in the folder itself goes to the trash of the test's own home, where it could
  // be fetched back.
  assert.deepEqual(readdirSync(join(home, "data/Trash/files")), ["notes.txt"]);
  await click(tile("Lake.webm"));
  await click("[name=remove]");
  await studio.until(`!document.querySelector('.media-panel ${tile("Lake.webm")}')`);
  await shows("output", "the timeline still has Lake.webm");
  // Removing takes away the link and leaves the creator's original where it is. The emptied folder
  // Night stays too.
  assert.deepEqual([readdirSync(media).sort(), existsSync(moved)], [["Night", "plan.pdf"], true]);

  const half = join(home, "half.webm");
  // The first 1000 bytes stand for a film that is still being copied. It is added all the same,
  // but marked as unreadable and not offered for the timeline.
  writeFileSync(half, readFileSync(moved).subarray(0, 1000));
  studio.choose(half);
  await click("[name=add]");
  await shows("output", "half.webm can't be read");
  await shows(tile("half.webm"), "Can't be read");
  await click(tile("half.webm"));
  await shows("[name=name]", "half.webm");
  assert.ok(await studio.run("document.querySelector('[name=place]').hidden"));

  writeFileSync(join(media, "list.txt"), "Shots");
  await shows(tile("list.txt"), "list.txt");
  // Another file's arrival makes the panel look again, and this must not wipe a message that is
  // still true.
  await shows("output", "half.webm can't be read");
  writeFileSync(half, readFileSync(moved)); // the rest has come
  await studio.until("document.querySelector('.media-panel output').textContent === ''");

  // Written with 10 first, so the order shown can't come from the order of writing. Numbers count
  // by value: as plain text, "list 10" would stand before "list 2".
  for (const page of [10, 2]) writeFileSync(join(media, `list ${page}.txt`), "Shots");
  const lists = "[...document.querySelectorAll('.media-panel li[title*=list] span')]";
  await studio.until(`${lists}.length === 3`);
  assert.equal(
    await studio.run(`${lists}.map((one) => one.textContent).join()`),
    "list 2.txt,list 10.txt,list.txt",
  );
});

test("a film that came into the folder while its project was closed is heard on the timeline", async () => {
  await using studio = new Studio(home);
  const { click, press } = hands(studio, ".media-panel");
  await makeProject(studio, "Coast");
  // Opening a second project closes Coast, so the film below arrives while nobody watches its
  // folder.
  await makeProject(studio, "Island");
  const folder = join(home, "Videos/Tavren/Coast/media");
  mkdirSync(folder, { recursive: true });
  const film = join(folder, "talk.mp4");
  const source = ["-f", "lavfi", "-i", "testsrc=d=2:s=64x36", "-f", "lavfi", "-i", "sine=d=2"];
  execFileSync("ffmpeg", ["-v", "error", ...source, film]);
  utimesSync(film, 0, 0); // copied a while ago
  await press("Coast");
  await click('li[title="media/talk.mp4"] button');
  await click("[name=place]");
  // Waits for a clip that has sound as well as the right label: a film first seen on opening must
  // have had its sound track noticed.
  await studio.until(`(async () => {
    const id = document.body.dataset.project;
    const { comp } = JSON.parse(await tavrenDesktop.projects.read(id, "project"));
    return comp.clips.some(({ label, audio }) => label === "talk.mp4" && audio);
  })()`);
});

test("who plays a recording whose disk goes reads that it is away, not that it can't be played", async () => {
  await using studio = new Studio(home);
  await makeProject(studio, "Lagoon");
  const folder = join(home, "Videos/Tavren/Lagoon/media");
  mkdirSync(folder, { recursive: true });
  const talk = join(folder, "talk.wav"); // longer than what the browser reads ahead
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-f",
    "lavfi",
    "-i",
    "sine=d=300:r=48000",
    "-ac",
    "2",
    talk,
  ]);
  // With stereo samples of two bytes, 300 s at 48,000 a second come to about 57.6 MB.
  utimesSync(talk, 0, 0); // copied a while ago
  await hands(studio, ".media-panel").click('li[title="media/talk.wav"] button');
  const player = "document.querySelector('.film video')";
  // The player must have opened the recording before the file goes, or this would test a film that
  // never loaded.
  await studio.until(`${player}.readyState > 0`);
  rmSync(talk);
  // The jump to 250 s asks for a part that hasn't been read yet, so the player has to turn to the
  // missing file.
  await studio.run(`${player}.currentTime = 250`);
  await hands(studio, ".film").shows("output", "The film is away");
});

test("the panel tells of the open project while media are still being added to another one", async () => {
  await using studio = new Studio(home);
  const { click, press, shows } = hands(studio, ".media-panel");
  await makeProject(studio, "Reef");
  // This file's tile shows later that the panel has changed over to Reef.
  const notes = join(home, "Videos/Tavren/Reef/media/notes.txt");
  mkdirSync(dirname(notes), { recursive: true });
  writeFileSync(notes, "Fish");
  await makeProject(studio, "Shoot");
  const shots = Array.from({ length: 400 }, (_, i) => join(home, `${i}.png`));
  // Each file holds its own path, so no two have the same content and none is passed over as a
  // double. Four hundred of them keep the adding busy while the project changes.
  for (const shot of shots) writeFileSync(shot, shot);
  studio.choose(...shots);
  await click("[name=add]");
  await shows("output", "Adding");
  // Notes what the panel says from now on, but only while Reef is the open project. The list is a
  // global of the page, so that a later call can read it.
  await studio.run(`{
    told = [];
    const output = document.querySelector(".media-panel output");
    const listen = () => document.querySelector("[aria-label=Title]").value === "Reef" && told.push(output.textContent);
    new MutationObserver(listen).observe(output, { childList: true });
  }`);
  await press("Reef");
  await shows('li[title="media/notes.txt"]', "notes.txt");
  // A look at the end alone would miss a message that came and went, so the whole record is
  // checked.
  assert.doesNotMatch(String(await studio.run("told.join()")), /Adding/);
});

test("pictures that are still coming in stay when the creator and an agent work meanwhile", async () => {
  await using studio = new Studio(home, installAgent({}));
  const { type, click } = hands(studio, "main");
  await makeProject(studio, "Wedding");
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await type("agent", "workbuddy");
  const call = toolHands(studio);
  await call("get_state");
  const shots = join(home, "shots");
  mkdirSync(shots);
  // Sorted as text, "10.png" before "2.png", just as the folder's listing is sorted below.
  const names = Array.from({ length: 120 }, (_, i) => `${i}.png`).sort();
  for (const name of names) writeFileSync(join(shots, name), `shot ${name}`);
  studio.choose(shots);
  await click("[name=add-folder]");
  const folder = join(home, "Videos/Tavren/Wedding/media/shots");
  // All 120 files are on disk here, but the project may still have to take them into its list.
  await until(() => existsSync(folder) && readdirSync(folder).length === names.length);
  let isOver = false;
  // Typing goes on without a pause beside the agent's calls, so the project is changed from two
  // sides while the pictures are being listed.
  const writing = (async () => {
    for (let i = 0; !isOver; i++) await type("notes", `Note ${i}`);
  })();
  // Runs until the agent sees all 120 pictures. On each round the folder must still be complete: a
  // change based on an older list must not throw out files that it doesn't know yet.
  for (let listed = 0; listed < names.length; ) {
    listed = (await call("get_state")).data.assets.length;
    assert.deepEqual(readdirSync(folder).sort(), names);
  }
  isOver = true;
  // Awaited so that a failure in the typing fails the test, and so that no typing is left when the
  // studio closes.
  await writing;
});
