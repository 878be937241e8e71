import { execFile } from "node:child_process";
import { stat } from "node:fs/promises";
import { promisify } from "node:util";
import { z } from "zod";
import { RecentlyUsed } from "../../platform/recently-used.ts";

const run = promisify(execFile);

const PROBE_LIMIT_MS = 30_000;
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
const MOST_KNOWN = 1000;
/** Of these, ffprobe guesses the length by their first sounds, unless a header tells it. */
const WITHOUT_LENGTH = /^(aac|ac3|eac3|dts|mp3)$/;
const ALPHA_FORMAT = /^(yuva|rgba|argb|abgr|bgra|gbrap|ya)/;

export type MediaFacts = {
  sizeBytes: number;
  durationSec: number | null;
  /** It may be wrong: the file doesn't tell it. */
  isLengthGuessed?: true;
  container: string | null;
  video?: {
    codec: string;
    width: number;
    height: number;
    fps: number | null;
    pixelFormat: string | null;
    rotation: number;
    colorRange?: "full" | "limited";
    alpha?: true;
  };
  audio?: { codec: string; sampleRate: number | null; channels: number | null };
};

export type MediaProbe = (file: string) => Promise<MediaFacts | null>;

const text = z.string().optional().catch(undefined);
const count = z.number().optional().catch(undefined);
const tags = z.record(z.string(), z.unknown()).catch({});

const Stream = z.object({
  codec_type: text,
  codec_name: text,
  width: count,
  height: count,
  avg_frame_rate: text,
  r_frame_rate: text,
  pix_fmt: text,
  color_range: text,
  sample_rate: text,
  channels: count,
  start_time: text,
  duration: text,
  side_data_list: z.array(tags).catch([]),
  tags,
  disposition: tags,
});
/** What ffprobe says of a file. */
export const Report = z.object({
  format: z.object({ duration: text, format_name: text, start_time: text }).catch({}),
  streams: z.array(Stream).catch([]),
});
type Stream = z.infer<typeof Stream>;

/**
 * What a media file holds, told by ffprobe. Null for what is no file. A new film is asked about by whoever
 * lists it and for its note, often at once: the program runs once.
 */
export function probeWith(ffprobe: () => string): MediaProbe {
  const known = new RecentlyUsed<Promise<MediaFacts>>(MOST_KNOWN);
  const ask = async (file: string, sizeBytes: number) => {
    const args = ["-v", "error", "-show_format", "-show_streams", "-of", "json", file];
    const { stdout } = await run(ffprobe(), args, {
      timeout: PROBE_LIMIT_MS,
      killSignal: "SIGKILL",
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    });
    return factsOf(JSON.parse(stdout), sizeBytes);
  };
  return async (file) => {
    const found = await stat(file).catch(() => null);
    if (!found?.isFile()) return null;
    const mark = [found.dev, found.ino, found.size, found.mtimeMs].join();
    try {
      return await (known.get(mark) ?? known.keep(mark, ask(file, found.size)));
    } catch {
      known.drop(mark);
      return { sizeBytes: found.size, durationSec: null, container: null };
    }
  };
}

/** Reads ffprobe's report. */
export function factsOf(report: unknown, sizeBytes: number): MediaFacts {
  const { format, streams } = Report.parse(report);
  const durationSec = lengthIn({ format, streams });
  const video = streams.find((stream) => stream.codec_type === "video");
  const audio = streams.find((stream) => stream.codec_type === "audio");
  return {
    sizeBytes,
    durationSec: durationSec !== null && durationSec >= 0 ? thousandths(durationSec) : null,
    ...(isLengthGuessed(format) && { isLengthGuessed: true }),
    container: format.format_name ?? null,
    ...(video && { video: videoFacts(video) }),
    ...(audio && { audio: audioFacts(audio) }),
  };
}

/**
 * How long a film says that it is. Subtitles may go on after its end, as those do that were heard by a
 * machine: they count in its header, but nothing is seen or heard there.
 */
export function lengthIn({ format, streams }: z.infer<typeof Report>): number | null {
  const told = numberIn(format.duration);
  const hasSubtitles = streams.some((stream) => stream.codec_type === "subtitle");
  if (told === null || !hasSubtitles) return told;
  const played = streams.filter(({ codec_type }) => /^(video|audio)$/.test(codec_type ?? ""));
  const end = Math.max(...played.map(endOf));
  return end > 0 ? Math.min(told, end) : told;
}

/** Infinity where a stream doesn't tell its end. */
function endOf({ start_time, duration, tags }: Stream): number {
  const seconds = numberIn(duration);
  if (seconds !== null) return (numberIn(start_time) ?? 0) + seconds;
  const [, hours, minutes, rest] = /^(\d+):(\d+):([\d.]+)$/.exec(String(tags.DURATION)) ?? [];
  return rest ? (Number(hours) * 60 + Number(minutes)) * 60 + Number(rest) : Infinity;
}

/** With a header it is also known where the sound begins. */
export const isLengthGuessed = (told: { format_name?: string; start_time?: string }): boolean =>
  WITHOUT_LENGTH.test(told.format_name ?? "") && !(Number(told.start_time) > 0);

function videoFacts(stream: Stream): MediaFacts["video"] {
  const format = stream.pix_fmt ?? "";
  const range =
    stream.color_range === "pc" || format.startsWith("yuvj")
      ? "full"
      : stream.color_range === "tv" && "limited";
  return {
    codec: stream.codec_name ?? "unknown",
    width: stream.width ?? 0,
    height: stream.height ?? 0,
    fps: frameRate(stream.avg_frame_rate) ?? frameRate(stream.r_frame_rate),
    pixelFormat: stream.pix_fmt ?? null,
    rotation: rotationOf(stream),
    ...(range && { colorRange: range }),
    ...((ALPHA_FORMAT.test(format) || hasAlphaTag(stream)) && { alpha: true }),
  };
}

/** Whether a WebM film was made to be transparent. Of its colours alone, all would be seen. */
export function hasAlphaTag({ tags }: Pick<Stream, "tags">): boolean {
  return Object.entries(tags).some(
    ([name, value]) => name.toLowerCase() === "alpha_mode" && value === "1",
  );
}

function audioFacts(stream: Stream): MediaFacts["audio"] {
  const sampleRate = numberIn(stream.sample_rate);
  return {
    codec: stream.codec_name ?? "unknown",
    sampleRate: sampleRate !== null && sampleRate > 0 ? sampleRate : null,
    channels: stream.channels ?? null,
  };
}

/** In degrees. */
export function rotationOf({ side_data_list, tags }: Stream): number {
  const turned = side_data_list.find((side) => side.rotation !== undefined);
  return Number(turned?.rotation ?? tags.rotate ?? 0) || 0;
}

/** From a text such as "30000/1001". */
function frameRate(text = ""): number | null {
  const [, over, under] = /^([^/]+)\/([^/]+)$/.exec(text) ?? [];
  const [a, b] = [numberIn(over) ?? 0, numberIn(under) ?? 0];
  return a > 0 && b > 0 ? thousandths(a / b) || null : null;
}

export function numberIn(text: string | undefined): number | null {
  const number = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : null;
}

/** Rounded to three decimals, which makes milliseconds of seconds. */
export function thousandths(value: number): number {
  return Math.round(value * 1000) / 1000;
}
