/*
 * Renders a mix plan to a headerless file of interleaved float samples. A plan is first turned
 * into segments, tones and lazily read sources, once every file it names has been probed. Without
 * a loudness target the mixer writes straight to the output. With one, its unclipped sum goes to a
 * temporary file and is measured on the way, and a second pass sends that file through a limiter
 * into the output. One abort signal reaches all of these steps and fires when the export ends,
 * whether it succeeds or fails.
 */
import { setMaxListeners } from "node:events";
import { type FileHandle, open, rm } from "node:fs/promises";
import { probeSound, type SoundFacts } from "../../runtime/sound/sound.ts";
import { split } from "../../runtime/sound/sound-channels.ts";
import { tiledStretch } from "../../runtime/stretch/stretch.ts";
import { stretchEngine } from "../../runtime/stretch/stretch-file.ts";
import { LoudnessMeter, loudnessGainDb } from "../sound-scan/loudness-meter.ts";
import { clipSegment, clipTones } from "./clip-segments.ts";
import { stretchedAsOne, withoutSteps } from "./going-on.ts";
import { MasterLimiter } from "./master-limiter.ts";
import { type MixPlan, mixSegsOf } from "./mix-plan.ts";
import { mixPcm } from "./mixer.ts";
import { ffmpegPcm, MIX_CH, MIX_RATE, type PcmSource } from "./pcm-source.ts";

/**
 * Frames the second pass reads at once: at 8 bytes each, a buffer of 524,288 bytes.
 */
const PASS2_FRAMES = 65_536;
const FRAME_BYTES = 4 * MIX_CH;
const PROBES_AT_ONCE = 6;

type Tools = { ffmpeg: string; ffprobe: string; stretch: string | null };
type Progress = (fraction: number) => void;
type Mix = Pick<
  Parameters<typeof mixPcm>[0],
  "segs" | "sources" | "tones" | "totalSec" | "stretch"
>;

/**
 * Mixes the sound of a film into a file of 32-bit floats at 48 kHz, left and right taking turns. With
 * a loudness to reach it goes over the mix twice.
 */
export async function mixExport(
  tools: Tools,
  plan: MixPlan,
  /** Where the file of each content signature lies. */
  paths: Record<string, string>,
  out: string,
  onProgress: Progress,
  signal: AbortSignal,
): Promise<{ frames: number }> {
  signal.throwIfAborted();
  const ended = new AbortController();
  // Fires when the caller gives up or when the block below is left, so one failing step also stops
  // those still running.
  const stop = AbortSignal.any([signal, ended.signal]);
  setMaxListeners(0, stop); // each program that runs for the mix listens
  try {
    const mix = await prepare(tools, plan, paths, stop);
    const { loudness } = plan;
    const frames = loudness
      ? await mixToLoudness(mix, loudness, out, onProgress, stop)
      : await mixOnce(mix, out, onProgress, stop);
    onProgress(1);
    return { frames };
  } finally {
    ended.abort(); // a stretch that nobody waits for any more
  }
}

async function prepare(
  { ffmpeg, ffprobe, stretch }: Tools,
  plan: MixPlan,
  paths: Record<string, string>,
  signal: AbortSignal,
): Promise<Mix> {
  const pathOf = (sig: string, what: string) => {
    // An own-property check, so that a signature such as "constructor" does not find something
    // inherited.
    const path = Object.hasOwn(paths, sig) ? paths[sig] : undefined;
    if (path === undefined) throw new Error(`no file for the ${what}`);
    return path;
  };
  const sounds = Object.entries(plan.sources).map(([key, sig]) => {
    return { key, path: pathOf(sig, `sound of ${key}`) };
  });
  const clips = plan.clips.map((entry) => {
    return { entry, path: pathOf(entry.source, `audio clip ${entry.clip.id}`) };
  });
  const found = await probeAll(
    [...sounds, ...clips].map(({ path }) => path),
    (path) => probeSound(ffprobe, path, signal),
  );

  const sources = new Map<string, PcmSource>();
  for (const { key, path } of sounds) {
    const sound = found.get(path);
    // A source without sound ends the export, whereas a clip without sound is only passed over
    // below.
    if (!sound) throw new Error(`no sound to read for ${key}`);
    sources.set(key, ffmpegPcm(ffmpeg, path, sound, signal));
  }
  const segs = mixSegsOf(plan.segs);
  const tones = [...plan.tones];
  for (const { entry, path } of clips) {
    const sound = found.get(path);
    if (!sound || entry.clip.muted === true) continue;
    tones.push(...clipTones(entry));
    // One for all clips of a file: else each piece of a podcast would have a decoder of its own.
    let key = `__clip_${path}`;
    // A source of the plan may already bear this name. The plan's keys do not change here, so
    // every clip of one path arrives at the same free key.
    while (Object.hasOwn(plan.sources, key)) key += "_";
    const segment = clipSegment(entry, sound, plan.totalSec, key);
    // The clip's tones were added before this, so they are heard even when it gives no segment.
    if (!segment) continue;
    segs.push(segment);
    sources.set(key, ffmpegPcm(ffmpeg, path, sound, signal));
  }
  const { totalSec } = plan;
  const engine = tiledStretch(stretchEngine(stretch, signal));
  const heard = segs.filter(({ gain }) => gain > 0);
  return { segs: stretchedAsOne(withoutSteps(heard)), sources, tones, totalSec, stretch: engine };
}

