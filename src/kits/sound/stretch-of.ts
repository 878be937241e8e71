import { numberOr } from "../media/picture-source.ts";

const LEAST_SEC = 0.05;

/** In seconds. */
export type Range = { from: number; to: number };

/**
 * The stretch that is asked for, as far as the file has it. It is never empty. Where a file doesn't say
 * how long it is, `latest` lets a call do so.
 */
export function stretchOf(
  { from, to }: { from?: unknown; to?: unknown },
  end: number,
  latest = end,
): Range {
  const begin = Math.min(Math.max(0, numberOr(from, 0)), Math.max(0, end - LEAST_SEC));
  return { from: begin, to: Math.max(begin + LEAST_SEC, Math.min(numberOr(to, end), latest)) };
}
