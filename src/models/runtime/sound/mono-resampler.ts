import { MonoMixer } from "./mono.ts";

const PHASES = 1024;
const LOBES = 16;

/**
 * Turns a stream of blocks into mono at another rate, well enough to be heard. `push` gives what is
 * ready, `flush` the rest. N samples become N × toRate / fromRate, rounded up, without a delay.
 */
export function monoResampler(fromRate: number, toRate: number) {
  const mixer = new MonoMixer();
  if (fromRate === toRate) {
    return {
      push: (channels: Float32Array[]) =>
        channels.length === 1 ? mixer.mix(channels).slice() : mixer.mix(channels),
      flush: () => new Float32Array(0),
    };
  }
  const step = fromRate / toRate;
  const placeOf = (sample: number) => (sample * fromRate) / toRate;
  const cutoff = Math.min(1, toRate / fromRate);
  const half = Math.ceil(LOBES / cutoff);
  const width = 2 * half;
  const taps = tapTable(cutoff, half);
  let held = new Float32Array(0);
  let heldFrom = 0;
  let made = 0;

  /** All samples that lie at least `reach` before the end of what has come. */
  function emit(reach: number): Float32Array {
    const until = heldFrom + held.length - reach;
    const out = new Float32Array(Math.max(0, Math.ceil(until / step) - made + 1));
    let count = 0;
    for (; placeOf(made) < until; made++) {
      const place = placeOf(made);
      const whole = Math.floor(place);
      const row = Math.round((place - whole) * PHASES) * width;
      const first = whole - half + 1 - heldFrom;
      const to = Math.min(width, held.length - first);
      let sum = 0;
      for (let tap = Math.max(0, -first); tap < to; tap++) {
        sum += (held[first + tap] as number) * (taps[row + tap] as number);
      }
      out[count++] = sum;
    }
    const past = Math.floor(placeOf(made)) - half + 1 - heldFrom;
    if (past > 0) {
      held = held.slice(past);
      heldFrom += past;
    }
    return out.subarray(0, count);
  }

  return {
    push(channels: Float32Array[]): Float32Array {
      const mono = mixer.mix(channels);
      const joined = new Float32Array(held.length + mono.length);
      joined.set(held);
      joined.set(mono, held.length);
      held = joined;
      return emit(half);
    },
    flush: () => emit(0),
  };
}

/** For each place between two samples, how much each neighbour counts: a windowed sinc. */
function tapTable(cutoff: number, half: number): Float64Array {
  const width = 2 * half;
  const table = new Float64Array((PHASES + 1) * width);
  for (let phase = 0; phase <= PHASES; phase++) {
    const row = table.subarray(phase * width, (phase + 1) * width);
    let sum = 0;
    for (let tap = 0; tap < width; tap++) {
      const t = phase / PHASES - (tap - half + 1);
      if (Math.abs(t) >= half) continue;
      const x = Math.PI * cutoff * t;
      const sinc = Math.abs(x) < 1e-9 ? 1 : Math.sin(x) / x;
      row[tap] = sinc * (0.5 + 0.5 * Math.cos((Math.PI * t) / half));
      sum += row[tap] as number;
    }
    for (let tap = 0; tap < width; tap++) row[tap] = (row[tap] as number) / sum;
  }
  return table;
}
