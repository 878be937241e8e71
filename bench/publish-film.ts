import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { run } from "../src/platform/run.ts";
import { home } from "../tests/own-home.ts";

const MADE_SITE = fileURLToPath(new URL("./web/made-site.ts", import.meta.url));

/** Publishing a film on a made site, against the bare commands with the same pauses. */
export default async function publishFilm(): Promise<string[]> {
  const file = join(home, "times.json");
  // The site lies in a network that a process must enter before all else.
  await run(process.execPath, [...process.execArgv, MADE_SITE, file], AbortSignal.timeout(180_000));
  const [ownMs, bareMs] = JSON.parse(await readFile(file, "utf8"));
  return [
    `a film published: ${ownMs.toFixed(0)} ms, with bare commands: ${bareMs.toFixed(0)} ms`,
    `ratio: ${(ownMs / bareMs).toFixed(2)} (at most 1.5)`,
  ];
}
