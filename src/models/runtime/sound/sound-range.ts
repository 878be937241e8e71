import { headOf, inPageTime, isStream } from "../films/film-entry.ts";

/**
 * ffmpeg goes to a moment by the picture: where that begins late, the sound before it would be lost. Nor
 * does it find the beginning of some old films. So up to here, files are read from the start.
 */
const FIRST_SEEK_SEC = 10;
/** Without any offset, ffmpeg takes the beginning of some films' sound for that of the film. */
const FROM_START = ["-itsoffset", "0.000001"];

/** WAV files. */
const RECORDED = /^(RIFF|RF64).{4}WAVE/s;
const CHANNELS = /fmt .{6}(.)/s;
/** ffmpeg knows what to do with as many. */
const MOST_CHANNELS = 8;

/** MP3 and AAC files that hold nothing but a sound, which so begins with them. */
const SOUND_ALONE = /^(ID3|\xff[\xe0-\xff])/;
/** Leaves out what lies before the end of what has been written. */
const ONLY_ONWARDS = ["-bsf:a", "noise=drop='if(lt(pts+d/2,ld(0)),1,0*st(0,ld(0)+d))'"];

/**
 * Browsers and others time what they record by another clock than the microphone's. What is more than 15 ms
 * off is brought back by 1 ms a second: else 100 ms would be cut out, or silent, every quarter of an hour.
 * Samples that keep their time stay as they are, also those of Ogg files, which tell it to 14 ms only.
 */
const BY_THE_PICTURES_CLOCK =
  "aresample=osf=fltp:flags=res:cutoff=1:min_comp=0.015:comp_duration=20:max_soft_comp=0.001";

/** Has ffmpeg print a span of a file's first sound as 32-bit floats. */
export async function soundRangeArgs(
  path: string,
  fromSec: number,
  lengthSec: number,
  channels: number,
  sampleRate: number,
): Promise<string[]> {
  const { input, filter, written } = await soundInPlace(path, fromSec, lengthSec, sampleRate);
  return [
    ...["-v", "error", ...input, "-ac", String(channels), "-af", filter],
    ...["-ar", String(sampleRate), ...written, "-f", "f32le", "pipe:1"],
  ];
}

/**
 * How ffmpeg reads a span of a file's first sound. What begins late or pauses has silence there, so that
 * all that follows stays in step with the picture. `written` belongs to an output of plain samples.
 */
export async function soundInPlace(
  path: string,
  fromSec: number,
  lengthSec: number,
  sampleRate?: number,
) {
  const { input, cut, endSec } = await soundSpan(path, fromSec, lengthSec);
  // Of a sound that begins hours later, ffmpeg would make all the silence before it.
  const near = `atrim=end=${plainDecimal(endSec + 1)}`;
  // Podcasts and TV recordings have parts in mono and in stereo. At each of them ffmpeg begins its filters
  // anew, and makes all the silence up to there. Only recordings need some, where their sound begins late.
  const head = await headOf(path);
  const first = SOUND_ALONE.test(head) ? [] : ["first_pts=0"];
  const steady = inStep(head, ...(sampleRate ? [sampleRate] : []), ...first);
  return {
    input: [...input, "-map", "0:a:0", "-vn", "-sn", "-dn"],
    filter: `${near},${steady},${cut}`,
    written: isStream(head) ? ONLY_ONWARDS : [],
  };
}

/**
 * Filters that fill a sound's pauses with silence, so that it keeps to the picture's time. `head` is how
 * its file begins.
 */
export function inStep(head: string, ...options: (string | number)[]): string {
  const steady = `aresample=${[...options, "async=1"].join(":")}`;
  if (!RECORDED.test(head)) return `${BY_THE_PICTURES_CLOCK},${steady}`;
  // Of very many channels the first two are the recorder's own mix.
  const channels = CHANNELS.exec(head)?.[1]?.charCodeAt(0) ?? 0;
  if (channels > MOST_CHANNELS) return `pan=stereo|c0=c0|c1=c1,${steady}`;
  if (channels <= 2) return steady;
  // Of three microphones or six, one lies in what films have for deep sounds: ffmpeg would leave it out,
  // and find it silent.
  return `${steady}:lfe_mix_level=1,aformat=channel_layouts=stereo`;
}

/**
 * How ffmpeg reads a span of a file's sound: its input, and the filter that cuts the span out of that,
 * which ends after `endSec`.
 */
export async function soundSpan(path: string, fromSec: number, lengthSec: number) {
  const isSought = fromSec > FIRST_SEEK_SEC;
  const start = isSought ? 0 : fromSec;
  const endSec = start + lengthSec;
  const [begin, end] = [start, endSec].map(plainDecimal);
  return {
    input: [
      ...(await inPageTime(path)),
      ...(isSought ? ["-ss", plainDecimal(fromSec)] : FROM_START),
      ...["-i", path],
    ],
    cut: `atrim=${begin}:${end},asetpts=PTS-${begin}/TB`,
    endSec,
  };
}

/** ffmpeg takes no exponents. */
function plainDecimal(value: number): string {
  return value.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 100 });
}
