import { stat } from "node:fs/promises";
import { RecentlyUsed } from "../../../platform/recently-used.ts";
import { SharedRuns } from "../../shared-runs.ts";

const MAX_KEPT = 1000;

/** Keeps what was found out about files until they change. */
export class KnownOfFiles<Fact> {
  #kept = new RecentlyUsed<Fact>(MAX_KEPT);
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
    return this.#kept.get(key) ?? this.#kept.keep(key, await this.#runs.run(key, findOut, signal));
  }
}
