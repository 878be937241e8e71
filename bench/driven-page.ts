/*
 * Compares the project's own way of driving a browser with barer ways to the same result, in
 * launches, page outlines and downloads. One controller's page serves the outlines and downloads,
 * while the launches start browsers of their own. The parts run in turn, so that they don't slow
 * each other, and each returns lines for the report. The limits in those lines are printed for the
 * reader and not enforced.
 */
import { fork, spawn } from "node:child_process";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { fileURLToPath } from "node:url";
import { launchExternalChromeTransport } from "../src/browser/cdp/launch-chrome.ts";
import { createCdpPipeChannel } from "../src/browser/cdp/pipe-channel.ts";
import { WireCommands } from "../src/browser/cdp/wire-commands.ts";
import { gracefullyTerminateChrome } from "../src/browser/programs/chrome-process.ts";
import { buildChromeLaunchArgs } from "../src/browser/programs/launch-args.ts";
import type { BrowserTarget, TargetInit } from "../src/browser/tools/browser-target.ts";
import { createCdpController } from "../src/browser/tools/target-controller.ts";
import { run } from "../src/platform/run.ts";
import { browserProgram } from "../tests/browser-program.ts";
import { mediansMs } from "../tests/medians.ts";
import { home } from "../tests/own-home.ts";
import { smallDisk } from "../tests/small-disk.ts";

const ROUNDS = 7;
const ELEMENTS = 5000;
/**
 * Run as a process of its own, so that serving the film doesn't count towards the memory measured
 * here.
 */
const FILM_SERVER = fileURLToPath(new URL("./web-download.ts", import.meta.url));
const GIB = 1024 ** 3;
const MIB = 1024 ** 2;
const windowMode = "headless-new";

/** A driven page against the bare browser, and its downloads against `curl` and `sha256sum`. */
export default async function drivenPage(): Promise<string[]> {
  const controller = createCdpController();
  const target = await controller.launchOrAttachExternalChrome({
    profile: { tier: "ephemeral-public", projectId: "bench" },
    surface: {} as TargetInit["surface"],
    userDataDir: join(home, "page"),
    executablePath: browserProgram(home),
    windowMode,
    checkUrl: (address) => new URL(address),
  });
  try {
    return [...(await launches()), ...(await outlines(target)), ...(await downloads(target))];
  } finally {
    // Also runs when a measurement throws, so the browser doesn't outlive the bench.
    await controller.disposeAll();
  }
}

/**
 * Takes the own time first and the bare one second, the order in which mediansMs gets its jobs.
 * 260 ms against 200 ms gives a ratio of 1.30.
 */
const compared = (what: string, [own = 0, bare = 0]: number[], most: number) =>
  `${what}: ${own.toFixed(0)} ms, bare ${bare.toFixed(0)} ms, ratio ${(own / bare).toFixed(2)} (at most ${most})`;

/** Until the page answers for the first time. */
async function launches(): Promise<string[]> {
  const executablePath = browserProgram(home);
  const profile = { userDataDir: join(home, "launched") };
  const own: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Both ways are timed from before the launch to the answer of the same small expression.
    // Closing the browser comes after the time is taken. The rounds alternate, so a slow spell of
    // the machine touches both.
    const begun = performance.now();
    const launched = await launchExternalChromeTransport({
      ...profile,
      executablePath,
      windowMode,
    });
    await launched.send("Runtime.evaluate", { expression: "1" });
    own.push(performance.now() - begun);
    await launched.close();

    const begunBare = performance.now();
    const args = buildChromeLaunchArgs({ ...profile, mode: "cdp-pipe", windowMode });
    // The browser reads commands from descriptor 3 and writes answers to descriptor 4, hence the
    // two extra pipes, of which this side writes the first and reads the second.
    const child = spawn(executablePath, args, {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    });
    const wire = createCdpPipeChannel(child.stdio[3] as Writable, child.stdio[4] as Readable);
    const commands = new WireCommands(wire);
    // Must be connected before the first command, whose answer would otherwise reach nobody.
    wire.onPayload((message) => commands.answer(message));
    const { targetInfos } = (await commands.send("Target.getTargets", {}, {})) as {
      targetInfos: { targetId: string; type: string }[];
    };
    // Commands to the browser itself don't reach a page. It has to be found among the targets and
    // attached to, and what attaching returns goes along with the evaluation.
    const targetId = targetInfos.find(({ type }) => type === "page")?.targetId;
    const attached = await commands.send("Target.attachToTarget", { targetId, flatten: true }, {});
    await commands.send("Runtime.evaluate", { expression: "1" }, attached);
    bare.push(performance.now() - begunBare);
    await gracefullyTerminateChrome(child);
  }
  // Sorts by number, as the default order compares text. Of 7 rounds, 7 >> 1 is index 3, the
  // middle one.
  const median = (all: number[]) => all.sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
  return [compared("from the launch to the first answer", [median(own), median(bare)], 1.3)];
}

async function outlines({ cdp, aria }: BrowserTarget): Promise<string[]> {
  // Replaces the body of the page already open, so the 5000 buttons are there before either side
  // is timed.
  await cdp.evaluateInIsolatedWorld(`document.body.innerHTML =
    Array.from({ length: ${ELEMENTS} }, (_, at) => "<button>Button " + at + "</button>").join("")`);
  const frameId = await cdp.mainFrameId();
  const ask = () => cdp.send("Accessibility.getFullAXTree", { frameId });
  // The own outline is limited to 2500 nodes, while the bare command fetches the full tree.
  const times = await mediansMs(ROUNDS, () => aria.capture({ maxNodes: 2500 }), ask);
  return [compared(`the outline of ${ELEMENTS} elements`, times, 1.3)];
}

async function downloads({ network }: BrowserTarget): Promise<string[]> {
  await using disk = await smallDisk((GIB / 1024) * 2);
  if (!disk) return ["no disk can be mounted here for downloads: this takes Linux and root"];
  const file = join(disk.path, "film.mp4");
  const server = fork(FILM_SERVER);
  // The server's first message is its port. Nothing can be downloaded before it has come.
  const [port] = await once(server, "message");
  const url = `http://127.0.0.1:${port}/`;
  const before = process.memoryUsage.rss();
  let most = before;
  // Looks every 50 ms at this process alone, so curl and sha256sum don't count, and a shorter peak
  // may go unseen.
  const looking = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 50);
  const own = async () => {
    await network.downloadUrl(url, file, { maxBytes: 2 * GIB });
    await rm(file);
  };
  // Fetches and then hashes in two passes over the file. Removing the film is timed on both sides,
  // so it favours neither.
  const plainly = async () => {
    await run("curl", ["-s", "-o", file, url], AbortSignal.timeout(120_000));
    await run("sha256sum", [file], AbortSignal.timeout(120_000));
    await rm(file);
  };
  try {
    const times = await mediansMs(3, own, plainly);
    return [
      compared("a download of 1 GiB", times, 2),
      `memory that it took: ${((most - before) / MIB).toFixed(0)} MiB`,
    ];
  } finally {
    // Both the timer and the server would keep this process alive.
    clearInterval(looking);
    server.kill();
  }
}
