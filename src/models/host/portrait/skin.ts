/*
 * Evens out skin in place by splitting each point's colour into layers: the point itself and three
 * blurs of the skin around it. The differences between one layer and the next are shrunk by
 * separate factors and added up again. The blurs come from a smaller picture weighted by the parts
 * map, so what isn't marked as skin adds nothing to them, and they are finished before the first
 * point is written. A share worked out for each point from parts, ellipses and depth then sets how
 * strongly it changes.
 */
import { PORTRAIT_PARTS_SIZE } from "../../runtime/portrait/look.ts";
import { type Ellipse, ellipseBox, ellipseInside } from "./ellipse.ts";
import type { PortraitPlan, SkinPlan } from "./plan-look.ts";
import { type Bytes, between, ResizedRows } from "./resized-rows.ts";
import { smoothstep } from "./smoothstep.ts";
import { type Area, down, downWeighted, gauss, UNKNOWN } from "./soft-pictures.ts";

const [FACE, BODY] = [1, 2];
/**
 * The three add up to 1, so white has a luma of 1 and the thresholds in K are shares of full
 * brightness.
 */
const LUMA = [0.2126, 0.7152, 0.0722] as const;
/** From which contrast on something is an edge or a spot, and how much of the rest is taken away. */
const K = {
  edgeLo: 0.02,
  edgeHi: 0.06,
  broad: 0.5,
  band: 0.6,
  grain: 0.25,
  spotLo: 0.02,
  spotHi: 0.06,
  spotTop: 0.15,
  spotEnd: 0.25,
};

/** Smooths the skin in a frame: shading, soft bands and grain are damped apart, and edges stay. */
export function smoothSkin(
  frame: Bytes,
  parts: Bytes,
  depth: Bytes,
  plan: PortraitPlan,
  skin: SkinPlan,
) {
  const { width, height, half, quarter } = plan;
  const area = areaOf(parts.data);
  const skinOnly = downWeighted(frame, half, parts, skinAt, area);
  const layer = (picture: Bytes, sigma: number) =>
    new Layer(gauss(picture, sigma, area), width, height);
  const fine = layer(skinOnly, skin.fine);
  const mid = layer(skinOnly, skin.mid);
  // Sigma counts in points of the picture being blurred, so this one is in `quarter` points and
  // the two above are in `half` points.
  const base = layer(down(skinOnly, quarter), skin.base);

  const { data } = frame;
  const shares = skinShares(parts, depth, plan, skin);
  const colour = new Float64Array(3);
  const left = Math.max(0, Math.floor(area.left * width));
  const right = Math.min(width, Math.ceil(area.right * width));
  const bottom = Math.min(height, Math.ceil(area.bottom * height));
  for (let y = Math.max(0, Math.floor(area.top * height)); y < bottom; y++) {
    const row = shares(y, left, right);
    for (const one of [fine, mid, base]) one.moveTo(y);
    for (let x = left; x < right; x++) {
      const share = row[x] as number;
      if (share === 0) continue;
      const at = (y * width + x) * 4;
      for (let channel = 0; channel < 3; channel++) colour[channel] = data[at + channel] as number;
      // The order matters: where a layer knows too little, it takes the colour of the one before,
      // so their difference is 0 and nothing is damped there.
      fine.read(x, colour);
      mid.read(x, fine.colour);
      base.read(x, mid.colour);
      const [amount, blemish] = [skin.smooth * share, skin.blemish * share];
      smoothPoint(colour, fine.colour, mid.colour, base.colour, amount, blemish);
      for (let channel = 0; channel < 3; channel++) {
        // A byte array wraps and cuts off, so the value is clamped first and then rounded: 255.5
        // still becomes 255.
        data[at + channel] = Math.min(255, Math.max(0, colour[channel] as number)) + 0.5;
      }
    }
  }
}

