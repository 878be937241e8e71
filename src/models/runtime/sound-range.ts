/**
 * ffmpeg goes to a moment by the picture: where that begins late, the sound before it would be lost. Nor
 * does it find the beginning of some old films. So up to here, files are read from the start.
 */
const FIRST_SEEK_SEC = 10;
/** Without any offset, ffmpeg takes the beginning of some films' sound for that of the film. */
const FROM_START = ["-itsoffset", "0.000001"];

/**
 * Has ffmpeg print a span of a file's first sound as 32-bit floats. What begins late or pauses has
 * silence there, so that all that follows stays in step with the picture.
 */
export function soundRangeArgs(
  path: string,
  fromSec: number,
  lengthSec: number,
  channels: number,
  sampleRate: number,
): string[] {
  const { input, cut } = soundSpan(path, fromSec, lengthSec);
  return [
    ...["-v", "error", ...input, "-map", "0:a:0", "-vn", "-sn", "-dn", "-ac", String(channels)],
    ...["-af", `aresample=${sampleRate}:async=1:first_pts=0,${cut}`],
    ...["-ar", String(sampleRate), "-f", "f32le", "pipe:1"],
  ];
}

/** How ffmpeg reads a span of a file's sound: its input, and the filter that cuts the span out of that. */
export function soundSpan(path: string, fromSec: number, lengthSec: number) {
  const isSought = fromSec > FIRST_SEEK_SEC;
  const start = isSought ? 0 : fromSec;
  const [begin, end] = [start, start + lengthSec].map(plainDecimal);
  return {
    input: [...(isSought ? ["-ss", plainDecimal(fromSec)] : FROM_START), "-i", path],
    cut: `atrim=${begin}:${end},asetpts=PTS-${begin}/TB`,
  };
}

/** ffmpeg takes no exponents. */
function plainDecimal(value: number): string {
  return value.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 100 });
}
