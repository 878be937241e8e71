import { DFN3 } from "./denoise-model.ts";

const Q = 9.265;
const HZ = 24.7 * Q;

const erbOf = (hz: number) => Q * Math.log(1 + hz / HZ);
const hzOf = (erb: number) => HZ * (Math.exp(erb / Q) - 1);

/** How many bins each band has. The bands are about as wide as those in which people hear. */
export function erbWidths(
  sampleRate: number = DFN3.sampleRate,
  fftSize: number = DFN3.fftSize,
  bands: number = DFN3.erbBands,
  minBins: number = DFN3.minErbFreqs,
): number[] {
  const binHz = sampleRate / fftSize;
  const step = erbOf(sampleRate / 2) / bands;
  const widths: number[] = [];
  let edge = 0;
  let owed = 0;
  for (let band = 1; band <= bands; band++) {
    const next = Math.round(hzOf(band * step) / binHz);
    const width = next - edge - owed;
    owed = Math.max(0, minBins - width);
    widths.push(width + owed);
    edge = next;
  }
  const all = widths.reduce((sum, width) => sum + width, 0);
  // The last band has the bin at half the sample rate too.
  const excess = Math.max(0, all + 1 - (fftSize / 2 + 1));
  widths[bands - 1] = (widths[bands - 1] as number) + 1 - excess;
  return widths;
}
