import { run } from "../../platform/run.ts";

const KEEP_MS = 10_000;
const LIMIT_MS = 2000;

/** Tells with which command a process was started; null when that isn't known. All are asked for at once. */
export function runningCommands(now = Date.now): (pid: number) => Promise<string | null> {
  let listedAt = Number.NEGATIVE_INFINITY;
  let listed: Promise<Map<number, string>> = Promise.resolve(new Map());
  const missing = new Set<number>();
  const list = () => {
    listedAt = now();
    listed = listCommands();
    missing.clear();
  };
  return async (pid) => {
    if (now() - listedAt > KEEP_MS) list();
    const before = listed;
    const command = (await before).get(pid);
    if (command !== undefined || missing.has(pid)) return command ?? null;
    if (listed === before) list(); // it has begun since then
    const found = (await listed).get(pid);
    if (found === undefined) missing.add(pid);
    return found ?? null;
  };
}

async function listCommands(): Promise<Map<number, string>> {
  const args = ["-axww", "-o", "pid=,command="];
  const out = await run("ps", args, AbortSignal.timeout(LIMIT_MS)).catch(() => "");
  const lines = out.toString().matchAll(/^\s*(\d+) (.*)$/gm);
  return new Map(Array.from(lines, ([, pid, command = ""]) => [Number(pid), command.trim()]));
}
