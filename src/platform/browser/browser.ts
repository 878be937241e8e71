import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { lstat, readlink, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import type { Duplex } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { application, userLanguage } from "../identity.ts";
import { endingWithUs, findProgram } from "../programs.ts";
import { utf8Env } from "../utf8-env.ts";
import { browserEnv } from "./browser-profile.ts";
import { BrowserGone, type DebuggerConnection, DebuggerPipe } from "./debugger-pipe.ts";

const PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  join(homedir(), "Applications/Google Chrome.app/Contents/MacOS/Google Chrome"),
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "/Applications/Brave Browser.app/Contents/MacOS/Brave Browser",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
];

const SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-popup-blocking",
  "--disable-quic",
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--hide-crash-restore-bubble",
  // Pages draw with WebGL also on a computer without a usable graphics card.
  "--enable-unsafe-swiftshader",
  // A page that comes back from the cache would have lost its way to the main process. And the tooltip of
  // what has the keyboard's focus in a minimised window would stand on the desktop, in films of it too.
  // And the suggestions of an address bar that nobody sees would take 50 MB in every browser.
  "--disable-features=BackForwardCache,Translate,KeyboardAccessibleTooltipInViews,WebUIOmniboxPopup,WebUIOmniboxAimPopup",
];
export const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
/** Else a bar above every page warns of other switches, and boxes tell of damaged parts of the profile. */
const NO_WARNINGS = ["--test-type", "--noerrdialogs"];

/** A browser that ends in order keeps what its pages have stored last. One that is stuck is ended. */
const CLOSING_MS = 8000;

const running = new Set<number>();

/** The processes of all browsers that run for the application now. Their windows are its windows. */
export const browserPids = (): ReadonlySet<number> => new Set(running);

export type Browser = {
  version: string;
  userAgent: string;
  pid: number;
  /** The debugger's connection to the browser itself. */
  root: DebuggerConnection;
  connection(id: string): DebuggerConnection;
  /** Opens a window without address bar; its page arrives as a new target. */
  openWindow(address: string): Promise<void>;
  /** Gives its exit code, -1 when it was killed. */
  ended: Promise<number>;
  close(): Promise<void>;
};

/** Has a browser speak the user's language, in its own words as at empty fields of forms, and to pages. */
export async function inUsersLanguage() {
  const { language, region } = userLanguage();
  // What pages and sites are told. By itself the browser only tells its own languages.
  const told = new Set([`${language}-${region}`, language, "en-US", "en"]);
  return {
    env: { LANGUAGE: `${language}_${region}`, ...(await utf8Env()) },
    switches: [`--accept-lang=${[...told].join()}`],
  };
}

/**
 * Starts a browser in a profile that is ready. It outlives its windows, and ends by itself soon after this
 * process does.
 */
export async function startBrowser(needs: {
  /** The folder in which it keeps cookies, page storage and caches. */
  profile: string;
  switches?: string[];
  /** With this, the browser's process is there when this returns. */
  speech?: Awaited<ReturnType<typeof inUsersLanguage>>;
  /** The address of a window that opens with it, which is sooner than `openWindow` can be called. */
  firstWindow?: string | undefined;
  /** What it is told before anything else, while it still starts. */
  greet?(root: DebuggerConnection, connection: Browser["connection"]): Promise<unknown>;
}): Promise<Browser> {
  const program = findBrowser();
  const speech = needs.speech ?? (await inUsersLanguage());
  const env = { ...browserEnv(needs.profile), ...speech.env };
  // Wayland's windows can't begin minimised: that of the pages which nobody sees would stand before all others.
  const screen = process.env.DISPLAY ? ["--ozone-platform=x11"] : [];
  const common = [`--user-data-dir=${needs.profile}`, ...screen, ...NO_WARNINGS, ...AS_ROOT];
  const args = [
    ...common,
    ...SWITCHES,
    ...(needs.switches ?? []),
    ...speech.switches,
    `--class=${application.name}`, // by which a desktop finds the application's icon
    "--remote-debugging-pipe",
    // With a window from the start, it would end with its last one.
    ...(needs.firstWindow
      ? [`--app=${needs.firstWindow}`, "--keep-alive-for-test"]
      : ["--no-startup-window"]),
  ];
  // In a group of its own it does not get the terminal's Ctrl+C: its windows are closed in order.
  const child = spawn(program, args, {
    env,
    detached: process.platform !== "win32",
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const ended = new Promise<number>((resolve) => {
    child.on("error", () => resolve(-1));
    child.on("exit", (code) => resolve(code ?? -1));
  });
  const pid = child.pid as number; // none, if it did not start
  running.add(pid);
  ended.then(() => running.delete(pid));
  const pipe = new DebuggerPipe(child.stdio[3] as Duplex, child.stdio[4] as Duplex);
  const { root } = pipe;
  const failed = ended.then((exitCode) => {
    if (exitCode < 0) throw new BrowserGone("as it started");
    throw new Error(
      `the browser ${program} ended as it started (exit code ${exitCode})${onDisplay()}`,
    );
  });
  async function openWindow(address: string) {
    if (!(await isFoundByOthers(needs.profile))) {
      await root.call("Target.createTarget", { url: address, newWindow: true });
      return;
    }
    // A second start hands its window over to the running browser and ends. Should that browser
    // be gone by then, it would become one that nobody knows of.
    const args = [...common, `--app=${address}`];
    const second = spawn(...endingWithUs(program, args), { stdio: "ignore" });
    ended.then(() => second.kill("SIGKILL"));
    const [code] = await once(second, "exit");
    // Each such start puts 4 MB of measurements by, which stay until the browser itself starts again.
    const measurements = join(needs.profile, "DeferredBrowserMetrics");
    await rm(measurements, { recursive: true, force: true }).catch(() => {}); // the next one tries again
    if (code !== 0) throw new Error(`the browser opened no window (exit code ${code})`);
  }

  const connection = (id: string) => pipe.connection(id);
  const answered = root.call("Browser.getVersion");
  const greeted = needs.greet?.(root, connection);
  greeted?.catch(() => {}); // a browser that ended says it below
  const { product, userAgent } = await Promise.race([answered.catch(() => failed), failed]);
  failed.catch(() => {});
  await greeted;

  return {
    version: product.split("/").at(-1) ?? "",
    userAgent,
    pid,
    root,
    connection,
    openWindow,
    ended,
    async close() {
      root.call("Browser.close").catch(() => {});
      await Promise.race([ended, wait(CLOSING_MS, undefined, { ref: false })]);
      child.kill("SIGKILL");
      await ended;
    },
  };
}

/**
 * Whether a second start finds the browser of a profile. Where the system has cleaned its temporary folder
 * meanwhile, it doesn't, and would be another browser in the same profile.
 */
async function isFoundByOthers(profile: string): Promise<boolean> {
  const socket = await readlink(join(profile, "SingletonSocket")).catch(() => null);
  if (!socket) return true; // not how this system's browsers find each other
  const needed = [socket, join(dirname(socket), "SingletonCookie")];
  return Promise.all(needed.map((path) => lstat(path))).then(
    () => true,
    () => false,
  );
}

/** What a browser mostly lacks that ends at once. */
function onDisplay(): string {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  const display = WAYLAND_DISPLAY || DISPLAY;
  return display ? `: can the display "${display}" be reached from here?` : "";
}

export class NoBrowser extends Error {}

export function findBrowser(): string {
  for (const program of PROGRAMS) {
    const path = isAbsolute(program) ? existsSync(program) && program : findProgram(program);
    if (path) return path;
  }
  throw new NoBrowser("no Chromium or Chrome was found: install one of them and start again");
}
