import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";

/** Plays a script of this folder with what the command says behind the bench's name. */
export async function playInOwnNetwork(script: string): Promise<string[]> {
  // It lies in a network with sites of its own, which a process must enter before all else.
  const args = [...process.execArgv, join(import.meta.dirname, script), ...process.argv.slice(3)];
  const [code] = await once(spawn(process.execPath, args, { stdio: "inherit" }), "exit");
  if (code !== 0) throw new Error(`${script} did not come to its end`);
  return [];
}
