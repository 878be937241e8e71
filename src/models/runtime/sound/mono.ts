/** What was heard before counts less with each sample: half of it after about half a second. */
const REMEMBERED = 0.99997;
const LIKENESS = 0.8;
/** Less than this tells nothing. */
const LEAST_POWER = 0.01;
/** Sounds that have nothing in common may begin in opposite directions, too. */
const SURE_SAMPLES = 2400;

/**
 * Mixes a stream of blocks of one or two channels into one. A microphone with a balanced cable, in a
 * camera's stereo socket, is recorded upside down on the right: the sum of both would be silence.
 */
export class MonoMixer {
  /** Whether right is left upside down, as far as it has been heard. */
  isTurned = false;
  #product = 0;
  #power = 0;
  /** For how many samples right has been like left upside down. */
  #opposed = 0;

  /** A single channel is given as it is, not copied. */
  mix([left = new Float32Array(0), right]: Float32Array[]): Float32Array {
    if (!right) return left;
    const mono = new Float32Array(left.length);
    let [product, power, isTurned] = [this.#product, this.#power, this.isTurned];
    let opposed = this.#opposed;
    for (let at = 0; at < mono.length; at++) {
      const [l, r] = [left[at] as number, right[at] as number];
      product = product * REMEMBERED + l * r;
      power = power * REMEMBERED + (l * l + r * r) / 2;
      if (product > LEAST_POWER) isTurned = false;
      opposed = -product > LIKENESS * power + LEAST_POWER ? opposed + 1 : 0;
      if (opposed > SURE_SAMPLES) isTurned = true;
      mono[at] = (isTurned ? l - r : l + r) / 2;
    }
    [this.#product, this.#power, this.isTurned] = [product, power, isTurned];
    this.#opposed = opposed;
    return mono;
  }
}

/**
 * Turns a stream of blocks into mono at another rate, cheaply: a line is drawn between neighbouring
 * samples. It has no low-pass, so it suits measuring; what is heard goes through `monoResampler`.
 */
export function monoAtRate(
  fromRate: number,
  toRate: number,
): (channels: Float32Array[]) => Float32Array {
  const ratio = fromRate / toRate;
  /** Where the next sample lies in the next block; before its beginning is the last one's end. */
  let position = 0;
  let last = 0;
  const mixer = new MonoMixer();
  return (channels) => {
    const mono = mixer.mix(channels);
    const { length } = mono;
    if (ratio === 1 || length === 0) return mono;
    const made = new Float32Array(Math.max(0, Math.ceil((length - 1 - position) / ratio)));
    for (let k = 0; k < made.length; k++) {
      const place = position + k * ratio;
      const at = Math.floor(place);
      const from = at < 0 ? last : (mono[at] as number);
      const to = mono[Math.min(length - 1, at + 1)] as number;
      made[k] = from + (to - from) * (place - at);
    }
    position += made.length * ratio - length;
    last = mono[length - 1] as number;
    return made;
  };
}
