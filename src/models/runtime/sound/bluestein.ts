/*
 * Computes forward Fourier transforms of lengths that the power-of-two transform can't take by
 * itself. The constructor picks one of two ways: fifteen short transforms joined by hand-written
 * steps of three and five, or a convolution done with a longer transform. Both prepare their
 * tables once and reuse their work arrays on every call, so one instance must finish a transform
 * before it begins the next.
 */
import { Fft } from "./fft.ts";

const RADIX = 15;
/** Cosines and sines of a third, a fifth and two fifths of a turn. */
const SIN_THIRD = Math.sqrt(3) / 2;
const [COS_FIFTH, SIN_FIFTH] = [Math.cos((2 * Math.PI) / 5), Math.sin((2 * Math.PI) / 5)];
const [COS_FIFTHS, SIN_FIFTHS] = [Math.cos((4 * Math.PI) / 5), Math.sin((4 * Math.PI) / 5)];

/** Fifteen points are three rows of five: where each is taken from, and where it goes. */
const TAKEN = Int32Array.from(
  { length: RADIX },
  (_, at) => (5 * (at % 3) + 3 * ((at / 3) | 0)) % 15,
);
/**
 * With n = 5a + 3b taken and k = 10c + 6d given, n × k leaves 5ac + 3bd modulo 15. The threes and
 * fives thus separate fully, and no turning is needed between them. Place 7 is row 1, column 2: 10
 * + 12 = 22, so it goes to 7.
 */
const GIVEN = Int32Array.from(
  { length: RADIX },
  (_, at) => (10 * ((at / 5) | 0) + 6 * (at % 5)) % 15,
);

/** The forward transform of 15 × `stride` complex values, where `stride` is a power of two. */
export class Split15Fft {
  readonly size: number;
  #stride: number;
  #fft: Fft;
  #cos: Float64Array;
  #sin: Float64Array;
  /** Every fifteenth value lies in one column. */
  #re: Float64Array;
  #im: Float64Array;
  /**
   * Views into the two arrays above, not copies: what is transformed in a column is at once at `r
   * * stride + k` for the later steps.
   */
  #columns: { re: Float64Array; im: Float64Array }[];
  /**
   * Holds the fifteen values of a single `k`, written by `#threes` and read by `#fives` before the
   * next `k`.
   */
  #rowRe = new Float64Array(RADIX);
  #rowIm = new Float64Array(RADIX);

