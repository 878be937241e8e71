/*
 * Measures how long a full-size frame takes from a page to a lane and its matte back, next to a
 * plain WebSocket that moves the same number of bytes. The socket server runs in a child process
 * and the lane is started with a host file of its own, so neither spends time on a model. Both
 * must be up before the page loads, because the page's script calls them straight away and gets
 * the socket's port as its argument.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { registerIpcHandlers } from "../src/core/general-handlers.ts";
import { trustPageContents } from "../src/core/handle.ts";
import { UI_ORIGIN } from "../src/core/origins.ts";
import { registerLanePorts } from "../src/models/lane-ports.ts";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { pageBridge } from "../src/shell/main-window.ts";
import { startLane } from "../tests/lanes.ts";

const file = (name: string) => new URL(`./lane/${name}.ts`, import.meta.url);
const NO_MODELS = {
  denoise: false,
  clipText: false,
  clipImage: false,
  faces: false,
  objects: false,
  separation: false,
  stems: false,
  beats: false,
  people: false,
  portrait: false,
  videoQuality: [],
  modelStore: null,
};

/** A frame from a page to a lane and its matte back, against a bare socket with the same bytes. */
export default async function laneFrames(): Promise<string[]> {
  // The child sends its port once it listens, so waiting for that message also means that the page
  // can connect.
  const bare = fork(file("bare-socket"));
  const [port] = await once(bare, "message");
  registerSchemes([{ scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", () => {
    return new Response("", { headers: { "content-type": "text/html" } });
  });
  registerIpcHandlers({
    agentsReady: () => false,
    models: () => ({ ...NO_MODELS, person: "app" }),
  });
  await using lane = startLane({}, { host: file("host") });
  registerLanePorts({ models: lane, frames: lane });
  const { page } = new Window({ width: 400, height: 300, bridge: pageBridge() });
  trustPageContents(page);
  try {
    await page.loadURL(`${UI_ORIGIN}/`);
    const [ours = 0, plain = 0] = (await page.run(`(${inPage})(${port})`)) as number[];
    return [
      `a frame of 1920 × 1080 there and its matte back: ${ours.toFixed(1)} ms, a bare socket ${plain.toFixed(1)} ms`,
      `ratio: ${(ours / plain).toFixed(2)} (at most 1.5)`,
    ];
  } finally {
    // The lane outlives this block: `await using` disposes of it only when the function returns.
    bare.kill();
    await defaultSession.close();
  }
}

/**
 * This is text because it runs inside the page. A frame is 1920 × 1080 × 4 = 8,294,400 bytes and a
 * matte 2,073,600. The two jobs take turns in every round, so a slow spell of the computer falls
 * on both. Of 41 sorted times, the one at 41 >> 1 = 20 is the median.
 */
const inPage = `async (port) => {
  const socket = new WebSocket("ws://127.0.0.1:" + port);
  socket.binaryType = "arraybuffer";
  await new Promise((resolve) => { socket.onopen = resolve; });
  const frame = new Uint8Array(1920 * 1080 * 4).fill(7);
  const jobs = [
    () => tavrenDesktop.personMatte(frame, 1920, 1080),
    () => new Promise((resolve) => {
      socket.onmessage = ({ data }) => resolve(data);
      socket.send(frame);
    }),
  ];
  const times = jobs.map(() => []);
  for (let round = 0; round < 41; round++) {
    for (const [job, run] of jobs.entries()) {
      const start = performance.now();
      await run();
      times[job].push(performance.now() - start);
    }
  }
  return times.map((all) => all.sort((a, b) => a - b)[all.length >> 1]);
}`;
