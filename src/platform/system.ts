import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { access } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { application } from "./identity.ts";
import { logger } from "./log.ts";
import { powerShell, runPowerShell } from "./powershell.ts";
import { run } from "./run.ts";

const log = logger("system");

/** How long a program of the desktop may take to fail before it counts as started. */
const STARTING_MS = 3000;
const SHORT_CALL_MS = 60_000;

/** Opens a web address in the user's own browser. */
export async function openExternal(address: string): Promise<void> {
  const url = URL.parse(address);
  if (url?.protocol !== "https:" && url?.protocol !== "http:") {
    throw new Error("only web addresses (http and https) can be opened in the browser");
  }
  await handOver(url.href);
}

/** Opens a pane of macOS's own settings. */
export async function openSystemSettings(pane: string): Promise<void> {
  if (!pane.startsWith("x-apple.systempreferences:")) throw new Error("this is no settings pane");
  await handOver(pane);
}

/** Opens a file or folder with the user's program for it. Gives "" or why it did not work. */
export async function openPath(path: string): Promise<string> {
  try {
    await access(path);
    if (process.platform === "win32") await explore(`"${resolve(path)}"`);
    else await handOver(resolve(path));
    return "";
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/** Shows where a file is, selected where the user's file manager can do that. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === "darwin") return launch("open", ["-R", resolve(path)]);
  if (process.platform === "win32") return explore(`/select,"${resolve(path)}"`);
  const item = pathToFileURL(path).href.replaceAll("'", "%27");
  const manager = "org.freedesktop.FileManager1";
  const object = ["--dest", manager, "--object-path", "/org/freedesktop/FileManager1"];
  const method = ["--method", `${manager}.ShowItems`, `['${item}']`, ""];
  try {
    const signal = AbortSignal.timeout(SHORT_CALL_MS);
    await run("gdbus", ["call", "--session", ...object, ...method], signal);
  } catch {
    const fault = await openPath(dirname(resolve(path)));
    if (fault) throw new Error(fault);
  }
}

/**
 * Moves files, folders or links (never what they lead to) that lie on one disk to the user's trash. One that
 * can't go, such as an open one, keeps none of the others.
 */
export async function trash(...paths: string[]): Promise<void> {
  const signal = AbortSignal.timeout(SHORT_CALL_MS);
  const places = paths.map((path) => resolve(path));
  if (process.platform === "darwin") {
    const urls = places.map((place) => pathToFileURL(place).href);
    await run("osascript", ["-l", "JavaScript", "-e", TRASH_ON_MAC, ...urls], signal);
  } else if (process.platform === "win32") await runPowerShell(RECYCLE, places, signal);
  else await run("gio", ["trash", ...places], signal);
}

/** Macs have a program for it only since macOS 15. */
const TRASH_ON_MAC = `
ObjC.import("Foundation");
function run(urls) {
  const files = $.NSFileManager.defaultManager;
  const left = urls.filter((url) =>
    !files.trashItemAtURLResultingItemURLError($.NSURL.URLWithString(url), null, null));
  if (left.length) throw new Error("no trash for " + left.join(", "));
}`;

/**
 * Without its flags, what finds no place in the recycle bin would be deleted for good: so it fails on drives
 * that have none, and for what is too large the user is asked.
 */
const RECYCLE = `
$drive = New-Object IO.DriveInfo ([IO.Path]::GetPathRoot($asked[0]))
if ($drive.DriveType -ne 'Fixed') { throw 'there is no recycle bin on this drive' }
Add-Type -Namespace Own -Name Shell -MemberDefinition '
  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  public struct Job {
    public IntPtr window; public int kind; public string from; public string to;
    public short flags; public bool wasStopped; public IntPtr names; public string title;
  }
  [DllImport("shell32.dll", CharSet = CharSet.Unicode)]
  public static extern int SHFileOperation(ref Job job);'
$left = foreach ($path in $asked) {
  $job = New-Object Own.Shell+Job
  $job.kind = 3 # delete
  $job.from = $path + [char]0
  $job.flags = 0x4454 # to the bin, silently, but with a warning where it would be for good
  $fault = [Own.Shell]::SHFileOperation([ref]$job)
  if ($fault -ne 0 -or $job.wasStopped) { "$path ($fault)" }
}
if ($left) { throw "it did not go to the recycle bin: $left" }`;

/** Explorer reads its arguments in a way of its own, and tells nothing by how it ends. */
async function explore(item: string) {
  const child = spawn("explorer.exe", [item], {
    windowsVerbatimArguments: true,
    detached: true,
    stdio: "ignore",
  });
  child.unref();
  await once(child, "spawn");
}

/** Gives a path or an address to the program that the user's desktop opens it with. */
function handOver(target: string): Promise<void> {
  if (process.platform === "darwin") return launch("open", [target]);
  // `start` of the command prompt would read the text as a command.
  if (process.platform === "win32") {
    return launch("rundll32", ["url.dll,FileProtocolHandler", target]);
  }
  return launch("xdg-open", [target]);
}

/** Starts a program that outlives this process, and fails if it ends badly soon after. */
export function launch(program: string, args: string[]): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const child = spawn(program, args, { detached: true, stdio: "ignore" });
  const timer = setTimeout(resolve, STARTING_MS);
  child.on("error", () => reject(new Error(`${program} is not installed here`)));
  child.on("exit", (code) => {
    if (code === 0) resolve();
    else reject(new Error(`no program could open it (${program} ended with ${code})`));
  });
  return promise.finally(() => {
    clearTimeout(timer);
    child.unref();
  });
}

const blockers = new Map<number, ChildProcess | undefined>();
let lastBlocker = 0;

/** Keeps the computer from going to sleep; its display still may. */
export const powerBlocker = {
  start(reason: string): number {
    const id = ++lastBlocker;
    blockers.set(id, stayAwake(reason));
    return id;
  },

  isStarted: (id: number) => blockers.has(id),

  stop(id: number) {
    blockers.get(id)?.stdin?.end();
    blockers.delete(id);
  },
};

function stayAwake(reason: string): ChildProcess | undefined {
  const keeper = sleepKeeper(reason);
  if (!keeper) return;
  const [program, args] = keeper;
  const child = spawn(program, args, {
    detached: process.platform !== "win32", // there it has no console then, which PowerShell needs
    windowsHide: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  child.on("error", sayUnable);
  child.on("exit", (code) => code && sayUnable());
  child.stdin.on("error", () => {}); // it ended before its input did
  child.unref();
  return child;
}

/** Where the programs that run the computer talk to each other. */
export function hasSystemBus(): boolean {
  return !!process.env.DBUS_SYSTEM_BUS_ADDRESS || existsSync("/run/dbus/system_bus_socket");
}

const STAY_AWAKE = `
Add-Type -Namespace Own -Name Power -MemberDefinition '
  [DllImport("kernel32.dll")] public static extern int SetThreadExecutionState(int state);'
[void][Own.Power]::SetThreadExecutionState(0x80000001) # until this thread ends
[void][Console]::In.ReadToEnd()`;

/**
 * What keeps the computer awake until its input ends: when the blocker stops, or when this process dies,
 * however it does.
 */
function sleepKeeper(reason: string): [program: string, args: string[]] | undefined {
  if (process.platform === "win32") return powerShell(STAY_AWAKE, reason);
  if (process.platform === "darwin") return ["caffeinate", ["-i", "cat"]];
  if (hasSystemBus()) {
    const why = [`--who=${application.name}`, `--why=${reason}`];
    return ["systemd-inhibit", ["--what=sleep", ...why, "cat"]];
  }
}

let saidUnable = false;

function sayUnable() {
  if (!saidUnable) log.warn("this computer may go to sleep during long work");
  saidUnable = true;
}
