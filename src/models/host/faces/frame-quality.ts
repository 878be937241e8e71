/*
 * Judges small frames by numbers from 0 to 1, without any model. `measureFrameQuality` turns a
 * picture into brightness values and derives sharpness, exposure and stability from them. The
 * caller hands the `luma` and `motion` of one result to the next call, so frames have to come in
 * order. `geometryQuality` then adds where the subject is, if faces and covered cells were read.
 */
import type { FrameQuality, GeometryReading } from "../../../core/answers/scans.ts";
import { GRID_H, GRID_W } from "../../../studio/safe-zone.ts";
import type { Picture } from "../../runtime/picture-size.ts";

/** Where a frame's pixels were in the one before, in pixels. */
export type Motion = { dx: number; dy: number };
export type Measured = {
  sharpness: number;
  exposure: number;
  stability: number;
  /** The brightness of each pixel, from 0 to 1. */
  luma: Float32Array;
  motion: Motion | null;
};
type Reading = Pick<GeometryReading, "occ" | "face">;

const REACH = 3;
/**
 * Has to be at least `REACH`, or a shifted place would fall outside the earlier frame or into a
 * neighbouring row.
 */
const MARGIN = 4;
const [DARKEST, BRIGHTEST] = [0.025, 0.975];
const DIM = 0.18;

const clamp = (value: number) => Math.min(1, Math.max(0, value));

/** How sharp, well lit and steady a small frame is, next to the one before. */
export function measureFrameQuality(
  { data, width, height }: Picture,
  previous: Float32Array | null,
  previousMotion: Motion | null,
): Measured {
  const luma = new Float32Array(width * height);
  for (let at = 0; at < luma.length; at++) {
    const [red, green, blue] = [data[at * 4], data[at * 4 + 1], data[at * 4 + 2]] as number[];
    luma[at] =
      (0.2126 * (red as number) + 0.7152 * (green as number) + 0.0722 * (blue as number)) / 255;
  }
  const measured = {
    sharpness: sharpnessOf(luma, width, height),
    exposure: exposureOf(luma),
    luma,
  };
  // The first frame, or one with another number of pixels, has nothing to be compared with and
  // counts as steady.
  if (previous?.length !== luma.length) return { ...measured, stability: 1, motion: null };
  const { motion, error } = findMotion(luma, previous, width, height);
  return { ...measured, stability: frameStabilityScore(motion, previousMotion, error), motion };
}

function sharpnessOf(luma: Float32Array, width: number, height: number): number {
  let [sum, squares, count] = [0, 0, 0];
  const at = (place: number) => luma[place] as number;
  for (let y = 1; y < height - 1; y++) {
    for (let x = 1; x < width - 1; x++) {
      const place = y * width + x;
      const around = at(place - 1) + at(place + 1) + at(place - width) + at(place + width);
      // The difference between a pixel and its four neighbours is 0 on even areas and large at
      // edges; the outermost pixels are skipped as they lack neighbours.
      const edge = around - 4 * at(place);
      sum += edge;
      squares += edge * edge;
      count++;
    }
  }
  // A spread of 0.012 or less counts as no sharpness, 0.092 gives 0.5, and 0.172 or more gives 1.
  return clamp((Math.sqrt(varianceOf(sum, squares, count)) - 0.012) / 0.16);
}

function exposureOf(luma: Float32Array): number {
  let [sum, squares, clipped] = [0, 0, 0];
  for (const value of luma) {
    sum += value;
    squares += value * value;
    if (value < DARKEST || value > BRIGHTEST) clipped++;
  }
  const mean = sum / luma.length;
  const contrast = clamp(Math.sqrt(varianceOf(sum, squares, luma.length)) / 0.16);
  const centre = clamp(Math.min(mean, 1 - mean) / DIM);
  // Clipped pixels weigh heavily: if a tenth of them are nearly black or white, that costs 0.15.
  return clamp(0.58 * centre + 0.42 * contrast - (1.5 * clipped) / luma.length);
}

/**
 * Rounding can push the difference just below 0, and its root would then be NaN.
 */
const varianceOf = (sum: number, squares: number, count: number) =>
  count > 0 ? Math.max(0, squares / count - (sum / count) ** 2) : 0;

/** Of shifts that fit as well, the first one. */
function findMotion(luma: Float32Array, previous: Float32Array, width: number, height: number) {
  let motion: Motion = { dx: -REACH, dy: -REACH };
  let error = Number.POSITIVE_INFINITY;
  for (let dy = -REACH; dy <= REACH; dy++) {
    for (let dx = -REACH; dx <= REACH; dx++) {
      let [sum, count] = [0, 0];
      for (let y = MARGIN; y < height - MARGIN; y += 2) {
        for (let x = MARGIN; x < width - MARGIN; x += 2) {
          const before = previous[(y + dy) * width + x + dx] as number;
          sum += Math.abs((luma[y * width + x] as number) - before);
          count++;
        }
      }
      // A side of 8 pixels or fewer leaves nothing to sample; each mean is then 0 and the first
      // shift is returned.
      const mean = count > 0 ? sum / count : 0;
      if (mean < error) {
        error = mean;
        motion = { dx, dy };
      }
    }
  }
  return { motion, error };
}

/** A camera that moves on as before is steadier than one that jerks. */
export function frameStabilityScore(
  { dx, dy }: Motion,
  previous: Motion | null,
  error: number,
): number {
  // Shifts up to 0.75 pixels cost nothing; one of 2 pixels gives exp(−0.5), about 0.61.
  const translation = Math.exp(-Math.max(0, Math.hypot(dx, dy) - 0.75) / 2.5);
  const consistency = previous
    ? Math.exp(-Math.hypot(dx - previous.dx, dy - previous.dy) / 1.5)
    : translation;
  // A mean difference up to 0.2 is forgiven, and one of 0.45 takes off a fifth.
  const likeness = 1 - 0.8 * Math.max(0, error - 0.2);
  // `clamp` lets NaN through, so an error that is no number ends as 0 here.
  return clamp((0.68 * consistency + 0.32 * translation) * likeness) || 0;
}

export function geometryQuality(
  timeSec: number,
  { sharpness, exposure, stability }: Measured,
  reading: Reading | null,
): FrameQuality {
  const quality = { timeSec, sharpness, exposure, stability };
  if (!reading) return quality;
  // A face counts as full presence; without one, covering 12% of the cells is enough for it.
  const occupied = reading.occ.reduce((sum, value) => sum + value, 0) / (GRID_W * GRID_H);
  const subjectCenteredness = horizontalSubjectCenteredness(reading.occ, reading.face);
  return {
    ...quality,
    subjectPresence: reading.face ? 1 : clamp(occupied / 0.12),
    ...(subjectCenteredness !== null && { subjectCenteredness }),
  };
}

/** 1 for a subject in the middle, and 0 for one near the left or right edge. */
export function horizontalSubjectCenteredness(
  occ: ArrayLike<number>,
  face: Reading["face"],
): number | null {
  let [sum, weighted] = [0, 0];
  for (let cell = 0; cell < GRID_W * GRID_H; cell++) {
    const value = occ[cell] ?? 0;
    sum += value;
    weighted += (value * ((cell % GRID_W) + 0.5)) / GRID_W;
  }
  if (sum <= 0 && !face) return null;
  const centre = sum > 0 ? weighted / sum : (face?.x ?? 0) + (face?.w ?? 0) / 2;
  // The score reaches 0 at 0.38 from the middle, so at 0.12 and 0.88 of the width; a centre at
  // 0.25 gets about 0.34.
  return clamp(1 - Math.abs(centre - 0.5) / 0.38);
}
