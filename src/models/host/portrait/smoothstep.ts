/** From 0 below `from` to 1 above `to`, without a corner. */
export function smoothstep(from: number, to: number, value: number): number {
  if (value <= from) return 0;
  if (value >= to) return 1;
  const share = (value - from) / (to - from);
  return share * share * (3 - 2 * share);
}
