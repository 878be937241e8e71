import { type ChildProcess, execFile } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import { isPidAlive } from "./profile-lock.ts";

const GRACEFUL_EXIT_TIMEOUT_MS = 5000;
const KILLED_MS = 1500;
const LIST_MS = 2000;
const WINDOWS_LIST_MS = 2500;
const WINDOWS_LIST_KEPT_MS = 30_000;
const WINDOWS_LIST =
  "Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId | ConvertTo-Json -Compress";

const hasEnded = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null;

/** Asks a browser to end, and ends it when it doesn't. */
export async function gracefullyTerminateChrome(
  child: ChildProcess,
  timeoutMs = GRACEFUL_EXIT_TIMEOUT_MS,
): Promise<void> {
  if (hasEnded(child)) return;
  const ended = new Promise<void>((resolve) => {
    child.once("exit", () => resolve());
    child.once("error", () => resolve());
  });
  if (!stop(child, "SIGTERM")) return;
  await Promise.race([ended, wait(timeoutMs, undefined, { ref: false })]);
  if (hasEnded(child)) return;
  stop(child, "SIGKILL");
  await Promise.race([ended, wait(KILLED_MS, undefined, { ref: false })]);
}

function stop(child: ChildProcess, signal: "SIGTERM" | "SIGKILL"): boolean {
  if (process.platform !== "win32" || !child.pid) return child.kill(signal);
  const id = ["/PID", String(child.pid)];
  // Unforced, no tree whose programs lack windows is asked: the browser would lose the latest sign-in.
  const args = signal === "SIGKILL" ? ["/F", ...id, "/T"] : id;
  execFile("taskkill", args, { windowsHide: true }, () => {});
  return true;
}

/** The ids of a process and of all that it has started, and they in turn. */
export async function collectProcessTreePids(root: number | undefined): Promise<Set<number>> {
  if (root === undefined || !isPidAlive(root)) return new Set();
  const started = await (process.platform === "win32" ? windowsProcesses() : processes());
  const tree = new Set([root]);
  // A set also goes over what is added on the way.
  for (const pid of tree) for (const one of started) if (one.parent === pid) tree.add(one.pid);
  return tree;
}

type Started = { pid: number; parent: number };

async function processes(): Promise<Started[]> {
  const text = await printed("ps", ["-axo", "pid=,ppid="], LIST_MS);
  const lines = text.matchAll(/^\s*(\d+)\s+(\d+)\s*$/gm);
  return Array.from(lines, ([, pid, parent]) => ({ pid: Number(pid), parent: Number(parent) }));
}

let listed: { at: number; processes: Promise<Started[]> } | undefined;

/** Every list takes a PowerShell, which keeps a processor busy for a second: all who look share one for a while. */
function windowsProcesses(): Promise<Started[]> {
  const now = performance.now();
  if (!listed || now - listed.at > WINDOWS_LIST_KEPT_MS) {
    listed = { at: now, processes: listOnWindows() };
  }
  return listed.processes;
}

async function listOnWindows(): Promise<Started[]> {
  const args = ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_LIST];
  const text = await printed("powershell.exe", args, WINDOWS_LIST_MS);
  try {
    const rows: { ProcessId: unknown; ParentProcessId: unknown }[] = [JSON.parse(text)].flat();
    return rows.flatMap(({ ProcessId: pid, ParentProcessId: parent }) =>
      typeof pid === "number" && typeof parent === "number" ? [{ pid, parent }] : [],
    );
  } catch {
    return [];
  }
}

/** Nothing when the program fails or takes too long. */
function printed(program: string, args: string[], timeout: number): Promise<string> {
  return new Promise((resolve) => {
    const options = { timeout, windowsHide: true, maxBuffer: Infinity };
    execFile(program, args, options, (error, out) => resolve(error ? "" : out));
  });
}
