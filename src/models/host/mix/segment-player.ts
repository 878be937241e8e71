/*
 * Adds single segments of a film to the mixer's chunk, each at its place and with its gain. Sound
 * comes either straight from a shared stream or through a stretching reader of the segment's own.
 * Without effects it is added to the chunk as it is read; otherwise it passes through the common
 * room first and gets its gain afterwards. Since the room's buffers are used by one player after
 * another, each call has to be awaited before the next, and chunks have to come in the order of
 * the film.
 */
import { split } from "../../runtime/sound/sound-channels.ts";
import type { StretchEngine } from "../../runtime/stretch/stretch.ts";
import { isAudioFxActive } from "./audio-fx.ts";
import { ClipDspProcessor } from "./clip-effects.ts";
import { MIX_CH, MIX_RATE } from "./pcm-source.ts";
import { type GainAt, LEAD_SEC, type PcmStream, UNIT_GAIN } from "./pcm-stream.ts";
import type { ReaderCluster, TimedSegment } from "./reader-clusters.ts";
import { StretchedSegReader } from "./stretched-segment.ts";

/**
 * 3,840 frames at 48 kHz.
 */
const LEAD_FRAMES = Math.round(LEAD_SEC * MIX_RATE);

/** Where the segments of one mix, in turn, go through their effects. */
export class EffectsRoom {
  readonly sound: Float32Array;
  readonly sides: readonly [Float32Array, Float32Array];

  /**
   * Must hold the longest span put through effects at once, be it a chunk or the lead.
   */
  constructor(frames: number) {
    this.sound = new Float32Array(frames * MIX_CH);
    this.sides = [new Float32Array(frames), new Float32Array(frames)];
  }
}

/** Plays one segment into the mix, chunk by chunk. */
export class SegmentPlayer {
  #timed: TimedSegment;
  #stream: PcmStream;
  #stretched: StretchedSegReader | null;
  #effects: ClipDspProcessor | null;
  #room: EffectsRoom;
  #isSettled = false;

  /** A segment that shares its stream with others, a cluster, keeps neither pitch nor stream. */
  constructor(
    timed: TimedSegment & { cluster: ReaderCluster | undefined },
    stream: PcmStream,
    stretch: StretchEngine,
    room: EffectsRoom,
  ) {
    const { segment, rate, cluster } = timed;
    this.#timed = timed;
    this.#stream = stream;
    // A cluster's stream is closed by the mixer, which hands it to several players. Any other
    // stream is reached only through this reader, so closing the player has to close the reader.
    this.#stretched = cluster
      ? null
      : new StretchedSegReader(stream, { ...segment, rate }, stretch);
    this.#effects = isAudioFxActive(segment.audioFx)
      ? new ClipDspProcessor(segment.audioFx, MIX_RATE)
      : null;
    this.#room = room;
  }

  async mixInto(chunk: Float32Array, chunkFrames: number, startSec: number, endSec: number) {
    const { segment, start, end } = this.#timed;
    const fromSec = Math.max(startSec, start);
    // For a chunk from second 2 to 3 and a segment from 2.5 to 2.75, the offset is 24,000 and the
    // length 12,000 frames.
    const offset = Math.round((fromSec - startSec) * MIX_RATE);
    const length = Math.round((Math.min(endSec, end) - fromSec) * MIX_RATE);
    const frames = Math.min(chunkFrames - offset, length);
    // Players are made ahead of time, so a segment may not have begun yet. Then nothing is read.
    if (frames <= 0) return;
    const localSec = fromSec - start;
    const { gain, fadeAt } = segment;
    // The stream recognises this very function and skips its gain loop, so another one that
    // returns 1 would not do as well.
    const steady = gain === 1 ? UNIT_GAIN : () => gain;
    const gainAt = fadeAt ? (at: number) => gain * fadeAt(localSec + at / MIX_RATE) : steady;
    if (!this.#effects) {
      await this.#read(localSec, frames, chunk, offset, gainAt);
      return;
    }
    // They hear what comes before: from silence a compressor would let a cut in loud sound pop.
    if (!this.#isSettled) await this.#affect(this.#effects, -LEAD_SEC, LEAD_FRAMES);
    this.#isSettled = true;
    await this.#affect(this.#effects, localSec, frames);
    // Gain and fades come after the effects, which therefore hear the segment at its full level
    // throughout.
    addSides(this.#room.sides, frames, chunk, offset, gainAt);
  }

  /** Puts a stretch of the segment through its effects. */
  async #affect(effects: ClipDspProcessor, sec: number, frames: number) {
    const { sound, sides } = this.#room;
    // Reading adds to what is there, so the sound of the previous span has to go first.
    sound.fill(0);
    await this.#read(sec, frames, sound, 0, UNIT_GAIN);
    split(sound, frames, sides);
    effects.process(...sides, 0, frames);
  }

  async #read(sec: number, frames: number, out: Float32Array, offset: number, gainAt: GainAt) {
    const { segment, rate } = this.#timed;
    if (this.#stretched) {
      const base = Math.round(sec * MIX_RATE);
      await this.#stretched.mixInto(base, frames, out, offset, gainAt);
    } else {
      // For the lead the seconds are negative: at rate 2, a segment from source second 10 is read
      // from 9.84. The mixer opens its streams early enough for that.
      const srcSec = Math.min(segment.srcEnd, segment.srcStart + sec * rate);
      await this.#stream.read(srcSec, frames, out, offset, gainAt, rate);
    }
  }

  async close() {
    await this.#stretched?.close();
  }
}

function addSides(
  [left, right]: readonly [Float32Array, Float32Array],
  frames: number,
  out: Float32Array,
  offset: number,
  gainAt: GainAt,
) {
  for (let at = 0, place = offset * MIX_CH; at < frames; at++, place += MIX_CH) {
    const gain = gainAt(at);
    if (gain <= 0) continue;
    out[place] = (out[place] as number) + (left[at] as number) * gain;
    out[place + 1] = (out[place + 1] as number) + (right[at] as number) * gain;
  }
}
