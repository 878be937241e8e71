import { setTimeout as wait } from "node:timers/promises";

const LOST_ANSWER_MS = 4000;

/** Asks the browser again while no answer comes: none does if it loses its process for the network. */
export async function untilAnswered<T>(ask: () => Promise<T>): Promise<T> {
  for (;;) {
    const answer = ask().then((given) => ({ given }));
    const found = await Promise.race([answer, wait(LOST_ANSWER_MS, null, { ref: false })]);
    if (found) return found.given;
  }
}
