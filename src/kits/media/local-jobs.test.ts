/*
 * Checks how jobs are started, joined, stopped, waited for and forgotten, with a real
 * `LocalJobRunner` and no real rendering. Most tests build their job with `work`, whose promise
 * the test settles itself, so the order of events doesn't hang on timing. The runner is asked
 * directly for receipts and cancellation, and through `localJobs` for the rows an agent reads.
 * Each test makes its own runner, so no job leaks from one test to the next; only the context, a
 * signal that isn't aborted and the timer are shared.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import test from "node:test";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { localJobs } from "./job-sources.ts";
import { type JobReceipt, LocalJobRunner, type LocalJobSpec } from "./local-job-runner.ts";

const ctx: ToolContext = { sessionId: "s1", projectId: "p1", mode: "edit" };
const { signal } = new AbortController();
const alive = setInterval(() => {}, 60_000); // waits don't keep a process open
test.after(() => clearInterval(alive));

/** Work that ends when the test says so. */
function work(key: string, more: Partial<LocalJobSpec> = {}) {
  const end = Promise.withResolvers<JobReceipt>();
  let runs = 0;
  let report: (fraction: number) => void = () => {};
  const spec: LocalJobSpec = {
    kind: "render",
    key,
    run(tell, stop) {
      runs++;
      report = tell;
      // Stopping rejects the same promise that the test could resolve. Whichever comes first
      // counts, so an abort after `resolve` changes nothing.
      stop.addEventListener("abort", () => end.reject(new Error("killed")));
      return end.promise;
    },
    ...more,
  };
  return {
    ...end,
    spec,
    // Looks up `report` at the time of the call, because `run` replaces the empty function only
    // once the job starts.
    report: (fraction: number) => report(fraction),
    get runs() {
      return runs;
    },
  };
}

test("a call joins the work that its like began, and has what it made", async () => {
  const told: string[] = [];
  const runner = new LocalJobRunner("local_", {
    began: (_id, kind, projectId) => told.push(`${projectId} began ${kind}`),
    ended: () => told.push("ended"),
  });
  // Read by `reuse` at each call, so the test can later make the finished receipt useless without
  // touching the runner.
  let isKept = true;
  const film = work("film", { reuse: () => isKept });
  const reply = (waitSec?: unknown) =>
    runner.reply(runner.start(ctx, film.spec), { waitSec }, signal, "render", "Rendering.");

  const { id } = runner.start(ctx, film.spec);
  assert.match(id, /^local_[0-9a-f]{20}$/);
  // The project is part of the hashed id, so equal work in another project is a job of its own.
  assert.notEqual(runner.start({ projectId: "p2" }, work("film").spec).id, id);
  // Progress never falls: 0.456 stays when 0.2 comes, NaN is ignored, and the answer is rounded to
  // 0.46.
  for (const fraction of [0.456, 0.2, Number.NaN]) film.report(fraction);
  const running = await reply(0);
  assert.deepEqual([running.status, running.jobId, running.progress], ["running", id, 0.46]);
  assert.match(
    String(running.next),
    /^Rendering\. Wait for it with wait_jobs .* or call render again/,
  );
  // Too high a report is cut to 0.99, since 1 is kept for a job that has its receipt.
  film.report(1.5);
  assert.equal(await runner.fraction(id), 0.99);

  const waiting = reply();
  film.resolve({ file: "film.mp4" });
  const done = { ok: true, status: "done", jobId: id, file: "film.mp4" };
  assert.deepEqual([await waiting, await reply(0)], [done, done]);
  assert.equal(film.runs, 1);
  // With `reuse` now false, `find` gives nothing and `start` runs the work anew under the same id.
  // Its promise is already resolved, so this second run ends at once.
  isKept = false; // its file has gone
  await reply(0);
  assert.equal(film.runs, 2);
  // The second project's work is never resolved, which is why three beginnings stand against only
  // two ends.
  const [begins, again] = ["p1 began render", "p2 began render"];
  assert.deepEqual(told, [begins, again, "ended", begins, "ended"]);
});

