import {
  PORTRAIT_PARTS_SIZE,
  type PortraitReading,
  resizeRgb,
} from "../../runtime/portrait/look.ts";
import { Background } from "./background.ts";
import type { PortraitPlan } from "./plan-look.ts";
import { type Bytes, ResizedRows } from "./resized-rows.ts";
import { Skin } from "./skin.ts";
import { clamped } from "./smoothstep.ts";

export { type PortraitPlan, planPortrait } from "./plan-look.ts";

/** An RGBA frame with the look that was planned for it. */
export function renderPortraitCpu(
  rgba: Uint8Array,
  plan: PortraitPlan,
  reading: PortraitReading,
): Uint8Array<ArrayBuffer> {
  const { width, height } = plan;
  const frame = { data: rgba, width, height };
  const parts = partsOf(reading);
  const skin = plan.skin && new Skin(frame, plan, plan.skin, parts);
  const background = plan.blur && new Background(frame, plan, plan.blur, parts);

  const out = new Uint8Array(rgba);
  const shares = new ResizedRows(parts, 4, width, height);
  const depths = new ResizedRows(depthOf(reading), 1, width, height);
  const colour = new Float64Array(3);
  for (let y = 0; y < height; y++) {
    shares.moveTo(y);
    depths.moveTo(y);
    skin?.moveTo(y);
    background?.moveTo(y);
    for (let x = 0; x < width; x++) {
      const behind = plan.focus - depths.at(x, 0) / 255;
      const onSkin = skin ? skin.shareAt(x, shares, behind) : 0;
      const softness = background ? background.softnessAt(x, shares, behind) : 0;
      if (onSkin === 0 && softness === 0) continue;
      const at = (y * width + x) * 4;
      for (let channel = 0; channel < 3; channel++) {
        colour[channel] = (rgba[at + channel] as number) / 255;
      }
      if (onSkin > 0) skin?.smooth(colour, x, onSkin);
      if (softness > 0) background?.soften(colour, x, softness);
      for (let channel = 0; channel < 3; channel++) {
        out[at + channel] = clamped(colour[channel] as number) * 255 + 0.5;
      }
    }
  }
  return out;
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
  resizeRgb(red, size.width, size.height, width, height, (index, depth) => {
    grey[index] = depth + 0.5;
  });
  return grey;
}

const partsOf = ({ parts }: PortraitReading): Bytes => ({
  data: parts,
  width: PORTRAIT_PARTS_SIZE,
  height: PORTRAIT_PARTS_SIZE,
});
const depthOf = ({ depth, depthWidth, depthHeight }: PortraitReading): Bytes => ({
  data: depth,
  width: depthWidth,
  height: depthHeight,
});
