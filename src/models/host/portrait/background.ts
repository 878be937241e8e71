import type { BlurPlan, PortraitPlan } from "./plan-look.ts";
import { type Bytes, between, ResizedRows } from "./resized-rows.ts";
import { smoothstep } from "./smoothstep.ts";
import { blurred, EVERYWHERE, resized, UNKNOWN, weighted } from "./soft-pictures.ts";

const PERSON = 3;

/** Softens what lies around the people in `out`, the more the further it is from what is in focus. */
export function softenBackground(
  out: Uint8Array,
  frame: Bytes,
  parts: Bytes,
  depth: Bytes,
  { width, height, half, quarter, focus }: PortraitPlan,
  blur: BlurPlan,
) {
  const around = weighted(frame, half, parts, (...here) => 1 - personAt(...here), EVERYWHERE);
  const near = blurred(around, blur.near, EVERYWHERE);
  const far = blurred(resized(around, quarter), blur.far, EVERYWHERE);
  const nearRows = new ResizedRows(near, width, height);
  const farRows = new ResizedRows(far, width, height);
  const partRows = new ResizedRows(parts, width, height);
  const depthRows = new ResizedRows(depth, width, height);
  const softness = new Float32Array(width);
  for (let y = 0; y < height; y++) {
    findSoftness(softness, focus, depthRows, partRows, y);
    const row = out.subarray(y * width * 4, (y + 1) * width * 4);
    softenRow(row, softness, nearRows.at(y), nearRows.across, farRows.at(y), farRows.across);
  }
}

const personAt = (parts: Float32Array, left: number, right: number, share: number) =>
  smoothstep(0.3, 0.7, between(parts, left + PERSON, right + PERSON, share) / 255);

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
  const inDepth = depthRows.across;
  const { a, b, w } = partRows.across;
  for (let x = 0; x < softness.length; x++) {
    const depth = between(
      depths,
      inDepth.a[x] as number,
      inDepth.b[x] as number,
      inDepth.w[x] as number,
    );
    const behind = focus - depth / 255;
    const soft = behind > 0 ? smoothstep(0.03, 0.3, behind) : 0.6 * smoothstep(0.15, 0.45, -behind);
    softness[x] =
      soft &&
      soft * (1 - personAt(parts, (a[x] as number) * 4, (b[x] as number) * 4, w[x] as number));
  }
}

function softenRow(
  row: Uint8Array,
  softness: Float32Array,
  near: Float32Array,
  inNear: ResizedRows["across"],
  far: Float32Array,
  inFar: ResizedRows["across"],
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
    const toNear = nearWeight > UNKNOWN ? 255 / nearWeight : 0;
    const toFar = farWeight > UNKNOWN ? 255 / farWeight : 0;
    // How much of the softened colour is from the frame, the near and the far picture.
    let ofNear = soft < 0.5 ? 2 * soft : 2 - 2 * soft;
    let ofFar = soft < 0.5 ? 0 : 2 * soft - 1;
    if (!toFar) {
      ofNear += ofFar;
      ofFar = 0;
    }
    const share = smoothstep(0, 0.05, soft);
    const n = toNear * ofNear * share;
    const f = toFar * ofFar * share;
    const s = 1 - (toNear ? ofNear : 0) * share - ofFar * share;
    const at = x * 4;
    row[at] =
      (row[at] as number) * s +
      between(near, nearLeft, nearRight, nearShare) * n +
      between(far, farLeft, farRight, farShare) * f +
      0.5;
    row[at + 1] =
      (row[at + 1] as number) * s +
      between(near, nearLeft + 1, nearRight + 1, nearShare) * n +
      between(far, farLeft + 1, farRight + 1, farShare) * f +
      0.5;
    row[at + 2] =
      (row[at + 2] as number) * s +
      between(near, nearLeft + 2, nearRight + 2, nearShare) * n +
      between(far, farLeft + 2, farRight + 2, farShare) * f +
      0.5;
  }
}
