import { split } from "../../runtime/sound/sound-channels.ts";
import {
  crossfade,
  framesToMeet,
  MOST_SHIFT_SEC,
  type StretchEngine,
} from "../../runtime/stretch/stretch.ts";
import { MIX_CH, MIX_RATE } from "./pcm-source.ts";
import { LEAD_SEC, type PcmStream, UNIT_GAIN } from "./pcm-stream.ts";

const STRETCH_WINDOW_SEC = 15;
const STRETCH_OVERLAP_SEC = 0.5;
/** How many tiles are stretched ahead. */
const STRETCH_PREFETCH = 4;
const MIN_TILE_SEC = 2;

/** A part of the segment; `outStart` and `outEnd` say which frames it plays. */
type Tile = {
  outStart: number;
  outEnd: number;
  isLast: boolean;
  stretched: Promise<Float32Array[]>;
};
type Playing = { outStart: number; outEnd: number; channels: Float32Array[] };

type Span = { srcStart: number; srcEnd: number; rate: number };

/**
 * Plays a segment at another speed and the same pitch. Its source is stretched in tiles that overlap,
 * ahead of what is heard. It only moves forward.
 */
export class StretchedSegReader {
  #stream: PcmStream;
  #stretch: StretchEngine;
  #rate: number;
  /** In the source; may lie before its beginning, where there is silence. */
  #firstSrcFrame: number;
  /** How much of what it makes lies before the segment. */
  #leadFrames: number;
  #totalSrcFrames: number;
  #totalOutFrames: number;
  #tileFrames: number;
  #overlapFrames = STRETCH_OVERLAP_SEC * MIX_RATE;
  #nextSrcStart = 0;
  /** The source's end in the last tile, which the next one begins with. */
  #inTail: Float32Array[] | null = null;
  #queue: Tile[] = [];
  #playing: Playing | null = null;
  /** What the last tile would have gone on with. */
  #outTail: Float32Array[] | null = null;
  #isFinished = false;

  constructor(stream: PcmStream, span: Span, stretch: StretchEngine) {
    const { srcStart, srcEnd, rate } = span;
    this.#stream = stream;
    this.#stretch = stretch;
    this.#rate = rate;
    const tileSec = Math.max(MIN_TILE_SEC, STRETCH_WINDOW_SEC * Math.min(1, rate));
    this.#tileFrames = Math.round(tileSec * MIX_RATE);
    // A second tile would meet the first out of phase if that began with silence.
    const leadSec = srcEnd - srcStart > tileSec ? Math.min(LEAD_SEC, srcStart / rate) : LEAD_SEC;
    this.#leadFrames = Math.round(leadSec * MIX_RATE);
    this.#firstSrcFrame = Math.round(srcStart * MIX_RATE - this.#leadFrames * rate);
    const lastSrcFrame = Math.round((srcEnd + LEAD_SEC * rate) * MIX_RATE);
    this.#totalSrcFrames = lastSrcFrame - this.#firstSrcFrame;
    this.#totalOutFrames = Math.round(this.#totalSrcFrames / rate);
  }

  /** Adds some of the segment's frames to `out`. The gains count from the first of them. */
  async mixInto(
    first: number,
    frames: number,
    out: Float32Array,
    outOffset: number,
    gainAt: (frame: number) => number,
  ) {
    const base = first + this.#leadFrames;
    const end = Math.min(base + frames, this.#totalOutFrames);
    for (let at = base; at < end; ) {
      while (!this.#isFinished && !(this.#playing && at < this.#playing.outEnd)) {
        await this.#loadNextTile();
      }
      const tile = this.#playing;
      if (!tile || at >= tile.outEnd) return;
      const until = Math.min(end, tile.outEnd);
      const [left, right = left] = tile.channels as [Float32Array, Float32Array?];
      for (at = Math.max(at, tile.outStart); at < until; at++) {
        const gain = gainAt(at - base);
        if (gain <= 0) continue;
        const place = (outOffset + at - base) * MIX_CH;
        const sample = at - tile.outStart;
        out[place] = (out[place] as number) + (left[sample] as number) * gain;
        out[place + 1] = (out[place + 1] as number) + (right[sample] as number) * gain;
      }
    }
  }

  async close() {
    this.#isFinished = true;
    this.#queue = [];
    this.#playing = null;
    await this.#stream.close();
  }

  async #loadNextTile() {
    await this.#fillQueue();
    const tile = this.#queue.shift();
    this.#isFinished = !tile || tile.isLast;
    this.#playing = null;
    if (!tile) return;
    const { outStart, isLast } = tile;
    const stretched = await tile.stretched;
    const outTail = this.#outTail ?? [];
    const shift = outTail.length && framesToMeet(outTail, stretched, MOST_SHIFT_SEC * MIX_RATE);
    const channels = stretched.map((plane) => plane.subarray(shift));
    const length = channels[0]?.length ?? 0;
    for (const [channel, tail] of outTail.entries()) {
      crossfade(tail, channels[channel] as Float32Array, tail.length);
    }
    const outEnd = Math.min(this.#totalOutFrames, outStart + length, tile.outEnd);
    this.#outTail = isLast ? null : channels.map((plane) => plane.slice(tile.outEnd - outStart));
    this.#playing = { outStart, outEnd, channels };
    await this.#fillQueue();
  }

  async #fillQueue() {
    while (this.#nextSrcStart < this.#totalSrcFrames && this.#queue.length < STRETCH_PREFETCH) {
      const rate = this.#rate;
      const start = this.#nextSrcStart;
      const isWhole = this.#totalSrcFrames <= this.#tileFrames + this.#overlapFrames;
      const end = isWhole
        ? this.#totalSrcFrames
        : Math.min(this.#totalSrcFrames, start + this.#tileFrames);
      const isLast = end === this.#totalSrcFrames;
      const channels = await this.#readSource(start, end);
      this.#inTail = isLast ? null : channels.map((plane) => plane.slice(-this.#overlapFrames));
      this.#nextSrcStart = isLast ? end : end - this.#overlapFrames;
      const stretched = this.#stretch({ channels, sampleRate: MIX_RATE, rate });
      stretched.catch(() => {}); // whoever waits for the tile hears of it
      this.#queue.push({
        outStart: Math.round(start / rate),
        outEnd: isLast ? this.#totalOutFrames : Math.round(this.#nextSrcStart / rate),
        isLast,
        stretched,
      });
    }
    if (this.#nextSrcStart >= this.#totalSrcFrames) await this.#stream.close();
  }

  /** A tile's source, of which the last tile has read the beginning. */
  async #readSource(start: number, end: number): Promise<Float32Array[]> {
    const channels = Array.from({ length: MIX_CH }, () => new Float32Array(end - start));
    for (const [channel, tail] of (this.#inTail ?? []).entries()) channels[channel]?.set(tail);
    const block = new Float32Array(MIX_RATE * MIX_CH);
    for (let at = start + (this.#inTail?.[0]?.length ?? 0); at < end; at += MIX_RATE) {
      const frames = Math.min(MIX_RATE, end - at);
      block.fill(0);
      const srcSec = (this.#firstSrcFrame + at) / MIX_RATE;
      await this.#stream.read(srcSec, frames, block, 0, UNIT_GAIN);
      split(block, frames, channels as [Float32Array, Float32Array], at - start);
    }
    return channels;
  }
}
