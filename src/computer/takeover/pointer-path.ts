import type { Point } from "../geometry-guard.ts";

/** Whether a point lies near the straight way from one point to another. */
export function isOnTheWay(point: Point, from: Point, to: Point, tolerance: number): boolean {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const length = dx * dx + dy * dy;
  const along = length ? ((point.x - from.x) * dx + (point.y - from.y) * dy) / length : 0;
  const share = Math.min(1, Math.max(0, along));
  const nearest = { x: from.x + share * dx, y: from.y + share * dy };
  return Math.hypot(point.x - nearest.x, point.y - nearest.y) <= tolerance;
}
