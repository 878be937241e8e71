/*
 * Checks in what order sessions open, work and close, and how a model moves to the CPU when its
 * graphics card fails. The first test hands in callbacks that write to one shared list, so the
 * order of that list is the proof. The second runs a small doubling graph and compares both the
 * results and the lines written to stderr.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import "../../../tests/graphics-card.ts";
import { floats, writeGraph } from "../../../tests/graphs.ts";
import { LazySessions, ModelSessions } from "./model-sessions.ts";

test("sessions open when needed, do one thing at a time, and close when idle", async () => {
  const told: string[] = [];
  const idle = Promise.withResolvers<void>();
  let opened = 0;
  const sessions = new LazySessions(
    async () => {
      // Fails on the first call alone. The rejected promise must not be kept, or every later run
      // would fail with it.
      if (++opened === 1) throw new Error("no memory");
      told.push("open");
      return opened;
    },
    () => {
      told.push("release");
      idle.resolve();
    },
    30,
  );
  const use = (name: string, fault?: string) =>
    sessions.run(async () => {
      told.push(`${name} begins`);
      await new Promise(setImmediate);
      if (fault) throw new Error(fault);
      told.push(`${name} ends`);
    });

  await assert.rejects(use("early"), /no memory/);
  const runs = await Promise.allSettled([use("a"), use("b", "a bad picture"), use("c")]);
  assert.deepEqual(
    runs.map(({ status }) => status),
    ["fulfilled", "rejected", "fulfilled"],
  );
  // The idle timer is unreferenced and can't keep the process alive by itself, so this interval
  // does until the release.
  const keepAlive = setInterval(() => {}, 1000);
  await idle.promise;
  clearInterval(keepAlive);
  await use("d");
  // The release comes in a later microtask, so the comparison below doesn't see a second one yet.
  sessions.close();
  const first = ["open", "a begins", "a ends", "b begins", "c begins", "c ends", "release"];
  assert.deepEqual(told, [...first, "open", "d begins", "d ends"]);
});

test("a model whose graphics card fails goes on, and stays, on the processor", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-sessions-"));
  const path = join(temp.path, "double.onnx");
  await writeGraph(path, {
    inputs: { x: ["float32", "n"] },
    outputs: { y: ["float32", "n"] },
    constants: { two: floats([1], [2]) },
    nodes: [["Mul", ["x", "two"], ["y"]]],
  });
  const lines: string[] = [];
  t.mock.method(process.stderr, "write", (line: string) => lines.push(line.trim()));

  const model = new ModelSessions("double", path, ["dml", "webgpu"]);
  let faults = 1;
  const double = (x: number) =>
    model.run(async (ort, session) => {
      if (faults-- > 0) throw new Error("the device was lost");
      const { y } = await session.run({ x: new ort.Tensor("float32", Float32Array.of(x), [1]) });
      return y?.data[0];
    });
  // double(1) fails on webgpu and queues again behind double(2), which already runs on the CPU.
  // Promise.all still gives the results in the order of the calls.
  assert.deepEqual(await Promise.all([double(1), double(2)]), [2, 4]);
  model.close();
  // Opening again after a close goes straight to the CPU, hence the second "on cpu" line and no
  // new try of webgpu.
  assert.equal(await double(3), 6);
  model.close();
  assert.deepEqual(lines, [
    "double: dml unavailable (not in this runtime)",
    "double: on webgpu",
    "double: the graphics card failed (the device was lost); running on the CPU",
    "double: on cpu",
    "double: on cpu",
  ]);
});
