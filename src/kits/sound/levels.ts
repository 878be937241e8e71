import { soundSpan } from "../../models/runtime/sound/sound-range.ts";
import { run } from "../../storage/media/run-program.ts";
import { parseCutSound, thinCurve } from "./cut-sound.ts";

/** The most silences, and stretches of speech, that an agent is told of at once. */
export const MAX_LISTED = 300;
const CURVE_POINTS = 60;

type Span = [from: number, to: number];

/** Measures a stretch of a file's sound. All times are the file's own, in seconds. */
export async function levels(
  ffmpeg: string,
  path: string,
  from: number,
  to: number,
  quietDb: number,
  leastQuietSec: number,
  signal?: AbortSignal,
) {
  const { input, cut, endSec } = await soundSpan(path, from, to - from);
  const measured = `ebur128=peak=true,silencedetect=noise=${quietDb}dB:d=${leastQuietSec}`;
  // What begins late or pauses has silence there, but not the hours that may lie behind the stretch.
  const inPlace = `atrim=end=${(endSec + 1).toFixed(3)},aresample=async=1:first_pts=0`;
  const sound = ["-map", "0:a:0", "-vn", "-af", [inPlace, cut, measured].join()];
  const args = ["-hide_banner", "-nostats", ...input, ...sound, "-f", "null", "-"];
  const read = parseCutSound(await run(ffmpeg, args, { signal }), from);
  const quiet = read.silences.map((one): Span => [one.from, one.to]);
  return {
    integratedLufs: read.integratedLufs,
    loudnessRangeLu: read.rangeLu,
    truePeakDb: read.truePeakDb,
    quiet: quiet.slice(0, MAX_LISTED),
    ...(quiet.length > MAX_LISTED && { quietTotal: quiet.length }),
    loudnessEverySecond: thinCurve(read.shortTerm, CURVE_POINTS),
  };
}
