/** Says whether it's time to tell again how far something is. The end is always told. */
export function pace(everyMs: number) {
  let toldAt = Number.NEGATIVE_INFINITY;
  return ({ isEnd = false } = {}): boolean => {
    const now = performance.now();
    if (!isEnd && now - toldAt < everyMs) return false;
    toldAt = now;
    return true;
  };
}
