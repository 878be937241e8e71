/*
 * Starts real workers and looks at the system's processes to see what outlives them. Programs
 * print their ids, the worker passes these on as messages, and startIn gathers them so that a test
 * can check them before and after the worker ends. What has to end is polled with until, because a
 * process may vanish a little later than the exit event.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { otherSystem } from "../../tests/other-system.ts";
import { isRunning, until } from "../../tests/processes.ts";
import { forkWorker, type WorkerProcess } from "./worker-process.ts";

const fixture = (name: string) => join(import.meta.dirname, "fixtures", `${name}.ts`);
/** One program stays where it was started, one loses its parent, one also leaves the session. */
const THREE_PROGRAMS = `
  sh -c 'sleep 600 & echo $!'
  setsid -f sh -c 'echo $$; exec sleep 600'
  echo $$
  exec sleep 600
`;

/**
 * Leaves the session just like the second of the three programs above; the variable alone marks it
 * as opened by the desktop, and so it is spared.
 */
const BROWSER = `GIO_LAUNCHED_DESKTOP_FILE_PID=1 setsid -f sh -c 'echo $$; exec sleep 600'`;

/** Starts programs in a worker. Each of them prints its id. */
async function startIn(worker: WorkerProcess, run: string, count: number): Promise<number[]> {
  const found: number[] = [];
  // Listening starts before the command is sent, so no id is missed. Ids may come in several
  // messages, hence the count.
  worker.on("message", (ids) => found.push(...(ids as number[])));
  await worker.send({ run });
  await until(() => found.length === count);
  return found;
}

/**
 * The code is null where a signal ends the worker, and 4 where it exits with that number.
 */
const ends: [how: string, end: (worker: WorkerProcess) => unknown, code: unknown][] = [
  ["is killed", (worker) => worker.kill(), null],
  ["ends by itself", (worker) => worker.send({ exit: 4 }), 4],
  ["crashes", (worker) => process.kill(worker.pid ?? 0, "SIGSEGV"), null],
];
for (const [how, end, code] of ends) {
  test(`no program is left of a worker that ${how}`, async () => {
    const worker = forkWorker(fixture("worker"), [], { serviceName: "test" });
    const programs = await startIn(worker, THREE_PROGRAMS, 3);
    assert.deepEqual(programs.map(isRunning), [true, true, true]);
    // Set up before the end is brought about, else the event could pass unheard.
    const exited = once(worker, "exit");
    end(worker);
    assert.deepEqual(await exited, [code]);
    await until(() => !programs.some(isRunning));
  });
}

test("a browser that a worker had the desktop open outlives it", async () => {
  const worker = forkWorker(fixture("worker"), [], { serviceName: "test" });
  const [browser = 0] = await startIn(worker, BROWSER, 1);
  await worker.kill();
  assert.ok(isRunning(browser));
  process.kill(browser);
});

test("while Windows ends a worker with its programs, all else goes on", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-worker-"));
  const worker = forkWorker(fixture("worker"), [], { serviceName: "test" });
  await once(worker, "spawn");
  // Stands in for the Windows command: it checks the arguments, takes 0.3 seconds and then kills
  // the id in the second one. A timer of 10 ms can tick in that time only if kill doesn't block
  // the event loop.
  const taskkill = '#!/bin/sh\n[ "$1 $3 $4" = "/pid /T /F" ] && sleep 0.3 && kill -9 "$2"\n';
  await writeFile(join(temp.path, "taskkill"), taskkill, { mode: 0o755 });
  using _ = otherSystem("win32", temp.path);
  let moments = 0;
  const counting = setInterval(() => moments++, 10);
  const exited = once(worker, "exit");
  await worker.kill();
  clearInterval(counting);
  assert.notEqual(moments, 0);
  assert.deepEqual(await exited, [null]);
});

test("a worker and its programs end with a main process that is killed", async () => {
  const args = [fixture("worker-owner"), "sh -c 'sleep 600 & echo $!'"];
  const owner = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
  const [printed] = await once(owner.stdout, "data");
  const ids: number[] = JSON.parse(String(printed));
  assert.deepEqual(ids.map(isRunning), [true, true]);
  owner.kill("SIGKILL");
  await until(() => !ids.some(isRunning));
});

test("messages keep their values", async () => {
  const worker = forkWorker(fixture("worker"), [], { serviceName: "test" });
  // JSON would turn NaN into null, drop the undefined field and make a plain object of the typed
  // array.
  const echo = { samples: new Float32Array([0.5, Number.NaN]), nothing: undefined, none: null };
  const answer = once(worker, "message");
  await worker.send({ echo });
  assert.deepEqual(await answer, [echo]);
  worker.kill();
});
