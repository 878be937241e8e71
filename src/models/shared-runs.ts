/**
 * Holds one running promise per key and counts who waits for it. Each caller races the shared
 * result against its own signal, and the last to leave aborts the run. A caller without a signal
 * can't leave, so it keeps the run going to its end.
 */
type Run = { result: Promise<unknown>; stop: AbortController; waiting: number };

/** Lets all who ask for the same wait for one run. It is stopped when nobody waits any more. */
export class SharedRuns {
  #runs = new Map<string, Run>();

  get size(): number {
    return this.#runs.size;
  }

  async run<T>(
    key: string,
    start: (signal: AbortSignal) => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    if (signal?.aborted) throw reasonOf(signal);
    const run = this.#runs.get(key) ?? this.#begin(key, start);
    run.waiting++;
    const left = Promise.withResolvers<never>();
    const leave = () => {
      run.waiting--;
      if (run.waiting === 0) {
        // Forgotten before it is aborted, so whoever asks next begins a new run and doesn't join a
        // dying one.
        this.#forget(key, run);
        run.stop.abort();
      }
      left.reject(signal && reasonOf(signal));
    };
    signal?.addEventListener("abort", leave, { once: true });
    try {
      return (await Promise.race([run.result, left.promise])) as T;
    } catch (error) {
      throw error instanceof Error ? error : new Error(String(error));
    } finally {
      signal?.removeEventListener("abort", leave);
    }
  }

  /** Stops all runs. Settles when they have ended. */
  async stopAll() {
    const runs = [...this.#runs.values()];
    for (const { stop } of runs) stop.abort();
    await Promise.allSettled(runs.map(({ result }) => result));
  }

  #begin(key: string, start: (signal: AbortSignal) => Promise<unknown>): Run {
    const stop = new AbortController();
    // Starting inside then turns a synchronous throw into a rejection.
    const result = Promise.resolve().then(() => start(stop.signal));
    const run = { result, stop, waiting: 0 };
    this.#runs.set(key, run);
    const forget = () => this.#forget(key, run);
    result.then(forget, forget);
    return run;
  }

  #forget(key: string, run: Run) {
    // An aborted run may settle after a new one has taken its key, and must not remove that one.
    if (this.#runs.get(key) === run) this.#runs.delete(key);
  }
}

export function reasonOf({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new Error("aborted");
}
