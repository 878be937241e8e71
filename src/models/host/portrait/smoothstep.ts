export const clamped = (value: number) => Math.min(1, Math.max(0, value));

/** From 0 below `from` to 1 above `to`, without a corner. */
export function smoothstep(from: number, to: number, value: number): number {
  const share = clamped((value - from) / (to - from));
  return share * share * (3 - 2 * share);
}
