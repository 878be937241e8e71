import { PORTRAIT_PARTS_SIZE } from "../../runtime/portrait/look.ts";
import { type Ellipse, ellipseBox, ellipseInside } from "./ellipse.ts";
import type { PortraitPlan, SkinPlan } from "./plan-look.ts";
import type { Bytes, ResizedRows } from "./resized-rows.ts";
import { clamped, smoothstep } from "./smoothstep.ts";
import { type Area, blurred, resized, WeightedRows, weighted } from "./soft-pictures.ts";

const [FACE, BODY] = [1, 2];

/** Shading, soft bands and grain are damped apart from each other, and edges keep their contrast. */
export class Skin {
  #plan: SkinPlan;
  #area: Area;
  #fine: WeightedRows;
  #mid: WeightedRows;
  #base: WeightedRows;
  #oval: Boxed;
  #exclude: Boxed[];
  #fineColour = new Float64Array(3);
  #midColour = new Float64Array(3);
  #baseColour = new Float64Array(3);
  #y = 0;

  constructor(
    frame: Bytes,
    { half, quarter, width, height }: PortraitPlan,
    plan: SkinPlan,
    parts: Bytes,
  ) {
    const area = areaOf(parts.data);
    const skinAt = (at: ResizedRows, x: number) => Math.max(at.at(x, FACE), at.at(x, BODY)) / 255;
    const skin = weighted(frame, half, parts, skinAt, area);
    const rows = (picture: Bytes, sigma: number) =>
      new WeightedRows(blurred(picture, sigma, area), width, height);
    this.#plan = plan;
    this.#area = {
      left: area.left * width,
      top: area.top * height,
      right: area.right * width,
      bottom: area.bottom * height,
    };
    this.#fine = rows(skin, plan.fine);
    this.#mid = rows(skin, plan.mid);
    this.#base = rows(resized(skin, quarter), plan.base);
    this.#oval = new Boxed(plan.oval, 0.85);
    this.#exclude = plan.exclude.map((ellipse) => new Boxed(ellipse, 0.8));
  }

  moveTo(y: number) {
    this.#y = y + 0.5;
    if (this.#y < this.#area.top || this.#y > this.#area.bottom) return;
    this.#fine.moveTo(y);
    this.#mid.moveTo(y);
    this.#base.moveTo(y);
  }

  /** How much of a point is skin to work on, from 0 to 1. */
  shareAt(column: number, parts: ResizedRows, behind: number): number {
    const x = column + 0.5;
    const y = this.#y;
    const { left, top, right, bottom } = this.#area;
    if (x < left || x > right || y < top || y > bottom) return 0;
    const face = parts.at(column, FACE) * this.#oval.at(x, y);
    const skin = Math.max(face, parts.at(column, BODY)) / 255;
    if (skin === 0) return 0;
    let kept = 0;
    for (const ellipse of this.#exclude) kept = Math.max(kept, ellipse.at(x, y));
    return skin * (1 - kept) * (1 - smoothstep(0.1, 0.22, behind));
  }

  smooth(colour: Float64Array, x: number, skin: number) {
    const fine = this.#fineColour;
    const mid = this.#midColour;
    const base = this.#baseColour;
    this.#fine.read(x, fine, colour);
    this.#mid.read(x, mid, fine);
    this.#base.read(x, base, mid);

    const grainEdge = smoothstep(0.02, 0.06, Math.abs(lumaBetween(mid, fine)));
    const bandEdge = smoothstep(0.02, 0.06, Math.abs(lumaBetween(base, mid)));
    const amount = this.#plan.smooth * skin;
    const dark = lumaBetween(colour, mid);
    const isSpot = smoothstep(0.02, 0.06, dark) * (1 - smoothstep(0.15, 0.25, dark));
    const spot = this.#plan.blemish * skin * isSpot;
    const broad = 1 - 0.5 * amount * (1 - bandEdge);
    const band = (1 - 0.6 * amount * (1 - grainEdge)) * (1 - spot);
    const grain = (1 - 0.25 * amount) * (1 - 0.7 * spot);
    for (let channel = 0; channel < 3; channel++) {
      const [c, f] = [colour[channel] as number, fine[channel] as number];
      const [m, b] = [mid[channel] as number, base[channel] as number];
      colour[channel] = clamped(b + (m - b) * broad + (f - m) * band + (c - f) * grain);
    }
  }
}

/** How much lighter the second colour is. */
const lumaBetween = (from: Float64Array, to: Float64Array) =>
  0.2126 * ((to[0] as number) - (from[0] as number)) +
  0.7152 * ((to[1] as number) - (from[1] as number)) +
  0.0722 * ((to[2] as number) - (from[2] as number));

/** An ellipse that is only worked out near itself. */
class Boxed {
  #ellipse: Ellipse;
  #inner: number;
  #box: Area;

  constructor(ellipse: Ellipse, inner: number) {
    this.#ellipse = ellipse;
    this.#inner = inner;
    this.#box = ellipseBox(ellipse);
  }

  at(x: number, y: number): number {
    const { left, top, right, bottom } = this.#box;
    if (x < left || x > right || y < top || y > bottom) return 0;
    return ellipseInside(this.#ellipse, x, y, this.#inner);
  }
}

/** Where a frame has any skin. */
function areaOf(parts: Uint8Array): Area {
  const size = PORTRAIT_PARTS_SIZE;
  const found = { left: size, top: size, right: -1, bottom: -1 };
  for (let y = 0, at = 0; y < size; y++) {
    for (let x = 0; x < size; x++, at += 4) {
      if (!parts[at + FACE] && !parts[at + BODY]) continue;
      found.left = Math.min(found.left, x);
      found.right = Math.max(found.right, x);
      found.top = Math.min(found.top, y);
      found.bottom = y;
    }
  }
  // A cell reaches as far as the middle of its neighbours.
  return {
    left: (found.left - 0.5) / size,
    top: (found.top - 0.5) / size,
    right: (found.right + 1.5) / size,
    bottom: (found.bottom + 1.5) / size,
  };
}
