/** Stands in for the program that films windows and displays. It films a virtual display, or a test card. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import type { Desktop } from "./desktop.ts";

/**
 * What a `start` request brings. `excludeWindowIds` may be missing, so it isn't among the required
 * fields below.
 */
type Start = {
  id: number;
  recordingId: string;
  sourceId: string;
  outVideoPath: string;
  outEventsPath: string;
  fps: 30 | 60;
  maxDurationSec: number;
  cursor: "hide" | "show";
  excludeWindowIds?: number[];
};
type Recording = {
  asked: Start;
  film: ChildProcess;
  /**
   * In milliseconds, when the film's first bytes were seen. The times of moves and clicks count
   * from here.
   */
  begunAt: number;
  clicks: object[];
  /**
   * Each row begins with the seconds, the place as shares of width and height, and the same place
   * in points.
   */
  moves: number[][];
  timers: NodeJS.Timeout[];
};

/**
 * Every film has this size, whatever source is asked for, and places are turned into shares by it.
 */
const SIZE = { width: 640, height: 360 };
const [home = ""] = process.argv.slice(2);
const say = (message: object) => console.log(JSON.stringify(message));
/**
 * Read anew for each request, so that what agent-desktop has changed meanwhile is seen.
 */
const desktop = (): Desktop => JSON.parse(readFileSync(join(home, "desktop.json"), "utf8"));
/**
 * One at a time. `start` sets it once the film has begun, and `stop` clears it once ffmpeg has
 * ended.
 */
let recording: Recording | null = null;

/**
 * The fields each request must have. One that isn't listed here is refused altogether.
 */
const FIELDS: Record<string, string[]> = {
  ping: [],
  sources: [],
  request_permission: [],
  start: [
    "recordingId",
    "sourceId",
    "outVideoPath",
    "outEventsPath",
    "fps",
    "maxDurationSec",
    "cursor",
  ],
  annotate: ["kind", "action", "screenBounds"],
  stop: ["reason"],
  quit: [],
};

function sources() {
  const { windows, displays, permissions } = desktop();
  return {
    permissions: permissionsOf(permissions),
    displays: displays.map(({ label }, i) => ({ sourceId: `display:${i}`, label })),
    windows: windows
      .filter(({ visible, minimized }) => visible !== false && !minimized)
      .map(({ id, app_name, bundle_id, pid, title, bounds }) => ({
        sourceId: `window:${id}`,
        agentDesktopWindowId: id,
        appName: app_name,
        ...(bundle_id && { bundleId: bundle_id }),
        pid,
        title,
        bounds,
        elevated: false,
      })),
  };
}

const permissionsOf = ({ accessibility, screen_recording }: Desktop["permissions"]) => ({
  accessibility,
  screenRecording: screen_recording,
});

async function start(asked: Start) {
  if (recording) return { ok: false, code: "BUSY", error: "a recording is running" };
  const display = process.env.DISPLAY;
  const size = `${SIZE.width}x${SIZE.height}`;
  // `-re` makes the test card at the speed of the clock. Without it ffmpeg would make frames as
  // fast as it can, and the film's length wouldn't fit the time recorded.
  const from = display
    ? ["-f", "x11grab", "-framerate", "15", "-video_size", size, "-i", display]
    : ["-re", "-f", "lavfi", "-i", `testsrc2=s=${size}:r=15`];
  const how = [
    "-c:v",
    "libx264",
    "-preset",
    "ultrafast",
    "-tune",
    "zerolatency",
    "-pix_fmt",
    "yuv420p",
    "-g",
    "5",
  ];
  // What is there can be played, also when it was never finished.
  const into = [
    "-flush_packets",
    "1",
    "-movflags",
    "frag_keyframe+empty_moov",
    "-f",
    "mp4",
    asked.outVideoPath,
  ];
  // If this process dies, the system sends ffmpeg TERM, so it isn't left filming.
  const args = ["--pdeathsig", "TERM", "--", "ffmpeg", "-v", "error", ...from, ...how, ...into];
  const film = spawn("setpriv", args, { stdio: ["pipe", "ignore", "inherit"] });
  const hasBegun = () => (statSync(asked.outVideoPath, { throwIfNoEntry: false })?.size ?? 0) > 0;
  // Also ends when ffmpeg has exited without writing anything, which would otherwise be waited for
  // forever.
  while (!hasBegun() && film.exitCode === null) await wait(20);
  const begunAt = Date.now();
  const elapsedSec = () => (Date.now() - begunAt) / 1000;
  const { recordingId } = asked;
  const timers = [
    setInterval(() => say({ event: "progress", recordingId, elapsedSec: elapsedSec() }), 100),
    setTimeout(async () => {
      // Nobody has asked for this stop, so it is told as an event and without a request's id.
      say({ event: "stopped", ...(await stop("max_duration")) });
    }, asked.maxDurationSec * 1000),
  ];
  // The trace starts with one move, so it has a place for the pointer even if nothing is
  // annotated.
  recording = { asked, film, begunAt, clicks: [], moves: [[0, 0.1, 0.1, 64, 36, 0, 0]], timers };
  return { recordingId, fps: asked.fps, videoSize: SIZE, logicalSize: SIZE, scaleFactor: 1 };
}

