/*
 * Carries out a planned look on an RGBA frame in place: skin smoothing and background blur each
 * run only if the plan has settings for them. Both work from the reading's square parts map and
 * its depth map, which keep their own sizes. The depth can also be had alone, stretched to a
 * wanted size.
 */
import {
  PORTRAIT_PARTS_SIZE,
  type PortraitReading,
  resizeRgb,
} from "../../runtime/portrait/look.ts";
import { blurBackground, softenBackground } from "./background.ts";
import type { PortraitPlan } from "./plan-look.ts";
import type { Bytes } from "./resized-rows.ts";
import { smoothSkin } from "./skin.ts";

export { type PortraitPlan, planPortrait } from "./plan-look.ts";

/** An RGBA frame with the look that was planned for it. */
export function renderPortraitCpu(
  rgba: Uint8Array,
  plan: PortraitPlan,
  reading: PortraitReading,
): Uint8Array<ArrayBuffer> {
  const drawn = new Uint8Array(rgba);
  drawPortrait(drawn, plan, reading);
  return drawn;
}

/** Gives an RGBA frame the look that was planned for it. */
export function drawPortrait(rgba: Uint8Array, plan: PortraitPlan, reading: PortraitReading) {
  const { width, height, blur, skin } = plan;
  const frame = { data: rgba, width, height };
  const side = PORTRAIT_PARTS_SIZE;
  const parts = { data: reading.parts, width: side, height: side };
  // Smoothing writes into the same bytes, so this has to come first; the result is laid in only
  // after the skin is done.
  const background = blur && blurBackground(frame, parts, plan, blur); // of the untouched frame
  if (skin) smoothSkin(frame, parts, depthOf(reading), plan, skin);
  if (background) softenBackground(frame, parts, depthOf(reading), plan.focus, background);
}

/** How near everything is, as a grey frame. */
export function depthFrame(
  reading: PortraitReading,
  width: number,
  height: number,
): Uint8Array<ArrayBuffer> {
  const { data, ...size } = depthOf(reading);
  const red = new Uint8Array(data.length * 4);
  for (const [at, depth] of data.entries()) red[at * 4] = depth;
  const grey = new Uint8Array(width * height);
  // Only the first of each four bytes was filled, so only the first value is taken. Adding 0.5
  // rounds, because a byte array cuts fractions off.
  resizeRgb(red, size.width, size.height, width, height, (index, depth) => {
    grey[index] = depth + 0.5;
  });
  return grey;
}

const depthOf = ({ depth, depthWidth, depthHeight }: PortraitReading): Bytes => ({
  data: depth,
  width: depthWidth,
  height: depthHeight,
});