test("work that was stopped or failed is told as that, and may begin again", async () => {
  const runner = new LocalJobRunner();
  const cancel = (key: string) => runner.cancel(ctx, "render", key).status;
  assert.equal(cancel("film"), "not_running");

  const film = work("film");
  const job = runner.start(ctx, film.spec);
  const waiting = runner.answer(job, 60_000, signal);
  assert.equal(cancel("film"), "cancelled");
  await assert.rejects(waiting, /^Error: cancelled: the work was stopped$/);
  // The first cancel answered for a job that still ran. This one reads the status of the ended
  // job, which comes from its error text beginning with "cancelled".
  assert.equal(cancel("film"), "cancelled");

  // Throws before it returns a promise. The runner calls it inside an async function, so the error
  // arrives as a rejection of `done` and not out of `start`.
  const broken = work("broken", {
    run() {
      throw new Error("no sound");
    },
  });
  await assert.rejects(
    runner.answer(runner.start(ctx, broken.spec), 0, signal),
    /^Error: no sound$/,
  );
  assert.equal(cancel("broken"), "failed");

  // Runs straight away inside `start` and ignores the stop. Its receipt is only recorded after an
  // await, so the cancel that follows still finds it running.
  const stubborn = work("stubborn", { run: async (_report, stop) => ({ stopped: stop.aborted }) });
  const end = runner.start(ctx, stubborn.spec).done;
  cancel("stubborn");
  await end;
  assert.equal(cancel("stubborn"), "succeeded"); // it had come to its end
  // A job with an error is never joined, so the same key gets a new promise while its id stays the
  // same.
  assert.notEqual(runner.start(ctx, work("film").spec).done, job.done);
  // Only the restarted film is left: the broken and the stubborn job have ended without notes, and
  // neither has a receipt that is kept.
  assert.deepEqual(runner.unfinished(), [{ id: job.id, kind: "render", projectId: "p1" }]);
});

test("what is asked for again while its stop still goes on is made, once and after that", async () => {
  const running = new Set<string>();
  const runner = new LocalJobRunner("local_", {
    began: (id) => void running.add(id),
    ended: (id) => void running.delete(id),
  });
  const tidied = Promise.withResolvers<void>();
  let isTidied = false;
  const stopped = runner.start(ctx, {
    ...work("film").spec,
    // Holds its end back after the abort until `tidied` resolves, which keeps the job in the state
    // between being asked to stop and having stopped.
    async run(_report, stop) {
      await new Promise((resolve) => stop.addEventListener("abort", resolve));
      await tidied.promise;
      isTidied = true;
      throw new Error("killed");
    },
  });
  const first = runner.answer(stopped, 60_000, signal);
  runner.cancel(ctx, "render", "film");
  const made = Promise.withResolvers<void>();
  const again = work("film", { run: () => made.promise.then(() => ({ isTidied })) });
  // The first start replaces the stopping job and waits for its end before running. The second
  // finds that replacement, which nobody has stopped, and shares its promise.
  const asked = [runner.start(ctx, again.spec), runner.start(ctx, again.spec)];
  assert.equal(asked[0]?.done, asked[1]?.done);
  tidied.resolve();
  await assert.rejects(first, /^Error: cancelled: the work was stopped$/);
  // The old job no longer holds its id when it ends, so `ended` isn't called for it. Otherwise the
  // id would vanish here while the new job still runs under it.
  assert.deepEqual([...running], [stopped.id]); // the creator is still asked before it is lost
  made.resolve();
  assert.deepEqual(await asked[0]?.done, { isTidied: true });
  assert.equal(running.size, 0);

  const late = runner.start(ctx, { ...work("late").spec, run: async () => ({ made: 1 }) });
  runner.cancel(ctx, "render", "late");
  // The earlier work finishes despite the stop, so its receipt is handed on and this `run` is
  // never called: both give 1, not 2.
  const same = runner.start(ctx, { ...work("late").spec, run: async () => ({ made: 2 }) });
  assert.deepEqual([await late.done, await same.done], [{ made: 1 }, { made: 1 }]);
});

