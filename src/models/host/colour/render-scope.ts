/*
 * Draws a waveform, parade, vectorscope or histogram of an RGBA frame into a picture of its own.
 * Each drawing first counts how many points fall on each place or level, then turns the counts
 * into light or bar heights, and lays guide lines over the result. Large frames are read with a
 * step, and the brightness curves take the number of points into account. `lighten` adds light
 * where colours overlap, while `raise` only lifts points that are darker than a guide.
 */
import type { SCOPE_KINDS } from "../../../studio/scope-kinds.ts";
import { lumaOf } from "./measure-frame.ts";

export type ScopeKind = (typeof SCOPE_KINDS)[number];
/**
 * The clamped array matters: `lighten` may add up to more than 255, which would wrap round to dark
 * in a plain Uint8Array.
 */
type Picture = { width: number; height: number; data: Uint8ClampedArray };
export type Scope = Picture & { kind: ScopeKind };
type Frame = { rgba: Uint8Array; width: number; height: number };
type Tint = readonly [red: number, green: number, blue: number];
type Level = (red: number, green: number, blue: number) => number;

const CANVAS = [12, 12, 14, 255];
const LEVELS = 256;
/** Of larger frames only some points are read. */
const SAMPLES = 250_000;
const PARADE_GAP = 4;
const HISTOGRAM_HEIGHT = 160;
const CENTRE = 128;
/**
 * In radians, anticlockwise from the right, so the line points up and to the left.
 */
const SKIN_ANGLE = (123 / 180) * Math.PI;
const SKIN: Tint = [140, 110, 80];

const LUMA: [Level, Tint] = [lumaOf, [150, 255, 150]];
const PARADE: [Level, Tint][] = [
  [(red) => red, [255, 80, 80]],
  [(_, green) => green, [80, 255, 80]],
  [(_, __, blue) => blue, [90, 130, 255]],
];
const HISTOGRAM: [Level, Tint][] = [
  [(red) => red, [255, 60, 60]],
  [(_, green) => green, [60, 230, 60]],
  [(_, __, blue) => blue, [70, 110, 255]],
];
const OUTLINE: Tint = [230, 230, 230];

/** Draws the colours of an RGBA frame as an editor's measuring instruments show them. */
export function renderScope(
  kind: ScopeKind,
  rgba: Uint8Array,
  width: number,
  height: number,
): Scope {
  const frame = { rgba, width, height };
  if (kind === "histogram") return { kind, ...histogram(frame) };
  if (kind === "vectorscope") return { kind, ...vectorscope(frame) };
  return { kind, ...waveforms(frame, kind === "waveform" ? [LUMA] : PARADE) };
}

/** For each column of the frame, how often each level is there; one drawing for each channel. */
function waveforms(frame: Frame, channels: [Level, Tint][]): Picture {
  const { width, height } = frame;
  // A frame narrower than 256 keeps one column for each of its own; wider ones share columns.
  const columns = Math.min(256, width);
  const across = columns + PARADE_GAP;
  // Gaps stand only between channels, so the last one is taken off again: 3 * 104 - 4 = 308.
  const picture = canvas(channels.length * across - PARADE_GAP, LEVELS);
  const step = stepOf(frame);
  // How many points one drawn column receives, from the rows read and the frame columns that share
  // it.
  const expected = Math.ceil(height / step) * (width / columns);
  // Full light is reached once about 8 % of a column's points share a level. In a frame of 100 by
  // 60 that is 4.8 of 60 points. The logarithm keeps rare levels visible.
  const gain = 255 / Math.max(1, Math.log(1 + 0.08 * expected));
  for (const [channel, [level, tint]] of channels.entries()) {
    const bins = new Uint32Array(columns * LEVELS);
    // Only rows are skipped. A step across could leave some drawn columns without any points.
    eachPoint(frame, 1, step, (red, green, blue, x) => {
      const column = Math.min(columns - 1, Math.floor((x * columns) / width));
      add(bins, column * LEVELS + Math.round(level(red, green, blue)));
    });
    for (const [bin, count] of bins.entries()) {
      if (count === 0) continue;
      const strength = Math.min(255, Math.log(1 + count) * gain) / 255;
      // A bin is column * 256 + level, taken apart again here; the level is flipped so that 255 is
      // at the top.
      const x = channel * across + Math.floor(bin / LEVELS);
      lighten(picture, x, LEVELS - 1 - (bin % LEVELS), tint, strength);
    }
  }
  for (const level of [0, 64, 128, 192, 255]) {
    line(picture, { y: LEVELS - 1 - level }, level === 0 || level === 255 ? 90 : 50);
  }
  return picture;
}

