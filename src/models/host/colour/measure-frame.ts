/*
 * Reduces an RGBA frame to numbers: levels, clipping, saturation, colour cast, brightness and a
 * palette. `measureFrame` goes over every point once and counts levels in four histograms, from
 * which the means, percentiles and clipped shares are then derived. Luminance and palette come
 * from a thinner grid of samples, since clustering every point would cost far more. Regions take
 * the same sampling path, but their mean is taken over all their points.
 */
import { dominantColors, hexOf, type Rgb, type Swatch } from "./dominant-colours.ts";

/** In shares of the frame. */
export type Region = { x: number; y: number; w: number; h: number; label?: string };
/** The mean, and the levels below which 5, 50 and 95 % of the points lie. */
export type ChannelStats = { mean: number; p5: number; p50: number; p95: number };
type Area = { left: number; top: number; right: number; bottom: number };
type Sampled = {
  /** How bright it looks, from 0 to 1. */
  luminance: number;
  palette: Swatch[];
};
export type RegionStats = Sampled & {
  label?: string;
  box: { x: number; y: number; w: number; h: number };
  mean: Rgb;
  hex: string;
  luma: number;
};
export type FrameStats = Sampled & {
  r: ChannelStats;
  g: ChannelStats;
  b: ChannelStats;
  luma: ChannelStats;
  /** The darkest and the brightest level, but for one point in a hundred. */
  lumaRange: [number, number];
  /** Shares of the points that are too bright or too dark to show anything. */
  clipped: { highlights: number; shadows: number; r: number; g: number; b: number };
  /**
   * The mean gap between the highest and the lowest channel, from 0 for grey to 255.
   */
  saturation: number;
  /** How far grey points are from grey, in red and in blue; null where hardly any are there. */
  neutralCast: { r: number; b: number; share: number } | null;
  regions?: RegionStats[];
};

const SAMPLES = 4096;
/**
 * All three limits are inclusive: a luma of 250 counts as a highlight, one of 5 as a shadow, and a
 * channel is full from 254.
 */
const [HIGHLIGHT, SHADOW, FULL] = [250, 5, 254];
const NEUTRAL = { minLuma: 48, maxLuma: 208, maxChroma: 48, minShare: 0.01 };

/**
 * Undoes the sRGB curve, so that light can be averaged: level 128 is only 0.216 of full light.
 */
const LINEAR = Float64Array.from({ length: 256 }, (_, level) => {
  const value = level / 255;
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
});

export const lumaOf = (red: number, green: number, blue: number) =>
  0.2126 * red + 0.7152 * green + 0.0722 * blue;

/** Says in numbers what colours an RGBA frame has, and each of its regions. */
export function measureFrame(
  data: Uint8Array,
  width: number,
  height: number,
  regions: readonly Region[] = [],
): FrameStats {
  const points = width * height;
  const levels = Array.from({ length: 4 }, () => new Uint32Array(256));
  const [reds, greens, blues, lumas] = levels as [
    Uint32Array,
    Uint32Array,
    Uint32Array,
    Uint32Array,
  ];
  let chromas = 0;
  const neutral = { count: 0, red: 0, blue: 0 };
  for (let at = 0; at < points * 4; at += 4) {
    const red = data[at] as number;
    const green = data[at + 1] as number;
    const blue = data[at + 2] as number;
    const luma = lumaOf(red, green, blue);
    const chroma = Math.max(red, green, blue) - Math.min(red, green, blue);
    count(reds, red);
    count(greens, green);
    count(blues, blue);
    // The weights add up to 1, so the rounded luma stays within 0 to 255 and fits the histogram.
    count(lumas, Math.round(luma));
    chromas += chroma;
    // Only nearly grey points of middling brightness tell of a cast. This must stay the last step
    // of the loop, since it skips the rest for all others.
    if (luma < NEUTRAL.minLuma || luma > NEUTRAL.maxLuma || chroma > NEUTRAL.maxChroma) continue;
    neutral.count++;
    // Measured against green: 140, 130, 120 adds 10 to red and -10 to blue, which is a warm cast.
    neutral.red += red - green;
    neutral.blue += blue - green;
  }

  // An empty frame gives 0 here, not NaN.
  const share = (part: number) => rounded(part / Math.max(1, points), 4);
  const from = (all: Uint32Array, level: number) => share(sum(all.subarray(level)));
  const stats = (all: Uint32Array, mean: number): ChannelStats => ({
    mean: rounded(mean, 1),
    p5: percentile(all, points, 0.05),
    p50: percentile(all, points, 0.5),
    p95: percentile(all, points, 0.95),
  });
  // The histograms hold every point, so these means are exact. Luma is a weighted sum, so the luma
  // of the means is also the mean of the unrounded lumas.
  const mean = [reds, greens, blues].map(
    (all) => all.reduce((total, times, level) => total + times * level, 0) / Math.max(1, points),
  ) as Rgb;
  // The first condition matters for an empty frame, where 0 >= 0 would hold and the cast would be
  // divided by zero. A frame of 4096 points needs 41 neutral ones.
  const isNeutral = neutral.count > 0 && neutral.count >= points * NEUTRAL.minShare;
  return {
    r: stats(reds, mean[0]),
    g: stats(greens, mean[1]),
    b: stats(blues, mean[2]),
    luma: stats(lumas, lumaOf(...mean)),
    lumaRange: [percentile(lumas, points, 0.01), percentile(lumas, points, 0.99)],
    clipped: {
      highlights: from(lumas, HIGHLIGHT),
      shadows: share(sum(lumas.subarray(0, SHADOW + 1))),
      r: from(reds, FULL),
      g: from(greens, FULL),
      b: from(blues, FULL),
    },
    saturation: rounded(chromas / Math.max(1, points), 1),
    neutralCast: isNeutral
      ? {
          r: rounded(neutral.red / neutral.count, 1),
          b: rounded(neutral.blue / neutral.count, 1),
          share: share(neutral.count),
        }
      : null,
    ...sampled(data, width, { left: 0, top: 0, right: width, bottom: height }),
    ...(regions.length > 0 && {
      regions: regions.map((region) => measureRegion(data, width, height, region)),
    }),
  };
}

