/*
 * Measures round trips from a page, both through the bridge to a handler in this process and
 * through a WebSocket to an echo server, for small calls and for 16 MiB. The server, the scheme
 * and the handler are ready before the page loads; then inPage runs there with the server's port
 * and returns four medians in the order in which they are unpacked here.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { WebSocketServer } from "ws";
import { registerSchemes } from "../src/platform/addresses.ts";
import { createBridge, handle } from "../src/platform/browser/ipc.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";

const ORIGIN = "bench://page";
const bridgeFile = fileURLToPath(new URL("./pages/echo-bridge.ts", import.meta.url));

/** Calls from a page to the main process and back against a bare socket in the same page. */
export default async function ipc(): Promise<string[]> {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  // Without compression the 16 MiB of equal bytes cross the socket in full.
  const bare = new WebSocketServer({
    host: "127.0.0.1",
    port: 0,
    perMessageDeflate: false,
    maxPayload: 2 ** 28,
  });
  bare.on("connection", (socket) => {
    // Text arrives as a Buffer too, so the flag is passed on to send text back as text.
    socket.on("message", (data, isBinary) => socket.send(data, { binary: isBinary }));
  });
  await once(bare, "listening");

  registerSchemes([{ scheme: "bench" }]);
  defaultSession.schemes.handle("bench", () => {
    return new Response("", { headers: { "content-type": "text/html" } });
  });
  handle("echo", (_caller, value) => value);
  const { page } = new Window({
    width: 400,
    height: 300,
    bridge: createBridge(defaultSession, ORIGIN, bridgeFile),
  });
  await page.loadURL(`${ORIGIN}/`);
  const [call, bareCall, bytes, bareBytes] = (await page.run(
    `(${inPage})(${(bare.address() as AddressInfo).port})`,
  )) as [number, number, number, number];
  bare.close();
  await defaultSession.close();
  return [
    `a call there and back: ${call.toFixed(3)} ms, a bare socket ${bareCall.toFixed(3)} ms`,
    `ratio: ${(call / bareCall).toFixed(2)} (at most 1.5)`,
    `16 MiB there and back: ${bytes.toFixed(0)} ms, a bare socket ${bareBytes.toFixed(0)} ms`,
    `ratio: ${(bytes / bareBytes).toFixed(2)} (at most 2)`,
  ];
}

/**
 * Runs in the page as source text. The jobs take turns within a round, so a slow spell touches
 * them alike, and the large ones stop after 12 rounds. Fifty calls in 5 ms count as 0.1 ms each,
 * and of 150 sorted times the one at index 75 is the result. An echo has to be answered before the
 * next is sent, because each replaces the message listener.
 */
const inPage = `async (port) => {
  const socket = new WebSocket("ws://127.0.0.1:" + port);
  socket.binaryType = "arraybuffer";
  await new Promise((resolve) => { socket.onopen = resolve; });
  const echo = (value) => new Promise((resolve) => {
    socket.onmessage = ({ data }) => resolve(data);
    socket.send(value);
  });
  const bytes = new Uint8Array(16 * 2 ** 20).fill(7);
  // The page's clock ticks ten times a millisecond, so short calls are timed by the fifty.
  const fifty = async (run) => { for (let call = 0; call < 50; call++) await run(); };
  const jobs = [
    [150, 50, () => fifty(() => studio.echo({ id: 1 }))],
    [150, 50, () => fifty(() => echo('{"id":1}'))],
    [12, 1, () => studio.echo(bytes)],
    [12, 1, () => echo(bytes)],
  ];
  const times = jobs.map(() => []);
  for (let round = 0; round < 150; round++) {
    for (const [job, [rounds, calls, run]] of jobs.entries()) {
      if (round >= rounds) continue;
      const start = performance.now();
      await run();
      times[job].push((performance.now() - start) / calls);
    }
  }
  return times.map((all) => all.sort((a, b) => a - b)[all.length >> 1]);
}`;
