import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { parentPort } from "../../platform/worker-side.ts";
import { childProcessLauncher } from "./launchers.ts";

const LAST_WORDS_MS = 200;

/** Runs an agent's own program under a worker: it ends when the studio is killed. */
async function start(port: NonNullable<typeof parentPort>, command: string, args: string[]) {
  process.on("SIGTERM", () => {}); // its program was asked to end too, and may take its time
  const launch = childProcessLauncher({ nodeBinary: process.execPath, onStderr: console.error });
  const env = { ...process.env } as Record<string, string>;
  const { stream, exited } = await launch({ script: "", command, args, env });
  pipeline(process.stdin, stream.writable).catch(() => {}); // it may read no more
  port.postMessage(null);
  const said = pipeline(stream.readable, process.stdout).catch(() => {});
  const code = await exited;
  await Promise.race([said, wait(LAST_WORDS_MS)]); // what it left running may hold its output open
  if (code === null) process.kill(process.pid, "SIGKILL");
  process.exit(code ?? 1);
}

const [command, ...args] = process.argv.slice(2);
if (parentPort && command) {
  const port = parentPort;
  start(port, command, args).catch((error: Error) => port.postMessage(error.message));
} else {
  console.error("program-bootstrap: start this as a worker, with the program as first argument");
  process.exitCode = 2;
}
