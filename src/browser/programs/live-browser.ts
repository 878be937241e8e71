import { spawn } from "node:child_process";
import { once } from "node:events";
import { run } from "../../platform/run.ts";
import { defaultBrowserUserDataDirs } from "./browser-folders.ts";
import { type BrowserCandidate, type ChromeFinder, computerOf } from "./chrome-finder.ts";
import { findSystemChrome, requireSystemChrome } from "./find-chrome.ts";

/** A browser whose debugger can be reached writes this file into its user-data folder. */
export const PORT_FILE = "DevToolsActivePort";
const OPEN_MS = 5000;

export type DevToolsPortInfo = { port: number; wsPath: string; wsUrl: string };
export type LiveBrowserEndpoint = DevToolsPortInfo & {
  browser: BrowserCandidate;
  userDataDir: string;
};

export function parseDevToolsActivePortFile(text: string): DevToolsPortInfo | null {
  const lines = text.split("\n").map((line) => line.trim());
  const [first = "", path = "/devtools/browser"] = lines.filter(Boolean);
  const port = Number(first);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) return null;
  const wsPath = path.startsWith("/") ? path : `/${path}`;
  return { port, wsPath, wsUrl: `ws://127.0.0.1:${port}${wsPath}` };
}

/** The creator's own running browser, if its debugger can be reached. */
export async function probeLiveUserBrowserCdp(
  finder: ChromeFinder = {},
): Promise<LiveBrowserEndpoint | null> {
  const { readTextFile, isProfileLockedByLiveProcess, join } = computerOf(finder);
  const browser = await findSystemChrome(finder);
  if (!browser) return null;
  for (const userDataDir of await defaultBrowserUserDataDirs(browser, finder)) {
    const text = await readTextFile(join(userDataDir, PORT_FILE));
    const found = parseDevToolsActivePortFile(text ?? "");
    // A browser that has quit leaves the file behind.
    const isLive = found && (await isProfileLockedByLiveProcess(userDataDir).catch(() => false));
    if (isLive) return { browser, userDataDir, ...found };
  }
  return null;
}

/** Brings the creator's own browser to the front, with an address if it is a web page's. */
export async function activateRunningDefaultBrowser(
  address?: string,
  finder: ChromeFinder = {},
): Promise<BrowserCandidate> {
  const browser = await requireSystemChrome(finder);
  const { executablePath } = browser;
  const page = address?.trim() ?? "";
  const pages = /^https?:\/\//i.test(page) ? [page] : [];
  const app = /^.*?\.app(?=\/|$)/i.exec(executablePath)?.[0];
  if (computerOf(finder).platform === "darwin") {
    const named = app ?? (finder.runOpenCommand ? executablePath : undefined);
    const args = [...(named ? ["-a", named] : []), ...pages];
    if (finder.runOpenCommand) await finder.runOpenCommand("open", args);
    else await run("open", args, AbortSignal.timeout(OPEN_MS));
  } else if (finder.runOpenCommand) await finder.runOpenCommand(executablePath, pages);
  else await start(executablePath, pages);
  return browser;
}

/** Starts a program that outlives this one. */
async function start(program: string, args: string[]) {
  const child = spawn(program, args, { detached: true, stdio: "ignore" });
  child.unref();
  await once(child, "spawn");
}