function measureRegion(
  data: Uint8Array,
  width: number,
  height: number,
  { label, x, y, w, h }: Region,
): RegionStats {
  const [left, right] = pointsIn(x, w, width);
  const [top, bottom] = pointsIn(y, h, height);
  const area = { left, top, right, bottom };
  const mean = meanIn(data, width, area);
  return {
    ...(label && { label }),
    box: { x, y, w, h },
    mean: mean.map((value) => rounded(value, 1)) as Rgb,
    hex: hexOf(mean),
    luma: rounded(lumaOf(...mean), 1),
    ...sampled(data, width, area),
  };
}

/** From which point up to which one, however narrow the region is. */
function pointsIn(start: number, part: number, length: number): [from: number, to: number] {
  const place = (share: number) => Math.min(1, Math.max(0, share)) * length;
  const from = Math.floor(place(start));
  // Rounds outwards and takes at least one point: on 80 points, a start of 0.75 and a part of 0.25
  // give 60 to 80, and a start of 0.1 with no width gives 8 to 9. A start of 1 or more leaves the
  // range empty.
  return [from, Math.min(length, Math.max(from + 1, Math.ceil(place(start + part))))];
}

function sampled(data: Uint8Array, width: number, area: Area): Sampled {
  const points = (area.right - area.left) * (area.bottom - area.top);
  // Rounded up, to stay near SAMPLES: 1280 by 720 gives sqrt(225) = 15, and so 85 * 48 = 4080
  // samples.
  const step = Math.max(1, Math.ceil(Math.sqrt(points / SAMPLES)));
  const samples: Rgb[] = [];
  eachPoint(width, area, step, (at) => {
    samples.push([data[at] as number, data[at + 1] as number, data[at + 2] as number]);
  });
  const linear = (level: number) => LINEAR[level] as number;
  // The luma weights are applied to linear light here, not to levels, so a frame half black and
  // half white has a luminance of 0.5.
  const light = samples.map(([r, g, b]) => lumaOf(linear(r), linear(g), linear(b)));
  const luminance = light.reduce((all, one) => all + one, 0) / Math.max(1, samples.length);
  return { luminance: rounded(luminance, 3), palette: dominantColors(samples) };
}

function meanIn(data: Uint8Array, width: number, area: Area): Rgb {
  const sums: Rgb = [0, 0, 0];
  let points = 0;
  eachPoint(width, area, 1, (at) => {
    points++;
    for (const channel of [0, 1, 2] as const) sums[channel] += data[at + channel] as number;
  });
  // An area without points gives black instead of NaN.
  return sums.map((sum) => sum / Math.max(1, points)) as Rgb;
}

/** Gives the place of every `step`th point in both directions. */
function eachPoint(width: number, area: Area, step: number, take: (at: number) => void) {
  // Starts half a step in, so that the samples sit in the middle of their cells and not along the
  // top and left edges.
  const first = Math.floor(step / 2);
  for (let y = area.top + first; y < area.bottom; y += step) {
    for (let x = area.left + first; x < area.right; x += step) take((y * width + x) * 4);
  }
}

function count(levels: Uint32Array, level: number) {
  levels[level] = (levels[level] as number) + 1;
}

const sum = (levels: Uint32Array) => levels.reduce((all, one) => all + one, 0);

/** The first level with more than this share of the points at or below it. */
function percentile(levels: Uint32Array, points: number, share: number): number {
  let below = 0;
  const found = levels.findIndex((times) => {
    below += times;
    // For four points at 10, 20, 30 and 40, the median's limit is 1.5, which the running count
    // first passes at level 20. Without points the limit is negative, so the answer is level 0.
    return below > share * (points - 1);
  });
  return found < 0 ? levels.length - 1 : found;
}

function rounded(value: number, decimals: number): number {
  // For example, -0.04 to one decimal becomes -0, and adding 0 makes it 0, which strict
  // comparisons tell apart.
  return Math.round(value * 10 ** decimals) / 10 ** decimals + 0; // without a minus before a zero
}
