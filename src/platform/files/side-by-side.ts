/** Runs a job for every item, a few at a time. Ends when none is running any more, also after a failure. */
export async function sideBySide<T, R>(
  items: Iterable<T>,
  atOnce: number,
  job: (item: T) => Promise<R>,
): Promise<R[]> {
  const results: R[] = [];
  const rest = [...items].entries();
  const lanes = Array.from({ length: atOnce }, async () => {
    for (const [index, item] of rest) results[index] = await job(item);
  });
  for (const lane of await Promise.allSettled(lanes)) {
    if (lane.status === "rejected") throw lane.reason;
  }
  return results;
}
