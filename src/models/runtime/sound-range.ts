/** Some films can't be sought in so early, and ffmpeg would go on where it has stopped to probe them. */
const FIRST_SEEK_SEC = 1;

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
  return [
    ...["-v", "error", ...spanArgs(path, fromSec, lengthSec)],
    ...["-map", "0:a:0", "-vn", "-sn", "-dn", "-ac", String(channels)],
    ...["-af", `aresample=${sampleRate}:async=1:first_pts=0`],
    ...["-ar", String(sampleRate), "-f", "f32le", "pipe:1"],
  ];
}

/** Has ffmpeg read only a span of a file. */
export function spanArgs(path: string, fromSec: number, lengthSec: number): string[] {
  const seek = ["-ss", plainDecimal(fromSec)];
  const input = fromSec < FIRST_SEEK_SEC ? ["-i", path, ...seek] : [...seek, "-i", path];
  return [...input, "-t", plainDecimal(lengthSec)];
}

/** ffmpeg takes no exponents. */
function plainDecimal(value: number): string {
  return value.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 100 });
}
