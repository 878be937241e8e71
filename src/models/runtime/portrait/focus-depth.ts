import { PORTRAIT_PARTS_SIZE as SIDE } from "./look.ts";

/** Channels of the parts map. */
const FACE = 1;
const PERSON = 3;
const HALF = 128;
/** What covers less of the picture may be a mistake. */
const LEAST_SHARE = 0.002;

/**
 * The depth that stays sharp: that of the faces, of the people where no face is seen, or of what
 * stands in front in the middle of the picture.
 */
export function focusDepth(
  depth: Uint8Array,
  width: number,
  height: number,
  parts: Uint8Array,
): number {
  /**
   * How near those points are whose cell of the parts map counts, between two shares of them from the
   * farthest on. Of several people, the one in the middle would be another in every frame: this is a mean.
   */
  function depthOf(counts: (cell: number) => boolean, from: number, to: number): number | null {
    const histogram = new Uint32Array(256);
    let all = 0;
    for (let y = 0, at = 0; y < height; y++) {
      const row = Math.floor(((y + 0.5) * SIDE) / height) * SIDE;
      for (let x = 0; x < width; x++, at++) {
        if (!counts(row + Math.floor(((x + 0.5) * SIDE) / width))) continue;
        const level = depth[at] as number;
        histogram[level] = (histogram[level] as number) + 1;
        all++;
      }
    }
    if (all < LEAST_SHARE * depth.length) return null;
    let sum = 0;
    let farther = 0;
    for (const [level, count] of histogram.entries()) {
      const nearer = farther + count;
      sum += level * Math.max(0, Math.min(nearer, to * all) - Math.max(farther, from * all));
      farther = nearer;
    }
    return Math.round(sum / ((to - from) * all));
  }

  const shows = (channel: number) => (cell: number) =>
    (parts[cell * 4 + channel] as number) >= HALF;
  return (
    depthOf(shows(FACE), 0.25, 0.75) ??
    depthOf(shows(PERSON), 0.25, 0.75) ??
    depthOf(isMiddle, 0.5, 1) ??
    0
  );
}

function isMiddle(cell: number): boolean {
  const isMid = (at: number) => at >= SIDE / 4 && at < (SIDE * 3) / 4;
  return isMid(cell % SIDE) && isMid(Math.floor(cell / SIDE));
}
