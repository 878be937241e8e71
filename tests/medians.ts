/** How long jobs take, in ms. They run in turns, so that a busy moment of the machine hits all. */
export async function mediansMs(rounds: number, ...jobs: (() => Promise<unknown>)[]) {
  const timesMs = jobs.map((): number[] => []);
  for (let round = 0; round < rounds; round++) {
    for (const [i, job] of jobs.entries()) {
      const startedAt = performance.now();
      await job();
      timesMs[i]?.push(performance.now() - startedAt);
    }
  }
  return timesMs.map((times) => times.sort((a, b) => a - b)[rounds >> 1] ?? 0);
}
