/*
 * Checks when and to whom ProjectWatch tells news, with mocked timers and a fake folder watcher.
 * watchFor hands out the watch, the folder its project is in, the watchers now open and a list of
 * what was told. A test feeds paths to the open watchers, moves the clock and compares the list.
 * Calls to stat stay real, so the tests of a folder that vanishes or is made anew use a temporary
 * directory, where there are inode numbers to compare.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, rename, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { ProjectWatch } from "./project-watch.ts";

const FILM = "film";
const [PAGE, OTHER_PAGE] = [1, 2];

/** A watch whose clock and file system are in the hands of the test. */
function watchFor(t: TestContext) {
  // The interval is mocked too, so the look whether a folder is there, due every 2000 ms, is taken
  // just when a test ticks past it.
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval"] });
  const place: { folder: string | null } = { folder: "/films/Trip" };
  const told: unknown[] = [];
  const open = new Map<string, (path?: string) => void>();
  const watch = new ProjectWatch({
    folderOf: async () => place.folder,
    changed: (_id, owners) => told.push(owners),
    documents: (_id, paths, owners) => told.push([...paths, ...owners]),
    started: () => told.push("started"),
    stopped: () => told.push("stopped"),
    log: (line) => told.push(line),
    watch(folder, hear) {
      if (folder === "/away") throw new Error("no such folder");
      open.set(folder, hear);
      // The keys of the map are the folders watched at this moment. This relies on the former
      // watcher being closed before the next is opened: the other way round, a folder made anew
      // under the same name would lose its entry.
      return { close: () => open.delete(folder) };
    },
  });
  return {
    watch,
    place,
    told,
    open,
    change(...paths: (string | undefined)[]) {
      for (const path of paths) for (const hear of open.values()) hear(path);
    },
    /** What the pages are told in the time that now passes. */
    after(ms: number) {
      // Emptied in place, because the callbacks push to this same array. The copy returned below
      // outlives the next emptying.
      told.length = 0;
      t.mock.timers.tick(ms);
      return [...told];
    },
  };
}

test("a burst of changes is told three times, counted from its end", async (t) => {
  const at = watchFor(t);
  await at.watch.add(FILM, PAGE);
  for (let i = 0; i < 1000; i++) at.change(`media/${i}.mp4`);
  assert.deepEqual(at.after(249), []);
  // Coming at 249 ms, this starts the wait again: the notices are now due at 499, 2549 and 10,549
  // ms, the moments that the ticks below step up to.
  at.change("media/last.mp4");
  assert.deepEqual(at.after(249), []);
  assert.deepEqual(at.after(1), [[PAGE]]);
  assert.deepEqual(at.after(2049), []);
  assert.deepEqual(at.after(1), [[PAGE]]);
  assert.deepEqual(at.after(8000), [[PAGE]]);
  assert.deepEqual(at.after(60_000), []);
});

test("changed documents are told together, however long the changes go on", async (t) => {
  const at = watchFor(t);
  await at.watch.add(FILM, PAGE);
  at.change("docs/a.md", "media/notes.txt", "docs/a.md");
  assert.deepEqual(at.after(149), []);
  // This comes 1 ms before the batch of the first change ends, and joins it without putting it
  // off. The notices of the folder do start anew, which keeps them out of what is compared here.
  at.change("docs/b.md");
  assert.deepEqual(at.after(1), [["docs/a.md", "media/notes.txt", "docs/b.md", PAGE]]);
  at.change("docs/b.md");
  assert.deepEqual(at.after(150), [["docs/b.md", PAGE]]);
});

/**
 * A watcher may report a change without a path, and that counts as news. The others are told by
 * their top folder, unless a name in the path is hidden or marks an unfinished download.
 */
