type Stage = { length: number; cos: Float64Array; sin: Float64Array };
type Samples = Float64Array | Float32Array;

/** The Fourier transform of `size` complex values, a power of two. Neither way divides by it. */
export class Fft {
  readonly size: number;
  /** For each place, the one with its bits in reverse. */
  #mirrored: Uint32Array;
  #stages: Stage[] = [];

  constructor(size: number) {
    if (size < 2 || !isPowerOfTwo(size)) {
      throw new Error("the transform size must be a power of two");
    }
    this.size = size;
    const bits = Math.log2(size);
    this.#mirrored = new Uint32Array(size);
    for (let a = 1; a < size; a++) {
      this.#mirrored[a] = ((this.#mirrored[a >> 1] as number) >> 1) | ((a & 1) << (bits - 1));
    }
    for (let length = 8; length <= size; length *= 2) {
      this.#stages.push({ length, ...turns(length, length / 2) });
    }
  }

  /** In place. */
  transform(re: Samples, im: Samples, inverse = false) {
    for (let a = 0; a < this.size; a++) {
      const b = this.#mirrored[a] as number;
      if (a >= b) continue;
      swap(re, a, b);
      swap(im, a, b);
    }
    for (let a = 0; a < this.size; a += 2)
      butterfly(re, im, a, a + 1, at(re, a + 1), at(im, a + 1));
    const sign = inverse ? 1 : -1;
    for (let a = 0; a + 3 < this.size; a += 4) {
      butterfly(re, im, a, a + 2, at(re, a + 2), at(im, a + 2));
      butterfly(re, im, a + 1, a + 3, -sign * at(im, a + 3), sign * at(re, a + 3));
    }
    for (const { length, cos, sin } of this.#stages) {
      const half = length / 2;
      for (let start = 0; start < this.size; start += length) {
        for (let k = 0; k < half; k++) {
          const a = start + k;
          const b = a + half;
          const turnRe = at(cos, k);
          const turnIm = sign * at(sin, k);
          const byRe = at(re, b) * turnRe - at(im, b) * turnIm;
          const byIm = at(re, b) * turnIm + at(im, b) * turnRe;
          butterfly(re, im, a, b, byRe, byIm);
        }
      }
    }
  }
}

/**
 * The transform of `size` real values to the `size / 2 + 1` bins from zero to half the sample rate,
 * by way of a complex one of half the size. It does one computation at a time.
 */
export class RealFft {
  readonly size: number;
  #half: Fft;
  #cos: Float64Array;
  #sin: Float64Array;
  #re: Float64Array;
  #im: Float64Array;

  constructor(size: number) {
    if (size < 4 || !isPowerOfTwo(size)) {
      throw new Error("the transform size must be a power of two >= 4");
    }
    this.size = size;
    this.#half = new Fft(size / 2);
    const { cos, sin } = turns(size, size / 4 + 1);
    this.#cos = cos;
    this.#sin = sin;
    this.#re = new Float64Array(size / 2);
    this.#im = new Float64Array(size / 2);
  }

  forward(input: Samples, outRe: Samples, outIm: Samples) {
    const re = this.#re;
    const im = this.#im;
    const last = re.length;
    for (let k = 0; k < last; k++) {
      re[k] = at(input, 2 * k);
      im[k] = at(input, 2 * k + 1);
    }
    this.#half.transform(re, im);
    outRe[0] = at(re, 0) + at(im, 0);
    outRe[last] = at(re, 0) - at(im, 0);
    outIm[0] = outIm[last] = 0;
    for (let k = 1; k <= last / 2; k++) {
      const mirror = last - k;
      const evenRe = (at(re, k) + at(re, mirror)) / 2;
      const evenIm = (at(im, k) - at(im, mirror)) / 2;
      const oddRe = (at(im, k) + at(im, mirror)) / 2;
      const oddIm = (at(re, mirror) - at(re, k)) / 2;
      const turnedRe = oddRe * at(this.#cos, k) + oddIm * at(this.#sin, k);
      const turnedIm = oddIm * at(this.#cos, k) - oddRe * at(this.#sin, k);
      outRe[k] = evenRe + turnedRe;
      outIm[k] = evenIm + turnedIm;
      outRe[mirror] = evenRe - turnedRe;
      outIm[mirror] = turnedIm - evenIm;
    }
  }

  /** Gives the signal times `size`. */
  inverse(inRe: Samples, inIm: Samples, out: Samples) {
    const re = this.#re;
    const im = this.#im;
    const last = re.length;
    re[0] = at(inRe, 0) + at(inRe, last);
    im[0] = at(inRe, 0) - at(inRe, last);
    for (let k = 1; k <= last / 2; k++) {
      const mirror = last - k;
      const sumRe = at(inRe, k) + at(inRe, mirror);
      const sumIm = at(inIm, k) - at(inIm, mirror);
      const gapRe = at(inRe, k) - at(inRe, mirror);
      const gapIm = at(inIm, k) + at(inIm, mirror);
      const turnedRe = gapRe * at(this.#cos, k) - gapIm * at(this.#sin, k);
      const turnedIm = gapRe * at(this.#sin, k) + gapIm * at(this.#cos, k);
      re[k] = sumRe - turnedIm;
      im[k] = sumIm + turnedRe;
      re[mirror] = sumRe + turnedIm;
      im[mirror] = turnedRe - sumIm;
    }
    this.#half.transform(re, im, true);
    for (let k = 0; k < last; k++) {
      out[2 * k] = at(re, k);
      out[2 * k + 1] = at(im, k);
    }
  }
}

const isPowerOfTwo = (size: number) => Number.isInteger(Math.log2(size));

/** Steps around the circle that has `length` of them. */
function turns(length: number, count: number) {
  const angles = Float64Array.from({ length: count }, (_, k) => (2 * Math.PI * k) / length);
  return { cos: angles.map(Math.cos), sin: angles.map(Math.sin) };
}

/** For places that are known to be there. */
const at = (values: Samples, place: number) => values[place] as number;

function swap(values: Samples, a: number, b: number) {
  const kept = at(values, a);
  values[a] = at(values, b);
  values[b] = kept;
}

/** The sum goes to place `a` and the difference to `b`, of what is at `a` and the given value. */
function butterfly(re: Samples, im: Samples, a: number, b: number, byRe: number, byIm: number) {
  const fromRe = at(re, a);
  const fromIm = at(im, a);
  re[a] = fromRe + byRe;
  im[a] = fromIm + byIm;
  re[b] = fromRe - byRe;
  im[b] = fromIm - byIm;
}
