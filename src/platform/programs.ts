import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The full path of an installed program. */
export function findProgram(name: string): string | undefined {
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The command for a program that shall end with this process, also when that is killed. */
export function endingWithUs(program: string, args: string[]): [program: string, args: string[]] {
  if (!findProgram("setpriv")) return [program, args];
  return ["setpriv", ["--pdeathsig", "TERM", "--", program, ...args]];
}

/** Whether a process has this number now. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM"; // it is another user's
  }
}
