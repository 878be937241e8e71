import { inPageTime } from "../../runtime/films/film-entry.ts";
import { run, timeLeft } from "./run-program.ts";
import { sceneCutDetector } from "./scene-cut-detector.ts";

type VideoFacts = {
  /** As stored, in points. */
  width: number;
  height: number;
  fps: number;
  /** 0 when the file doesn't say it. */
  durationSec: number;
};

const SCENE_SAMPLE = { fps: 5, size: 64 };
const FRAME_BYTES = SCENE_SAMPLE.size ** 2 * 4;
/** Two minutes of an ordinary film. */
const FULL_SCAN_PIXEL_FRAMES = 1920 * 1080 * 30 * 120;

/**
 * The times at which a film changes from one shot to the next, in seconds; null for a file without a
 * video. `toldSec` is its length where the file doesn't say it.
 */
export async function shotCuts(
  path: string,
  timeoutMs: number,
  signal: AbortSignal,
  toldSec = 0,
): Promise<number[] | null> {
  const left = timeLeft(timeoutMs);
  // Most films are looked at whole. That begins before anybody knows how long this one is.
  const stop = new AbortController();
  const whole = sceneCuts(path, false, timeoutMs, AbortSignal.any([signal, stop.signal]));
  whole.catch(() => {}); // whoever waits for it hears of it
  try {
    const video = await probeVideo(path, timeoutMs, signal);
    if (!video) return null;
    if (!scansKeyframesOnly({ ...video, durationSec: video.durationSec || toldSec })) {
      return await whole;
    }
  } finally {
    stop.abort();
    await whole.catch(() => {}); // until then its program may hold the file
  }
  return sceneCuts(path, true, left(), signal);
}

/** Null for a file without a video. */
async function probeVideo(
  path: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<VideoFacts | null> {
  const entries = "stream=width,height,avg_frame_rate:format=duration";
  const args = ["-v", "error", "-select_streams", "v:0", "-show_entries", entries, "-of", "json"];
  const { stdout } = await run("ffprobe", [...args, path], { timeoutMs, signal });
  const { streams, format } = JSON.parse(stdout.toString());
  const { width, height, avg_frame_rate: rate = "30/1" } = streams?.[0] ?? {};
  if (!width || !height) return null;
  const [frames, seconds] = String(rate).split("/").map(Number);
  const fps = frames && seconds ? frames / seconds : 30;
  return { width, height, fps, durationSec: Number(format?.duration) || 0 };
}

/** Of a long or large film only the frames are looked at that stand for themselves. */
function scansKeyframesOnly({ width, height, fps, durationSec }: VideoFacts): boolean {
  return width * height * fps * durationSec > FULL_SCAN_PIXEL_FRAMES;
}

async function sceneCuts(
  path: string,
  keyframesOnly: boolean,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<number[]> {
  const detector = sceneCutDetector();
  const times: number[] = [];
  let paired = 0;
  const frames: Buffer[] = [];
  let rest = Buffer.alloc(0);

  /** Frames come one way and their times another, so they are counted off. */
  function pair() {
    while (frames.length > 0 && paired < times.length) {
      detector.add(times[paired++] as number, frames.shift() as Buffer);
    }
  }

  await run("ffmpeg", await scanArgs(path, keyframesOnly), {
    timeoutMs,
    signal,
    onStdout(piece) {
      rest = Buffer.concat([rest, piece]);
      for (; rest.length >= FRAME_BYTES; rest = rest.subarray(FRAME_BYTES)) {
        frames.push(rest.subarray(0, FRAME_BYTES));
      }
      pair();
    },
    onStderrLine(line) {
      const time = showinfoTime(line);
      if (time === null) return;
      times.push(time);
      pair();
    },
  });
  pair();
  const interval = keyframesOnly ? typicalGap(times) : 1 / SCENE_SAMPLE.fps;
  return detector.cuts(interval).map(({ timestamp }) => timestamp);
}

async function scanArgs(path: string, keyframesOnly: boolean): Promise<string[]> {
  const { fps, size } = SCENE_SAMPLE;
  const seen = `scale=${size}:${size}:flags=area,showinfo`;
  const skip = keyframesOnly ? ["-skip_frame", "nokey"] : [];
  const counted = [...skip, ...(await inPageTime(path))];
  const input = ["-hide_banner", "-nostats", "-v", "info", ...counted, "-i", path];
  const filters = ["-vf", keyframesOnly ? seen : `fps=${fps},${seen}`];
  const raw = ["-fps_mode", "passthrough", "-pix_fmt", "rgba", "-f", "rawvideo", "pipe:1"];
  return [...input, "-map", "0:v:0", "-an", "-sn", "-dn", ...filters, ...raw];
}

/** The time of a frame, if ffmpeg's line tells it. */
export function showinfoTime(line: string): number | null {
  if (!line.includes("showinfo")) return null;
  const [, told] = line.split("pts_time:", 2);
  const number = /^\s*(-?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)(?![\d.])/i.exec(told ?? "");
  const time = Number(number?.[1] ?? Number.NaN);
  return Number.isFinite(time) ? time : null;
}

/** The middle one of the steps between times. */
export function typicalGap(times: readonly number[]): number {
  const gaps = times.slice(1).map((time, at) => time - (times[at] as number));
  const rising = gaps.filter((gap) => gap > 0).sort((a, b) => a - b);
  return rising[Math.floor(rising.length / 2)] ?? 1;
}
