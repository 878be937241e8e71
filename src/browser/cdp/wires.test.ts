import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { PassThrough } from "node:stream";
import { after, test } from "node:test";
import { WebSocketServer } from "ws";
import { createCdpPipeChannel } from "./pipe-channel.ts";
import { createCdpWebSocketChannel } from "./websocket-channel.ts";
import type { WireMessage } from "./wire.ts";
import { WireCommands } from "./wire-commands.ts";

const server = new WebSocketServer({ port: 0, host: "127.0.0.1", verifyClient: admit });
await once(server, "listening");
const { port } = server.address() as AddressInfo;
after(() => {
  for (const client of server.clients) client.terminate();
  server.close();
});
function admit({ req }: { req: { url?: string } }, answer: (isWelcome: boolean) => void) {
  if (req.url !== "/silent") answer(req.url !== "/refused");
}

test("messages of a pipe arrive whole, however they are cut, and garbage is dropped", async () => {
  const [writer, reader] = [new PassThrough(), new PassThrough()];
  const wire = createCdpPipeChannel(writer, reader);
  const heard: WireMessage[] = [];
  wire.onPayload(() => {
    throw new Error("a listener's own fault");
  });
  wire.onPayload((message) => heard.push(message));
  const bytes = Buffer.from('{"id":1}\0\0[2]\0nonsense\0null\0{"method":"é好"}\0{"id":3}');
  for (const byte of bytes) reader.write(Buffer.from([byte]));
  reader.write("\0");
  await new Promise(setImmediate);
  assert.deepEqual(heard, [{ id: 1 }, { method: "é好" }, { id: 3 }]);
  wire.sendRaw({ id: 4, params: "é" });
  assert.equal(writer.read().toString(), '{"id":4,"params":"é"}\0');

  const reasons: string[] = [];
  wire.onClose((reason) => reasons.push(reason));
  reader.end();
  await once(reader, "end");
  writer.destroy(new Error("EPIPE")); // as a dying browser's pipe does
  await new Promise((resolve) => writer.once("close", resolve));
  wire.close();
  assert.deepEqual(reasons, ["pipe_eof"]);
  assert.throws(() => wire.sendRaw({}), { message: "target_closed: CDP pipe is closed" });
});

const denied = { errorPrefix: "live_browser_approval_denied", handshakeTimeoutMs: 60_000 };
const handshakes: [string, options: object, fault: string][] = [
  ["refused", {}, "cdp_connect_failed: could not connect to Chrome WebSocket"],
  ["refused", denied, "live_browser_approval_denied: could not connect to Chrome WebSocket"],
  [
    "silent",
    { handshakeTimeoutMs: 50 },
    "cdp_startup_timeout: timed out after 50ms waiting for Chrome WebSocket handshake",
  ],
  [
    "silent",
    { ...denied, handshakeTimeoutMs: 50 },
    "live_browser_approval_timeout: timed out after 50ms waiting for Chrome WebSocket handshake",
  ],
];
for (const [how, options, message] of handshakes) {
  test(`a port that is ${how}: ${message}`, async () => {
    const address = `ws://127.0.0.1:${port}/${how}`;
    await assert.rejects(createCdpWebSocketChannel(address, undefined, options), { message });
  });
}

test("commands over a port are answered, fail or end with it", async () => {
  server.once("connection", (socket) => {
    socket.on("message", (text) => {
      const { id, method, params } = JSON.parse(`${text}`);
      const error = { code: -32000, message: "Not found", data: "no node" };
      if (method === "echo") socket.send(JSON.stringify({ id, result: params }));
      if (method === "fail") socket.send(JSON.stringify({ id, error }));
    });
  });
  const wire = await createCdpWebSocketChannel(`ws://127.0.0.1:${port}/`);
  const commands = new WireCommands(wire);
  wire.onPayload((message) => commands.answer(message));
  wire.onClose((reason) => commands.end(reason));

  assert.deepEqual(await commands.send("echo", { text: "é好" }, {}), { text: "é好" });
  await assert.rejects(commands.send("fail", {}, {}), {
    message: "cdp_error(-32000): Not found (no node)",
  });
  await assert.rejects(commands.send("wait", {}, { timeoutMs: 20 }), {
    message: "cdp_timeout: wait timed out after 20ms",
  });
  const controller = new AbortController();
  const stopped = commands.send("wait", {}, { signal: controller.signal });
  controller.abort();
  await assert.rejects(stopped, { message: "cancelled: CDP command aborted" });
  const left = commands.send("wait", {}, {});
  for (const client of server.clients) client.terminate();
  await assert.rejects(left, { message: "target_closed: ws_closed" });
});
