import { isLengthGuessed } from "../../../storage/media/media-facts.ts";
import { decodedFrames } from "../films/decoded-frames.ts";
import { headOf, inPageTime, zeroOf } from "../films/film-entry.ts";
import { checkEnd } from "../films/frames.ts";
import { withDuration } from "../films/packet-duration.ts";
import { probeStream } from "../films/probe-stream.ts";
import { giveBack } from "../give-back.ts";
import { type MediaAddon, mediaAddon, type SoundHandle } from "../media-engine.ts";
import { channelsOf } from "./sound-channels.ts";
import { inStep } from "./sound-range.ts";

export type SoundFacts = {
  sampleRate: number;
  /** 1 or 2, however many there are. */
  channels: number;
  /** How many seconds `readSound` delivers; 0 when nobody knows. */
  duration: number;
  /** How many seconds after the film the sound begins. */
  start: number;
};

/** Gets the samples of each channel, all of one length, and is waited for. Then they may be gone. */
export type TakeSound = (block: Float32Array[]) => unknown;

const PIECE_SEC = 4;

type Stream = { sample_rate?: string; channels?: number; duration?: string; start_time?: string };

/** What has to be known of a file's sound to read it; null for a file without one. */
export async function probeSound(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<SoundFacts | null> {
  const facts = await toldSound(ffprobe, path, signal);
  if (!facts || facts.duration > 0) return facts;
  const film = await withDuration(facts, ffprobe, path, signal);
  return { ...facts, duration: positive(film.duration - lead(facts)) };
}

/**
 * Reads a file's first sound. ffmpeg begins with the first sample there is, the system's media
 * engine with the film: `readSoundInPlace` always does the latter.
 */
export async function readSound(
  ffmpeg: string,
  path: string,
  channels: number,
  take: TakeSound,
  sampleRate?: number,
  signal?: AbortSignal,
): Promise<number> {
  const engine = mediaAddon();
  const sound = await engine?.openSound(path, sampleRate).catch(() => undefined);
  if (sound === null) throw new Error("the file has no sound");
  return engine && sound
    ? engineSound(engine, sound, channels, take, signal)
    : decodedSound(ffmpeg, path, channels, take, sampleRate, signal);
}

/**
 * Reads a sound so that it lies as it does in the film: one that begins late has silence before it,
 * which counts like the rest. It lasts for `durationInPlace`.
 */
export async function readSoundInPlace(
  ffmpeg: string,
  path: string,
  sound: SoundFacts,
  channels: number,
  take: TakeSound,
  sampleRate: number = sound.sampleRate,
  signal?: AbortSignal,
): Promise<number> {
  const silence = Math.round(lead(sound) * sampleRate);
  await giveSilence(silence, channels, sampleRate, take, signal);
  const count = silence + (await readSound(ffmpeg, path, channels, take, sampleRate, signal));
  checkEnd(path, count, Math.floor(durationInPlace(sound) * sampleRate));
  return count;
}

/** From the film's beginning to the sound's end, in seconds. */
export function durationInPlace(sound: SoundFacts): number {
  return lead(sound) + sound.duration;
}

/** The silence that `readSound` leaves out. */
function lead({ start }: SoundFacts): number {
  return mediaAddon() ? 0 : start;
}

/** What the media engine or ffprobe says of it, which may be no length. */
async function toldSound(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<SoundFacts | null> {
  const engine = mediaAddon();
  const told = engine ? await openedFacts(engine, path).catch(() => undefined) : undefined;
  return told === undefined ? probedFacts(ffprobe, path, signal) : told;
}

async function openedFacts(engine: MediaAddon, path: string): Promise<SoundFacts | null> {
  const sound = await engine.openSound(path);
  if (!sound) return null;
  engine.closeSound(sound.id);
  const start = sound.startTime - sound.origin;
  return {
    sampleRate: sound.sampleRate,
    channels: Math.min(2, sound.channels),
    duration: Math.max(0, start + sound.duration),
    start: Math.max(0, start),
  };
}

async function probedFacts(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
): Promise<SoundFacts | null> {
  const found = await probeStream<Stream>(ffprobe, path, "a:0", signal);
  if (!found) return null;
  const { stream, format } = found;
  const sampleRate = Number(stream.sample_rate);
  if (!sampleRate || !stream.channels) return null;
  const start = positive(Number(stream.start_time) - (await zeroOf(path, format)));
  // Some files state only how long the whole film is.
  const duration = isLengthGuessed(format)
    ? 0
    : Number(stream.duration ?? Number(format.duration) - start);
  return {
    sampleRate,
    channels: Math.min(2, stream.channels),
    duration: positive(duration),
    start,
  };
}

const positive = (value: number) => (Number.isFinite(value) && value > 0 ? value : 0);

async function decodedSound(
  ffmpeg: string,
  path: string,
  channels: number,
  take: TakeSound,
  sampleRate?: number,
  signal?: AbortSignal,
): Promise<number> {
  const film = [...(await inPageTime(path)), "-i", path];
  const input = ["-v", "error", ...film, "-map", "0:a:0", "-vn", "-sn", "-dn"];
  const rate = sampleRate ? ["-ar", String(sampleRate)] : [];
  const steady = ["-af", inStep(await headOf(path))];
  // Otherwise each packet, which may be less than a KiB, is written and read by itself.
  const raw = ["-f", "f32le", "-flush_packets", "0", "pipe:1"];
  const args = [...input, ...steady, "-ac", String(channels), ...rate, ...raw];
  const decoded = decodedFrames(ffmpeg, args, channels, signal);
  let count = 0;
  try {
    for (;;) {
      const { done, value } = await decoded.next();
      if (!done) {
        count += value.length / channels;
        await take(channelsOf(value, channels));
        giveBack(value);
      } else if (value === null || count > 0) return count;
      else throw new Error(`ffmpeg could not read the sound: ${value}`);
    }
  } finally {
    await decoded.return(null);
  }
}

/** What a media engine gives may overlap or leave gaps: each frame is delivered once, at its place. */
async function engineSound(
  engine: MediaAddon,
  sound: SoundHandle,
  channels: number,
  take: TakeSound,
  signal?: AbortSignal,
): Promise<number> {
  const { id, sampleRate, origin } = sound;
  let next = 0;
  try {
    for (let position = sound.startTime; ; ) {
      signal?.throwIfAborted();
      const piece = await engine.readSound(id, position, PIECE_SEC);
      if (!piece?.frames) break;
      const first = Math.round((piece.time - origin) * sampleRate);
      await giveSilence(first - next, channels, sampleRate, take, signal);
      next = Math.max(next, first);
      const skipped = Math.min(piece.frames, next - first);
      if (skipped < piece.frames) {
        signal?.throwIfAborted();
        await take(planes(piece.data, channels, skipped, sound.channels));
        next += piece.frames - skipped;
      }
      const end = piece.time + piece.frames / sampleRate;
      if (end <= position) break;
      position = end;
    }
  } finally {
    engine.closeSound(id);
  }
  return next;
}

async function giveSilence(
  frames: number,
  channels: number,
  sampleRate: number,
  take: TakeSound,
  signal?: AbortSignal,
) {
  for (let left = frames; left > 0; left -= sampleRate) {
    signal?.throwIfAborted();
    const length = Math.min(left, sampleRate);
    await take(Array.from({ length: channels }, () => new Float32Array(length)));
  }
}

/** The samples of each wanted channel, from a frame on, of sound whose channels alternate. */
function planes(data: Float32Array, channels: number, from: number, given: number): Float32Array[] {
  if (given === 1 && channels === 1) return [data.subarray(from)];
  const length = Math.floor(data.length / given) - from;
  const isMixed = channels === 1;
  return Array.from({ length: channels }, (_, channel) => {
    const plane = new Float32Array(length);
    const first = from * given + Math.min(channel, given - 1);
    for (let at = 0, place = first; at < length; at++, place += given) {
      const sample = data[place] as number;
      plane[at] = isMixed ? (sample + (data[place + 1] as number)) / 2 : sample;
    }
    return plane;
  });
}
