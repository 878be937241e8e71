const { modelStore } = window.tavrenDesktop;

/**
 * The first time, work waits until its model has been fetched: says how far that is, and `after`
 * when it is here. Gives the function that ends it.
 */
export function tellFetching(model: string, after: string, tell: (how: string) => void) {
  let isComing = false;
  const stop = modelStore?.onChange((rows) => {
    const row = rows.find(({ id }) => id === model);
    const wasComing = isComing;
    isComing = row?.state === "downloading";
    const share = (row?.received ?? 0) / (row?.bytes || 1);
    if (isComing) tell(`Its model is fetched first, ${Math.floor(100 * share)} % …`);
    else if (wasComing) tell(after);
  });
  return () => stop?.();
}