  constructor(stride: number) {
    this.size = RADIX * stride;
    this.#stride = stride;
    this.#fft = new Fft(stride);
    // Column r at place k turns by -2π × r × k / size. For a stride of 2, place 7 is column 3 at k
    // = 1, which turns by 3/30 of a circle.
    const angle = (at: number) =>
      (-2 * Math.PI * Math.floor(at / stride) * (at % stride)) / this.size;
    this.#cos = Float64Array.from({ length: this.size }, (_, at) => Math.cos(angle(at)));
    this.#sin = Float64Array.from({ length: this.size }, (_, at) => Math.sin(angle(at)));
    this.#re = new Float64Array(this.size);
    this.#im = new Float64Array(this.size);
    this.#columns = Array.from({ length: RADIX }, (_, r) => ({
      re: this.#re.subarray(r * stride, (r + 1) * stride),
      im: this.#im.subarray(r * stride, (r + 1) * stride),
    }));
  }

  /** In place. */
  transform(re: Float64Array, im: Float64Array) {
    const stride = this.#stride;
    // All input is copied into the columns before `#fives` writes any output, which is what lets
    // both share the caller's arrays. For a size of 30, column 3 takes places 3 and 18.
    for (let r = 0; r < RADIX; r++) {
      const column = this.#columns[r] as { re: Float64Array; im: Float64Array };
      for (let m = 0, from = r; m < stride; m++, from += RADIX) {
        column.re[m] = re[from] as number;
        column.im[m] = im[from] as number;
      }
      this.#fft.transform(column.re, column.im);
    }
    for (let k = 0; k < stride; k++) {
      this.#threes(k);
      this.#fives(k, re, im);
    }
  }

  /** Turns the columns' values at one place, and makes three rows of them. */
  #threes(k: number) {
    const stride = this.#stride;
    const re = this.#re;
    const im = this.#im;
    const cos = this.#cos;
    const sin = this.#sin;
    const rowRe = this.#rowRe;
    const rowIm = this.#rowIm;
    for (let a = 0; a < 5; a++) {
      // The three columns lie five apart, modulo 15: for a = 2 they are 6, 11 and 1. Each value is
      // turned by its own angle before they are combined.
      const i = (TAKEN[3 * a] as number) * stride + k;
      const j = (TAKEN[3 * a + 1] as number) * stride + k;
      const l = (TAKEN[3 * a + 2] as number) * stride + k;
      const x0 = (re[i] as number) * (cos[i] as number) - (im[i] as number) * (sin[i] as number);
      const y0 = (re[i] as number) * (sin[i] as number) + (im[i] as number) * (cos[i] as number);
      const x1 = (re[j] as number) * (cos[j] as number) - (im[j] as number) * (sin[j] as number);
      const y1 = (re[j] as number) * (sin[j] as number) + (im[j] as number) * (cos[j] as number);
      const x2 = (re[l] as number) * (cos[l] as number) - (im[l] as number) * (sin[l] as number);
      const y2 = (re[l] as number) * (sin[l] as number) + (im[l] as number) * (cos[l] as number);
      // The second and third outputs share a middle and differ only in the sign of this gap.
      // Multiplying the gap by -i swaps its parts, so the real output takes `gapIm` and the
      // imaginary one `gapRe`.
      const gapRe = SIN_THIRD * (x1 - x2);
      const gapIm = SIN_THIRD * (y1 - y2);
      const middleRe = x0 - (x1 + x2) / 2;
      const middleIm = y0 - (y1 + y2) / 2;
      rowRe[a] = x0 + x1 + x2;
      rowIm[a] = y0 + y1 + y2;
      rowRe[5 + a] = middleRe + gapIm;
      rowIm[5 + a] = middleIm - gapRe;
      rowRe[10 + a] = middleRe - gapIm;
      rowIm[10 + a] = middleIm + gapRe;
    }
  }

  #fives(k: number, outRe: Float64Array, outIm: Float64Array) {
    const stride = this.#stride;
    const re = this.#rowRe;
    const im = this.#rowIm;
    for (let row = 0; row < RADIX; row += 5) {
      const x0 = re[row] as number;
      const y0 = im[row] as number;
      // Sums go with the cosines and differences with the sines, as points 1 and 4, and 2 and 3,
      // lie mirrored on the circle. Outputs 1 and 4, and 2 and 3, can then share their products.
      const outerRe = (re[row + 1] as number) + (re[row + 4] as number);
      const outerIm = (im[row + 1] as number) + (im[row + 4] as number);
      const innerRe = (re[row + 2] as number) + (re[row + 3] as number);
      const innerIm = (im[row + 2] as number) + (im[row + 3] as number);
      const farRe = (re[row + 1] as number) - (re[row + 4] as number);
      const farIm = (im[row + 1] as number) - (im[row + 4] as number);
      const nearRe = (re[row + 2] as number) - (re[row + 3] as number);
      const nearIm = (im[row + 2] as number) - (im[row + 3] as number);
      const aRe = x0 + COS_FIFTH * outerRe + COS_FIFTHS * innerRe;
      const aIm = y0 + COS_FIFTH * outerIm + COS_FIFTHS * innerIm;
      const bRe = x0 + COS_FIFTHS * outerRe + COS_FIFTH * innerRe;
      const bIm = y0 + COS_FIFTHS * outerIm + COS_FIFTH * innerIm;
      const cRe = SIN_FIFTH * farRe + SIN_FIFTHS * nearRe;
      const cIm = SIN_FIFTH * farIm + SIN_FIFTHS * nearIm;
      // Two steps of two fifths make four fifths of a turn, whose sine is minus that of one fifth;
      // hence the subtraction here, where the line for `cRe` adds.
      const dRe = SIN_FIFTHS * farRe - SIN_FIFTH * nearRe;
      const dIm = SIN_FIFTHS * farIm - SIN_FIFTH * nearIm;
      // Each of the fifteen results lies `stride` apart in the output. With a stride of 2 and k =
      // 1, place 6 of the rows has 1 in `GIVEN` and goes to 3.
      const p0 = (GIVEN[row] as number) * stride + k;
      const p1 = (GIVEN[row + 1] as number) * stride + k;
      const p2 = (GIVEN[row + 2] as number) * stride + k;
      const p3 = (GIVEN[row + 3] as number) * stride + k;
      const p4 = (GIVEN[row + 4] as number) * stride + k;
      outRe[p0] = x0 + outerRe + innerRe;
      outIm[p0] = y0 + outerIm + innerIm;
      outRe[p1] = aRe + cIm;
      outIm[p1] = aIm - cRe;
      outRe[p2] = bRe + dIm;
      outIm[p2] = bIm - dRe;
      outRe[p3] = bRe - dIm;
      outIm[p3] = bIm + dRe;
      outRe[p4] = aRe - cIm;
      outIm[p4] = aIm + cRe;
    }
  }
}