function annotate({
  screenBounds,
  role,
}: {
  screenBounds: Desktop["displays"][0]["bounds"];
  role?: string;
}) {
  if (!recording) return;
  const { x, y, width, height } = screenBounds;
  const t = (Date.now() - recording.begunAt) / 1000;
  // The click is put in the middle of the bounds: 60,120 with 80 × 30 gives 100,135, which is
  // 0.15625 of the width and 0.375 of the height.
  const [px, py] = [x + width / 2, y + height / 2];
  const [nx, ny] = [px / SIZE.width, py / SIZE.height];
  recording.moves.push([t, nx, ny, px, py, 1, 0]);
  const bounds = { nw: width / SIZE.width, nh: height / SIZE.height };
  const source = "agent-semantic";
  recording.clicks.push({ t, nx, ny, px, py, button: "left", source, target: { role, bounds } });
}

async function stop(reason: string) {
  if (!recording) return { ok: false, code: "NOT_RECORDING", error: "nothing is recorded" };
  const { asked, film, begunAt, clicks, moves, timers } = recording;
  for (const timer of timers) clearTimeout(timer);
  // On "q" ffmpeg ends the film properly.
  film.stdin?.end("q");
  // An ffmpeg that has already exited sends no second "exit", and waiting for it would never end.
  if (film.exitCode === null) await once(film, "exit");
  recording = null;
  const durationSec = (Date.now() - begunAt) / 1000;
  const { recordingId, sourceId, fps, cursor } = asked;
  const capture = {
    platform: "darwin",
    sourceKind: sourceId.split(":")[0],
    sourceId,
    appName: "Notebook",
    fps,
    durationSec,
    frameCount: Math.round(durationSec * 15),
    videoSize: SIZE,
    logicalSize: SIZE,
    scaleFactor: 1,
    cursorInVideo: cursor === "show" ? "shown" : "hidden",
  };
  const format = { format: "tavren-pointer-trace", version: 1 };
  const trace = { ...format, recordingId, capture, moves, clicks };
  // Written before the answer goes out, so whoever gets the answer finds the trace.
  writeFileSync(asked.outEventsPath, JSON.stringify(trace));
  return {
    recordingId,
    reason,
    durationSec,
    frameCount: capture.frameCount,
    videoSize: SIZE,
    pointerEventCount: moves.length,
    clickCount: clicks.length,
  };
}

// Requests are taken in order, and the next waits until a `start` has been answered. A `stop`
// isn't waited for, so others may be answered before it; the id tells which answer belongs to
// which.
for await (const line of createInterface(process.stdin)) {
  const { id, op, ...given } = JSON.parse(line);
  const missing = FIELDS[op]?.filter((field) => given[field] === undefined);
  if (!missing || missing.length > 0) {
    say({ id, ok: false, code: "BAD_REQUEST", error: `${op}: ${missing}` });
    continue;
  }
  if (op === "quit") break;
  if (op === "ping") {
    say({ id, platform: "darwin", version: 1, permissions: permissionsOf(desktop().permissions) });
  } else if (op === "sources") say({ id, ...sources() });
  else if (op === "request_permission") say({ id, granted: false });
  else if (op === "start") say({ id, ...(await start(given)) });
  else if (op === "stop") stop(given.reason).then((how) => say({ id, ...how }));
  else {
    annotate(given);
    say({ id });
  }
}
// Reached by `quit` or when the input ends. A running film is still finished and its trace
// written.
if (recording) await stop("quit");
process.exit(0);
