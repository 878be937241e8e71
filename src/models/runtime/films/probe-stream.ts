import { lengthIn, Report } from "../../../storage/media/media-facts.ts";
import { readOutput } from "../program-output.ts";
import { KnownOfFiles } from "./known-of-files.ts";

type Format = { duration?: string; start_time?: string; format_name?: string };
type Stream = { index?: number; codec_type?: string; codec_name?: string };
type Told = { streams: Stream[]; format: Format };

const TYPES = { "v:0": "video", "a:0": "audio" };

/** One job wants to know many things of a film, and to start ffprobe takes longer than its look. */
const known = new KnownOfFiles<Told>();

/** What ffprobe says of a file's first stream of a kind, and of the file; null without such a stream. */
export async function probeStream<Found>(
  ffprobe: string,
  path: string,
  stream: keyof typeof TYPES,
  signal?: AbortSignal,
): Promise<{ stream: Found; format: Format } | null> {
  const { streams, format } = await probeAll(ffprobe, path, signal);
  const found = streams.find((one) => one.codec_type === TYPES[stream]);
  return found ? { stream: found as Found, format } : null;
}

/** What ffprobe says of all of a file's streams; none where it can't read it. */
export async function probeAll(ffprobe: string, path: string, signal?: AbortSignal): Promise<Told> {
  const args = ["-v", "error", "-of", "json", "-show_streams", "-show_format", path];
  try {
    return await known.find(path, args.join(" "), (stop) => ask(ffprobe, args, stop), signal);
  } catch {
    signal?.throwIfAborted();
    return { streams: [], format: {} };
  }
}

async function ask(ffprobe: string, args: string[], signal: AbortSignal): Promise<Told> {
  const pieces: Buffer[] = [];
  const fault = await readOutput(ffprobe, args, (piece) => pieces.push(piece), signal);
  if (fault !== null) throw new Error(fault);
  const told = { streams: [], format: {}, ...JSON.parse(Buffer.concat(pieces).toString()) };
  const seconds = lengthIn(Report.parse(told));
  return seconds === null ? told : { ...told, format: { ...told.format, duration: `${seconds}` } };
}
