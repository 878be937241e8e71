/*
 * Tests how the masks of followed things are made, waited for, kept on disk and made again, both
 * through a lane with its worker and directly on a MatteStore. The films show a thing whose place
 * at each time is known, so answers can be checked against it. One key serves throughout, and each
 * test therefore takes a folder of its own. Several tests start a track without waiting for it,
 * ask for a frame to be sure that work is under way, and then kill, abort or replace something.
 */
import assert from "node:assert/strict";
import { copyFile, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { filmHidingThing, placeOfThing, pointOnThing } from "../../../../tests/hiding-thing.ts";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeObjectGraphs } from "../../../../tests/object-graphs.ts";
import { until } from "../../../../tests/processes.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import type { MaskReading } from "../../../core/answers/scans.ts";
import { ObjectModel } from "../../runtime/objects/object-model.ts";
import { MatteStore } from "./matte-store.ts";
import type { TrackJob } from "./plan-track.ts";

const media = await mediaFolder();
const objectDir = await writeObjectGraphs(media.path("edgetam"));
const model = new ObjectModel(objectDir);
after(() => {
  model.close();
  return media[Symbol.asyncDispose]();
});
const film = filmHidingThing(media.path("film.mp4"));
const key = "0123456789abcdef".repeat(2);
const signal = new AbortController().signal;
const ignore = () => {};

const storeIn = (folder: string) =>
  new MatteStore(folder, { ffmpeg: "ffmpeg", ffprobe: "ffprobe", model });
const onThing = (t: number) => ({ points: [pointOnThing(t)] });
/** The same thing counts as another for each time at which it is marked. */
const marked = (times: number[], from = 0, to = 60): TrackJob => ({
  from,
  to,
  objects: times.map((t) => ({ prompts: [{ t, ...onThing(t) }] })),
});

/** A cell of a mask is a 256th of the picture. */
function isAt({ box }: MaskReading, t: number): boolean {
  const place = placeOfThing(t);
  // A hidden thing has neither place nor box, and both must then be the same empty value. If just
  // one is missing, the comparison is false.
  if (!place || !box) return place === box;
  return (["x", "y", "w", "h"] as const).every((side) => Math.abs(place[side] - box[side]) < 0.01);
}

test("a thing that hides is found whenever one looks, also after the worker was killed", async () => {
  await using lane = startLane({ objectDir, mattesDir: media.path("mattes") });
  const job = marked([0.4, 0.1]);
  // The wait for the exit is set up before the signal is sent, so that the exit can't be missed.
  const kill = async () => {
    const { pid } = await lane.worker();
    const ended = new Promise((resolve) => lane.onExit(resolve));
    process.kill(pid as number, "SIGKILL");
    await ended;
  };
  // Sixteen frames of 1/30 s last about 0.533 s, so the random times fall within the film.
  const times = Array.from({ length: 30 }, () => Math.random() * 0.53);
  const look = async () => {
    const found = await Promise.all(times.map((time) => lane.objectReadings(key, [time])));
    const right = found.map((readings, at) =>
      readings?.[0]?.map((reading) => isAt(reading, times[at] as number)),
    );
    assert.deepEqual(right, Array(times.length).fill([true, true]));
  };

  const isFollowed = () => until(async () => (await lane.objectState(key)) !== null);

  // Of a longer film, much is left to do by then.
  const long = filmHidingThing(media.path("longer.mp4"), { frames: 200 });
  const killed = lane.trackObjects(long, key, job);
  // The rejection is looked at further down. Without a handler by now, Node would report it as
  // unhandled when the worker dies.
  killed.catch(() => {});
  await isFollowed();
  assert.ok(isAt((await lane.objectReadings(key, [0.45]))?.[0]?.[0] as MaskReading, 0.45));
  await kill();
  await assert.rejects(killed, /ended/);
  assert.equal(await lane.objectState(key), null);

  const tracked = lane.trackObjects(film, key, job);
  await isFollowed();
  await look();
  const { from, count, objects } = (await tracked) ?? {};
  assert.deepEqual([from, count, objects?.length], [0, 16, 2]);
  // Frames 6, 7 and 8 are empty: the gap starts at 6/30 = 0.2 and ends with frame 9 at 0.3, which
  // leaves 16 - 3 = 13 frames present. Both objects are the same thing, so either one's numbers
  // will do.
  assert.deepEqual([objects?.[0]?.present, objects?.[1]?.lost], [13, [[0.2, 0.3]]]);
  assert.ok(isAt(objects?.[0]?.prompts[0] as MaskReading, 0.4));

  await kill();
  // The new worker can tell that the track is finished before it knows how many frames there are.
  // The count of 16 shows up once readings have been asked for.
  assert.deepEqual(await lane.objectState(key), { count: 0, done: 0, finished: true });
  await look();
  assert.deepEqual(await lane.objectState(key), { count: 16, done: 16, finished: true });
});

test("an agent goes on following a thing when the page that also wants it leaves", async () => {
  await using lane = startLane({ objectDir, mattesDir: media.path("shared") });
  const long = filmHidingThing(media.path("long.mp4"), { frames: 60 });
  // The job is taken apart so that it can be put together again with its properties in another
  // order, which must still count as the same job.
  const { objects, ...stretch } = marked([0.1]);
  const page = new AbortController();
  const left = lane.trackObjects(long, key, { ...stretch, objects }, page.signal);
  left.catch(() => {});
  await until(async () => (await lane.objectState(key)) !== null);
  // The same thing, though not in the same words.
  const agent = lane.trackObjects(long, key, { objects, ...stretch }, signal);
  agent.catch(() => {});
  await lane.objectReadings(key, [0.5]); // by then it has been asked
  page.abort();
  await assert.rejects(left);
  assert.equal((await agent)?.count, 60);
});

