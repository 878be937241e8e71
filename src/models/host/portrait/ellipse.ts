import { smoothstep } from "./smoothstep.ts";

export type Point = { x: number; y: number };
/** In points of the picture: its middle, the direction of its first axis, and its radii. */
export type Ellipse = { cx: number; cy: number; ux: number; uy: number; rx: number; ry: number };

/** One whose first axis lies along two points, longer than they are apart by `along`. */
export function ellipseThrough(
  a: Point,
  b: Point,
  along: number,
  across: number,
  middle: Point = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
): Ellipse {
  const length = Math.max(0.001, Math.hypot(b.x - a.x, b.y - a.y));
  return {
    cx: middle.x,
    cy: middle.y,
    ux: (b.x - a.x) / length,
    uy: (b.y - a.y) / length,
    rx: (length / 2) * along,
    ry: Math.max(1, across),
  };
}

/** 1 up to the share `inner` of the way to the rim, and 0 from there on. */
export function ellipseInside(
  { cx, cy, ux, uy, rx, ry }: Ellipse,
  x: number,
  y: number,
  inner: number,
): number {
  const u = ((x - cx) * ux + (y - cy) * uy) / rx;
  const v = ((y - cy) * ux - (x - cx) * uy) / ry;
  return 1 - smoothstep(inner, 1, Math.sqrt(u * u + v * v));
}

export function ellipseBox({ cx, cy, ux, uy, rx, ry }: Ellipse) {
  const ex = Math.hypot(rx * ux, ry * uy);
  const ey = Math.hypot(rx * uy, ry * ux);
  return { left: cx - ex, top: cy - ey, right: cx + ex, bottom: cy + ey };
}
