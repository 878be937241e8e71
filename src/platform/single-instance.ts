import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { application, folder } from "./identity.ts";

/** As long as a first copy may take to end. One that is stuck for good keeps its place. */
const FIRST_COPY_MS = 15_000;
const SQLITE_BUSY = 5;

export type Arrival = { argv: string[]; cwd: string };

/** The place of the one running copy. */
export type Claim = {
  /** Takes no more arrivals: a copy that is started from now on waits and takes over. */
  close(): void;
  release(): void;
};

/**
 * Makes this the one running copy, or hands its arguments to the copy that is and gives nothing.
 * The system itself lets go of the lock when a process dies.
 */
export async function claimInstance(
  onSecond: (arrival: Arrival) => void,
): Promise<Claim | undefined> {
  const own = folder("userData");
  mkdirSync(own, { recursive: true, mode: 0o700 });
  const socket = process.platform === "win32" ? pipeFor(own) : join(own, "copy.sock");
  const signal = AbortSignal.timeout(FIRST_COPY_MS);
  while (!signal.aborted) {
    const lock = takeLock(join(own, "copy.lock"));
    if (lock) return holdPlace(socket, lock, onSecond);
    if (await handOver(socket, signal)) return;
    await wait(50);
  }
}

/** All users of a computer with Windows share these names, and several may be signed in. */
function pipeFor(own: string): string {
  const user = createHash("sha256").update(own).digest("hex").slice(0, 16);
  return `\\\\.\\pipe\\${application.name}-copy-${user}`;
}

function takeLock(file: string): DatabaseSync | undefined {
  // It is empty, unless it has been damaged. Windows may refuse who writes to what another copy has locked.
  if (statSync(file, { throwIfNoEntry: false })?.size) writeFileSync(file, "");
  const lock = new DatabaseSync(file);
  try {
    lock.exec("PRAGMA busy_timeout = 0; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
  }
}

function holdPlace(socket: string, lock: DatabaseSync, onSecond: (arrival: Arrival) => void) {
  rmSync(socket, { force: true });
  let isOpen = true;
  const server = listen(socket, (arrival) => {
    if (isOpen) onSecond(arrival);
    return isOpen;
  });
  const close = () => {
    isOpen = false;
    server.close();
  };
  return {
    close,
    release() {
      close();
      lock.close();
    },
  };
}

/** Whoever brings something is told whether it was taken. */
function listen(socket: string, take: (arrival: Arrival) => boolean): Server {
  const server = createServer(async (second) => {
    second.on("error", () => {});
    try {
      const [line = ""] = await once(createInterface(second), "line");
      const { argv, cwd } = JSON.parse(line);
      if (!Array.isArray(argv) || typeof cwd !== "string") throw new Error("no copy of ours");
      second.end(take({ argv: argv.map(String), cwd }) ? "taken" : "");
    } catch {
      second.destroy(); // whoever that was, it has gone or is no copy of ours
    }
  });
  server.on("error", () => {});
  server.listen(socket);
  server.unref();
  return server;
}

async function handOver(socket: string, signal: AbortSignal): Promise<boolean> {
  const arrival: Arrival = { argv: process.argv, cwd: process.cwd() };
  const first = connect({ path: socket, signal });
  first.on("error", () => {});
  first.write(`${JSON.stringify(arrival)}\n`); // who ends a pipe of Windows hears no answer
  return (await text(first).catch(() => "")) === "taken";
}
