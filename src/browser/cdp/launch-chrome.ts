/*
 * Starts a Chrome program on a given profile folder and returns a transport that drives it. A pipe
 * is tried first unless the caller or the program found prefers a port, and a failed pipe attempt
 * ends its own process before the port attempt begins, since both need the same folder. Process,
 * wire and transport are tied together: the exit of the process closes the wire, and the shutdown
 * of the transport ends the process, tidies up and waits until the folder is unlocked.
 */
import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { removeSocketFolder, socketFolderOf } from "../../platform/browser/browser-profile.ts";
import { deadline } from "../../platform/deadline.ts";
import { endingWithUs } from "../../platform/programs.ts";
import { utf8Env } from "../../platform/utf8-env.ts";
import { gracefullyTerminateChrome } from "../programs/chrome-process.ts";
import { requireSystemChrome } from "../programs/find-chrome.ts";
import { buildChromeLaunchArgs } from "../programs/launch-args.ts";
import { PORT_FILE, parseDevToolsActivePortFile } from "../programs/live-browser.ts";
import { waitForProfileUnlock } from "../programs/profile-lock.ts";
import { createMultiplexedChromeTransport, STARTUP_TIMEOUT_MS } from "./chrome-transport.ts";
import { createCdpPipeChannel } from "./pipe-channel.ts";
import type { CdpTransport, WindowMode } from "./transport.ts";
import { createCdpWebSocketChannel } from "./websocket-channel.ts";
import type { CdpWire } from "./wire.ts";

const UNLOCKED_MS = 3000;
const LOOK_EVERY_MS = 100;

export type ChromeLaunch = {
  /** The browser's own folder, in which it keeps all that it knows. */
  userDataDir: string;
  windowMode: WindowMode;
  /** Without it, the first browser that is found. */
  executablePath?: string | undefined;
  /** Reaches the browser by a port at once, without trying a pipe. */
  preferWebSocketFallback?: boolean | undefined;
  locale?: string | undefined;
  initialUrl?: string | undefined;
  signal?: AbortSignal | undefined;
};

/** Starts a browser of this computer on a folder of its own, and drives it over a pipe or else a port. */
export async function launchExternalChromeTransport(launch: ChromeLaunch): Promise<CdpTransport> {
  const { userDataDir, executablePath, signal } = launch;
  const found = executablePath ? { executablePath } : await requireSystemChrome();
  // The mere presence of the key counts, not its value. An explicit path gives an object without
  // it, so that program is tried by pipe unless the launch says otherwise.
  const prefersPort = "prefersPortDebugging" in found;
  // A folder that exists already is no error, and it keeps the mode it has; 0o700 applies to a new
  // one.
  await mkdir(userDataDir, { recursive: true, mode: 0o700 });
  // Has to come before the start: a Chrome started on a folder that another one holds hands over
  // to that one and exits.
  await waitForProfileUnlock(userDataDir);
  const program = found.executablePath;
  // An explicit false counts here, too, and forces the pipe attempt even for a program that
  // prefers a port.
  if (launch.preferWebSocketFallback ?? prefersPort) return launchWithPort(program, launch);
  try {
    return await launchWithPipe(program, launch);
  } catch (error) {
    // A cancelled launch is not tried again. After any other failure, a startup timeout included,
    // the port gets its turn, so a launch can take both startup limits one after the other.
    if (signal?.aborted) throw error;
    return launchWithPort(program, launch);
  }
}

async function launchWithPipe(program: string, launch: ChromeLaunch): Promise<CdpTransport> {
  const args = buildChromeLaunchArgs({ ...launch, mode: "cdp-pipe" });
  const child = start(program, args, {
    windowMode: launch.windowMode,
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    env: await utf8Env(),
  });
  let wire: CdpWire | undefined;
  try {
    // Chrome reads commands from descriptor 3 and writes answers to descriptor 4, so our writing
    // end is the fourth entry and our reading end the fifth.
    const [, , , writer, reader] = child.stdio;
    if (!writer || !reader) {
      throw new Error("cdp_pipe_unavailable: OS did not provide stdio fds 3 and 4");
    }
    wire = createCdpPipeChannel(writer as Writable, reader as Readable);
    // Tied before the startup is awaited, so that a browser which dies during it closes the wire.
    closeWith(child, wire);
    return await deadline(
      createMultiplexedChromeTransport({
        wire,
        rootPid: child.pid,
        initialWindowMode: launch.windowMode,
        signal: launch.signal,
        onShutdown: () => shutDown(child, launch),
      }),
      STARTUP_TIMEOUT_MS,
      "cdp_startup_timeout: Chrome --remote-debugging-pipe did not answer in time",
    );
  } catch (error) {
    wire?.close();
    await gracefullyTerminateChrome(child);
    throw error;
  }
}

