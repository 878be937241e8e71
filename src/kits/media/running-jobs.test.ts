/*
 * Checks what a job runner leaves in its file for the next one. Each test starts a runner on a
 * real file, then starts further runners on that same file to play the next run of the
 * application. A runner that was never ended stands for a killed application. The log's `warn` is
 * `assert.fail`, so a warning counts as a failure.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { home } from "../../../tests/own-home.ts";
import { until } from "../../../tests/processes.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { workToLose } from "../../core/running-work.ts";
import type { JobNotes, LocalJobSpec } from "./local-job-runner.ts";
import { startJobRunner } from "./running-jobs.ts";

test("what ran as the studio ended is told as interrupted, however it ended", async () => {
  const ctx: ToolContext = { sessionId: "s1", projectId: "p1", mode: "edit" };
  const file = join(home, "agents", "local-jobs.json");
  const start = () => startJobRunner({ file, log: { warn: assert.fail } });
  // Set only 50 ms after the abort, so it is true after `end()` only if `end()` waits for the job
  // to tidy up and not just for the signal to be sent.
  let hasTidiedUp = false;
  const forStop = async (_report: unknown, stop: AbortSignal, notes: JobNotes) => {
    await notes.write({ order: 7 });
    await once(stop, "abort");
    await wait(50);
    hasTidiedUp = true;
    throw new Error("killed");
  };
  const noted = async () => JSON.parse(await readFile(file, "utf8").catch(() => "[]"));

  const first = await start();
  const short = first.jobs.start(ctx, { kind: "read", key: "1", run: async () => ({}) });
  const ifInterrupted = "It may go on elsewhere.";
  const long = first.jobs.start(ctx, { kind: "render", key: "1", ifInterrupted, run: forStop });
  await short.done;
  assert.deepEqual(workToLose("app"), ["job"]);
  const row = { id: long.id, kind: "render", projectId: "p1", ifInterrupted, notes: { order: 7 } };
  // The finished "read" job must have left no row, so the file comes to hold the render job alone,
  // with the notes that it wrote while running.
  await until(async () => isDeepStrictEqual(await noted(), [row]));
  const rowIn = async ({ jobs }: Awaited<ReturnType<typeof start>>) =>
    jobs.source().read(long.id, ctx);
  const interrupted = { id: long.id, kind: "render", status: "interrupted", error: ifInterrupted };
  assert.deepEqual(await rowIn(await start()), interrupted); // as after a kill

  await first.end();
  assert.ok(hasTidiedUp); // nothing half made stays in the project
  await assert.rejects(long.done);
  // Ending cancels the job, which no longer counts as work to lose, yet its row stays in the file.
  // The runner stops saving before it cancels; otherwise the cancelled job would be noted as over
  // and the next run couldn't tell of it.
  assert.deepEqual([await noted(), workToLose("app")], [[row], []]);
  // Rows are checked one by one: the first lacks a `projectId` and the second is null, but the
  // good row after them is still read.
  await writeFile(file, JSON.stringify([{ id: "local_x", kind: "read" }, null, row]));
  assert.deepEqual(await rowIn(await start()), interrupted);
  // A file that isn't JSON counts as no earlier jobs, so the runner still starts.
  await writeFile(file, "{");
  assert.equal((await rowIn(await start())).status, "not_found");
});

test("what was made before the studio ended is found by its job and by the same call", async () => {
  const ctx: ToolContext = { sessionId: "s1", projectId: "p1", mode: "edit" };
  const file = join(home, "agents", "made-jobs.json");
  const start = () => startJobRunner({ file, log: { warn: assert.fail } });
  // `runs` goes into the file name, so a path tells which run made it: "1.mp4" can only come from
  // the first. The two jobs below bring their own `run` and don't count.
  let [runs, isThere] = [0, true];
  const upscale: LocalJobSpec = {
    kind: "improve_video",
    key: "film",
    reuse: () => isThere,
    run: async () => ({ path: `${++runs}.mp4`, next: "Place it." }),
  };
  const first = await start();
  const faces = { key: "faces", row: () => ({}), run: async () => ({ people: "a face" }) };
  await first.jobs.start(ctx, { ...upscale, ...faces }).done;
  const site = { key: "site", isOfToday: true, run: async () => ({ path: "site.mp4" }) } as const;
  await first.jobs.start(ctx, { ...upscale, ...site }).done;
  const { id } = first.jobs.start(ctx, upscale);
  // Waiting for this result keeps the next check from passing just because nothing has been
  // written yet. The other two jobs were done before this one started.
  await until(async () => (await readFile(file, "utf8").catch(() => "")).includes("1.mp4"));
  // Who forgets people means everywhere, and a site may look otherwise by then.
  assert.doesNotMatch(await readFile(file, "utf8"), /a face|site\.mp4/);

  const { jobs } = await start(); // as after a kill
  const row = { id, kind: "improve_video", status: "succeeded", path: "1.mp4" };
  assert.deepEqual(await jobs.source().read(id, ctx), row);
  assert.ok(jobs.has(ctx, upscale));
  // The receipt from the file answers the call, so `run` isn't called again and the count stays at
  // 1.
  assert.equal((await jobs.start(ctx, upscale).done).path, "1.mp4");
  isThere = false; // the creator has deleted it
  // Once `reuse` says no, the same call runs anew, which makes the count 2.
  assert.equal((await jobs.start(ctx, upscale).done).path, "2.mp4");
});
