/*
 * Runs real worker processes with a host made for tests, and checks how a lane deals with their
 * ends: crashes, stops, idle leaving, renewal and shutdown. Each test starts its own lane under
 * its own name, sends requests through it, and compares the faults, exits and process ids it
 * collects.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { isRunning, until } from "../../tests/processes.ts";
import { LaneWorkers, restartDelay } from "./lane-workers.ts";

const HOST = new URL("./fixtures/lane-host.ts", import.meta.url);

type WhoIAm = { pid: number; providers: string[] };

function startWorkers(name = "test") {
  const lines: string[] = [];
  const exits: string[] = [];
  const config = {
    ffmpeg: "ffmpeg",
    ffprobe: "ffprobe",
    media: null,
    stretch: null,
    gpuProviders: ["webgpu"],
    subjectProviders: [],
  };
  const workers = new LaneWorkers(name, config, (line) => lines.push(line), HOST);
  workers.onExit((how) => exits.push(how));
  const ask = async (kind: string, fields = {}, options = {}) =>
    (await workers.request({ kind, ...fields }, options)) as WhoIAm & Uint8Array;
  // Disposing also checks the clean-up: a scratch folder that stays behind keeps the test from
  // ending well.
  async function end() {
    await workers.shutdown();
    // Those of a worker that has ended before go in the background.
    await until(() => scratchFolders(name).length === 0);
  }
  return { ask, lines, exits, workers, [Symbol.asyncDispose]: end };
}

/**
 * The process id and the lane's name keep apart the folders of tests that run at the same time.
 */
const scratchFolders = (name: string) =>
  readdirSync(tmpdir()).filter((entry) => entry.includes(`-${process.pid}-${name}-`));

/**
 * Handles the rejection at once, so a job may fail long before the test looks at it.
 */
const faultOf = (asked: Promise<unknown>) =>
  asked.then(
    () => "no fault",
    (error: Error) => error.message,
  );

test("a worker that crashes twice fails what waits, starts again, and leaves nothing", async () => {
  await using lane = startWorkers("crashing");
  const waiting = faultOf(lane.ask("untilStopped"));
  // The folder shows that a worker is up before the crash is asked for.
  await until(() => scratchFolders("crashing").length > 0);
  await assert.rejects(lane.ask("crash", { code: 3 }), /^Error: the model process ended \(3\)$/);
  assert.equal(await waiting, "the model process ended (3)");
  // The lane was set up with webgpu; after the crash its new worker has no providers left.
  assert.deepEqual((await lane.ask("whoAreYou")).providers, []);
  assert.deepEqual(lane.lines, [
    "crashing: the model process ended (3); its models run on the CPU from now on",
  ]);

  // An answer ends the row of crashes; two without one make the lane wait.
  for (const _ of [1, 2]) await assert.rejects(lane.ask("crash"), /ended \(null\)$/);
  await assert.rejects(lane.ask("whoAreYou"), /keeps ending; it is given a moment/);
  // The wait doubles from the second crash on: 1000 ms, 2000 ms, and 1000 × 2^5 = 32,000 ms at the
  // seventh. The eighth would give 64,000 and is held at 60,000.
  assert.deepEqual([1, 2, 3, 7, 8, 20].map(restartDelay), [0, 1000, 2000, 32_000, 60_000, 60_000]);
  assert.deepEqual(lane.exits, ["ended", "ended", "ended"]);
  await until(() => scratchFolders("crashing").length === 0);
});

test("a job tells how far it is, can be stopped, and its worker takes its programs along", async () => {
  // Shutdown is a part of what is tested, so the lane isn't left to be disposed.
  const lane = startWorkers("stopping");
  const stop = new AbortController();
  const told: number[] = [];
  const progress = (fraction: number) => {
    told.push(fraction);
    stop.abort();
  };
  const fault = await faultOf(lane.ask("untilStopped", {}, { progress, signal: stop.signal }));
  assert.match(fault, /^stopped, and left \d+$/);
  // The first progress stops the job, so no second one may arrive.
  assert.deepEqual(told, [0.25]);
  const program = Number(fault.match(/\d+/));
  // Stopping the job leaves its program running; only the worker's end takes it along.
  assert.ok(isRunning(program));

  const { pid } = await lane.ask("whoAreYou");
  const stubborn = faultOf(lane.ask("untilStopped", { isStubborn: true }));
  // This answer shows that the worker is up and reading requests, with the stubborn job sent
  // before it.
  await lane.ask("whoAreYou");
  await lane.workers.shutdown();
  assert.match(await stubborn, /^the model process ended/);
  assert.deepEqual([pid, program].map(isRunning), [false, false]);
  // There is no waiting here: the folder must be gone once shutdown has settled.
  assert.deepEqual(scratchFolders("stopping"), []);
  await assert.rejects(lane.ask("whoAreYou"), /^Error: the app is closing$/);
});

test("an answer that can't be sent fails its own request alone", async () => {
  await using lane = startWorkers("unsendable");
  const stop = new AbortController();
  const listens = Promise.withResolvers<number>();
  const options = { progress: listens.resolve, signal: stop.signal };
  const job = faultOf(lane.ask("untilStopped", {}, options));
  // If the job fails before it tells any progress, the race ends too, and the test doesn't hang.
  await Promise.race([listens.promise, job]);
  await assert.rejects(lane.ask("unsendable"), /could not be cloned/);
  stop.abort();
  assert.match(await job, /^stopped/);
});

test("requests that come as the worker leaves idle are answered by the next one", async (t) => {
  // Set before the lane starts its worker. The pauses below are 0, 30 and 60 ms, so requests come
  // both before and after the 50 ms are over.
  process.env.LANE_IDLE_MS = "50";
  t.after(() => delete process.env.LANE_IDLE_MS);
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-idle-"));
  await using lane = startWorkers("idle");
  await lane.ask("leaveOnce", { mark: join(temp.path, "asked") });
  for (let at = 0; at < 3; at++) {
    assert.equal((await lane.ask("large", { bytes: 2_000_000 })).length, 2_000_000);
    await wait(at * 30);
  }
  // The length is checked as well, since every holds for an empty list.
  assert.ok(lane.exits.length > 0 && lane.exits.every((how) => how === "idle"));
});

test("what ends every worker as if it were idle is asked only once more", async () => {
  await using lane = startWorkers("ending");
  await assert.rejects(lane.ask("crash", { code: 0 }), /the model process ended \(0\)/);
  // Code 0 counts as idle, so the request goes to a second worker. That one ends in the same way,
  // and only then does the request fail.
  assert.deepEqual(lane.exits, ["idle", "idle"]);
});

test("a worker that is replaced finishes what it has in hand", async () => {
  await using lane = startWorkers("renewed");
  const stop = new AbortController();
  const first = await lane.ask("whoAreYou");
  const job = faultOf(lane.ask("untilStopped", {}, { signal: stop.signal }));
  // Answered after the job was sent, so the worker is in use when it is renewed.
  await lane.ask("whoAreYou");
  await lane.workers.renew();
  const second = await lane.ask("whoAreYou");
  assert.notEqual(second.pid, first.pid);
  // The old worker lives on beside the new one for as long as its job runs.
  assert.ok(isRunning(first.pid));
  stop.abort();
  assert.match(await job, /^stopped/);
  await until(() => lane.exits.length === 1);
  assert.ok(!isRunning(first.pid));
  // The old worker's end must not touch the one that took its place.
  assert.deepEqual((await lane.ask("whoAreYou")).pid, second.pid);
});