/** Each hue has a direction from the middle; the farther out, the stronger the colour. */
function vectorscope(frame: Frame): Picture {
  const picture = canvas(LEVELS, LEVELS);
  const step = stepOf(frame);
  const counts = new Uint32Array(LEVELS * LEVELS);
  let samples = 0;
  eachPoint(frame, step, step, (red, green, blue) => {
    samples++;
    const luma = lumaOf(red, green, blue);
    // The divisors are twice 1 minus the weight of blue or red in luma, which brings each
    // difference to between -0.5 and 0.5. Times 248, no point lies more than 124 from the middle.
    // Pure red has a luma of 54.2 and lands on 100, 4.
    const x = Math.round(CENTRE + ((blue - luma) / 255 / 1.8556) * 248);
    const y = Math.round(CENTRE - ((red - luma) / 255 / 1.5748) * 248);
    if (isOn(picture, x, y)) add(counts, y * LEVELS + x);
  });
  const gain = 255 / Math.max(1, Math.log(1 + 0.002 * samples));
  for (const [place, count] of counts.entries()) {
    if (count === 0) continue;
    // Starts from 40, so that even a place hit once stands out from the background.
    const light = Math.min(255, 40 + Math.log(1 + count) * gain);
    // Three values only, so the alpha from the canvas stays.
    picture.data.set([0.75 * light, light, 0.75 * light], place * 4);
  }
  line(picture, { x: CENTRE }, 45);
  line(picture, { y: CENTRE }, 45);
  // Ends at 61, 25, within the same reach of 124 as the colours.
  for (let t = 0; t < 124; t++) {
    const x = Math.round(CENTRE + Math.cos(SKIN_ANGLE) * t);
    raise(picture, x, Math.round(CENTRE - Math.sin(SKIN_ANGLE) * t), SKIN);
  }
  return picture;
}

/** How often each level is there, in each colour, and the brightness as an outline. */
function histogram(frame: Frame): Picture {
  const picture = canvas(LEVELS, HISTOGRAM_HEIGHT);
  const step = stepOf(frame);
  const colours = HISTOGRAM.map(([level, tint]) => ({
    tint,
    counts: levelsOf(frame, step, level),
  }));
  // One peak for all three colours keeps their bars comparable; at least 1, so that an empty count
  // does not divide by zero.
  const peak = Math.max(1, ...colours.flatMap(({ counts }) => [...counts]));
  // The square root lifts small counts: a quarter of the peak still gets a bar of 80 out of 159.
  const barOf = (count: number) => Math.round(Math.sqrt(count / peak) * (HISTOGRAM_HEIGHT - 1));
  for (const { tint, counts } of colours) {
    for (const [x, count] of counts.entries()) {
      const top = HISTOGRAM_HEIGHT - barOf(count);
      // Part strength, so that overlapping bars mix: where all three meet, the result is a light
      // grey.
      for (let y = top; y < HISTOGRAM_HEIGHT; y++) lighten(picture, x, y, tint, 0.45);
    }
  }
  for (const [x, count] of levelsOf(frame, step, lumaOf).entries()) {
    const y = HISTOGRAM_HEIGHT - barOf(count);
    // Brightness has no part in `peak`, so its count can be higher and its point above the
    // picture. A count of 0 falls on the row below it. Both are skipped.
    if (isOn(picture, x, y)) picture.data.set(OUTLINE, (y * LEVELS + x) * 4);
  }
  for (const x of [64, 128, 192]) line(picture, { x }, 50);
  return picture;
}

function levelsOf(frame: Frame, step: number, level: Level): Uint32Array {
  const counts = new Uint32Array(LEVELS);
  eachPoint(frame, step, step, (red, green, blue) => {
    add(counts, Math.round(level(red, green, blue)));
  });
  return counts;
}

function stepOf({ width, height }: Frame): number {
  // Rounded down, so SAMPLES is an aim and not a cap: 1280 by 720 is still read in full, while
  // 4000 by 1000 gets a step of 4.
  return Math.max(1, Math.floor(Math.sqrt((width * height) / SAMPLES)));
}

function eachPoint(
  { rgba, width, height }: Frame,
  stepX: number,
  stepY: number,
  take: (red: number, green: number, blue: number, x: number) => void,
) {
  for (let y = 0; y < height; y += stepY) {
    for (let x = 0; x < width; x += stepX) {
      const at = (y * width + x) * 4;
      take(rgba[at] as number, rgba[at + 1] as number, rgba[at + 2] as number, x);
    }
  }
}

function canvas(width: number, height: number): Picture {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let at = 0; at < data.length; at += 4) data.set(CANVAS, at);
  return { width, height, data };
}

function add(counts: Uint32Array, place: number) {
  counts[place] = (counts[place] as number) + 1;
}

const isOn = ({ width, height }: Picture, x: number, y: number) =>
  x >= 0 && y >= 0 && x < width && y < height;

/**
 * Checks no bounds, unlike `raise`, so callers must pass a place inside the picture.
 */
function lighten({ width, data }: Picture, x: number, y: number, tint: Tint, strength: number) {
  const at = (y * width + x) * 4;
  for (const [channel, light] of tint.entries()) {
    data[at + channel] = (data[at + channel] as number) + strength * light;
  }
}

/** Makes a point at least as bright as a colour. */
function raise(picture: Picture, x: number, y: number, colour: Tint) {
  if (!isOn(picture, x, y)) return;
  const at = (y * picture.width + x) * 4;
  for (const [channel, least] of colour.entries()) {
    picture.data[at + channel] = Math.max(picture.data[at + channel] as number, least);
  }
}

/** A guide line across the picture: a column or a row. */
function line(picture: Picture, place: { x: number } | { y: number }, shade: number) {
  // The key that is present decides: `x` alone means a column, `y` alone a row.
  const isColumn = "x" in place;
  const length = isColumn ? picture.height : picture.width;
  for (let at = 0; at < length; at++) {
    const [x, y] = isColumn ? [place.x, at] : [at, place.y];
    raise(picture, x, y, [shade, shade, shade]);
  }
}
