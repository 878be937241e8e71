/** Keeps the values that were used last, at most so many. */
export class RecentlyUsed<Value> {
  #most: number;
  /** The one that was used last is at the end. */
  #values = new Map<string, Value>();

  constructor(most: number) {
    this.#most = most;
  }

  has(name: string): boolean {
    return this.#values.has(name);
  }

  get(name: string): Value | undefined {
    const value = this.#values.get(name);
    if (value !== undefined) this.keep(name, value);
    return value;
  }

  keep(name: string, value: Value): Value {
    this.#values.delete(name);
    this.#values.set(name, value);
    const [oldest = ""] = this.#values.keys();
    if (this.#values.size > this.#most) this.#values.delete(oldest);
    return value;
  }

  /** Drops all values whose names begin so. */
  drop(start: string) {
    for (const name of this.#values.keys()) if (name.startsWith(start)) this.#values.delete(name);
  }
}
