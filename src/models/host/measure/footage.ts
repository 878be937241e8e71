import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { FootageShot } from "../../../core/answers/scans.ts";
import type { FootageAsset } from "../../../core/payloads/scans.ts";
import { vips } from "../../../platform/vips.ts";
import { type Entry, entriesOf, plain } from "../../runtime/films/film-entry.ts";
import { JPEG_COLOURS, pageColours } from "../../runtime/films/page-colours.ts";
import { footageWindows } from "./footage-windows.ts";
import { run, timeLeft } from "./run-program.ts";
import { shotCuts } from "./shot-cuts.ts";

type Shot = Omit<FootageShot, "id" | "assetId">;
type Frame = Shot["frames"][number];

const FOOTAGE_FRAME = { width: 448, quality: 0.75 };
const PHOTO_FRAME = { width: 768, quality: 80 };
const PHOTO_SEC = 5;
/** More than any picture can need: only its width counts. */
const ANY_HEIGHT = "100000";

/** Small pictures of a film's shots, or of a photo. Files lie in `folder` for a moment. */
export async function footage(
  path: string,
  asset: FootageAsset,
  perVideo: number,
  folder: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<FootageShot[]> {
  const left = timeLeft(timeoutMs);
  if (asset.kind === "image") return photo(path, asset, folder, left(), signal);
  const cuts = await shotCuts(path, left(), signal, asset.durationSec);
  if (!cuts) return [];
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(Math.ceil(left()))]);
  const enter = await entriesOf("ffmpeg", path, inTime);
  const colours = await pageColours("ffprobe", path, inTime);
  const shots: Shot[] = [];
  for (const { start, end, frames: times } of footageWindows(cuts, asset.durationSec, perVideo)) {
    const from = Math.min(...times);
    const entry = await enter(from);
    const after = times.map((time) => time - from);
    const frames = await shotFrames(path, entry, after, colours, folder, left(), signal);
    if (frames.length > 0) shots.push({ start, end, frames });
  }
  return namedShots(asset, shots);
}

async function photo(
  path: string,
  asset: FootageAsset,
  folder: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<FootageShot[]> {
  const file = join(folder, "photo.jpg");
  const target = `${file}[Q=${PHOTO_FRAME.quality},strip]`;
  const size = [String(PHOTO_FRAME.width), "--height", ANY_HEIGHT, "--size", "down"];
  // The file has no room for a phone's own colours.
  const colours = ["--export-profile", "srgb"];
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(Math.ceil(timeoutMs))]);
  await vips(["thumbnail", path, target, ...size, ...colours], inTime);
  const frame = jpeg(await readFile(file));
  return namedShots(asset, [{ start: 0, end: PHOTO_SEC, frames: [frame] }]);
}

/** The pictures so many seconds after an entry's moment. There is none behind the film's end. */
async function shotFrames(
  path: string,
  { seek, stamp }: Entry,
  times: number[],
  colours: string[],
  folder: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<Frame[]> {
  const files = times.map((_, at) => join(folder, `${at}.jpg`));
  const quality = ["-q:v", String(jpegScale(FOOTAGE_FRAME.quality))];
  const pictures = files.flatMap((file, at) => {
    const start = plain(stamp + (times[at] as number));
    const scaled = `scale=${FOOTAGE_FRAME.width}:-1:${JPEG_COLOURS}`;
    // Without an end, each further frame would be worked on until the last picture is there.
    const one = `trim=start=${start},trim=end_frame=1`;
    const look = [one, ...colours, scaled, "format=yuvj420p"].join();
    return ["-map", "0:v:0", "-frames:v", "1", "-vf", look, ...quality, file];
  });
  const input = ["-hide_banner", "-v", "error", "-y", ...seek, "-i", path];
  await run("ffmpeg", [...input, ...pictures], { timeoutMs, signal });
  const frames: Frame[] = [];
  for (const file of files) {
    const bytes = await readFile(file).catch(() => null);
    if (bytes?.length) frames.push(jpeg(bytes));
    await rm(file, { force: true });
  }
  return frames;
}

/** ffmpeg's scale for pictures, from 2 for the best to 31, for a quality from 0 to 1. */
export function jpegScale(quality: number): number {
  if (!Number.isFinite(quality)) return 5;
  return Math.min(31, Math.max(2, Math.round((1 - quality) * 20)));
}

function namedShots({ id }: FootageAsset, shots: Shot[]): FootageShot[] {
  return shots.map((shot, at) => ({ id: `${id}-${at}`, assetId: id, ...shot }));
}

function jpeg(bytes: Buffer): Frame {
  return { base64: bytes.toString("base64"), mime: "image/jpeg" };
}