/**
 * The forward transform of any number of complex values, in place and without scaling. With the two
 * arrays exchanged it is the inverse one. It does one computation at a time.
 */
export class Bluestein {
  readonly size: number;
  #transform: (re: Float64Array, im: Float64Array) => void;

  constructor(size: number) {
    this.size = size;
    const stride = size / RADIX;
    // A size of 960 gives a stride of 64 and is split. 100 gives no whole stride, and 15 gives 1,
    // which is too short for `Fft`; both take the chirp.
    if (stride >= 2 && Number.isInteger(Math.log2(stride))) {
      const split = new Split15Fft(stride);
      this.#transform = (re, im) => split.transform(re, im);
    } else {
      this.#transform = chirpTransform(size);
    }
  }

  transform(re: Float64Array, im: Float64Array) {
    this.#transform(re, im);
  }
}

/** Any length as a convolution with a chirp, which a longer transform does. */
function chirpTransform(size: number) {
  // Distances between input and output places run from -(size - 1) to size - 1. With room for all
  // 2 × size - 1 of them, the circular convolution doesn't wrap onto the results: a size of 100
  // needs 199 and gets 256.
  const fft = new Fft(2 ** Math.ceil(Math.log2(2 * size - 1)));
  // The square is reduced first: the angle of a large one would be inexact.
  const angles = Float64Array.from(
    { length: size },
    (_, n) => (-Math.PI * ((n * n) % (2 * size))) / size,
  );
  const [cos, sin] = [angles.map(Math.cos), angles.map(Math.sin)];
  const [kernelRe, kernelIm] = [new Float64Array(fft.size), new Float64Array(fft.size)];
  for (let n = 0; n < size; n++) {
    // The kernel is the same for n and -n, and negative places count from the end: in a length of
    // 8, n = 2 fills 2 and 6. The remainder keeps n = 0 at place 0.
    for (const at of [n, (fft.size - n) % fft.size]) {
      kernelRe[at] = cos[n] as number;
      kernelIm[at] = -(sin[n] as number);
    }
  }
  // Done once, as the kernel depends on the size alone.
  fft.transform(kernelRe, kernelIm);
  const [workRe, workIm] = [new Float64Array(fft.size), new Float64Array(fft.size)];

  return (re: Float64Array, im: Float64Array) => {
    // Clears what the last call left beyond `size`, which would otherwise join the convolution.
    workRe.fill(0);
    workIm.fill(0);
    workRe.set(re.subarray(0, size));
    workIm.set(im.subarray(0, size));
    multiply(workRe, workIm, cos, sin);
    fft.transform(workRe, workIm);
    multiply(workRe, workIm, kernelRe, kernelIm);
    fft.transform(workRe, workIm, true);
    // The chirp has only `size` values, so the rest of the work arrays stays unturned and is never
    // copied out.
    multiply(workRe, workIm, cos, sin);
    for (let k = 0; k < size; k++) {
      // Undoes the growth from going there and back through `fft`, not a scaling by `size`.
      re[k] = (workRe[k] as number) / fft.size;
      im[k] = (workIm[k] as number) / fft.size;
    }
  };
}

/** Multiplies as many complex values as the second ones are. */
function multiply(re: Float64Array, im: Float64Array, byRe: Float64Array, byIm: Float64Array) {
  for (let at = 0; at < byRe.length; at++) {
    // Both parts are read first, since the next line overwrites one that the other still needs.
    const [x, y] = [re[at] as number, im[at] as number];
    re[at] = x * (byRe[at] as number) - y * (byIm[at] as number);
    im[at] = x * (byIm[at] as number) + y * (byRe[at] as number);
  }
}
