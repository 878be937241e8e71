import { spawn } from "node:child_process";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import { AS_ROOT, findBrowser, inUsersLanguage } from "../browser/browser.ts";
import { removeSocketFolder, socketFolderOf } from "../browser/browser-profile.ts";
import { type DebuggerConnection, DebuggerPipe } from "../browser/debugger-pipe.ts";
import { folder } from "../identity.ts";
import { endingWithUs, findProgram } from "../programs.ts";

const PROGRAM = "chromium-headless-shell";

const TOLD_WHEN = [
  "--enable-begin-frame-control",
  "--run-all-compositor-stages-before-draw",
  "--disable-new-content-rendering-timeout",
  "--password-store=basic", // a locked keyring would ask for its password, and the film would wait
];
/** No browser can be told so on Macs and Windows. There the usual one draws as if for a screen. */
const AS_ON_SCREEN = [
  "--headless=new",
  "--no-first-run",
  "--use-mock-keychain",
  "--force-color-profile=srgb", // and not as the computer's own screen has them
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
];

const SWITCHES = [
  "--remote-debugging-pipe",
  "--disable-background-networking",
  "--disable-quic",
  "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--hide-scrollbars",
  // Else what a page sets to a time as it begins may be seen where it was, and shapes that change by
  // themselves hold up their page's picture for good.
  "--disable-threaded-animation",
  // Films move for everybody, also those of a creator whose own computer has its animations turned off.
  "--force-prefers-no-reduced-motion",
  "--mute-audio",
  "--enable-unsafe-swiftshader",
  "--disable-features=Translate",
  "--enable-blink-features=CSSImageAnimation", // for pictures that stand still
];

export type PaintProgram = {
  /** Whether it only draws when it is told to. */
  isTold: boolean;
  root: DebuggerConnection;
  connection(id: string): DebuggerConnection;
  /** How long its processors have worked for it so far. */
  workedSeconds(): Promise<number>;
  ended: Promise<void>;
  close(): Promise<void>;
};

/** What a killed application left is of no use to anybody. */
let emptied: Promise<string> | undefined;

async function emptyFolder(): Promise<string> {
  const painters = join(folder("userData"), "painters");
  await rm(painters, { recursive: true, force: true, maxRetries: 3 });
  await mkdir(painters, { recursive: true, mode: 0o700 });
  return painters;
}

/** Starts a browser without windows that draws only when it is told to, where there is one. */
export async function startPaintProgram(switches: string[]): Promise<PaintProgram> {
  const isTold = process.platform === "linux";
  const program = isTold ? findProgram(PROGRAM) : findBrowser();
  if (!program) {
    throw new Error(`pages can't be drawn without the program ${PROGRAM}: install it first`);
  }
  emptied ??= emptyFolder().catch((error) => {
    emptied = undefined; // the next page tries again
    throw error;
  });
  const profile = await mkdtemp(join(await emptied, "p"));
  // A film has the figures, dates and forms of letters that the editor shows.
  const speech = await inUsersLanguage();
  const args = [
    `--user-data-dir=${profile}`,
    ...SWITCHES,
    ...(isTold ? TOLD_WHEN : AS_ON_SCREEN),
    ...AS_ROOT,
    ...speech.switches,
    ...switches,
  ];
  const child = spawn(...endingWithUs(program, args), {
    // Its helpers are in its group, and go with it.
    detached: process.platform !== "win32",
    // Macs refuse sockets with paths as long as that.
    env: { ...process.env, ...speech.env, ...(isTold && { TMPDIR: profile }) },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const ended = new Promise<void>((resolve) => {
    child.on("error", () => resolve());
    child.on("exit", () => resolve());
  });
  const pipe = new DebuggerPipe(child.stdio[3] as Duplex, child.stdio[4] as Duplex);

  function kill() {
    try {
      if (child.pid) process.kill(process.platform === "win32" ? child.pid : -child.pid, "SIGKILL");
    } catch {
      // it has ended already
    }
  }
  const gone = ended.then(async () => {
    kill();
    const sockets = await socketFolderOf(profile);
    if (sockets) await removeSocketFolder(sockets);
    await rm(profile, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
  });
  return {
    isTold,
    root: pipe.root,
    connection: (id) => pipe.connection(id),
    async workedSeconds() {
      const { processInfo } = await pipe.root.call("SystemInfo.getProcessInfo");
      return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
    },
    ended,
    async close() {
      kill();
      await gone;
    },
  };
}
