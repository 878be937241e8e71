/**
 * Sums the squares of the samples in hops of 0.2 seconds, whatever the size of the blocks pushed,
 * and works out the level when asked. Two neighbouring hops make a window of 0.4 seconds, and
 * quiet windows are left out in two passes, so that pauses don't lower the result.
 */
const HOP_SEC = 0.2;
const ABS_GATE_DB = -55;
const REL_GATE_DB = 10;

/** How loud a sound in mono is on average where there is something to hear, without weighing frequencies. */
export function levelMeter(sampleRate: number) {
  const hop = Math.max(1, Math.round(HOP_SEC * sampleRate));
  const hops: number[] = [];
  let samples = 0;
  let total = 0;
  let current = 0;

  return {
    push(mono: Float32Array) {
      for (let at = 0; at < mono.length; ) {
        // Stops at the hop's end: at 44,100 Hz, after 10,000 samples, 7640 are still missing from
        // the second hop of 8820.
        const end = Math.min(mono.length, at + hop - (samples % hop));
        samples += end - at;
        let sum = 0;
        for (; at < end; at++) sum += (mono[at] as number) ** 2;
        total += sum;
        current += sum;
        if (samples % hop !== 0) continue;
        hops.push(current);
        current = 0;
      }
    },

    /** Null where there is nothing to hear. */
    db(): number | null {
      if (samples === 0) return null;
      const powers = hops.slice(1).map((sum, at) => (sum + (hops[at] as number)) / (2 * hop));
      // Shorter than two hops, the sound counts as one window.
      if (powers.length === 0) powers.push(total / samples);
      const heard = powers.filter((power) => dbOf(power) > ABS_GATE_DB);
      if (heard.length === 0) return null;
      const gateDb = dbOf(mean(heard)) - REL_GATE_DB;
      const levelDb = dbOf(mean(heard.filter((power) => dbOf(power) > gateDb)));
      return Math.round(levelDb * 10) / 10;
    },
  };
}

const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
/**
 * The floor turns digital silence into -120 dB instead of minus infinity.
 */
const dbOf = (power: number) => 10 * Math.log10(Math.max(power, 1e-12));
