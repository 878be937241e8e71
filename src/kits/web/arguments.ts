import type { Device } from "./devices.ts";

/** A whole number within bounds, whatever was sent. */
export function clampInt(value: unknown, least: number, most: number, fallback: number): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return fallback;
  return Math.min(Math.max(Math.floor(value), least), Math.max(least, most));
}

export const deviceOf = (value: unknown): Device => (value === "phone" ? "phone" : "desktop");

/** What a text says, if it says anything. */
export function saying(value: unknown): string | undefined {
  return typeof value === "string" && value.trim() ? value : undefined;
}

/** A stretch of a video in seconds. */
export function parseRange(value: unknown): [from: number, to: number] | undefined {
  if (value === undefined || value === null) return undefined;
  if (Array.isArray(value) && value.length === 2) {
    const [from, to] = value.map(Number) as [number, number];
    if (from >= 0 && to > from && Number.isFinite(to)) return [from, to];
  }
  throw new Error(
    "invalid_range: `range` must be [fromSec, toSec] with fromSec >= 0 and toSec > fromSec",
  );
}
