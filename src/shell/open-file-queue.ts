/*
 * Collects the paths of opened files, turns them into content signatures and keeps these until
 * they are drained. Paths wait in a buffer, leave it as one batch, are expanded and registered,
 * and end up in the pending list. Batches hang on one chain of promises, so each begins after the
 * one before has ended. Paths may come before `attach`, which then starts the timer for them.
 */
import { faultMessage } from "../core/log.ts";
import type { Logger } from "../platform/log.ts";

const OPEN_FILES_COALESCE_MS = 150;

type Needs = {
  /** The media files at some paths and in folders. */
  expand(paths: string[]): Promise<string[]>;
  register(path: string): Promise<{ contentSig: string }>;
  log: Pick<Logger, "info" | "warn">;
  /** Files wait for the editor, by their signatures. */
  onReady(sigs: string[]): void;
  /** Nothing new came of it. */
  onEmpty(): void;
  /**
   * Zero or less starts a batch at once, without a timer.
   */
  coalesceMs?: number;
};

/** Files opened from outside, until the editor takes them. What comes in a burst is one batch. */
export class OpenFileQueue {
  #needs?: Needs;
  /**
   * Paths that are in no batch yet.
   */
  #buffered: string[] = [];
  /**
   * Signatures ready to be handed out, each once.
   */
  #pending: string[] = [];
  #timer?: NodeJS.Timeout;
  /**
   * The end of the chain of batches, undefined when none is at work.
   */
  #inFlight?: Promise<void>;

  /** Until then, paths only wait. */
  attach(needs: Needs) {
    this.#needs = needs;
    if (this.#buffered.length > 0) this.#schedule();
  }

  enqueue(paths: string[]) {
    const named = paths.filter((path) => path !== "");
    // A request with nothing but empty paths starts no batch, so `onEmpty` isn't called for it
    // either.
    if (named.length === 0) return;
    this.#buffered.push(...named);
    if (this.#needs) this.#schedule();
  }

  hasPending(): boolean {
    return this.#buffered.length > 0 || this.#pending.length > 0 || this.#inFlight !== undefined;
  }

  /** Hands out all that has come so far. */
  async drain(): Promise<string[]> {
    // It loops because more paths can come while a batch is awaited. Without needs no batch can
    // start, and a filled buffer would keep the loop going forever if they weren't asked for here.
    while (this.#needs && (this.#buffered.length > 0 || this.#inFlight)) {
      // No callback for this batch, since the caller gets its signatures as the result.
      if (this.#buffered.length > 0) this.#startFlush(false);
      await this.#inFlight;
    }
    return this.#pending.splice(0);
  }

  discard(sigs: string[]) {
    this.#pending = this.#pending.filter((sig) => !sigs.includes(sig));
  }

  dispose() {
    clearTimeout(this.#timer);
    this.#buffered = [];
    this.#pending = [];
    // A batch at work isn't stopped by this, but it finds its needs replaced and drops its
    // signatures.
    this.#needs = undefined;
  }

  #schedule() {
    // Each call starts the wait anew: with 150 ms, paths that come at 0 and at 100 are one batch
    // at 250. The timer is unreferenced, so it alone doesn't keep the process running.
    clearTimeout(this.#timer);
    const { coalesceMs = OPEN_FILES_COALESCE_MS } = this.#needs ?? {};
    if (coalesceMs <= 0) this.#startFlush(true);
    else this.#timer = setTimeout(() => this.#startFlush(true), coalesceMs).unref();
  }

  #startFlush(notifies: boolean) {
    clearTimeout(this.#timer);
    const needs = this.#needs;
    if (!needs) return;
    const batch = this.#buffered.splice(0);
    // The error is caught within the chain, so a failed batch doesn't keep the next one from
    // starting.
    const run = (this.#inFlight ?? Promise.resolve())
      .then(() => this.#process(batch, needs, notifies))
      .catch((error) => needs.log.warn(`opened files were lost: ${faultMessage(error)}`))
      .finally(() => {
        // A later batch may be the end of the chain by now. Clearing it would let `drain` return
        // before that batch is done.
        if (this.#inFlight === run) this.#inFlight = undefined;
      });
    this.#inFlight = run;
  }

  async #process(paths: string[], needs: Needs, notifies: boolean) {
    const { log } = needs;
    const sigs = await this.#register(paths, needs);
    if (this.#needs !== needs) return; // it was disposed of meanwhile
    // A file that still waits isn't announced again, but one that has been handed out can come
    // back.
    const added = [...new Set(sigs)].filter((sig) => !this.#pending.includes(sig));
    this.#pending.push(...added);
    if (added.length > 0) log.info(`queued ${added.length} opened media file(s)`);
    if (!notifies) return;
    if (added.length > 0) needs.onReady(added);
    else needs.onEmpty();
  }

  async #register(paths: string[], { expand, register, log }: Needs): Promise<string[]> {
    let files: string[];
    // An error here costs the whole batch, while one in `register` below costs only its file.
    try {
      files = await expand(paths);
    } catch (error) {
      log.warn(`open-files expand failed: ${faultMessage(error)}`);
      return [];
    }
    if (files.length === 0) log.info("ignored open request: no supported media files");
    const sigs: string[] = [];
    // One after the other, so the signatures keep the order of the files.
    for (const file of files) {
      try {
        sigs.push((await register(file)).contentSig);
      } catch (error) {
        log.warn(`open-files register failed for ${file}: ${faultMessage(error)}`);
      }
    }
    return sigs;
  }
}
