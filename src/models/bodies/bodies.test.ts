/*
 * Tests how films are cut into pieces of ten seconds, read, kept on disk and put together again.
 * Most tests hand `Bodies` a scan that finds nobody and look at the jobs it was given, which shows
 * what was read anew and what came from a file. The last one has a real worker read a made film.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { writeIdleBodyGraphs } from "../../../tests/body-graphs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { type BodyScanChunk, emptyChunk } from "../body-scan-chunk.ts";
import type { BodyJob } from "../host/bodies/scan-body.ts";
import { Bodies } from "./bodies.ts";

/**
 * Nothing aborts this one, so a read that fails here has another cause.
 */
const { signal } = new AbortController();
const film = (durationSec: number) => ({ sig: "film", path: "/film", still: false, durationSec });
const size = { width: 960, height: 540 };

type Scan = (path: string, job: BodyJob) => Promise<BodyScanChunk | null>;

/**
 * Each call has a folder of its own, so the signature "film" can serve many tests without one
 * finding another's pieces. A job is noted before its scan begins, so scans that fail count too.
 */
async function bodiesWith(scan: Scan = async (_path, job) => emptyChunk({ ...job, ...size })) {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-bodies-"));
  const jobs: BodyJob[] = [];
  const bodies = new Bodies({
    available: () => true,
    scan(path, job) {
      jobs.push(job);
      return scan(path, job);
    },
    dir: temp.path,
    log() {},
  });
  return { bodies, jobs, dir: temp.path, [Symbol.asyncDispose]: () => temp[Symbol.asyncDispose]() };
}

// The signature comes from the first content and stays in `first` after the file is overwritten.
// Piece 0 was kept before that and still counts; piece 1 is refused and not kept, so one of the
// two is missing.
test("how people move in a new film isn't kept for the one that it has replaced", async () => {
  await using at = await bodiesWith();
  const path = join(at.dir, "film.mp4");
  await writeFile(path, "first");
  const first = { ...film(20), path, sig: await contentSigForFile(path) };
  await at.bodies.scanOne(first, 0, () => {}, signal);
  await writeFile(path, "the final cut");
  // Piece 0 would be answered from its file without a look at the film, so it has to be another
  // piece.
  const scanning = at.bodies.scanOne(first, 1, () => {}, signal);
  await assert.rejects(scanning, { message: "film.mp4 changed while it was read: try again" });
  assert.equal(await at.bodies.missing(first, 0, 20), 1);
});

test("a range needs the pieces that it touches", async () => {
  await using at = await bodiesWith();
  const pieces = (seconds: number, from: number, to: number) =>
    at.bodies.chunksFor(film(seconds), from, to).join();
  // An end right on a border doesn't touch the next piece: 10 / 10 rounds up to 1, less one is
  // piece 0. With 10.01 it rounds up to 2, so piece 1 is needed too.
  assert.equal(pieces(60, 0, 10), "0");
  assert.equal(pieces(60, 0, 10.01), "0,1");
  assert.equal(pieces(25, -5, 99), "0,1,2");
  // Past the end the first piece would be 3 and the last 2, which leaves none.
  assert.equal(pieces(25, 30, 40), "");
  assert.deepEqual(at.bodies.chunksFor({ ...film(0), still: true }, 30, 40), [0]);
});

test("pieces are read once, and again when their file was damaged", async () => {
  await using at = await bodiesWith();
  const { bodies, jobs, dir } = at;
  // Both want pieces 0 and 1 at once. Pieces of one film wait in one queue and look for a kept
  // file when their turn comes, so three jobs are enough for both.
  const [found] = await Promise.all([
    bodies.read(film(25), 9.5, 21, signal),
    bodies.read(film(25), 0, 12, signal),
  ]);
  assert.deepEqual(
    jobs.map(({ from, count }) => [from, count]),
    [
      [0, 300],
      [10, 300],
      [20, 150],
    ],
  );
  // 15 frames from 9.5 on, all 300 of the middle piece, and 31 from 20 to 21 with both ends: 346.
  assert.deepEqual(
    [found?.frames.length, found?.frames[0]?.t, found?.frames.at(-1)?.t],
    [346, 9.5, 21],
  );
  assert.deepEqual([found?.width, bodies.progress("film")], [960, null]);
  assert.equal(await bodies.read(film(25), 30, 40, signal), null);

  const [piece = ""] = (await readdir(dir)).filter((name) => name.endsWith("-1.body"));
  // A piece must have exactly the length that its head tells, so a shortened one counts as missing
  // and is read again.
  await truncate(join(dir, piece), 1000);
  assert.equal(await bodies.missing(film(25), 0, 25), 1);
  await bodies.read(film(25), 0, 25, signal);
  assert.deepEqual(
    jobs.slice(3).map(({ from }) => from),
    [10],
  );

  // A photo has one piece with one frame, whatever range is asked for.
  const photo = { ...film(0), sig: "photo", still: true };
  assert.equal((await bodies.read(photo, 3, 4, signal))?.frames.length, 1);
  assert.deepEqual(jobs.at(-1), { from: 0, step: 1 / 30, count: 1, still: true });
});

test("what was read is answered even if it can't be kept", async () => {
  await using at = await bodiesWith();
  // With a plain file where the folder was, making the folder fails, and so does the write.
  await rm(at.dir, { recursive: true });
  await writeFile(at.dir, "no folder");
  assert.equal((await at.bodies.read(film(1), 0, 1, signal))?.frames.length, 30);
});

test("others get their turn while the frames of a long film are put together", async () => {
  await using at = await bodiesWith(async (_path, job) => {
    const chunk = emptyChunk({ ...job, ...size });
    // Zero isn't the mark for a missing hand, so all four slots of each frame have to be built,
    // which makes the work heavy enough to measure.
    return { ...chunk, hands: chunk.hands.fill(0) };
  });
  const reading = at.bodies.read(film(600), 0, 600, signal);
  let isOver = false;
  reading.finally(() => {
    isOver = true;
  });
  // What they take of the processor. While the disk is waited for there are very many turns.
  let [longest, whole] = [0, 0];
  // Each round measures the processor time of about one turn. Frames put together in one go would
  // make a single turn take a large share of the whole.
  while (!isOver) {
    const before = process.threadCpuUsage();
    await nextTurn();
    const { user } = process.threadCpuUsage(before);
    longest = Math.max(longest, user);
    whole += user;
  }
  assert.equal((await reading)?.frames.length, 18_000);
  assert.ok(longest < whole / 4);
});

test("the pieces that were done stay when the worker is killed", async () => {
  await using media = await mediaFolder();
  const path = await media.make("film.mp4", "-f", "lavfi", "-i", "testsrc2=s=64x36:r=30:d=10.5");
  await using lane = startLane({ bodyDir: await writeIdleBodyGraphs(media.path("models")) });
  await using at = await bodiesWith(async (path, job) => {
    const scan = lane.scanBody(path, job);
    // The first piece is done and kept by the second job. The kill comes after that scan was asked
    // for, so it is the one that fails.
    if (at.jobs.length === 2) process.kill((await lane.worker()).pid as number, "SIGKILL");
    return scan;
  });
  const source = { ...film(10.5), path };
  await assert.rejects(at.bodies.read(source, 0, 10.5, signal));
  assert.equal(await at.bodies.missing(source, 0, 10.5), 1);
  const found = await at.bodies.read(source, 0, 10.5, signal);
  // 10.5 seconds at 30 frames each are 315. The third job is piece 1 again; piece 0 came from its
  // file.
  assert.deepEqual([found?.frames.length, at.jobs.length], [315, 3]);
});
