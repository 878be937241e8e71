const LOOP_MS = 60_000;
const LOOP_COUNT = 3;

/** Tells a fault that may be mended by trying again from one that keeps coming back. */
export class FaultLoop {
  #times: number[] = [];

  /** Notes a fault, and says whether there have been too many lately. */
  note(): boolean {
    const now = performance.now();
    this.#times = [...this.#times, now].filter((time) => now - time <= LOOP_MS);
    return this.#times.length >= LOOP_COUNT;
  }

  forget() {
    this.#times = [];
  }
}
