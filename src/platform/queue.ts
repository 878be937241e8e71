import { withinPatience } from "./within-patience.ts";

/** Jobs under one key run one by one; different keys run side by side. */
export function queueByKey() {
  const tails = new Map<string, Promise<void>>();

  return <T>(key: string, job: () => Promise<T>): Promise<T> => {
    const result = (tails.get(key) ?? Promise.resolve()).then(job);
    const leave = () => {
      if (tails.get(key) === tail) tails.delete(key);
    };
    const tail = result.then(leave, leave); // a failed job does not stop the next
    tails.set(key, tail);
    return result;
  };
}

/** So many jobs run at a time, and the others in the order in which they came. One that is stopped waits no longer. */
export function queueOf(atOnce: number) {
  const running = new Set<Promise<unknown>>();

  return async <T>(job: () => Promise<T>, stop: AbortSignal): Promise<T> => {
    while (running.size === atOnce) {
      await withinPatience(Promise.race(running), { signal: stop });
      stop.throwIfAborted();
    }
    const result = job();
    const end = result.catch(() => {}).finally(() => running.delete(end));
    running.add(end);
    return result;
  };
}
