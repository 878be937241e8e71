/*
 * Turns a film at given times, or a single picture, into colour statistics and, if asked, a PNG of
 * scopes. Both paths end in `reading`, which measures one decoded picture and draws the scopes
 * from the same points. `scopeStrip` lays the drawings out in one RGBA picture, and `encodePng`
 * pipes that through ffmpeg. Where no picture can be read the result is null, while a failed
 * encoding throws.
 */
import { readFrames } from "../../runtime/films/read-frames.ts";
import { readStill } from "../../runtime/films/still-picture.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import { wholeOutput } from "../../runtime/program-output.ts";
import { type FrameStats, measureFrame, type Region } from "./measure-frame.ts";
import { renderScope, type ScopeKind } from "./render-scope.ts";

export type ColourJob = {
  /** In seconds. */
  times: number[];
  regions: Region[];
  scopes: ScopeKind[];
  /** It is a picture, not a film. */
  still: boolean;
};
/** The scopes are a PNG. */
type FrameColours = { t: number; stats: FrameStats; scopes?: Uint8Array };
export type ColourReading = { width: number; height: number; frames: FrameColours[] };
type Tools = { ffmpeg: string; ffprobe: string };

const COLOR_LONG_EDGE = 1280;
const GAP = 8;
const CANVAS = [6, 6, 7, 255];

/** Measures the colours of a film at some times, or of a picture; null where there is nothing to see. */
export async function measureColors(
  { ffmpeg, ffprobe }: Tools,
  path: string,
  job: ColourJob,
  signal: AbortSignal,
): Promise<ColourReading | null> {
  if (job.still) {
    const picture = await readStill(ffmpeg, ffprobe, path, COLOR_LONG_EDGE);
    if (!picture) return null;
    const { width, height } = picture;
    return { width, height, frames: [await reading(ffmpeg, job, 0, picture)] };
  }
  // Each frame read sets the size, so it may be used only once `readFrames` has finished.
  let size = { width: 0, height: 0 };
  const read = (t: number, picture: Picture) => {
    size = { width: picture.width, height: picture.height };
    return reading(ffmpeg, job, t, picture);
  };
  const tools = { ffmpeg, ffprobe };
  const frames = await readFrames(tools, path, job.times, COLOR_LONG_EDGE, read, signal);
  // Null passes straight through `&&`, without a size.
  return frames && { ...size, frames };
}

async function reading(
  ffmpeg: string,
  { regions, scopes }: ColourJob,
  t: number,
  picture: Picture,
): Promise<FrameColours> {
  const stats = measureFrame(picture.data, picture.width, picture.height, regions);
  // Without scopes the key is left out altogether, not set to undefined, and ffmpeg is not started
  // for the encoding.
  if (scopes.length === 0) return { t, stats };
  return { t, stats, scopes: await encodePng(ffmpeg, scopeStrip(scopes, picture)) };
}

/** The scopes side by side. */
export function scopeStrip(kinds: readonly ScopeKind[], picture: Picture): Picture {
  const scopes = kinds.map((kind) =>
    renderScope(kind, picture.data, picture.width, picture.height),
  );
  // One gap at the left and one after each scope: a histogram and a vectorscope give 8 + 264 + 264
  // = 536.
  const width = scopes.reduce((sum, scope) => sum + scope.width + GAP, GAP);
  const height = Math.max(...scopes.map((scope) => scope.height)) + 2 * GAP;
  const data = new Uint8Array(width * height * 4);
  // Fills the gaps and the space below shorter scopes; the alpha of 255 makes them opaque.
  for (let at = 0; at < data.length; at += 4) data.set(CANVAS, at);
  let left = GAP;
  for (const scope of scopes) {
    for (let y = 0; y < scope.height; y++) {
      const row = scope.data.subarray(y * scope.width * 4, (y + 1) * scope.width * 4);
      // Scope and strip differ in width, so the copy goes row by row, each moved down by the top
      // gap.
      data.set(row, ((y + GAP) * width + left) * 4);
    }
    left += scope.width + GAP;
  }
  return { width, height, data };
}

async function encodePng(ffmpeg: string, { width, height, data }: Picture): Promise<Uint8Array> {
  // Raw points carry no header, so their format and size must stand before the input they
  // describe.
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgba", "-s", `${width}x${height}`, "-i", "pipe:0"];
  const png = ["-frames:v", "1", "-c:v", "png", "-f", "image2pipe", "pipe:1"];
  const args = ["-hide_banner", "-v", "error", ...raw, ...png];
  const { printed, fault } = await wholeOutput(ffmpeg, args, data);
  if (fault !== null) throw new Error(`the scope picture could not be written: ${fault}`);
  return printed;
}
