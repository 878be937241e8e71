import { readOutput } from "../program-output.ts";

type Format = { duration?: string; start_time?: string; format_name?: string };
type Told = { streams: { sample_rate?: string }[]; format: Format };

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

/** What ffprobe says of a file's first stream of a kind, and of the file; null without such a stream. */
export async function probeStream<Stream>(
  ffprobe: string,
  path: string,
  stream: "v:0" | "a:0",
  entries: string,
  signal?: AbortSignal,
): Promise<{ stream: Stream; format: Format } | null> {
  const told = await untilHeard(
    (how) =>
      ask(ffprobe, [...how, "-select_streams", stream, "-show_entries", entries, path], signal),
    ({ streams }) => streams[0],
  );
  const [first] = told.streams;
  return first ? { stream: first as Stream, format: told.format } : null;
}

async function ask(ffprobe: string, args: string[], signal?: AbortSignal): Promise<Told> {
  const pieces: Buffer[] = [];
  const fault = await readOutput(
    ffprobe,
    ["-v", "error", "-of", "json", ...args],
    (piece) => pieces.push(piece),
    signal,
  ).catch((error) => {
    signal?.throwIfAborted();
    return String(error); // it isn't installed
  });
  const nothing = { streams: [], format: {} };
  return fault === null ? { ...nothing, ...JSON.parse(Buffer.concat(pieces).toString()) } : nothing;
}
