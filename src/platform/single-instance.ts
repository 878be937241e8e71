import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { application, folder } from "./identity.ts";

/** The first copy may listen only a moment later, having just begun, or be stuck for good. */
const FIRST_COPY_MS = 5000;

export type Arrival = { argv: string[]; cwd: string };

/**
 * Makes this the one running copy, or hands its arguments to the copy that is. The system itself
 * lets go of the lock when a process dies.
 */
export function claimInstance(onSecond: (arrival: Arrival) => void): Claim {
  const own = folder("userData");
  mkdirSync(own, { recursive: true, mode: 0o700 });
  const socket =
    process.platform === "win32" ? `\\\\.\\pipe\\${application.name}-copy` : join(own, "copy.sock");
  const lock = new DatabaseSync(join(own, "copy.lock"));
  try {
    lock.exec("PRAGMA busy_timeout = 0; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
  } catch {
    lock.close();
    return { isFirst: false, handedOver: handOver(socket) };
  }
  rmSync(socket, { force: true });
  const server = listen(socket, onSecond);
  return {
    isFirst: true,
    release() {
      server.close();
      lock.close();
    },
  };
}

export type Claim =
  { isFirst: true; release(): void } | { isFirst: false; handedOver: Promise<void> };

function listen(socket: string, onSecond: (arrival: Arrival) => void): Server {
  const server = createServer({ allowHalfOpen: true }, async (second) => {
    second.on("error", () => {});
    try {
      const { argv, cwd } = JSON.parse(await text(second.iterator({ destroyOnReturn: false })));
      if (Array.isArray(argv) && typeof cwd === "string") onSecond({ argv: argv.map(String), cwd });
    } catch {
      // whoever that was, it has gone or is no copy of ours
    }
    second.end("taken");
  });
  server.on("error", () => {});
  server.listen(socket);
  server.unref();
  return server;
}

async function handOver(socket: string): Promise<void> {
  const arrival: Arrival = { argv: process.argv, cwd: process.cwd() };
  for (const signal = AbortSignal.timeout(FIRST_COPY_MS); !signal.aborted; await wait(50)) {
    const first = connect({ path: socket, allowHalfOpen: true, signal });
    first.on("error", () => {});
    first.end(JSON.stringify(arrival));
    if ((await text(first).catch(() => "")) === "taken") return;
  }
}