/** Says of a row's points how much of each is skin to work on, from 0 to 1. */
function skinShares(
  parts: Bytes,
  depth: Bytes,
  { width, height, focus }: PortraitPlan,
  skin: SkinPlan,
) {
  const partRows = new ResizedRows(parts, width, height);
  const depthRows = new ResizedRows(depth, width, height);
  const oval = new Boxed(skin.oval, 0.85);
  const exclude = skin.exclude.map((ellipse) => new Boxed(ellipse, 0.8));
  // One array serves all rows, so a row must be used up before the next is asked for. Only the
  // places from `left` to `right` are filled.
  const shares = new Float32Array(width);

  return (y: number, left: number, right: number) => {
    const partRow = partRows.at(y);
    const depthRow = depthRows.at(y);
    const { a, b, w } = partRows.across;
    const inDepth = depthRows.across;
    const keeping = exclude.filter((ellipse) => ellipse.isAt(y + 0.5));
    for (let x = left; x < right; x++) {
      const [first, second, share] = [(a[x] as number) * 4, (b[x] as number) * 4, w[x] as number];
      const face = between(partRow, first + FACE, second + FACE, share);
      const body = between(partRow, first + BODY, second + BODY, share);
      shares[x] = 0;
      if (face === 0 && body === 0) continue;
      let kept = 0;
      for (const ellipse of keeping) kept = Math.max(kept, ellipse.at(x + 0.5, y + 0.5));
      const near = between(
        depthRow,
        inDepth.a[x] as number,
        inDepth.b[x] as number,
        inDepth.w[x] as number,
      );
      // Points up to 0.1 behind the focus, or nearer than it, count fully, and from 0.22 behind it
      // not at all. With a focus of 0.8 and a depth of 153, which is 0.6, the gap of 0.2 leaves
      // about 0.07.
      const inFocus = 1 - smoothstep(0.1, 0.22, focus - near / 255);
      // Face counts only as far as the oval reaches, while body counts anywhere.
      const onSkin = Math.max(face * oval.at(x + 0.5, y + 0.5), body) / 255;
      shares[x] = onSkin * (1 - kept) * inFocus;
    }
    return shares;
  };
}

/**
 * Base, mid minus base, fine minus mid and colour minus fine add up to the colour itself, so
 * factors of 1 change nothing. The result replaces `colour`.
 */
function smoothPoint(
  colour: Float64Array,
  fine: Float64Array,
  mid: Float64Array,
  base: Float64Array,
  amount: number,
  blemish: number,
) {
  const light = luma(mid);
  const grainEdge = smoothstep(K.edgeLo, K.edgeHi, Math.abs(luma(fine) - light));
  const bandEdge = smoothstep(K.edgeLo, K.edgeHi, Math.abs(light - luma(base)));
  // Only points darker than their surroundings can be spots. The effect is full from 0.06 to 0.15
  // and gone at 0.25, so much darker details stay.
  const dark = light - luma(colour);
  const spot =
    blemish * smoothstep(K.spotLo, K.spotHi, dark) * (1 - smoothstep(K.spotTop, K.spotEnd, dark));
  const broad = 1 - K.broad * amount * (1 - bandEdge);
  // With an amount of 0.5, no edge and a spot of 0.5, this is 0.7 * 0.5 = 0.35, and the grain
  // factor is 0.875 * 0.65, about 0.57.
  const band = (1 - K.band * amount * (1 - grainEdge)) * (1 - spot);
  const grain = (1 - K.grain * amount) * (1 - 0.7 * spot);
  for (let channel = 0; channel < 3; channel++) {
    const f = fine[channel] as number;
    const m = mid[channel] as number;
    const b = base[channel] as number;
    colour[channel] =
      b + (m - b) * broad + (f - m) * band + ((colour[channel] as number) - f) * grain;
  }
}

/** A picture that has only the skin, in the frame's size. */
class Layer {
  readonly colour = new Float64Array(3);
  #rows: ResizedRows;
  #row: Float32Array = new Float32Array();

  constructor(picture: Bytes, width: number, height: number) {
    this.#rows = new ResizedRows(picture, width, height);
  }

  moveTo(y: number) {
    this.#row = this.#rows.at(y);
  }

  /** Reads a colour as it was before it was weighed, or another's where too little is known of it. */
  read(x: number, otherwise: Float64Array) {
    const row = this.#row;
    const { a, b, w } = this.#rows.across;
    const left = (a[x] as number) * 4;
    const right = (b[x] as number) * 4;
    const share = w[x] as number;
    const weight = between(row, left + 3, right + 3, share);
    // Undoes the weighting: a colour of 200 at half weight is stored as 100 with weight 128, and
    // 100 * 255 / 128 gives about 199. Tiny weights would blow up rounding errors, hence the
    // limit.
    const scale = weight > UNKNOWN ? 255 / weight : 0;
    for (let channel = 0; channel < 3; channel++) {
      this.colour[channel] = scale
        ? between(row, left + channel, right + channel, share) * scale
        : (otherwise[channel] as number);
    }
  }
}

/**
 * Takes offsets already multiplied by 4. Where it gives 0, downWeighted leaves the point empty.
 */
const skinAt = (parts: Float32Array, left: number, right: number, share: number) =>
  Math.max(
    between(parts, left + FACE, right + FACE, share),
    between(parts, left + BODY, right + BODY, share),
  ) / 255;

/** From 0 to 1. */
const luma = (colour: Float64Array) =>
  (LUMA[0] * (colour[0] as number) +
    LUMA[1] * (colour[1] as number) +
    LUMA[2] * (colour[2] as number)) /
  255;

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

  isAt(y: number): boolean {
    return y >= this.#box.top && y <= this.#box.bottom;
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
  // Starts inside out, so the first marked cell sets all four sides. Without any, left and top
  // stay near 1 and right and bottom near 0, which normally leaves smoothSkin's loops nothing to
  // do.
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