const changes: [path: string | undefined, isTold: boolean][] = [
  [undefined, true],
  ["luts/warm.cube", true],
  ["media/day 1/clip.mov", true],
  ["media/clip.mov.crdownload", false],
  ["media/.cache/clip.mov", false],
  [".tavren/timeline.json", false],
  ["exports/clip.mov", false],
];
test("only what a project shows is told", async (t) => {
  const at = watchFor(t);
  await at.watch.add(FILM, PAGE);
  for (const [path, isTold] of changes) {
    at.change(path);
    assert.equal(at.after(250).length, isTold ? 1 : 0, path);
    // Lets the notices due after 2300 and 10,300 ms run out, so that the next path starts with
    // none pending.
    at.after(60_000);
  }
});

test("a project whose disk was away is watched on when it is back", async (t) => {
  const at = watchFor(t);
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-watch-"));
  const folder = join(temp.path, "Trip");
  await mkdir(folder);
  at.place.folder = folder;
  await at.watch.add(FILM, PAGE);
  await rename(folder, `${folder} away`);
  const look = async () => {
    // The tick only starts the look. What it tells comes after real stat calls, so the list is
    // read later instead of taken from this answer.
    at.after(2000);
    for (let pass = 0; pass < 100; pass++) await stat(temp.path); // it takes as long as these
    return [...at.told];
  };
  assert.deepEqual(await look(), [[PAGE]]);
  await rename(`${folder} away`, folder);
  // A renamed folder keeps its inode number, so it is the isAway mark left by the look before that
  // gets it watched anew.
  assert.deepEqual(await look(), ["stopped", "started", [PAGE]]);
  assert.deepEqual(await look(), []);
});

test("a project is watched for as long as a page wants it, wherever its folder moves", async (t) => {
  const at = watchFor(t);
  const { watch, place, open, told } = at;
  const soon = watch.add(FILM, PAGE);
  watch.remove(FILM, PAGE); // before the folder is found
  assert.deepEqual([await soon, open.size], [false, 0]);

  assert.deepEqual(
    await Promise.all([PAGE, PAGE, OTHER_PAGE].map((page) => watch.add(FILM, page))),
    [true, true, true],
  );
  // PAGE has asked twice, so its count falls from 2 to 1 and it still hears the news below.
  watch.remove(FILM, PAGE);
  at.change("media/clip.mov"); // in the former folder, which moves at once
  place.folder = "/films/Voyage";
  await watch.follow(FILM);
  // When no folder is found, follow leaves the present watch as it is.
  place.folder = null;
  await watch.follow(FILM);
  assert.deepEqual([...open.keys()], ["/films/Voyage"]);
  // One notice, not two: stopping the former watch cleared its timers, and follow set new ones.
  assert.deepEqual(at.after(250), [[PAGE, OTHER_PAGE]]);
  at.change("media/clip.mov");
  assert.deepEqual(at.after(250), [[PAGE, OTHER_PAGE]]);

  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-watch-"));
  place.folder = join(temp.path, "Trip");
  await mkdir(place.folder);
  await watch.follow(FILM);
  told.length = 0;
  await watch.follow(FILM);
  assert.deepEqual(told, []);
  // Moved instead of removed, so that its inode number stays in use and the folder made next gets
  // a different one.
  await rename(place.folder, join(temp.path, "deleted"));
  await watch.follow(FILM);
  await mkdir(place.folder);
  await watch.follow(FILM);
  assert.deepEqual([told, [...open.keys()]], [["stopped", "started"], [place.folder]]);

  told.length = 0;
  watch.removeOwner(OTHER_PAGE);
  assert.equal(open.size, 1);
  watch.remove(FILM, PAGE);
  assert.deepEqual([open.size, ...told], [0, "stopped"]);
  // The last follow had set notices. Stopping cleared them, or they would come due in this time.
  assert.deepEqual(at.after(60_000), []);

  place.folder = "/away";
  assert.equal(await watch.add(FILM, PAGE), false);
  assert.deepEqual(told, ["the folder of film cannot be watched: no such folder"]);
});
