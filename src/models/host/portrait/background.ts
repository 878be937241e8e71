import type { Taps } from "../../runtime/resample.ts";
import type { BlurPlan, PortraitPlan } from "./plan-look.ts";
import { type Bytes, between, ResizedRows } from "./resized-rows.ts";
import { smoothstep } from "./smoothstep.ts";
import { down, downWeighted, EVERYWHERE, gauss, UNKNOWN } from "./soft-pictures.ts";

const PERSON = 3;

type BlurredBackground = { near: Bytes; far: Bytes };

/** What lies around the people in a frame, blurred a little and more. */
export function blurBackground(
  frame: Bytes,
  parts: Bytes,
  { half, quarter }: PortraitPlan,
  blur: BlurPlan,
): BlurredBackground {
  const around = downWeighted(frame, half, parts, aroundAt, EVERYWHERE);
  return {
    near: gauss(around, blur.near, EVERYWHERE),
    far: gauss(down(around, quarter), blur.far, EVERYWHERE),
  };
}

/** Softens what lies around the people, the more the further it is from what is in focus. */
export function softenBackground(
  { data, width, height }: Bytes,
  parts: Bytes,
  depth: Bytes,
  focus: number,
  { near, far }: BlurredBackground,
) {
  const nearRows = new ResizedRows(near, width, height);
  const farRows = new ResizedRows(far, width, height);
  const partRows = new ResizedRows(parts, width, height);
  const depthRows = new ResizedRows(depth, width, height);
  const softness = new Float32Array(width);
  for (let y = 0; y < height; y++) {
    findSoftness(softness, focus, depthRows, partRows, y);
    const row = data.subarray(y * width * 4, (y + 1) * width * 4);
    softenRow(row, softness, nearRows.at(y), nearRows.across, farRows.at(y), farRows.across);
  }
}

const personAt = (parts: Float32Array, left: number, right: number, share: number) =>
  smoothstep(0.3, 0.7, between(parts, left + PERSON, right + PERSON, share) / 255);

const aroundAt = (parts: Float32Array, left: number, right: number, share: number) =>
  1 - personAt(parts, left, right, share);

/** From 0, sharp, to 1 for each place of a row. What stands before the people is softened less. */
function findSoftness(
  softness: Float32Array,
  focus: number,
  depthRows: ResizedRows,
  partRows: ResizedRows,
  y: number,
) {
  const depths = depthRows.at(y);
  const parts = partRows.at(y);
  const { a: depthA, b: depthB, w: depthW } = depthRows.across;
  const { a, b, w } = partRows.across;
  for (let x = 0; x < softness.length; x++) {
    const depth = between(depths, depthA[x] as number, depthB[x] as number, depthW[x] as number);
    const behind = focus - depth / 255;
    const soft = behind > 0 ? smoothstep(0.03, 0.3, behind) : 0.6 * smoothstep(0.15, 0.45, -behind);
    softness[x] =
      soft &&
      soft * (1 - personAt(parts, (a[x] as number) * 4, (b[x] as number) * 4, w[x] as number));
  }
}

/** Mixes each colour with the near and, from half of the softness on, the far picture. */
function softenRow(
  row: Uint8Array,
  softness: Float32Array,
  near: Float32Array,
  inNear: Taps,
  far: Float32Array,
  inFar: Taps,
) {
  for (let x = 0; x < softness.length; x++) {
    const soft = softness[x] as number;
    if (soft === 0) continue;
    const nearLeft = (inNear.a[x] as number) * 4;
    const nearRight = (inNear.b[x] as number) * 4;
    const nearShare = inNear.w[x] as number;
    const farLeft = (inFar.a[x] as number) * 4;
    const farRight = (inFar.b[x] as number) * 4;
    const farShare = inFar.w[x] as number;
    const nearWeight = between(near, nearLeft + 3, nearRight + 3, nearShare);
    const farWeight = between(far, farLeft + 3, farRight + 3, farShare);

    const share = smoothstep(0, 0.05, soft);
    let ofFar = soft < 0.5 ? 0 : share * (2 * soft - 1);
    let ofNear = soft < 0.5 ? share * 2 * soft : share - ofFar;
    // Where too little is known of a colour, the next sharper picture's stands for it.
    if (farWeight <= UNKNOWN) {
      ofNear += ofFar;
      ofFar = 0;
    }
    if (nearWeight <= UNKNOWN) ofNear = 0;
    const ofFrame = 1 - ofNear - ofFar;
    const nearScale = ofNear && (ofNear * 255) / nearWeight;
    const farScale = ofFar && (ofFar * 255) / farWeight;
    // No colour is above its weight, so that none of these sums is above 255.
    for (let channel = 0; channel < 3; channel++) {
      const at = x * 4 + channel;
      row[at] =
        (row[at] as number) * ofFrame +
        between(near, nearLeft + channel, nearRight + channel, nearShare) * nearScale +
        between(far, farLeft + channel, farRight + channel, farShare) * farScale +
        0.5;
    }
  }
}
