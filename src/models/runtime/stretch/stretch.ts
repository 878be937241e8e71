export type StretchInput = {
  /** All of one length. */
  channels: Float32Array[];
  sampleRate: number;
  /** Above 1 plays faster. */
  rate: number;
};

/** Gives the same channels at the same rate, each with `stretchedFrames` of samples. */
export type StretchEngine = (input: StretchInput) => Promise<Float32Array[]>;

const STRETCH_EPS = 0.001;
export const STRETCH_TILE_SEC = 90;
export const STRETCH_TILE_OVERLAP_SEC = 0.5;
/** A turn of the deepest voices. More would bring the sound out of step with its picture. */
export const MOST_SHIFT_SEC = 0.012;
const COMPARED_EVERY = 5;
/** What is left out brings the sound before its time: only a clearly better place is worth more of that. */
const CLEARLY = 1.1;

export function needsStretch(rate: number): boolean {
  return Number.isFinite(rate) && rate > 0 && Math.abs(rate - 1) > STRETCH_EPS;
}

export function stretchedFrames(inputFrames: number, rate: number): number {
  return Math.max(0, Math.round(inputFrames / rate));
}

/** An engine that hands long sound to another in tiles, and joins what comes back. */
export function tiledStretch(
  impl: StretchEngine,
  tileSec = STRETCH_TILE_SEC,
  overlapSec = STRETCH_TILE_OVERLAP_SEC,
): StretchEngine {
  return async (input) => {
    const { channels, sampleRate, rate } = input;
    const frames = channels[0]?.length ?? 0;
    const tile = Math.max(1, Math.round(tileSec * sampleRate));
    const overlap = Math.max(
      0,
      Math.min(Math.round(overlapSec * sampleRate), Math.floor(tile / 4)),
    );
    if (frames <= tile + overlap) return impl(input);

    const out = channels.map(() => new Float32Array(stretchedFrames(frames, rate)));
    let madeTo = 0;
    for (let from = 0; ; ) {
      const to = Math.min(frames, from + tile);
      const made = await impl({
        ...input,
        channels: channels.map((plane) => plane.subarray(from, to)),
      });
      const at = Math.round(from / rate);
      const length = made[0]?.length ?? 0;
      const faded = from === 0 ? 0 : Math.max(0, Math.min(length, madeTo - at));
      for (const [channel, plane] of out.entries()) {
        const piece = (made[channel] ?? made[0])?.subarray(0, Math.max(0, plane.length - at));
        if (!piece) continue;
        crossfade(plane.subarray(at), piece, faded);
        plane.set(piece, at);
      }
      madeTo = at + length;
      if (to === frames) return out;
      from = to - overlap;
    }
  };
}

/** Lets the beginning of a piece, which it changes, come out of the old sound at that place. */
export function crossfade(old: Float32Array, piece: Float32Array, frames: number) {
  const faded = Math.min(frames, old.length, piece.length);
  for (let at = 0; at < faded; at++) {
    const share = (at + 1) / (faded + 1);
    piece[at] = (old[at] as number) * (1 - share) + (piece[at] as number) * share;
  }
}

/**
 * How many frames a piece has to leave out for its waves to run like those of the old sound, out of which
 * it comes: two that run against each other are a hole.
 */
export function framesToMeet(old: Float32Array[], piece: Float32Array[], most: number): number {
  const length = Math.min(old[0]?.length ?? 0, (piece[0]?.length ?? 0) - most);
  let best = 0;
  let bestLikeness = 0;
  for (let shift = 0; shift < most; shift++) {
    let product = 0;
    let power = 0;
    for (const [channel, plane] of old.entries()) {
      const other = piece[channel] as Float32Array;
      for (let at = Math.floor(length / 4); at < (length * 3) / 4; at += COMPARED_EVERY) {
        const sample = other[at + shift] as number;
        product += (plane[at] as number) * sample;
        power += sample * sample;
      }
    }
    const likeness = product / Math.sqrt(power || 1);
    if (likeness <= bestLikeness * CLEARLY) continue;
    best = shift;
    bestLikeness = likeness;
  }
  return best;
}

/** Plays faster or slower as a tape does: the pitch moves with the speed. */
export async function resampleLinear({ channels, rate }: StretchInput): Promise<Float32Array[]> {
  return channels.map((plane) => {
    const made = new Float32Array(stretchedFrames(plane.length, rate));
    for (let at = 0; at < made.length; at++) {
      const place = Math.min(plane.length - 1, at * rate);
      const whole = Math.floor(place);
      const from = plane[whole] as number;
      made[at] = from + ((plane[whole + 1] ?? from) - from) * (place - whole);
    }
    return made;
  });
}
