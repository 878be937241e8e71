import { giveBack } from "../../runtime/give-back.ts";
import { SampleLine } from "../../runtime/sound/sample-line.ts";

/** No more samples are handed on at once. */
const BLEND_BLOCK = 192_000;

type Chunks = { size: number; hop: number; count: number };

/** The sound is cleaned in parts that are about as long as each other and none longer than `limit`. */
export function chunksOf(total: number, limit: number, overlap: number): Chunks {
  if (total <= limit) return { size: total, hop: total, count: 1 };
  const count = Math.max(2, Math.ceil((total - overlap) / (limit - overlap)));
  const size = Math.max(overlap + 1, Math.ceil((total + overlap * (count - 1)) / count));
  return { size, hop: size - overlap, count };
}

type Needs = {
  /** How many samples come out, however many go in. */
  total: number;
  limit: number;
  overlap: number;
  /** The cleaned sound of a part that begins at sample `from`. */
  wetOf(dry: Float32Array, from: number): Promise<Float32Array>;
  /** Gets what is ready: the cleaned sound, and as much of the sound as it was. */
  emit(wet: Float32Array, dry: Float32Array): Promise<void>;
  progress(fraction: number): void;
};

/**
 * Cleans a sound while it comes. Parts fade into each other where they overlap, and each is cleaned
 * while the next one comes.
 */
export function cleanVoicePass({ total, limit, overlap, wetOf, emit, progress }: Needs) {
  const { size, hop, count } = chunksOf(total, limit, overlap);
  const dry = new SampleLine(2 * size);
  let begun = 0;
  let done = 0;
  let written = 0;
  let cleaning: Promise<Float32Array> | undefined;
  /** The end of the last part, which the next one fades into. */
  let tail = new Float32Array(0);

  async function begin() {
    const from = begun * hop;
    const next = wetOf(dry.read(from, Math.min(total, from + size)), from);
    next.catch(() => {}); // whoever ends the last part hears of it
    begun++;
    const last = cleaning;
    cleaning = next;
    if (last) await end(await last);
  }

  async function end(wet: Float32Array) {
    const faded = Math.min(tail.length, wet.length);
    for (let i = 0; i < faded; i++) {
      // Both have the same voice, so their shares add up to one: else it would be louder here.
      const share = Math.sin((Math.PI / 2) * (i / Math.max(faded - 1, 1))) ** 2;
      wet[i] = (tail[i] as number) * (1 - share) + (wet[i] as number) * share;
    }
    done++;
    const until = done === count ? wet.length : wet.length - overlap;
    tail = wet.slice(until);
    for (let at = 0; at < until; at += BLEND_BLOCK) {
      const ready = wet.subarray(at, Math.min(until, at + BLEND_BLOCK));
      const before = dry.read(written, written + ready.length);
      await emit(ready, before);
      giveBack(before);
      written += ready.length;
    }
    giveBack(wet);
    dry.dropBefore(Math.min(written, begun * hop));
    progress(done / count);
  }

  return {
    async push(samples: Float32Array) {
      dry.append(samples.subarray(0, Math.max(0, total - dry.end)));
      while (begun < count && dry.end >= Math.min(total, begun * hop + size)) await begin();
    },
    /** What hasn't come is silent. */
    async finish() {
      while (begun < count) await begin();
      if (cleaning) await end(await cleaning);
    },
  };
}
