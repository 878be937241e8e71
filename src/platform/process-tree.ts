import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

/** The start tells a process from a later one with the same id. */
type Process = { pid: number; parent: number; group: number; start: string };

const LOOK_EVERY_MS = 50;

/** Ends programs at once, with all that they started. */
export function killTrees(roots: number[]) {
  if (roots.length === 0) return;
  if (process.platform === "win32") {
    const ids = roots.flatMap((pid) => ["/pid", String(pid)]);
    spawnSync("taskkill", [...ids, "/T", "/F"], { stdio: "ignore", windowsHide: true });
    return;
  }
  // Stopped first: a program that still runs could start another between the list and its end.
  let family = familyOf(roots);
  for (let before = 0; family.length > before; family = familyOf(roots)) {
    before = family.length;
    for (const { pid } of family) signal(pid, "SIGSTOP");
  }
  for (const { pid } of family) signal(pid, "SIGKILL");
}

/** Asks a program that leads its own group to end, with all that it started, and then makes them. */
export async function endTree(pid: number, graceMs: number) {
  if (process.platform === "win32") return killTrees([pid]);
  let family = familyOf([pid]);
  if (!signal(-pid, "SIGTERM")) signal(pid, "SIGTERM");
  for (const one of family) if (one.group !== pid) signal(one.pid, "SIGTERM");
  for (const until = Date.now() + graceMs; family.length > 0 && Date.now() < until; ) {
    await wait(LOOK_EVERY_MS, undefined, { ref: false });
    family = stillRunning(family);
  }
  killTrees(family.map((one) => one.pid));
}

/** These programs and their groups, and all that they started, directly or through others. */
function familyOf(roots: number[]): Process[] {
  const running = runningProcesses();
  const found = new Set(
    running.filter(({ pid, group }) => roots.includes(pid) || roots.includes(group)),
  );
  for (const { pid } of found) {
    for (const one of running) if (one.parent === pid) found.add(one);
  }
  return [...found];
}

function stillRunning(family: Process[]): Process[] {
  const starts = new Map(
    runningProcesses(family.map(({ pid }) => pid)).map(({ pid, start }) => [pid, start]),
  );
  return family.filter(({ pid, start }) => starts.get(pid) === start);
}

/** A negative id stands for a whole group. False when nobody is there. */
function signal(pid: number, name: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}

function runningProcesses(only?: number[]): Process[] {
  if (process.platform === "linux") {
    return (only ?? readdirSync("/proc").map(Number).filter(Number.isInteger)).flatMap(readProcess);
  }
  const which = only ? ["-p", only.join()] : ["-A"];
  const columns = "pid=,ppid=,pgid=,stat=,lstart=";
  const { stdout } = spawnSync("ps", [...which, "-o", columns], { encoding: "utf8" });
  const lines = (stdout ?? "").matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+[^Z\s]\S*\s+(.+)$/gm);
  return Array.from(lines, ([, pid, parent, group, start = ""]) => ({
    pid: Number(pid),
    parent: Number(parent),
    group: Number(group),
    start,
  }));
}

function readProcess(pid: number): Process[] {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "latin1");
    // The program's own name stands in brackets and may hold anything.
    const [state, parent, group, ...more] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    const hasEnded = state === "Z" || state === "X";
    return hasEnded
      ? []
      : [{ pid, parent: Number(parent), group: Number(group), start: more[16] ?? "" }];
  } catch {
    return []; // it ended meanwhile
  }
}
