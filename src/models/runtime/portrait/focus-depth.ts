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
  /** The depth that the given share of those points reach whose cell of the parts map counts. */
  function depthOf(counts: (cell: number) => boolean, share: number): number | null {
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
    return histogram.findIndex((count) => {
      sum += count;
      return sum >= share * all;
    });
  }

  const shows = (channel: number) => (cell: number) =>
    (parts[cell * 4 + channel] as number) >= HALF;
  return depthOf(shows(FACE), 0.5) ?? depthOf(shows(PERSON), 0.5) ?? depthOf(isMiddle, 0.75) ?? 0;
}

function isMiddle(cell: number): boolean {
  const isMid = (at: number) => at >= SIDE / 4 && at < (SIDE * 3) / 4;
  return isMid(cell % SIDE) && isMid(Math.floor(cell / SIDE));
}
