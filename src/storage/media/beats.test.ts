/*
 * Checks how Beats shares, stores and gives up analyses, with a lane whose runs the test ends by
 * hand. A test asks for a song, waits with nth until the lane has been given the run, then reports
 * progress, ends it or makes it fail. Real files in a temporary directory show what outlasts one
 * Beats object.
 */
import assert from "node:assert/strict";
import { getEventListeners } from "node:events";
import { mkdtempDisposable, readdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { Beats } from "./beats.ts";

const song = { sig: "tavren2:0123456789abcdef0123456789abcdef:9", path: "/music/song.wav" };
const analysis: BeatAnalysis = {
  durationSec: 2,
  analysedSec: 2,
  bpm: 120,
  beatsPerBar: 4,
  beats: [0.5, 1],
  downbeats: [0.5],
  tempo: [],
};

/** A lane that works, and stops, only when the test says so. */
function lane() {
  const runs: {
    progress: (fraction: number) => void;
    end: (result: BeatAnalysis) => void;
    fail: (reason: unknown) => void;
    signal: AbortSignal;
  }[] = [];
  const run = (_: string, progress: (fraction: number) => void, signal: AbortSignal) => {
    // The promise doesn't settle when the signal aborts; a test has to call end or fail. That
    // leaves room to act between the abort and the end of a run.
    const { promise, resolve: end, reject: fail } = Promise.withResolvers<BeatAnalysis>();
    runs.push({ progress, end, fail, signal });
    return promise;
  };
  const nth = async (count: number) => {
    // Beats may reach the lane some turns after analyse is called, so this polls. The count starts
    // at 1.
    while (runs.length < count) await setTimeout(1);
    return runs[count - 1] as (typeof runs)[number];
  };
  return { run, runs, nth };
}

test("all who ask for a song's beats share one run, and the next start needs none", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-beats-"));
  const dir = join(temp.path, "beats");
  const { run, runs, nth } = lane();
  const beats = new Beats({ available: () => true, run, dir });

  const impatient = new AbortController();
  const first = beats.analyse(song, impatient.signal);
  const patient = new AbortController().signal;
  const second = beats.analyse(song, patient);
  const { progress, end } = await nth(1);
  progress(1);
  progress(0.5);
  // Progress stays below 1 while the run goes on, and the later report of 0.5 doesn't take it
  // back.
  assert.equal(beats.progress(song.sig), 0.99);
  // Were the first to leave before the second had joined, the run would have nobody left waiting
  // and be given up.
  while (getEventListeners(patient, "abort").length === 0) await setTimeout(1); // it has joined
  impatient.abort(new Error("enough"));
  await assert.rejects(first, /enough/);
  end(analysis);
  assert.deepEqual(await second, analysis);
  assert.equal(runs.length, 1);
  assert.equal(beats.progress(song.sig), null);

  // It can't run anything, but shares the directory, so its answer has to come from what the first
  // object stored.
  const offline = new Beats({ available: () => false, run, dir });
  assert.deepEqual(await offline.analyse(song), analysis);
  await assert.rejects(
    offline.analyse({ ...song, sig: "gen:other" }),
    /not available on this comp/,
  );

  const [file = ""] = await readdir(dir);
  // Same song and same beats under another rev: such a file no longer counts as cached.
  await writeFile(join(dir, file), JSON.stringify({ rev: "0", sig: song.sig, beats: analysis }));
  assert.equal(await beats.cached(song.sig), null);
});

test("whoever comes after a run was given up gets a new one", { timeout: 60_000 }, async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-beats-"));
  const { run, nth } = lane();
  const beats = new Beats({ available: () => true, run, dir: temp.path });
  const leaving = new AbortController();
  const left = beats.analyse(song, leaving.signal);
  const givenUp = await nth(1);
  leaving.abort(new Error("left"));
  await assert.rejects(left, /left/);
  assert.ok(givenUp.signal.aborted);

  const next = beats.analyse(song);
  const second = await nth(2); // while the lane still works on the first
  // The late failure of the abandoned run must not reach whoever waits for the second.
  givenUp.fail(givenUp.signal.reason);
  second.end(analysis);
  assert.deepEqual(await next, analysis);

  const other = beats.analyse({ ...song, sig: "gen:other" });
  const { signal, fail } = await nth(3);
  beats.cancelAll();
  // The reason is there only once cancelAll has aborted the signal. With none given, it is the
  // platform's AbortError, which the caller then receives.
  fail(signal.reason);
  await assert.rejects(other, { name: "AbortError" });
});
