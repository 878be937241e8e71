import type { BlurPlan, PortraitPlan } from "./plan-look.ts";
import type { Bytes, ResizedRows } from "./resized-rows.ts";
import { smoothstep } from "./smoothstep.ts";
import { blurred, EVERYWHERE, resized, WeightedRows, weighted } from "./soft-pictures.ts";

const PERSON = 3;

const personAt = (parts: ResizedRows, x: number) => smoothstep(0.3, 0.7, parts.at(x, PERSON) / 255);

/** What lies around the people, out of focus. */
export class Background {
  #near: WeightedRows;
  #far: WeightedRows;
  #nearColour = new Float64Array(3);
  #farColour = new Float64Array(3);

  constructor(frame: Bytes, plan: PortraitPlan, { near, far }: BlurPlan, parts: Bytes) {
    const around = weighted(frame, plan.half, parts, (at, x) => 1 - personAt(at, x), EVERYWHERE);
    const small = resized(around, plan.quarter);
    this.#near = new WeightedRows(blurred(around, near, EVERYWHERE), plan.width, plan.height);
    this.#far = new WeightedRows(blurred(small, far, EVERYWHERE), plan.width, plan.height);
  }

  moveTo(y: number) {
    this.#near.moveTo(y);
    this.#far.moveTo(y);
  }

  /** From 0, sharp, to 1. What stands before the people is softened less. */
  softnessAt(x: number, parts: ResizedRows, behind: number): number {
    const depth = Math.max(smoothstep(0.03, 0.3, behind), 0.6 * smoothstep(0.15, 0.45, -behind));
    return depth === 0 ? 0 : depth * (1 - personAt(parts, x));
  }

  soften(colour: Float64Array, x: number, softness: number) {
    const near = this.#nearColour;
    const far = this.#farColour;
    this.#near.read(x, near, colour);
    this.#far.read(x, far, near);
    const share = smoothstep(0, 0.05, softness);
    for (let channel = 0; channel < 3; channel++) {
      const sharp = colour[channel] as number;
      const soft = near[channel] as number;
      const soften =
        softness < 0.5
          ? sharp + (soft - sharp) * 2 * softness
          : soft + ((far[channel] as number) - soft) * (2 * softness - 1);
      colour[channel] = sharp + (soften - sharp) * share;
    }
  }
}
