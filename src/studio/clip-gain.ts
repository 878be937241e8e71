export const VOLUME_DB_MIN = -60;
export const VOLUME_DB_MAX = 20;
/** The fade at a cut inside continuous sound. */
export const SPLICE_FADE_SEC = 0.03;

const LOG_FADE_K = 3;
const LOG_FADE_DENOM = Math.exp(LOG_FADE_K) - 1;

export type FadeCurve = "smooth" | "linear" | "log";

type SegmentFade = {
  audioFadeInSec?: number;
  audioFadeOutSec?: number;
  audioFadeCurve?: FadeCurve;
};

export function dbToGain(db: number): number {
  return db <= VOLUME_DB_MIN ? 0 : 10 ** (db / 20);
}

/** The gain at a part of a fade, both from 0 to 1. */
export function fadeShape(part: number, curve: FadeCurve = "smooth"): number {
  const x = Math.min(1, Math.max(0, part));
  if (curve === "linear") return x;
  if (curve === "log") return (Math.exp(LOG_FADE_K * x) - 1) / LOG_FADE_DENOM;
  return x * x * (3 - 2 * x);
}

/**
 * The gain of a segment at the seconds since its start, or nothing where no fade applies. It runs for
 * every sample of an export.
 */
export function segmentFadeFn(
  fade: SegmentFade,
  lenSec: number,
  headSpliced: boolean,
  tailSpliced: boolean,
): ((sec: number) => number) | undefined {
  const { audioFadeInSec: inSec = 0, audioFadeOutSec: outSec = 0, audioFadeCurve: curve } = fade;
  if (!inSec && !outSec && !headSpliced && !tailSpliced) return undefined;
  const spliceSec = Math.min(SPLICE_FADE_SEC, lenSec / 2);
  const spliceIn = headSpliced && spliceSec > 0;
  const spliceOut = tailSpliced && spliceSec > 0;

  return (sec) => {
    let gain = 1;
    if (inSec) gain *= fadeShape(sec / inSec, curve);
    if (outSec) gain *= fadeShape((lenSec - sec) / outSec, curve);
    if (spliceIn) gain *= fadeShape(sec / spliceSec);
    if (spliceOut) gain *= fadeShape((lenSec - sec) / spliceSec);
    return gain;
  };
}
