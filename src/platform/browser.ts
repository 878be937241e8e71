import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readlinkSync } from "node:fs";
import { lstat, mkdir, rm, writeFile } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import type { Duplex } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { DebuggerPipe, type DebuggerSession } from "./debugger-pipe.ts";
import { endingWithUs, findProgram } from "./programs.ts";

const PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
];

const SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-quic",
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--hide-crash-restore-bubble",
  // A page that comes back from this cache would have lost its way to the main process.
  "--disable-features=BackForwardCache,Translate",
];
/** The user's own browser warns about the first of them in every window without the second. */
const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];

/** An earlier browser ends by itself within two seconds of its main process. */
const EARLIER_BROWSER_MS = 3000;

export type BrowserEnd = { reason: "clean-exit" | "abnormal-exit" | "killed"; exitCode: number };

export type Browser = {
  version: string;
  userAgent: string;
  pid: number;
  /** The debugger's connection to the browser itself. */
  root: DebuggerSession;
  session(id: string): DebuggerSession;
  /** Opens a window without address bar; its page arrives as a new target. */
  openWindow(address: string): Promise<void>;
  ended: Promise<BrowserEnd>;
  close(): Promise<void>;
};

/** Starts a browser without any window. It ends by itself soon after this process does. */
export async function startBrowser(needs: {
  /** The folder in which it keeps cookies, page storage and caches. */
  profile: string;
  proxyPort: number;
  switches?: string[];
  /** Opens with the browser, which is sooner than `openWindow` can be called. */
  firstWindow?: { address: string; failed(error: Error): void };
}): Promise<Browser> {
  const program = findBrowser();
  await mkdir(needs.profile, { recursive: true, mode: 0o700 });
  await leaveProfile(needs.profile);
  const common = [`--user-data-dir=${needs.profile}`, ...AS_ROOT];
  await writePreferences(needs.profile);
  const args = [
    ...common,
    ...SWITCHES,
    ...(needs.switches ?? []),
    `--proxy-server=127.0.0.1:${needs.proxyPort}`,
    "--proxy-bypass-list=<-loopback>",
    "--remote-debugging-pipe",
    "--no-startup-window",
  ];
  // In a group of its own it does not get the terminal's Ctrl+C: its windows are closed in order.
  const child = spawn(program, args, {
    detached: process.platform !== "win32",
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const ended = new Promise<BrowserEnd>((resolve) => {
    child.on("error", () => resolve({ reason: "abnormal-exit", exitCode: -1 }));
    child.on("exit", (code, signal) => {
      const reason = signal ? "killed" : code === 0 ? "clean-exit" : "abnormal-exit";
      resolve({ reason, exitCode: code ?? -1 });
    });
  });
  const pipe = new DebuggerPipe(child.stdio[3] as Duplex, child.stdio[4] as Duplex);
  const { root } = pipe;
  const failed = ended.then(({ exitCode }) => {
    throw new Error(`the browser ${program} ended as it started (exit code ${exitCode})`);
  });
  async function openWindow(address: string) {
    // A second start hands its window over to the running browser and ends. Should that browser
    // be gone by then, it would become one that nobody knows of.
    const second = spawn(...endingWithUs(program, [...common, `--app=${address}`]), {
      stdio: "ignore",
    });
    ended.then(() => second.kill("SIGKILL"));
    const [code] = await once(second, "exit");
    if (code !== 0) throw new Error(`the browser opened no window (exit code ${code})`);
  }

  const answered = root.call("Browser.getVersion");
  if (needs.firstWindow) {
    const { address, failed } = needs.firstWindow;
    Promise.race([answered, holdsProfile(needs.profile)])
      .then(() => openWindow(address))
      .catch(failed);
  }
  const { product, userAgent } = await Promise.race([answered, failed]);
  failed.catch(() => {});

  return {
    version: product.split("/").at(-1) ?? "",
    userAgent,
    pid: child.pid as number,
    root,
    session: (id) => pipe.session(id),
    openWindow,
    ended,
    async close() {
      root.call("Browser.close").catch(() => {});
      await Promise.race([ended, wait(2000)]);
      child.kill("SIGKILL");
      await ended;
    },
  };
}

function findBrowser(): string {
  for (const program of PROGRAMS) {
    const path = isAbsolute(program) ? existsSync(program) && program : findProgram(program);
    if (path) return path;
  }
  throw new Error("no Chromium or Chrome was found: install one of them and start again");
}

/** From then on a second start finds the running browser. Elsewhere than on Linux nothing shows it. */
async function holdsProfile(profile: string) {
  const lock = join(profile, "SingletonSocket");
  const isLock = () =>
    lstat(lock).then(
      (file) => file.isSymbolicLink(),
      () => false,
    );
  while (!(await isLock())) await wait(10, undefined, { ref: false });
}

/** A new profile begins without what a browser offers its user and a page of ours never needs. */
async function writePreferences(profile: string) {
  const preferences = {
    browser: { enable_spellchecking: false, has_seen_welcome_page: true },
    credentials_enable_service: false,
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  };
  await mkdir(join(profile, "Default"), { recursive: true });
  const file = join(profile, "Default", "Preferences");
  await writeFile(file, JSON.stringify(preferences), { flag: "wx" }).catch((error) => {
    if (error.code !== "EEXIST") throw error;
  });
}

/** Only one browser can use a profile: one that a killed main process left behind must go first. */
async function leaveProfile(profile: string) {
  const lock = join(profile, "SingletonLock");
  const holder = () => {
    try {
      const pid = Number(readlinkSync(lock).split("-").at(-1));
      process.kill(pid, 0);
      return pid;
    } catch {
      return undefined;
    }
  };
  const until = Date.now() + EARLIER_BROWSER_MS;
  while (holder() && Date.now() < until) await wait(50);
  const pid = holder();
  if (pid) {
    process.kill(pid, "SIGKILL");
    while (holder()) await wait(20);
  }
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    await rm(join(profile, name), { force: true });
  }
}
