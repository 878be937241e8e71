/**
 * Reduces a sound to the largest absolute sample of each time bin. Chunks must come in order, as
 * the position and the open bin carry over between them. A sound of 1 s would make 100 bins and
 * gets 200; from 300 s on it gets 30000.
 */
const BINS_PER_SEC = 100;
const MIN_BINS = 200;
const MAX_BINS = 30_000;

export const binCount = (seconds: number) =>
  Math.min(MAX_BINS, Math.max(MIN_BINS, Math.round(seconds * BINS_PER_SEC)));

/** The loudest sample of each bin, for drawing a sound of a known length. */
export function peakReader(frames: number, sampleRate: number) {
  const bins = new Float32Array(binCount(frames / sampleRate));
  const step = frames / bins.length;
  let bin = 0;
  let read = 0;
  return {
    bins,
    push(channels: Float32Array[]) {
      const [left, right = left] = channels;
      if (!left || !right) return;
      const usable = Math.min(left.length, frames - read);
      for (let at = 0; at < usable; bin++) {
        // The last bin reaches to the last frame, whatever rounding makes of the step.
        const isLast = bin === bins.length - 1;
        const binEnd = isLast ? frames : Math.floor((bin + 1) * step);
        const end = Math.min(usable, binEnd - read);
        let peak = bins[bin] as number;
        for (; at < end; at++) {
          const l = Math.abs(left[at] as number);
          const r = Math.abs(right[at] as number);
          if (l > peak) peak = l;
          if (r > peak) peak = r;
        }
        bins[bin] = peak;
        // The chunk ended within this bin: leaving before the increment lets the next push go on
        // with it.
        if (read + at < binEnd) break;
      }
      read += left.length;
    },
  };
}
