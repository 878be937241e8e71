import {
  facePoint,
  type PortraitFace,
  type PortraitLook,
  type PortraitPoint,
  type PortraitReading,
} from "../../runtime/portrait/look.ts";
import { type Ellipse, ellipseThrough, type Point } from "./ellipse.ts";

/** How far the background is softened, as a share of the picture's shorter side. */
const BLUR_SHARE = 0.02;
/** Shares of the face's width that pores, spots and shadows are apart by. */
const FINE_SHARE = 0.006;
const MID_SHARE = 0.025;
const BASE_SHARE = 0.035;
/** A narrower face has no skin to work on. */
const MIN_FACE_PX = 24;

type Sides = [width: number, height: number];
export type BlurPlan = { amount: number; near: number; far: number };
export type SkinPlan = {
  smooth: number;
  blemish: number;
  fine: number;
  mid: number;
  base: number;
  oval: Ellipse;
  /** Eyes, brows, mouth and nostrils, which stay as they are. */
  exclude: Ellipse[];
};
/**
 * What a look does to one frame. Widths of blurs are in points of the picture they are made in: the
 * half-size one for `near`, `fine` and `mid`, the quarter-size one for `far` and `base`.
 */
export type PortraitPlan = {
  width: number;
  height: number;
  half: Sides;
  quarter: Sides;
  focus: number;
  blur: BlurPlan | null;
  skin: SkinPlan | null;
};

/** Null when the look changes nothing in this frame. */
export function planPortrait(
  look: PortraitLook,
  reading: PortraitReading,
  width: number,
  height: number,
): PortraitPlan | null {
  const half = halved([width, height]);
  const blur = look.blur ? planBlur(look.blur, Math.min(width, height)) : null;
  const skin = reading.face && planSkin(look, reading.face, width, height);
  if (!blur && !skin) return null;
  const quarter = halved(half);
  return { width, height, half, quarter, focus: reading.focus / 255, blur, skin };
}

const halved = (sides: Sides) =>
  sides.map((side) => Math.max(1, Math.round(side / 2))) as typeof sides;

function planBlur(amount: number, shorterSide: number): BlurPlan {
  const sigma = amount * BLUR_SHARE * shorterSide;
  return { amount, near: sigma / 4, far: sigma / 4 };
}

function planSkin(
  { smooth = 0, blemish = 0 }: PortraitLook,
  face: PortraitFace,
  width: number,
  height: number,
): SkinPlan | null {
  const point = (name: PortraitPoint): Point => {
    const { x, y } = facePoint(face, name);
    return { x: x * width, y: y * height };
  };
  const span = (from: PortraitPoint, to: PortraitPoint) => {
    const [a, b] = [point(from), point(to)];
    return Math.hypot(b.x - a.x, b.y - a.y);
  };
  const faceWidth = span("cheekA", "cheekB");
  if (!(smooth || blemish) || !(faceWidth >= MIN_FACE_PX)) return null;

  const line = span("forehead", "chin") * 0.05;
  const lips = Math.max(4, span("lipTop", "lipBottom") * 0.65);
  const eyeAndBrow = (side: "A" | "B") => [
    eyeEllipse(
      point(`eye${side}Outer`),
      point(`eye${side}Inner`),
      point(`eye${side}Upper`),
      point(`eye${side}Lower`),
    ),
    ellipseThrough(
      point(`brow${side}Outer`),
      point(`brow${side}Inner`),
      1.3,
      line,
      point(`brow${side}Mid`),
    ),
  ];
  return {
    smooth,
    blemish,
    fine: (faceWidth * FINE_SHARE) / 2,
    mid: (faceWidth * MID_SHARE) / 2,
    base: (faceWidth * BASE_SHARE) / 4,
    oval: ellipseThrough(point("chin"), point("forehead"), 1.12, (faceWidth / 2) * 1.08),
    exclude: [
      ...eyeAndBrow("A"),
      ...eyeAndBrow("B"),
      ellipseThrough(point("mouthA"), point("mouthB"), 1.15, lips),
      ellipseThrough(point("nostrilA"), point("nostrilB"), 1.1, line, point("noseBase")),
    ],
  };
}

/** Around an eye with its lids, however far it is open. */
function eyeEllipse(outer: Point, inner: Point, upper: Point, lower: Point): Ellipse {
  const line = ellipseThrough(outer, inner, 1, 1);
  const { cx, cy, ux, uy, rx } = line;
  const above = ({ x, y }: Point) => (y - cy) * ux - (x - cx) * uy;
  const [top, bottom] = [above(upper), above(lower)];
  const middle = (top + bottom) / 2;
  return {
    ...line,
    cx: cx - uy * middle,
    cy: cy + ux * middle,
    rx: rx * 1.35,
    ry: Math.max((Math.abs(bottom - top) / 2) * 2.6, rx * 0.55),
  };
}
