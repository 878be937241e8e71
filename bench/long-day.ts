import { spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";

const DAY = fileURLToPath(new URL("./day/day.ts", import.meta.url));

/** A studio that is used for a long day, in minutes. `npm run bench long-day ROUNDS SEED` plays one again. */
export default async function longDay(): Promise<string[]> {
  // It lies in a network with sites of its own, which a process must enter before all else.
  const args = [...process.execArgv, DAY, ...process.argv.slice(3)];
  const [code] = await once(spawn(process.execPath, args, { stdio: "inherit" }), "exit");
  if (code !== 0) throw new Error("the day did not come to its end");
  return [];
}
