import { pathToFileURL } from "node:url";
import { parentPort } from "../../platform/worker-side.ts";

/** Runs an agent's protocol script in a worker as if it were a program of its own. */
async function start(script: string) {
  // Standard output belongs to the protocol.
  for (const level of ["log", "info", "warn", "debug"] as const) console[level] = console.error;
  process.argv.splice(1, 2, script);
  try {
    await import(pathToFileURL(script).href);
  } catch (error) {
    const why = error instanceof Error ? (error.stack ?? error.message) : String(error);
    process.stderr.write(`agent-bootstrap: failed to start ${script}: ${why}\n`, () => {
      process.exit(1);
    });
  }
}

const script = process.argv[2];
if (parentPort && script) {
  await start(script);
} else {
  console.error(
    "agent-bootstrap: start this as a worker, with the agent's script as first argument",
  );
  process.exitCode = 2;
}
