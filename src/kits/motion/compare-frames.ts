const CHANGED_BY = 8;
const REPEAT = { mean: 0.75, changed: 0.0005 };
const CUT = { mean: 26, changed: 0.55 };
const LIT_ABOVE = 12;
const BLACK_SHARE = 0.005;

/** How a frame differs from an earlier one. */
export type Step = {
  /** The mean difference of a pixel, from 0 to 255. */
  mean: number;
  /** The share of pixels that have changed so that it shows. */
  changed: number;
  isRepeat: boolean;
  /** As large as a cut. */
  isCut: boolean;
  /** The later frame is as good as black. */
  isBlack: boolean;
};

/** Four bytes a pixel, the last of them its alpha. The order of the colours doesn't matter. */
export function compareFrames(earlier: Uint8Array, later: Uint8Array): Step {
  let sum = 0;
  let changedPixels = 0;
  let lit = 0;
  for (let at = 0; at < later.length; at += 4) {
    const first = later[at] as number;
    const second = later[at + 1] as number;
    const third = later[at + 2] as number;
    const colours =
      Math.abs(first - (earlier[at] as number)) +
      Math.abs(second - (earlier[at + 1] as number)) +
      Math.abs(third - (earlier[at + 2] as number));
    const alpha = Math.abs((later[at + 3] as number) - (earlier[at + 3] as number));
    const difference = Math.max(colours / 3, alpha);
    sum += difference;
    if (difference >= CHANGED_BY) changedPixels++;
    if (first > LIT_ABOVE || second > LIT_ABOVE || third > LIT_ABOVE) lit++;
  }
  const pixels = later.length / 4;
  const mean = sum / pixels;
  const changed = changedPixels / pixels;
  return {
    mean,
    changed,
    isRepeat: mean < REPEAT.mean && changed < REPEAT.changed,
    isCut: mean >= CUT.mean && changed >= CUT.changed,
    isBlack: lit < BLACK_SHARE * pixels,
  };
}