test("a stop ends it for all who wait, and who comes then begins anew", async () => {
  const store = storeIn(media.path("stopped"));
  const first = new AbortController();
  // Both calls ask for the same job. Just the first has a signal that gets aborted, yet both are
  // expected to reject.
  const stopped = [first.signal, signal].map((one) =>
    store.track(key, { path: film }, marked([0.4]), ignore, one),
  );
  const outcomes = Promise.allSettled(stopped);
  assert.ok(await store.frame(key, 0.4));
  // Time 0 lies before the mark at 0.4, so it is reached in the pass backwards. The wait may
  // outlive the stopped run and must still be answered at the end.
  const waits = store.frame(key, 0);
  first.abort();
  // From 0.4 to 0.5 s there are 0.1 * 30 = 3 frames, so the count tells this job from the stopped
  // one, which covered the whole film.
  const { count } = await store.track(key, { path: film }, marked([0.4], 0.4, 0.5), ignore, signal);
  assert.equal(count, 3);
  assert.deepEqual(
    (await outcomes).map(({ status }) => status),
    ["rejected", "rejected"],
  );
  assert.ok(await waits);
});

test("masks of a film that another one replaces meanwhile aren't kept", async () => {
  const store = storeIn(media.path("replaced"));
  const path = media.path("replaced.mp4");
  await copyFile(film, path);
  const other = filmHidingThing(media.path("other.mp4"), { returns: false });
  const tracked = store.track(key, { path }, marked([0.4]), ignore, signal);
  const refused = assert.rejects(tracked, /replaced\.mp4 changed while it was read/);
  // Once this frame is there, the old film has been read from. The rename then puts another one
  // under the same path.
  await store.frame(key, 0.5);
  await rename(other, path);
  await refused;
  assert.equal(await store.state(key), null);
});

test("what another film shows isn't kept for the one that it replaced while models were fetched", async () => {
  const [path, late] = [media.path("early.mp4"), media.path("late")];
  const supply = {
    offered: () => true,
    // The film is swapped within the fetch, after the track was asked for and before a model can
    // be loaded, since the folder gets its graphs here.
    async ensure() {
      await writeObjectGraphs(late);
      await rename(filmHidingThing(media.path("later.mp4"), { returns: false }), path);
    },
    start() {},
    onInstalled() {},
  };
  await using lane = startLane({ objectDir: late, mattesDir: media.path("none") }, { supply });
  await copyFile(film, path);
  const tracked = lane.trackObjects(path, key, marked([0.4]));
  await assert.rejects(tracked, /early\.mp4 changed while it was read/);
  assert.equal(await lane.objectState(key), null);
});

test("a thing can be marked where only the sound goes on", async () => {
  const store = storeIn(media.path("tails"));
  const long = filmHidingThing(media.path("long.mkv"), { frames: 12, soundSec: 0.6 });
  // Twelve frames last 0.4 s and the sound 0.6 s. Of the seven frames from 0.36 s on, those after
  // the first lie behind the last picture, so the mark at 0.58 s is put where the thing stood at
  // 0.39 s.
  const job = { from: 0.36, to: 60, objects: [{ prompts: [{ t: 0.58, ...onThing(0.39) }] }] };
  const { count, objects } = await store.track(key, { path: long }, job, ignore, signal);
  assert.deepEqual([count, objects[0]?.present], [7, 7]);
  assert.ok(isAt(objects[0]?.prompts[0] as MaskReading, 0.39));
});

test("what can't be kept is there all the same, and what is damaged is made again", async (t) => {
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("no disk can be mounted here");
  const file = join(disk.path, `${key}.matte`);
  const filler = join(disk.path, "filler");
  const job = marked([0.4], 0.4, 0.46);
  const isThere = async (store: MatteStore) => {
    const { x, y } = pointOnThing(0.45);
    const at = [await store.objectAt(key, 0.45, x, y), await store.objectAt(key, 0.45, x, 0)];
    const [[found] = []] = (await store.readings(key, [0.45])) ?? [];
    return found !== undefined && isAt(found, 0.45) && String(at) === "0,-1";
  };
  // The write may fail for want of room. It matters only that too little is left for the matte.
  await writeFile(filler, new Uint8Array(64 * 1024)).catch(ignore);

  const full = storeIn(disk.path);
  await full.track(key, { path: film }, job, ignore, signal);
  assert.ok(await isThere(full));
  // No half-written matte stays behind. As a new store knows nothing of the key, the masks above
  // can't have come from the disk.
  assert.deepEqual(await readdir(disk.path), ["filler"]);
  assert.equal(await storeIn(disk.path).state(key), null);

  await rm(filler);
  await writeFile(file, "KVMT1 and then nothing of use");
  const store = storeIn(disk.path);
  assert.equal(await store.frame(key, 0.4), null);
  await store.track(key, { path: film }, job, ignore, signal);
  assert.ok(await isThere(storeIn(disk.path)));

  const bytes = await readFile(file);
  // Just the last 20 bytes are spoilt. Reading the frame then rejects instead of giving null, and
  // tracking again on the same store must replace the damaged file.
  await writeFile(file, bytes.fill(0xff, bytes.length - 20));
  const later = storeIn(disk.path);
  await assert.rejects(later.frame(key, 0.45));
  await later.track(key, { path: film }, job, ignore, signal);
  assert.ok(await isThere(later));
  assert.ok(await isThere(storeIn(disk.path)));
});
