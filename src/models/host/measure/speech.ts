import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { SpeechExtract } from "../../../core/answers/scans.ts";
import type { SpeechRange } from "../../../core/payloads/scans.ts";
import { zeroOf } from "../../runtime/films/film-entry.ts";
import { monoInPlace } from "../../runtime/sound/mono-sound.ts";
import { run, timeLeft } from "./run-program.ts";

/** When a file's time and its first sound begin, in seconds; null without a sound. */
type Starts = { audioStart: number | null; fileStart: number };

const MIN_LENGTH_SEC = 0.1;
/** Longer than any recording. */
const ENDLESS_SEC = 10_000_000;
/** Sounds that begin this little later are meant to begin with the film. */
const SAME_TIME_SEC = 0.02;

/** A film's sound as a small file; null where there is none. The file lies in `folder` meanwhile. */
export async function speech(
  path: string,
  range: SpeechRange,
  folder: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<SpeechExtract | null> {
  const left = timeLeft(timeoutMs);
  const found = await streams(path, left(), signal);
  if (found.audioStart === null) return null;
  const file = join(folder, `speech-${randomUUID()}.m4a`);
  // Whoever hears the extract counts its samples: where the sound pauses, there must be silence.
  const offset = speechOffset(range, found);
  const end = range ? Math.max(range.start + MIN_LENGTH_SEC, range.end) : ENDLESS_SEC;
  if (end <= offset) return null;
  const { input, mono } = await monoInPlace("ffmpeg", path, offset, end - offset, signal);
  const sound = [...mono, "-c:a", "aac", "-b:a", "48k"];
  const packed = ["-movflags", "+faststart", file];
  const quietly = ["-hide_banner", "-v", "error", "-y"];
  await run("ffmpeg", [...quietly, ...input, ...sound, ...packed], { timeoutMs: left(), signal });
  // Of a range without sound ffmpeg makes a file without a stream.
  const made = await streams(file, left(), signal);
  if (made.audioStart === null) return null;
  return { bytes: await readFile(file), offset, mime: "audio/mp4" };
}

async function streams(path: string, timeoutMs: number, signal: AbortSignal): Promise<Starts> {
  const entries = ["-show_entries", "stream=start_time:format=start_time"];
  const args = ["-v", "error", "-select_streams", "a:0", ...entries, "-of", "json", path];
  const { stdout } = await run("ffprobe", args, { timeoutMs, signal });
  const { streams = [], format } = JSON.parse(stdout.toString());
  const [sound] = streams;
  const audioStart = sound ? Math.max(0, Number(sound.start_time) || 0) : null;
  return { audioStart, fileStart: await zeroOf(path, format) };
}

/** The extract begins with the first sample there is, which may come later than the range. */
export function speechOffset(range: SpeechRange, { audioStart, fileStart }: Starts): number {
  const late = (audioStart ?? 0) - fileStart;
  const offset = Math.abs(late) > SAME_TIME_SEC ? late : 0;
  return range ? Math.max(range.start, offset) : offset;
}
