import { needsStretch, type StretchEngine } from "../../runtime/stretch/stretch.ts";
import { type MixSegment, type Tone, toneGainAt } from "./mix-plan.ts";
import { MIX_CH, MIX_RATE, type PcmSource } from "./pcm-source.ts";
import { LEAD_SEC, PcmStream } from "./pcm-stream.ts";
import { buildReaderClusters, type ReaderCluster, type TimedSegment } from "./reader-clusters.ts";
import { EffectsRoom, SegmentPlayer } from "./segment-player.ts";

const CHUNK_SEC = 1;
const CHUNK_FRAMES = CHUNK_SEC * MIX_RATE;
/** Decoders begin a little early, since the first moments after a jump may be wrong. */
const MARGIN_SEC = 0.1;
/** While few segments sound, the next ones' decoders begin already. */
const AHEAD_SEC = 30;
const MAX_AHEAD = 8;
const SOFT_KNEE = 0.8;
const TONE_HZ = 1000;
const TONE_LEVEL = 0.22;

type Mix = {
  segs: MixSegment[];
  /** By the segments' keys. */
  sources: Map<string, PcmSource>;
  totalSec: number;
  tones: Tone[];
  stretch: StretchEngine;
  /** Gets the mix second by second, left and right taking turns, in a buffer that is used again. */
  push(chunk: Float32Array, sec: number): Promise<unknown>;
  /** Whether loud sums stay as they are. */
  raw: boolean;
};

type Voice = TimedSegment & { source: PcmSource; cluster: ReaderCluster | undefined };

/** Adds up all that sounds in a film. */
export async function mixPcm({ segs, sources, totalSec, tones, stretch, push, raw }: Mix) {
  const waiting = voicesOf(segs, sources);
  const totalFrames = Math.ceil(totalSec * MIX_RATE);
  const chunk = new Float32Array(CHUNK_FRAMES * MIX_CH);
  const room = new EffectsRoom(CHUNK_FRAMES);
  const players = new Map<Voice, SegmentPlayer>();
  const streams = new Map<ReaderCluster, PcmStream>();
  const closing: Promise<void>[] = [];
  const streamOf = ({ source, cluster, segment, rate }: Voice) => {
    const { srcFrom, srcTo } = cluster ?? { srcFrom: segment.srcStart, srcTo: segment.srcEnd };
    const margin = MARGIN_SEC + LEAD_SEC * rate;
    const open = () => new PcmStream(source, Math.max(0, srcFrom - margin), srcTo + margin);
    if (!cluster) return open();
    const stream = streams.get(cluster) ?? open();
    streams.set(cluster, stream);
    return stream;
  };

  try {
    let next = 0;
    for (let from = 0; from < totalFrames; from += CHUNK_FRAMES) {
      const frames = Math.min(CHUNK_FRAMES, totalFrames - from);
      const startSec = from / MIX_RATE;
      const endSec = startSec + frames / MIX_RATE;
      chunk.fill(0);
      for (; next < waiting.length; next++) {
        const voice = waiting[next] as Voice;
        const isNear = voice.start < endSec + AHEAD_SEC && players.size < MAX_AHEAD;
        if (voice.start >= endSec && !isNear) break;
        players.set(voice, new SegmentPlayer(voice, streamOf(voice), stretch, room));
      }
      // In the order of the film: pieces of one take share a decoder, which only moves forward.
      for (const [voice, player] of players) {
        await player.mixInto(chunk, frames, startSec, endSec);
        if (voice.end > endSec) continue;
        players.delete(voice);
        closing.push(player.close());
      }
      for (const [cluster, stream] of streams) {
        if (cluster.timelineEnd > endSec) continue;
        streams.delete(cluster);
        closing.push(stream.close());
      }
      for (const tone of tones) addTone(tone, chunk, frames, startSec);
      const sound = chunk.subarray(0, frames * MIX_CH);
      for (let at = 0; at < sound.length; at++) {
        const sample = sound[at] as number;
        if (!Number.isFinite(sample))
          sound[at] = 0; // a broken source; encoders refuse it
        else if (!raw) sound[at] = softClip(sample);
      }
      await push(sound, startSec);
    }
  } finally {
    for (const open of [...players.values(), ...streams.values()]) closing.push(open.close());
    await Promise.all(closing);
  }
}

/** Bends what is too loud, so that it stays below full scale. */
export function softClip(sample: number): number {
  const size = Math.abs(sample);
  if (size <= SOFT_KNEE) return sample;
  const room = 1 - SOFT_KNEE;
  return Math.sign(sample) * (SOFT_KNEE + room * (1 - Math.exp((SOFT_KNEE - size) / room)));
}

/** All segments that can be heard, in the order in which they begin. */
function voicesOf(segs: MixSegment[], sources: Map<string, PcmSource>): Voice[] {
  const heard = segs
    .map(timed)
    .filter(({ segment, start, end, rate }) => segment.gain > 0 && end > start && rate > 0)
    .toSorted((a, b) => a.start - b.start);
  const clusters = buildReaderClusters(heard.filter((voice) => !segNeedsPitchStretch(voice)));
  return heard.flatMap((voice) => {
    const source = sources.get(voice.segment.key);
    return source ? [{ ...voice, source, cluster: clusters.get(voice) }] : [];
  });
}

function timed(segment: MixSegment): TimedSegment {
  const { srcStart, srcEnd, timelineStart, timelineEnd } = segment;
  const length = Math.max(0, srcEnd - srcStart);
  const start = Math.max(0, timelineStart);
  const end = timelineEnd >= start ? timelineEnd : start + length;
  const given = end - start > 1e-9 ? length / (end - start) : 0;
  // Sums of seconds are off by a hair, which would cost a copy its exactness.
  const rate = Math.abs(given - 1) < 1e-9 ? 1 : given;
  // Where a take is cut, every frame has to sound once, and none between two: else there is a click.
  const [first, last] = [atFrame(start), atFrame(end)];
  const heard = { ...segment, srcStart: srcStart + (first - start) * rate };
  if (rate === 1) {
    heard.srcStart = atFrame(heard.srcStart);
    heard.srcEnd = atFrame(heard.srcStart + last - first);
  }
  return { segment: heard, start: first, end: last, rate };
}

/** The time of the frame that is nearest. */
const atFrame = (sec: number) => Math.round(sec * MIX_RATE) / MIX_RATE;

function segNeedsPitchStretch({ segment, rate }: TimedSegment): boolean {
  return needsStretch(rate) && segment.preservePitch !== false;
}

/** The phase follows the film's time, so that a beep runs on from one chunk to the next. */
function addTone(tone: Tone, chunk: Float32Array, frames: number, startSec: number) {
  const frameAt = (sec: number) => Math.round((sec - startSec) * MIX_RATE);
  const end = Math.min(frames, frameAt(tone.timelineEnd));
  for (let at = Math.max(0, frameAt(tone.timelineStart)); at < end; at++) {
    const sec = startSec + at / MIX_RATE;
    const sample = TONE_LEVEL * toneGainAt(tone, sec) * Math.sin(2 * Math.PI * TONE_HZ * sec);
    for (let side = 0; side < MIX_CH; side++) {
      const place = at * MIX_CH + side;
      chunk[place] = (chunk[place] as number) + sample;
    }
  }
}
