/*
 * Drives AcpConnection with in-memory streams and with real processes that print without end. A
 * connection starts to read as soon as it is constructed, so a test only has to write to the
 * readable side and watch the callbacks, the answers or `closed`. Two of the tests depend on time
 * and leave wide margins for slow computers.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { PassThrough } from "node:stream";
import test from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { setLogLevels } from "../../platform/log.ts";
import { AcpConnection } from "./acp-connection.ts";
import { workerLauncher } from "./launchers.ts";

setLogLevels({ console: "error" });

test("an agent that prints without end holds up nobody", async (t) => {
  const agent = spawn("yes", { stdio: ["ignore", "pipe", "ignore"] });
  t.after(() => agent.kill());
  const stream = { readable: agent.stdout, writable: new PassThrough() };
  new AcpConnection(stream, { onNotification() {}, onRequest: () => undefined });
  const before = process.threadCpuUsage();
  for (let turn = 0; turn < 30; turn++) await wait(1);
  // Processor time of this thread, in microseconds, so waiting doesn't count towards the limit.
  const { user, system } = process.threadCpuUsage(before);
  const ms = (user + system) / 1000;
  assert.ok(ms < 3000, `thirty turns took ${Math.round(ms)} ms of the processor's time`);
});

test("a text that was cut in the middle of an emoji reaches an agent whole", async () => {
  const writable = new PassThrough();
  const stream = { readable: new PassThrough(), writable };
  const agent = new AcpConnection(stream, { onNotification() {}, onRequest: () => undefined });
  // The emoji takes two UTF-16 units, at 4 and 5. The cut keeps four characters and half of the
  // emoji, and that half must arrive as U+FFFD.
  await agent.notify("said", { text: "海辺の朝🌊".slice(0, 5) });
  const { params } = JSON.parse(String(writable.read()));
  assert.equal(params.text, "海辺の朝\ufffd");
});

const refusals: [error: object, reason: string][] = [
  [{ message: "Internal error: API Error: Overloaded" }, "API Error: Overloaded"],
  [
    { message: "Internal error", data: { message: "You've hit your usage limit." } },
    "You've hit your usage limit.",
  ],
  [{ message: "Internal error" }, "the agent gave no reason"],
];
for (const [error, message] of refusals) {
  test(`a refusal that says ${JSON.stringify(error)} is told by its reason`, async () => {
    const stream = { readable: new PassThrough(), writable: new PassThrough() };
    const agent = new AcpConnection(stream, { onNotification() {}, onRequest: () => undefined });
    const answer = agent.request("session/prompt", {});
    // The first request of a connection has the id 1, and it is already registered when `request`
    // returns its promise.
    stream.readable.write(`${JSON.stringify({ id: 1, error: { code: -32603, ...error } })}\n`);
    await assert.rejects(answer, { message });
  });
}

test("an agent is heard as fast as the computer allows, however little that is", async () => {
  const readable = new PassThrough();
  const heard = Promise.withResolvers<void>();
  const busyMs = 3000;
  new AcpConnection(
    { readable, writable: new PassThrough() },
    {
      onRequest: () => undefined,
      onNotification(method) {
        // As when other programs have the processor.
        if (method === "first")
          Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, busyMs);
        else heard.resolve();
      },
    },
  );
  // Handling this one blocks the whole thread for three seconds, as nobody wakes the
  // `Atomics.wait`.
  readable.write('{"method":"first"}\n');
  await wait(1);
  const began = performance.now();
  readable.write('{"method":"second"}\n');
  await heard.promise;
  const ms = performance.now() - began;
  // The rest after a message is four times what it took, but at most 1000 ms. Without that cap it
  // would be 12000 ms here, beyond the 9000 allowed.
  assert.ok(ms < 3 * busyMs, `it was heard after ${Math.round(ms)} ms`);
});

test("an agent that asks without end and reads no answer is not listened to for ever", async () => {
  const question = '{"id":1,"method":"session/request_permission"}';
  const about = {
    script: "",
    command: "yes",
    args: [question],
    env: { PATH: process.env.PATH ?? "" },
  };
  const agent = await workerLauncher()(about);
  const conn = new AcpConnection(agent.stream, {
    onNotification() {},
    onRequest: () => ({ outcome: { outcome: "cancelled" } }),
  });
  // `yes` never reads its input, so the answers pile up until the connection stops reading, which
  // resolves `closed`.
  await conn.closed;
  assert.equal(conn.fault, "the agent asked on and on without reading the answers");
  await agent.kill();
});
