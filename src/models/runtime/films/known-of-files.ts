import { stat } from "node:fs/promises";
import { SharedRuns } from "../../shared-runs.ts";

const MAX_KEPT = 64;

/** Keeps what was found out about files until they change. */
export class KnownOfFiles<Fact> {
  #kept = new Map<string, Fact>();
  #runs = new SharedRuns();

  /** Who asks for the same meanwhile waits too, and who leaves doesn't take it from the others. */
  async find(
    path: string,
    question: string,
    findOut: (signal: AbortSignal) => Promise<Fact>,
    signal?: AbortSignal,
  ): Promise<Fact> {
    const { ino, size, mtimeMs, ctimeMs } = await stat(path);
    const key = [question, path, ino, size, mtimeMs, ctimeMs].join("\n");
    const known = this.#kept.get(key);
    if (known !== undefined) return known;
    const fact = await this.#runs.run(key, findOut, signal);
    this.#kept.set(key, fact);
    for (const oldest of this.#kept.keys()) {
      if (this.#kept.size <= MAX_KEPT) break;
      this.#kept.delete(oldest);
    }
    return fact;
  }
}
