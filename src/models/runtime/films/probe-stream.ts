import { lengthIn, Report } from "../../../storage/media/media-facts.ts";
import { readOutput } from "../program-output.ts";
import { KnownOfFiles } from "./known-of-files.ts";

type Format = { duration?: string; start_time?: string; format_name?: string };
type Stream = { index?: number; codec_type?: string; codec_name?: string; sample_rate?: string };
type Told = { streams: Stream[]; format: Format };

const ALL = "1000000000000";
/**
 * ffprobe looks at a film's first seconds. Of a sound that begins later in a transport stream it knows
 * neither rate nor beginning. This has it read on until it does, and keep nothing of that in memory.
 */
const UNTIL_HEARD = ["-fflags", "nobuffer", "-analyzeduration", ALL, "-probesize", ALL];

/** Asks ffprobe of a sound, and again where it hasn't come to it yet. */
export async function untilHeard<Told>(
  ask: (how: string[]) => Promise<Told>,
  soundIn: (told: Told) => { sample_rate?: string } | undefined,
): Promise<Told> {
  const told = await ask([]);
  return soundIn(told)?.sample_rate === "0" ? ask(UNTIL_HEARD) : told;
}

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
  const first = ({ streams }: Told) => streams.find((one) => one.codec_type === TYPES[stream]);
  const told = await untilHeard((how) => probeAll(ffprobe, path, signal, how), first);
  const found = first(told);
  return found ? { stream: found as Found, format: told.format } : null;
}

/** What ffprobe says of all of a file's streams; none where it can't read it. */
export async function probeAll(
  ffprobe: string,
  path: string,
  signal?: AbortSignal,
  how: string[] = [],
): Promise<Told> {
  const args = ["-v", "error", "-of", "json", ...how, "-show_streams", "-show_format", path];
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
