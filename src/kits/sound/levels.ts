import type { FileFacts } from "../../models/runtime/films/probe-file.ts";
import { soundInPlace } from "../../models/runtime/sound/sound-range.ts";
import { run } from "../../storage/media/run-program.ts";
import { type CutSound, parseCutSound, thinCurve } from "./cut-sound.ts";

/** The most silences, and stretches of speech, that an agent is told of at once. */
export const MAX_LISTED = 300;
const CURVE_POINTS = 60;

type Span = [from: number, to: number];

/** Has ffmpeg listen to a stretch of a file's sound through such filters as `SOUND_FILTERS`. */
export async function listen(
  ffmpeg: string,
  path: string,
  { from, to }: { from: number; to: number },
  filters: string,
  signal?: AbortSignal,
): Promise<CutSound> {
  const { input, filter } = await soundInPlace(path, from, to - from);
  const listened = ["-af", `${filter},${filters}`, "-f", "null", "-"];
  const args = ["-hide_banner", "-nostats", ...input, ...listened];
  return parseCutSound(await run(ffmpeg, args, { signal }), from);
}

/** Measures a stretch of a file's sound. All times are the file's own, in seconds. */
export async function levels(
  ffmpeg: string,
  path: string,
  from: number,
  to: number,
  quietDb: number,
  leastQuietSec: number,
  { channels = 0, signal }: { channels?: number | undefined; signal?: AbortSignal } = {},
) {
  // Films play a sound in mono on both sides, which makes it 3 LU louder. Of more channels they play a mix:
  // ffmpeg can't even measure them where a file doesn't say which speaker each is for.
  const played = channels > 2 ? "aformat=channel_layouts=stereo," : "";
  const loudness = `${played}ebur128=peak=true:dualmono=true`;
  // Nobody hears the constant offset that cheap microphones have.
  const silences = `highpass=f=20,silencedetect=noise=${quietDb}dB:d=${leastQuietSec}`;
  const read = await listen(ffmpeg, path, { from, to }, `${loudness},${silences}`, signal);
  const quiet = read.silences.map((one): Span => [one.from, one.to]);
  const { onlySide } = read;
  const sideNote = `Only its ${onlySide} side has sound in this range, and it is heard so in the film, in one ear. Where that isn't meant, as with a microphone, mix both sides into one with ffmpeg, import that file and use it instead.`;
  return {
    integratedLufs: read.integratedLufs,
    loudnessRangeLu: read.rangeLu,
    truePeakDb: read.truePeakDb,
    ...(onlySide && { sideNote }),
    quiet: quiet.slice(0, MAX_LISTED),
    ...(quiet.length > MAX_LISTED && { quietTotal: quiet.length }),
    loudnessEverySecond: thinCurve(read.shortTerm, CURVE_POINTS),
  };
}

/** What an agent has to know of a file with more sounds than films play. */
export function unheardTracks({ soundTracks }: Pick<FileFacts, "soundTracks">) {
  if (soundTracks < 2) return {};
  const soundNote = `Only the first of its ${soundTracks} sound tracks is heard, here and in the film. Where the others have voices that are missing, mix all into one with ffmpeg, import that file and use it instead.`;
  return { soundTracks, soundNote };
}
