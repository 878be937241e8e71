import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import { defaultIsProfileLockedByLiveProcess } from "./profile-lock.ts";

const ANSWER_MS = 1500;

/** "chromium" stands for all that aren't one of the others, too. */
export type BrowserKind = "chrome" | "edge" | "brave" | "vivaldi" | "arc" | "dia" | "chromium";

export type BrowserCandidate = {
  kind: BrowserKind;
  executablePath: string;
  /** It is to be driven over a port, since it takes no pipe. */
  prefersPortDebugging?: true;
};

/** What the search for browsers asks the computer. Each part can be replaced. */
export type ChromeFinder = {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  homeDir?: string;
  exists?: (path: string) => boolean;
  /** What a program prints; null when it says nothing of use. */
  execCommand?: (file: string, args: string[]) => Promise<string | null>;
  readTextFile?: (path: string) => Promise<string | null>;
  isProfileLockedByLiveProcess?: (userDataDir: string) => Promise<boolean>;
  /** Brings a browser forward. */
  runOpenCommand?: (file: string, args: string[]) => Promise<unknown>;
};

export type Computer = Required<Omit<ChromeFinder, "runOpenCommand">> & {
  join: (...parts: string[]) => string;
};

export function computerOf(finder: ChromeFinder): Computer {
  const { platform = process.platform, exists = existsSync, execCommand } = finder;
  // What this computer says tells nothing of another one.
  const isThisOne = !finder.exists && platform === process.platform;
  const silent = async () => null;
  return {
    platform,
    env: finder.env ?? process.env,
    homeDir: finder.homeDir ?? homedir(),
    exists: (path) => {
      try {
        return exists(path);
      } catch {
        return false;
      }
    },
    execCommand: execCommand ?? (isThisOne ? defaultExecCommand : silent),
    readTextFile: finder.readTextFile ?? ((path) => readFile(path, "utf8").catch(() => null)),
    isProfileLockedByLiveProcess:
      finder.isProfileLockedByLiveProcess ??
      ((folder) => defaultIsProfileLockedByLiveProcess(folder, platform)),
    join: platform === "win32" ? win32.join : posix.join,
  };
}

/** What a program prints; null when it is missing, fails or takes too long. */
export function defaultExecCommand(file: string, args: string[]): Promise<string | null> {
  return new Promise((resolve) => {
    const options = { timeout: ANSWER_MS, windowsHide: true, maxBuffer: Infinity };
    const child = execFile(file, args, options, (error, out) => resolve(error ? null : out));
    child.stdin?.end();
  });
}

export function candidate(kind: BrowserKind, executablePath: string): BrowserCandidate {
  return { kind, executablePath, ...(kind === "arc" && { prefersPortDebugging: true }) };
}