/** Probes each file once, and only a few at the same moment. */
async function probeAll(paths: string[], probe: (path: string) => Promise<SoundFacts | null>) {
  const found = new Map<string, SoundFacts | null>();
  // All the loops below draw from this one iterator, so no path is taken twice. With ten paths,
  // six start at once and whichever loop is done first takes the seventh.
  const waiting = new Set(paths).values();
  const probeNext = async () => {
    for (const path of waiting) found.set(path, await probe(path));
  };
  await Promise.all(Array.from({ length: PROBES_AT_ONCE }, probeNext));
  return found;
}

/** Gives the number of frames. */
async function mixOnce(mix: Mix, out: string, onProgress: Progress, signal: AbortSignal) {
  await using file = await open(out, "w");
  // No limiter follows here, so the mixer is told to bend loud sums itself.
  return await mixInto(file, mix, false, onProgress, signal);
}

/** Writes the mix beside `out` and measures it, then writes it with the gain that it needs. */
async function mixToLoudness(
  mix: Mix,
  { targetLufs, gainDb }: NonNullable<MixPlan["loudness"]>,
  out: string,
  onProgress: Progress,
  signal: AbortSignal,
): Promise<number> {
  const random = Math.random().toString(36).slice(2, 8);
  // Process id and random part keep two exports to the same place from writing into each other's
  // raw file.
  const rawPath = `${out}.raw.${process.pid}.${random}.f32`;
  try {
    // Opened for both, since the second pass reads through the handle that the first one wrote
    // with.
    await using raw = await open(rawPath, "w+");
    const meter = new LoudnessMeter(MIX_RATE, MIX_CH);
    // Room for one second, the longest chunk the mixer pushes. Longer chunks there would need more
    // here.
    const sides = [new Float32Array(MIX_RATE), new Float32Array(MIX_RATE)] as const;
    const measure = (chunk: Float32Array) => {
      const frames = chunk.length / MIX_CH;
      split(chunk, frames, sides);
      meter.push(sides.map((side) => side.subarray(0, frames)));
    };
    const half = (fraction: number) => onProgress(fraction / 2);
    const frames = await mixInto(raw, mix, true, half, signal, measure);
    // Where the measurement yields no gain, the one given in the plan is used.
    const gain = loudnessGainDb(meter.integrated(), targetLufs) ?? gainDb;
    // Decibels become a factor: -20 dB gives 0.1, and 6 dB about 2.
    const limiter = new MasterLimiter(10 ** (gain / 20));
    await using file = await open(out, "w");
    return await limitInto(file, raw, limiter, frames, onProgress, signal);
  } finally {
    // The raw file is already closed here, as its handle belongs to the block above. A failed
    // removal is swallowed, so it cannot hide the result or the real error.
    await rm(rawPath, { force: true }).catch(() => {});
  }
}

async function mixInto(
  file: FileHandle,
  mix: Mix,
  raw: boolean,
  onProgress: Progress,
  signal: AbortSignal,
  measure?: (chunk: Float32Array) => void,
): Promise<number> {
  let frames = 0;
  // The mixer fills the same buffer again for the next second, so the chunk has to be measured and
  // written before this resolves.
  const push = async (chunk: Float32Array, sec: number) => {
    signal.throwIfAborted();
    // The time is that of the chunk's start: the last chunk of a ten-second film reports 0.9, and
    // the 1 comes from the caller.
    onProgress(Math.min(1, sec / Math.max(0.001, mix.totalSec)));
    measure?.(chunk);
    await writeAll(file, chunk);
    frames += chunk.length / MIX_CH;
  };
  await mixPcm({ ...mix, raw, push });
  return frames;
}

async function limitInto(
  file: FileHandle,
  raw: FileHandle,
  limiter: MasterLimiter,
  rawFrames: number,
  onProgress: Progress,
  signal: AbortSignal,
): Promise<number> {
  const buffer = new Uint8Array(PASS2_FRAMES * FRAME_BYTES);
  let frames = 0;
  const write = async (limited: Float32Array) => {
    await writeAll(file, limited);
    // Counts what leaves the limiter, its flush included, and not what was read.
    frames += limited.length / MIX_CH;
  };
  // The place in the file is given explicitly, because the handle's own place is at the end after
  // writing. The rest is the bytes of a frame that was read only in part.
  for (let read = 0, rest = 0; ; ) {
    signal.throwIfAborted();
    const { bytesRead } = await raw.read(buffer, rest, buffer.length - rest, read);
    if (bytesRead === 0) break;
    read += bytesRead;
    // Only whole frames go on: of 20 bytes 16 are used, and the other 4 move to the front, where
    // the next read continues after them.
    const whole = Math.floor((rest + bytesRead) / FRAME_BYTES) * FRAME_BYTES;
    await write(limiter.process(new Float32Array(buffer.buffer, 0, whole / 4)));
    onProgress(0.5 + 0.5 * Math.min(1, read / FRAME_BYTES / Math.max(1, rawFrames)));
    buffer.copyWithin(0, whole, rest + bytesRead);
    rest = rest + bytesRead - whole;
  }
  await write(limiter.flush());
  return frames;
}

/** Writes at the file's place, as often as it takes. */
async function writeAll(file: FileHandle, samples: Float32Array) {
  const { buffer, byteOffset, byteLength } = samples;
  for (let written = 0; written < byteLength; ) {
    // The samples may be a view into a larger buffer, so its offset counts too.
    const bytes = new Uint8Array(buffer, byteOffset + written, byteLength - written);
    const { bytesWritten } = await file.write(bytes);
    // Without this, a write that makes no headway would repeat for ever.
    if (bytesWritten === 0) throw new Error("short write to mixed audio file");
    written += bytesWritten;
  }
}
