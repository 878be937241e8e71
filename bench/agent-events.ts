/*
 * Sends the same 20,000 message lines to a page in two ways and compares the medians: from an
 * agent through the host's sink and an IPC event, and from a bare WebSocket server. The page
 * itself counts what arrives and settles a promise at the last piece, so both times run until page
 * code has heard everything. The scheme and the IPC handlers are registered and the page is
 * trusted before it loads, and the counting script runs in it before the first round.
 */
import { once } from "node:events";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { WebSocketServer } from "ws";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { IPC } from "../src/core/ipc-table.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { send } from "../src/platform/browser/ipc.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { pageBridge } from "../src/shell/main-window.ts";
import { agentHost } from "../tests/agent/host.ts";
import { mediansMs } from "../tests/medians.ts";
import { piece } from "./agent-messages.ts";

const PIECES = 20_000;
const ROUNDS = 15;

/** Pieces of a message from an agent to a page's listener against the same lines through a socket. */
export default async function agentEvents(): Promise<string[]> {
  registerSchemes([{ scheme: "tavren-app" }]);
  const html = { headers: { "content-type": "text/html" } };
  // Any address of the scheme gets an empty HTML page, because the bench needs the origin and the
  // bridge but no interface.
  defaultSession.schemes.handle("tavren-app", () => new Response("", html));
  registerIpcHandlers({ agentsReady: () => true });
  const { page } = new Window({ width: 400, height: 300, bridge: pageBridge() });
  trustPageContents(page);
  await page.loadURL(`${UI_ORIGIN}/en/studio`);

  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-bench-"));
  await using agent = await agentHost(temp.path, {
    sink: (event) => send(page, IPC.agentEvent, event),
  });
  const { sessionId, meta } = await agent.open();
  const lines = Array.from({ length: PIECES }, (_, i) => piece(meta?.providerSessionId, i));
  const file = join(temp.path, "lines");
  await writeFile(file, lines);

  // Port 0 lets the system pick a free port, which is read back below. Without compression the
  // socket stays a plain measure of transport.
  const bare = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
  await once(bare, "listening");
  // Waiting begins before the page connects, as `once` would miss a connection made earlier.
  const connected = once(bare, "connection");
  await page.run(`(${inPage})(${(bare.address() as AddressInfo).port}, ${PIECES})`);
  const [socket] = await connected;

  // The page is asked for its promise before the pieces start, so that a resolver is in place when
  // the last one arrives. At piece 20,000 the page's counter goes back to 0, which lets the next
  // round count afresh.
  const heard = (from: "agent" | "socket", start: () => void) => {
    const all = page.run(`all.${from}()`);
    start();
    return all;
  };
  const [agentMs = 0, socketMs = 0] = await mediansMs(
    ROUNDS,
    () => heard("agent", () => agent.host.prompt(sessionId, `pour ${file}`)),
    () =>
      heard("socket", () => {
        for (const line of lines) socket.send(line);
      }),
  );
  bare.close();
  await defaultSession.close();
  return [
    `${PIECES} message pieces from an agent to a page: ${agentMs.toFixed(0)} ms`,
    `the same lines through a bare socket: ${socketMs.toFixed(0)} ms`,
    `ratio: ${(agentMs / socketMs).toFixed(2)} (at most 2)`,
  ];
}

/** Makes the page count what it hears, by either way. */
const inPage = `(port, pieces) => {
  const counts = { agent: 0, socket: 0 };
  const waiting = {};
  const hear = (from) => {
    if (++counts[from] < pieces) return;
    counts[from] = 0;
    waiting[from]();
  };
  tavrenDesktop.agents.onEvent(({ type, text }) => {
    if (type === "message_delta" && text) hear("agent");
  });
  const socket = new WebSocket("ws://127.0.0.1:" + port);
  socket.onmessage = ({ data }) => {
    if (JSON.parse(data).params.update.content.text) hear("socket");
  };
  const until = (from) => () => new Promise((resolve) => { waiting[from] = resolve; });
  window.all = { agent: until("agent"), socket: until("socket") };
}`;
