import type { Point, Region } from "../faces/crop-tensor.ts";
import { type Detection, iou, normalizeRadians } from "../faces/detections.ts";

/** Those points of a hand that don't move when a finger bends. */
const HAND_ROI_POINTS = [0, 1, 2, 3, 5, 6, 9, 10, 13, 14, 17, 18];

/** A square of another size, moved by a share of its height along its own upright axis. */
export function transformRoi({ cx, cy, w, h, rotation }: Region, scale: number, shift: number) {
  const side = Math.max(w, h) * scale;
  return {
    cx: cx - h * shift * Math.sin(rotation),
    cy: cy + h * shift * Math.cos(rotation),
    w: side,
    h: side,
    rotation,
  };
}

/** Where a hand is whose palm was found. */
export function palmRoi({ rel, keypoints }: Detection, width: number, height: number): Region {
  const [wrist, , knuckle] = keypoints.map((point) => inPixels(point, width, height));
  const box = {
    cx: (rel.x + rel.w / 2) * width,
    cy: (rel.y + rel.h / 2) * height,
    w: rel.w * width,
    h: rel.h * height,
    rotation: upAngle(wrist as Point, knuckle as Point),
  };
  return transformRoi(box, 2.6, -0.5);
}

/** Where a body is, from its middle and a point that says how large and how upright it is. */
export function poseRoi(centre: Point, scale: Point, width: number, height: number): Region {
  const [middle, end] = [inPixels(centre, width, height), inPixels(scale, width, height)];
  const side = 2 * Math.hypot(end.x - middle.x, end.y - middle.y);
  const rotation = upAngle(middle, end);
  return transformRoi({ cx: middle.x, cy: middle.y, w: side, h: side, rotation }, 1.25, 0);
}

/** Where a hand is whose points, x and y in shares of the picture, were just read. */
export function handRoiFromPoints(
  points: ArrayLike<number>,
  width: number,
  height: number,
): Region {
  const point = (at: number): Point => {
    const [x, y] = [points[2 * at] as number, points[2 * at + 1] as number];
    return inPixels({ x, y }, width, height);
  };
  const rotation = upAngle(point(0), between(between(point(6), point(14)), point(10)));
  const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
  const framing = HAND_ROI_POINTS.map(point);
  const { x: ax, y: ay } = frameOf(framing);
  const turned = frameOf(
    framing.map(({ x, y }) => ({
      x: (x - ax) * cos + (y - ay) * sin,
      y: (y - ay) * cos - (x - ax) * sin,
    })),
  );
  const cx = turned.x * cos - turned.y * sin + ax;
  const cy = turned.x * sin + turned.y * cos + ay;
  return transformRoi({ cx, cy, w: turned.w, h: turned.h, rotation }, 2, -0.1);
}

/** How much of the upright squares around two regions lies in both. */
export function roiIou(one: Region, other: Region): number {
  const square = ({ cx, cy, w, h, rotation }: Region) => {
    const side = (Math.abs(Math.cos(rotation)) + Math.abs(Math.sin(rotation))) * Math.max(w, h);
    return { x: cx - side / 2, y: cy - side / 2, w: side, h: side };
  };
  return iou(square(one), square(other));
}

const inPixels = ({ x, y }: Point, width: number, height: number) => ({
  x: x * width,
  y: y * height,
});
const between = (a: Point, b: Point) => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });

/** How far a line is turned from pointing up. */
const upAngle = (from: Point, to: Point) =>
  normalizeRadians(Math.PI / 2 - Math.atan2(from.y - to.y, to.x - from.x));

/** The middle and the sides of the box around some points. */
function frameOf(points: readonly Point[]) {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  const [left, right] = [Math.min(...xs), Math.max(...xs)];
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
  return { x: (left + right) / 2, y: (top + bottom) / 2, w: right - left, h: bottom - top };
}
