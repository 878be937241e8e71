import { MIX_CH, MIX_RATE, type PcmPiece, type PcmSource } from "./pcm-source.ts";

const READ_BLOCK_FRAMES = 4096;
/** Effects and stretches need so much of what comes before a segment: they begin softly, or with a pop. */
export const LEAD_SEC = 0.08;

export type GainAt = (frame: number) => number;
/** Frames with this gain are added as they are. */
export const UNIT_GAIN: GainAt = () => 1;

/** The frames of a block that are heard. */
type Heard = { first: number; last: number; isUnit: boolean };

/**
 * One place of reading in a source. It only moves forward, but for the lead of a segment that follows
 * another, and holds no more than it needs.
 */
export class PcmStream {
  #pieces: AsyncGenerator<PcmPiece, void>;
  /** Asked for ahead of its use, since a source takes a while to begin. */
  #first: Promise<IteratorResult<PcmPiece, void>> | null;
  #held: PcmPiece[] = [];
  #isDone = false;
  #blockGains = new Float32Array(READ_BLOCK_FRAMES);

  constructor(source: PcmSource, fromSec: number, toSec: number) {
    this.#pieces = source(fromSec, toSec);
    this.#first = this.#pieces.next();
    this.#first.catch(() => {}); // whoever reads it hears of it
  }

  async close() {
    this.#isDone = true;
    this.#held = [];
    await this.#pieces.return();
  }

  /** Adds a span of the source to `out`, from frame `outOffset` on. The gains count from its start. */
  async read(
    srcSec: number,
    frames: number,
    out: Float32Array,
    outOffset: number,
    gainAt: GainAt,
    sourceRate = 1,
  ) {
    const place = srcSec * MIX_RATE;
    const whole = Math.round(place);
    const isExact = sourceRate === 1 && Math.abs(place - whole) < 1e-6;
    const first = isExact ? whole : place;
    const lead = LEAD_SEC * MIX_RATE * sourceRate;
    for (let done = 0; done < frames; done += READ_BLOCK_FRAMES) {
      const heard = this.#hear(gainAt, done, Math.min(READ_BLOCK_FRAMES, frames - done));
      if (!heard) continue;
      const from = first + done * sourceRate;
      const keep = Math.floor(from + heard.first * sourceRate);
      const last = Math.floor(from + heard.last * sourceRate) + (isExact ? 0 : 1);
      if (this.#end() <= last) await this.#holdTo(last, keep - lead);
      this.#dropBefore(keep - lead);
      if (isExact) this.#copy(from, heard, out, outOffset + done);
      else this.#interpolate(from, sourceRate, heard, out, outOffset + done);
    }
  }

  #hear(gainAt: GainAt, from: number, count: number): Heard | null {
    const gains = this.#blockGains;
    if (gainAt === UNIT_GAIN) return { first: 0, last: count - 1, isUnit: true };
    let first = -1;
    let last = -1;
    let isUnit = true;
    for (let at = 0; at < count; at++) {
      const gain = gainAt(from + at);
      gains[at] = gain;
      if (gain !== 1) isUnit = false;
      if (gain <= 0) continue;
      if (first < 0) first = at;
      last = at;
    }
    return first < 0 ? null : { first, last, isUnit };
  }

  #end(): number {
    const last = this.#held.at(-1);
    return last ? last.start + last.frames : -Infinity;
  }

  async #holdTo(index: number, keep: number) {
    while (!this.#isDone && this.#end() <= index) {
      const next = await (this.#first ?? this.#pieces.next());
      this.#first = null;
      if (next.done) this.#isDone = true;
      else this.#held.push(next.value);
      this.#dropBefore(keep);
    }
  }

  #dropBefore(keep: number) {
    const needed = this.#held.findIndex(({ start, frames }) => start + frames > keep);
    if (needed !== 0) this.#held.splice(0, needed < 0 ? this.#held.length - 1 : needed);
  }

  #copy(from: number, { first, last, isUnit }: Heard, out: Float32Array, outOffset: number) {
    const gains = this.#blockGains;
    for (const { data, start, frames, channels } of this.#held) {
      const end = Math.min(last + 1, start + frames - from);
      let at = Math.max(first, start - from);
      let sample = (from + at - start) * channels;
      let place = (outOffset + at) * MIX_CH;
      for (; at < end; at++, sample += channels, place += MIX_CH) {
        const gain = isUnit ? 1 : (gains[at] as number);
        if (gain <= 0) continue;
        const right = data[sample + channels - 1] as number;
        out[place] = (out[place] as number) + (data[sample] as number) * gain;
        out[place + 1] = (out[place + 1] as number) + right * gain;
      }
    }
  }

  /** Draws a straight line between neighbouring samples. */
  #interpolate(from: number, rate: number, heard: Heard, out: Float32Array, outOffset: number) {
    const held = this.#held;
    let index = 0;
    for (let at = heard.first; at <= heard.last; at++) {
      const gain = heard.isUnit ? 1 : (this.#blockGains[at] as number);
      const source = from + at * rate;
      const whole = Math.floor(source);
      let piece = held[index];
      while (piece && whole >= piece.start + piece.frames) piece = held[++index];
      if (!piece) return;
      if (gain <= 0 || whole < piece.start) continue;
      const part = source - whole;
      const sample = (whole - piece.start) * piece.channels;
      const isLast = whole + 1 === piece.start + piece.frames;
      const after = isLast ? held[index + 1] : piece;
      const next = isLast ? 0 : sample + piece.channels;
      for (let side = 0; side < MIX_CH; side++) {
        const channel = side * (piece.channels - 1);
        const x = piece.data[sample + channel] as number;
        const y = after ? (after.data[next + channel] as number) : x;
        const place = (outOffset + at) * MIX_CH + side;
        out[place] = (out[place] as number) + (x + (y - x) * part) * gain;
      }
    }
  }
}
