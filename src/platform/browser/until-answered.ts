import { setTimeout as wait } from "node:timers/promises";

const LOST_ANSWER_MS = 4000;
const BEFORE_NEXT_TRY_MS = 50;

/** Asks the browser again while no answer comes: none does if it loses its process for the network. */
export async function untilAnswered<T>(ask: () => Promise<T>): Promise<T> {
  for (;;) {
    const answer = ask().then((given) => ({ given }));
    const found = await Promise.race([answer, wait(LOST_ANSWER_MS, null, { ref: false })]);
    if (found) return found.given;
  }
}

/** Asks something of a page again while it is between one document and the next, as long as it `isWanted`. */
export async function untilThere(ask: () => Promise<unknown>, isWanted = () => true) {
  while (isWanted()) {
    try {
      await ask();
      return;
    } catch (error) {
      if (!(error as Error).message.includes("active page")) throw error;
    }
    await wait(BEFORE_NEXT_TRY_MS);
  }
}