test("a removed project's work ends, and no other's", async () => {
  const runner = new LocalJobRunner();
  const start = (projectId: string) => runner.start({ projectId }, work("a").spec);
  const [gone, kept] = [start("p1"), start("p2")];
  // Comes back only after the stopped jobs have settled. Both projects use the key "a", so the
  // project alone tells them apart.
  await runner.cancelAll("p1");
  await assert.rejects(gone.done, /^Error: cancelled: the work was stopped$/);
  assert.deepEqual(runner.unfinished(), [{ id: kept.id, kind: "render", projectId: "p2" }]);
});

test("who waits for a job reads in words what the disk refused", async () => {
  const runner = new LocalJobRunner();
  // Writing to this Linux device fails as on a full disk. The cast stands in for a receipt that is
  // never made.
  const film = work("film", { run: async () => writeFile("/dev/full", "film") as never });
  const { id, done } = runner.start(ctx, film.spec);
  await assert.rejects(done);
  // The promise rejects with the original error, while the row holds the explained one. A wait of
  // 0 just reads the rows.
  const [told] = await localJobs([runner.source()]).wait([id], 0, ctx, signal);
  assert.equal(told?.error, "the disk is full: free some space, then try again");
});

test("an agent waits until the first of its jobs settles", async () => {
  // An entry without a receipt is a job that was still unfinished when the application ended, so
  // its row says "interrupted".
  const interrupted = new Map([["local_old", { kind: "render", projectId: "p1" }]]);
  const runner = new LocalJobRunner("local_", { earlier: interrupted });
  const jobs = localJobs([
    runner.source(),
    {
      prefix: "model_",
      // The throw becomes a "failed" row for this id alone and doesn't spoil the rows of the other
      // jobs.
      read() {
        throw new Error("no store");
      },
      settled: async () => {},
    },
  ]);
  const [film, sound] = [work("film", { progress: async () => 0.3 }), work("sound")];
  const ids = [film, sound].map(({ spec }) => runner.start(ctx, spec).id);
  const [filmId = "", soundId = ""] = ids;

  assert.deepEqual([jobs.owns("local_x"), jobs.owns("hosted")], [true, false]);
  const waiting = jobs.wait(ids, 60_000, ctx, signal);
  // Settling one job ends the wait for both. The row drops `ok` and `next`, which only concern the
  // call that returned them.
  sound.resolve({ ok: true, next: "Listen.", file: "a.wav" });
  assert.deepEqual(await waiting, [
    { id: filmId, kind: "render", status: "running", progress: 0.3 },
    { id: soundId, kind: "render", status: "succeeded", file: "a.wav" },
  ]);
  const late = await jobs.wait([filmId], 10, ctx, signal);
  assert.equal(late[0]?.status, "running");

  const others = [filmId, "local_old", "local_none", "model_x"];
  const about = async (projectId: string) =>
    (await jobs.wait(others, 0, { ...ctx, projectId }, signal)).map(({ status }) => status);
  // Jobs of another project look just like unknown ids, running or interrupted. The last source
  // throws whatever the project, so it fails for both.
  assert.deepEqual(await about("p1"), ["running", "interrupted", "not_found", "failed"]);
  assert.deepEqual(await about("p2"), ["not_found", "not_found", "not_found", "failed"]);
});

test("old finished jobs are forgotten, running ones never", async () => {
  const runner = new LocalJobRunner();
  const running = runner.start(ctx, work("running").spec);
  const finished = [];
  for (let key = 0; key < 65; key++) {
    const job = runner.start(ctx, work(`${key}`, { run: async () => ({}) }).spec);
    finished.push(job.id);
    // Trimming only drops jobs that have ended, so each must be done before the next one starts.
    await job.done;
  }
  const jobs = localJobs([runner.source()]);
  const rows = await jobs.wait([running.id, ...finished], 0, ctx, signal);
  // The runner keeps 64 jobs. With the running one, starting keys 63 and 64 each makes 65, so keys
  // 0 and 1 are dropped in turn and key 2 is the oldest left.
  assert.deepEqual(
    rows.slice(0, 4).map(({ status }) => status),
    ["running", "not_found", "not_found", "succeeded"],
  );
});
