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

/** So many jobs run at a time, and the others in the order in which they came. */
export function queueOf(atOnce: number) {
  const waiting: (() => void)[] = [];
  let free = atOnce;

  return async <T>(job: () => Promise<T>): Promise<T> => {
    if (free > 0) free--;
    else await new Promise<void>((begin) => waiting.push(begin));
    try {
      return await job();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
}
