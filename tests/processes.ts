import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

/** For what happens soon, however busy the machine is. A test may take longer, and so says what it lacked. */
export const PATIENCE_MS = 150_000;

/** Whether a process is at work. One that has ended may stay in the list until it is collected. */
export function isRunning(pid: number): boolean {
  try {
    const state = execFileSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
    return !state.startsWith("Z");
  } catch {
    return false;
  }
}

/** The commands of running programs that have something to do with a folder, by their pid. */
export function processesFor(folder: string): Map<number, string> {
  const found = readdirSync("/proc").flatMap((pid): [number, string][] => {
    try {
      const command = readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ");
      return /^\d+$/.test(pid) && command.includes(folder) ? [[Number(pid), command]] : [];
    } catch {
      return []; // it ended meanwhile
    }
  });
  return new Map(found);
}

export const programsFor = (folder: string) => [...processesFor(folder).values()];

/** Kills those programs. Gives how many there were. */
export function killProgramsFor(folder: string): number {
  const pids = [...processesFor(folder).keys()];
  for (const pid of pids) {
    try {
      process.kill(pid, "SIGKILL");
    } catch {
      // it went with another one
    }
  }
  return pids.length;
}

/** Waits for what happens soon. */
export async function until<T>(look: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await wait(20)) {
    const found = await look();
    if (found) return found;
  }
  throw new Error(`it didn't happen: ${look}`);
}
