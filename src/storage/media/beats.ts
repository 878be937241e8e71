/*
 * Keeps one beat analysis for each signature, in memory while it runs and as a JSON file
 * afterwards. A caller first gets the kept file if there is one, then joins the run under way, and
 * only then starts a new run. All who wait share the run's promise, and the count of those waiting
 * decides when a run that nobody wants any more is aborted. Cancelling and finishing both take the
 * run out of the shared table.
 */
import { hash } from "node:crypto";
import { mkdir, readFile, utimes } from "node:fs/promises";
import { join } from "node:path";
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { faultMessage } from "../../core/log.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { readUnchanged } from "./read-unchanged.ts";

/** Part of each file's name too, so that results of another revision are never met. */
const BEATS_REV = "1";
/**
 * A run that reports 1 still has its result to write, so 1 is shown as 0.99 until the run is gone.
 */
const MAX_RUNNING_PROGRESS = 0.99;

type Source = { sig: string; path: string };

type Needs = {
  available: () => boolean;
  /** Null when there is nothing to analyse. */
  run: (
    path: string,
    onProgress: (fraction: number) => void,
    signal: AbortSignal,
  ) => Promise<BeatAnalysis | null>;
  dir: string;
  noted?: (sig: string, analysis: BeatAnalysis) => unknown;
  log?: (text: string) => void;
};

type Run = {
  stop: AbortController;
  /**
   * A caller without a signal is counted too and never leaves, so its run can't be stopped by the
   * others leaving.
   */
  waiting: number;
  progress: number;
  result: Promise<BeatAnalysis | null>;
};

/** Finds the beats of each media file once, however many ask for them, and keeps them. */
export class Beats {
  #needs: Needs;
  #runs = new Map<string, Run>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  get available(): boolean {
    return this.#needs.available();
  }

  async cached(sig: string): Promise<BeatAnalysis | null> {
    const analysis = await keptBeats(this.#needs.dir, sig);
    const now = new Date();
    // The file's times then tell its last use. Failing to set them doesn't cost the caller the
    // result.
    if (analysis) await utimes(fileOf(this.#needs.dir, sig), now, now).catch(() => {});
    return analysis;
  }

  progress(sig: string): number | null {
    return this.#runs.get(sig)?.progress ?? null;
  }

  async analyse(source: Source, signal?: AbortSignal): Promise<BeatAnalysis | null> {
    const kept = await this.cached(source.sig);
    if (kept) return kept;
    // A run under way can be joined even when detection has become unavailable; only a new run
    // needs it.
    if (!this.#runs.has(source.sig) && !this.available) {
      throw new Error("beat detection is not available on this computer");
    }
    // The signal may have aborted during the disk read, and the listener below would never hear of
    // it. Nothing is awaited from here until that listener is added.
    signal?.throwIfAborted();
    const run = this.#runs.get(source.sig) ?? this.#start(source);
    run.waiting++;
    if (!signal) return run.result;

    const left = Promise.withResolvers<never>();
    const leave = () => {
      left.reject(signal.reason);
      // With two waiting, the first to leave brings the count to 1 and the run goes on; the second
      // brings it to 0 and stops it.
      if (--run.waiting === 0) this.#stop(source.sig, run);
    };
    signal.addEventListener("abort", leave);
    try {
      return await Promise.race([run.result, left.promise]);
    } finally {
      // Otherwise a later abort of the same signal would count down for a caller who has already
      // been served.
      signal.removeEventListener("abort", leave);
    }
  }

  cancelAll() {
    for (const [sig, run] of this.#runs) this.#stop(sig, run);
  }

  #start(source: Source): Run {
    const { promise: result, resolve } = Promise.withResolvers<BeatAnalysis | null>();
    const run: Run = { stop: new AbortController(), waiting: 0, progress: 0, result };
    // Entered before anything is awaited, so a second caller finds this run instead of starting
    // another.
    this.#runs.set(source.sig, run);
    resolve(this.#analyse(source, run).finally(() => this.#leaveTable(source.sig, run)));
    result.catch(() => {}); // everyone who waited may have left
    return run;
  }

  /** Out of the table at once: whoever asks next needs a run that will end well. */
  #stop(sig: string, run: Run) {
    this.#leaveTable(sig, run);
    run.stop.abort();
  }

  #leaveTable(sig: string, run: Run) {
    // A stopped run ends later, when a new one may stand under the same signature. The comparison
    // keeps the old run from removing the new one.
    if (this.#runs.get(sig) === run) this.#runs.delete(sig);
  }

  async #analyse({ sig, path }: Source, run: Run): Promise<BeatAnalysis | null> {
    const { dir, noted, log } = this.#needs;
    const startedAt = performance.now();
    const onProgress = (fraction: number) => {
      // Progress never goes back: 0.4 reported after 0.6 leaves 0.6.
      run.progress = Math.max(run.progress, Math.min(fraction, MAX_RUNNING_PROGRESS));
    };
    const analysis = await readUnchanged([{ sig, path }], () =>
      this.#needs.run(path, onProgress, run.stop.signal),
    );
    // Nothing is written for null, so the next request runs the analysis again.
    if (!analysis) return null;

    await mkdir(dir, { recursive: true });
    const text = JSON.stringify({ rev: BEATS_REV, sig, beats: analysis });
    await writeAtomic(fileOf(dir, sig), text, { sync: false });
    const { analysedSec, bpm, beats } = analysis;
    const elapsedMs = Math.round(performance.now() - startedAt);
    log?.(
      `[beats] ${analysedSec.toFixed(0)} s analysed in ${elapsedMs} ms: ${bpm ?? "-"} BPM, ${beats.length} beats`,
    );
    // The result is already on disk here, so a failing callback is only logged and the callers
    // still get their analysis.
    try {
      await noted?.(sig, analysis);
    } catch (error) {
      log?.(`[beats] the asset notes were not updated: ${faultMessage(error)}`);
    }
    return analysis;
  }
}

/** The analysis kept for a signature; a file that holds anything else counts as absent. */
export async function keptBeats(dir: string, sig: string): Promise<BeatAnalysis | null> {
  try {
    const kept = JSON.parse(await readFile(fileOf(dir, sig), "utf8"));
    return kept.rev === BEATS_REV && kept.sig === sig ? (kept.beats ?? null) : null;
  } catch {
    return null;
  }
}

function fileOf(dir: string, sig: string): string {
  return join(dir, `${hash("sha256", `${BEATS_REV}:${sig}`).slice(0, 32)}.json`);
}
