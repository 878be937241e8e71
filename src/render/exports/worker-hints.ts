/*
 * Holds one planned window count per owner for up to a minute. A later note replaces the earlier
 * one, take removes what it hands out, and a missing or stale hint falls back to one worker. Age
 * is measured with the clock given to the constructor.
 */
import { isAtLeast } from "./export-report.ts";

const GOOD_FOR_MS = 60_000;
const MAX_HINTS = 32;

type Hint = { workers: number; durationSec?: number };

/** How many windows were planned for the export that a page opens next. */
export class WorkerHints {
  #ownerHints = new Map<number, Hint & { at: number }>();
  #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  note(owner: number, { workers, durationSec }: Hint) {
    // The sweep starts once 33 entries are held and drops just the stale ones, so fresh hints can
    // still take the map past MAX_HINTS.
    if (this.#ownerHints.size > MAX_HINTS) {
      for (const [one, hint] of this.#ownerHints)
        if (!this.#isGood(hint)) this.#ownerHints.delete(one);
    }
    this.#ownerHints.set(owner, {
      workers: Math.max(1, Math.round(workers)),
      ...(isAtLeast(durationSec, 0) && { durationSec }),
      at: this.#now(),
    });
  }

  /** Gives a hint only once. */
  take(owner: number): Hint {
    const hint = this.#ownerHints.get(owner);
    this.#ownerHints.delete(owner);
    return hint && this.#isGood(hint) ? hint : { workers: 1 };
  }

  forget(owner: number) {
    this.#ownerHints.delete(owner);
  }

  #isGood({ at }: { at: number }): boolean {
    return this.#now() - at <= GOOD_FOR_MS;
  }
}