async function launchWithPort(program: string, launch: ChromeLaunch): Promise<CdpTransport> {
  const { userDataDir, windowMode, signal } = launch;
  // With force a missing file is no error, and any other failure is swallowed: tidying must not
  // stop a launch or a shutdown.
  const forgetPort = () => rm(join(userDataDir, PORT_FILE), { force: true }).catch(() => {});
  // If it stayed, the first look below could find it and give the address of a browser that is
  // gone.
  await forgetPort(); // an earlier browser's
  const args = buildChromeLaunchArgs({ ...launch, mode: "cdp-port" });
  const child = start(program, args, { windowMode, stdio: "ignore", env: await utf8Env() });
  try {
    const url = await waitForDevToolsActivePortUrl(userDataDir, STARTUP_TIMEOUT_MS, signal);
    const wire = await createCdpWebSocketChannel(url, signal);
    closeWith(child, wire);
    return await createMultiplexedChromeTransport({
      wire,
      rootPid: child.pid,
      initialWindowMode: windowMode,
      signal,
      // Hands over the removal of the port file, which the pipe way does not need.
      onShutdown: () => shutDown(child, launch, forgetPort),
    });
  } catch (error) {
    await gracefullyTerminateChrome(child);
    throw error;
  }
}

/** With a port, a browser would outlive the application and keep its folder locked. */
function start(
  program: string,
  args: string[],
  { windowMode, stdio, env }: { windowMode: WindowMode } & Pick<SpawnOptions, "stdio" | "env">,
): ChildProcess {
  // The entries of env win over inherited variables of the same name.
  const child = spawn(...endingWithUs(program, args), {
    env: { ...process.env, ...env },
    stdio,
    windowsHide: windowMode !== "headed",
  });
  // Node throws an error event that nobody listens to, for instance when the program cannot be
  // started.
  child.on("error", () => {}); // whoever waits for its answers hears of it
  return child;
}

function closeWith(child: ChildProcess, wire: CdpWire) {
  // Both events are needed, as a program that fails to start may report an error without ever
  // exiting.
  child.once("exit", () => wire.close());
  child.once("error", () => wire.close());
}

async function shutDown(
  child: ChildProcess,
  { userDataDir }: ChromeLaunch,
  tidyUp: () => Promise<void> = async () => {},
) {
  // Looked up before the browser is ended, but removed only afterwards, when the browser no longer
  // uses it.
  const socketFolder = await socketFolderOf(userDataDir);
  await gracefullyTerminateChrome(child);
  if (socketFolder) await removeSocketFolder(socketFolder).catch(() => {});
  await tidyUp();
  await waitForProfileUnlock(userDataDir, { timeoutMs: UNLOCKED_MS });
}

/** Where a browser's debugger can be reached, as soon as the browser has written it down. */
export async function waitForDevToolsActivePortUrl(
  userDataDir: string,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<string> {
  // The first look comes at once, then one after each pause. With a timeoutMs of 250 that makes
  // looks at about 0, 100 and 200 ms, and the fourth turn fails the test at about 300. The clock
  // is monotonic, so a changed system time does no harm.
  for (
    const end = performance.now() + timeoutMs;
    performance.now() < end;
    await wait(LOOK_EVERY_MS)
  ) {
    if (signal?.aborted) throw new Error("cancelled: Chrome startup aborted");
    // A file that is not there yet reads as empty text, and the loop goes on until the parser
    // finds an address in it.
    const text = await readFile(join(userDataDir, PORT_FILE), "utf8").catch(() => "");
    const found = parseDevToolsActivePortFile(text);
    if (found) return found.wsUrl;
  }
  throw new Error("cdp_startup_timeout: Chrome did not write DevToolsActivePort in time");
}
