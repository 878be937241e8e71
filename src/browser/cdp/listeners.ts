/** Those who are told of something. One that fails keeps nobody else from hearing it. */
export class Listeners<Told extends unknown[]> {
  #all = new Set<(...told: Told) => void>();

  /** Gives what ends the listening. */
  add(listener: (...told: Told) => void): () => void {
    this.#all.add(listener);
    return () => this.#all.delete(listener);
  }

  tell(...told: Told) {
    for (const listener of [...this.#all]) {
      try {
        listener(...told);
      } catch {
        // it is the listener's own fault
      }
    }
  }

  get isEmpty(): boolean {
    return this.#all.size === 0;
  }

  clear() {
    this.#all.clear();
  }
}
