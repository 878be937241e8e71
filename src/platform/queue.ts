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
