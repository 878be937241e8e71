const MIN_CAPACITY = 65_536;

/** A line of samples without an end, of which one stretch is held. Around it all is silent. */
export class SampleLine {
  #samples: Float32Array;
  #from = 0;
  #length = 0;

  /** It grows where more samples are held than there is room for. */
  constructor(room = 0) {
    this.#samples = new Float32Array(room);
  }

  /** The place after the last sample. */
  get end(): number {
    return this.#from + this.#length;
  }

  append(samples: Float32Array) {
    this.#reserve(this.#length + samples.length);
    this.#samples.set(samples, this.#length);
    this.#length += samples.length;
  }

  /** Adds samples times their weights to what is there. */
  add(at: number, samples: Float32Array, weights: Float32Array) {
    const length = Math.max(this.#length, at + samples.length - this.#from);
    this.#reserve(length);
    this.#length = length;
    const held = this.#samples;
    for (let i = 0, place = at - this.#from; i < samples.length; i++, place++) {
      held[place] = (held[place] as number) + (samples[i] as number) * (weights[i] as number);
    }
  }

  at(place: number): number {
    const at = place - this.#from;
    return at >= 0 && at < this.#length ? (this.#samples[at] as number) : 0;
  }

  /** A copy of one stretch. */
  read(from: number, to: number): Float32Array {
    const samples = new Float32Array(to - from);
    const first = Math.max(from, this.#from);
    const last = Math.min(to, this.end);
    if (first < last) {
      samples.set(this.#samples.subarray(first - this.#from, last - this.#from), first - from);
    }
    return samples;
  }

  dropBefore(at: number) {
    const dropped = Math.min(this.#length, at - this.#from);
    if (dropped <= 0) return;
    this.#samples.copyWithin(0, dropped, this.#length);
    this.#samples.fill(0, this.#length - dropped, this.#length);
    this.#from += dropped;
    this.#length -= dropped;
  }

  #reserve(length: number) {
    if (length <= this.#samples.length) return;
    const grown = new Float32Array(Math.max(length, 2 * this.#samples.length, MIN_CAPACITY));
    grown.set(this.#samples.subarray(0, this.#length));
    this.#samples = grown;
  }
}
