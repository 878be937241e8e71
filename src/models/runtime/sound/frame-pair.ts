/*
 * Reads and writes two real signals through one complex transform. One frame's samples go in as
 * the real part, the other's as the imaginary part, and symmetry about bin 0 tells their spectra
 * apart again. Both directions share the scratch arrays `#re` and `#im` and overwrite `frames` in
 * place, so what one direction needs must be filled in before it is called.
 */
import { Bluestein } from "./bluestein.ts";

type Frame = { samples: Float64Array; re: Float64Array; im: Float64Array };

/** Two frames of a sound and their spectra: one transform does both at once. */
export class FramePair {
  readonly frames: readonly [Frame, Frame];
  #size: number;
  #transform: Bluestein;
  #re: Float64Array;
  #im: Float64Array;

  /** `size` is even. */
  constructor(size: number) {
    this.#size = size;
    this.#transform = new Bluestein(size);
    this.#re = new Float64Array(size);
    this.#im = new Float64Array(size);
    const bins = size / 2 + 1;
    const frame = () => ({
      samples: new Float64Array(size),
      re: new Float64Array(bins),
      im: new Float64Array(bins),
    });
    this.frames = [frame(), frame()];
  }

  /** From samples to spectra. */
  forward() {
    const [a, b] = this.frames;
    const [re, im] = [this.#re, this.#im];
    re.set(a.samples);
    im.set(b.samples);
    this.#transform.transform(re, im);
    for (let k = 0; k < a.re.length; k++) {
      // Bin 0 mirrors itself: `size - 0` would lie past the end.
      const mirror = k === 0 ? 0 : this.#size - k;
      const [x, y] = [re[k] as number, im[k] as number];
      const [mirrorX, mirrorY] = [re[mirror] as number, im[mirror] as number];
      a.re[k] = (x + mirrorX) / 2;
      a.im[k] = (y - mirrorY) / 2;
      b.re[k] = (y + mirrorY) / 2;
      b.im[k] = (mirrorX - x) / 2;
    }
  }

  /** From spectra to samples times `size`. */
  inverse() {
    const [a, b] = this.frames;
    const [re, im] = [this.#re, this.#im];
    const last = this.#size / 2;
    // At these two bins `mirror` equals `k`, so both writes below must agree.
    a.im[0] = a.im[last] = b.im[0] = b.im[last] = 0;
    for (let k = 0; k <= last; k++) {
      const [x, y] = [a.re[k] as number, a.im[k] as number];
      const [otherX, otherY] = [b.re[k] as number, b.im[k] as number];
      const mirror = k === 0 ? 0 : this.#size - k;
      re[mirror] = x + otherY;
      im[mirror] = otherX - y;
      re[k] = x - otherY;
      im[k] = otherX + y;
    }
    // Swapping real and imaginary parts makes the forward transform run backwards, unscaled.
    this.#transform.transform(im, re);
    a.samples.set(re);
    b.samples.set(im);
  }
}
