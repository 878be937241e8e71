/*
 * Runs sound separations in the background, at most one running per source signature and kind in
 * each instance, and answers from the media keep when all outputs are already there. A start looks
 * for a running separation first, then for kept outputs, and only then makes an entry. The run
 * behind that entry reserves a path for each output, calls the separator it was given, places the
 * results in the store and looks them up again. It changes the entry's state in place, while
 * callers and listeners get clones. An ended entry stays in the map until a new one takes its id,
 * so its outcome can still be asked for.
 */
import { hash } from "node:crypto";
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { faultMessage } from "../../core/log.ts";
import { STEMS } from "../../core/stems.ts";
import { pace } from "../../platform/pace.ts";
import type { MediaStore } from "../../storage/media/media-keep.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";

const TELL_EVERY_MS = 250;
/**
 * Stays below 1 because the outputs still have to be placed and found again after the separator's
 * last report.
 */
const MAX_RUNNING_PROGRESS = 0.99;

/** What a sound is parted into. Another revision makes earlier outputs unknown. */
export type SeparationKind = {
  prefix: string;
  rev: string;
  outputs: readonly string[];
  label: string;
};

export const VOICE_SEPARATION: SeparationKind = {
  prefix: "sep",
  rev: "1",
  outputs: ["voice", "background"],
  label: "voice separation",
};
export const STEM_SEPARATION: SeparationKind = {
  prefix: "stems",
  rev: "1",
  outputs: STEMS,
  label: "stem separation",
};

export type SeparationState = {
  id: string;
  /** The source's content signature. */
  sig: string;
  status: "running" | "done" | "failed" | "cancelled";
  progress: number;
  /** The kept outputs by name, once they are all there. */
  files?: Record<string, string>;
  /** Known when the outputs were made since the application started. */
  durationSec?: number;
  error?: string;
};

type Source = { sig: string; path: string };
type Listener = (state: SeparationState) => void;
type Needs = {
  kind?: SeparationKind;
  available(): boolean;
  /** Writes every output to its path. Null when the source has no sound. */
  run(
    job: { path: string; outs: Record<string, string> },
    progress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<{ durationSec: number } | null>;
  store: Pick<MediaStore, "find" | "touch" | "reserve" | "place">;
  log?: { info(text: string): void; warn(text: string): void };
};

type Entry = {
  state: SeparationState;
  stop: AbortController;
  done: Promise<SeparationState>;
  listeners: Set<Listener>;
};

/** The media keep's key of each output. */
export function separationKeys(sig: string, kind = VOICE_SEPARATION): Record<string, string> {
  const { prefix, rev, outputs } = kind;
  // For the sig "abc" the voice kind gives sep1:abc:voice and sep1:abc:background.
  return Object.fromEntries(outputs.map((output) => [output, `${prefix}${rev}:${sig}:${output}`]));
}

/**
 * Accepts keys of whatever revision, so sep1:abc:voice and sep2:abc:voice both match. The prefixes
 * are written out here and have to agree with those of the kinds.
 */
export const isSeparationKey = (key: string) => /^(sep|stems)\d+:/.test(key);

export function separationId(sig: string, kind = VOICE_SEPARATION): string {
  const { prefix, rev } = kind;
  // The voice kind leaves its prefix out of the hashed text. It is recognised by identity, so an
  // equal copy of the object would lead to another id.
  const text = kind === VOICE_SEPARATION ? `${rev}:${sig}` : `${prefix}${rev}:${sig}`;
  return `${prefix}_${hash("sha256", text).slice(0, 16)}`;
}

/** Parts each sound once, however many ask for it, and keeps what came of it. */
export class Separations {
  readonly kind: SeparationKind;
  #needs: Needs;
  #entries = new Map<string, Entry>();

  constructor(needs: Needs) {
    this.kind = needs.kind ?? VOICE_SEPARATION;
    this.#needs = needs;
  }

  get available(): boolean {
    return this.#needs.available();
  }

  /** What an earlier separation left, if it is all there. */
  async cached(sig: string): Promise<SeparationState | null> {
    const { store } = this.#needs;
    const keys = Object.entries(separationKeys(sig, this.kind));
    const found = await Promise.all(keys.map(([, key]) => store.find(key)));
    const files: Record<string, string> = {};
    for (const [at, [output]] of keys.entries()) {
      const path = found[at]?.path;
      // One missing output makes the whole set count as absent, and then no key is touched.
      if (path === undefined) return null;
      files[output] = path;
    }
    await Promise.all(keys.map(([, key]) => store.touch(key)));
    return { id: separationId(sig, this.kind), sig, status: "done", progress: 1, files };
  }

  /** Joins the source's separation, or begins it where nothing is kept. */
  async start(source: Source): Promise<SeparationState> {
    const id = separationId(source.sig, this.kind);
    // A stopped separation takes a while to end, and whoever comes after it wants a new one.
    const last = this.#entries.get(id);
    if (last?.stop.signal.aborted) await last.done;
    const running = () => {
      const state = this.get(id);
      return state?.status === "running" ? state : null;
    };
    const joined = running();
    if (joined) return joined;
    // Comes before the check for availability in #begin, so kept outputs are answered even where
    // the separator can't run.
    const kept = await this.cached(source.sig);
    const made = this.get(id);
    // The state in memory is preferred because it also has durationSec, which the keep can't tell.
    if (kept) return made?.status === "done" ? made : kept;
    // Another caller may have begun the same separation during the lookup above. Nothing is
    // awaited between this second look and #begin, so two callers who both found nothing kept
    // still end up with one run.
    return running() ?? this.#begin(id, source);
  }

  get(id: string): SeparationState | null {
    const entry = this.#entries.get(id);
    return entry ? structuredClone(entry.state) : null;
  }

  /** Answers how to stop listening. */
  watch(id: string, listener: Listener): () => void {
    // The listeners belong to this entry, so a later separation under the same id has to be
    // watched anew. For an unknown id the answer is a function that does nothing.
    const listeners = this.#entries.get(id)?.listeners;
    listeners?.add(listener);
    return () => listeners?.delete(listener);
  }

  /** Waits for a separation's end, but not for ever. */
  async wait(id: string, ms: number, signal?: AbortSignal): Promise<SeparationState | null> {
    const entry = this.#entries.get(id);
    if (entry?.state.status === "running") {
      // Ends the timer as soon as the separation is over, so that it doesn't run on for the rest
      // of ms. The caller's signal ends only the waiting, not the separation, and the state of
      // that moment is returned.
      const enough = new AbortController();
      const either = AbortSignal.any([enough.signal, ...(signal ? [signal] : [])]);
      await Promise.race([entry.done, sleep(ms, undefined, { signal: either }).catch(() => {})]);
      enough.abort();
    }
    return this.get(id);
  }

  /** The last state of a separation. */
  done(id: string): Promise<SeparationState> | null {
    return this.#entries.get(id)?.done ?? null;
  }

  /** Stops a separation for all who wait for it. */
  cancel(id: string): boolean {
    const entry = this.#entries.get(id);
    if (entry?.state.status !== "running") return false;
    // Only asks for the end: the status stays "running" until #run has finished.
    entry.stop.abort();
    return true;
  }

  cancelAll() {
    for (const { stop } of this.#entries.values()) stop.abort();
  }

  #begin(id: string, source: Source): SeparationState {
    if (!this.available) throw new Error(`${this.kind.label} is not available on this computer`);
    const state: SeparationState = { id, sig: source.sig, status: "running", progress: 0 };
    const { promise: done, resolve } = Promise.withResolvers<SeparationState>();
    const entry: Entry = { state, stop: new AbortController(), done, listeners: new Set() };
    this.#entries.set(id, entry);
    // #run changes this same state object, so the entry must keep it and not a copy. Listeners
    // hear the last state before done resolves.
    void this.#run(entry, source).then(() => {
      tell(entry);
      resolve(structuredClone(state));
    });
    return structuredClone(state);
  }

  /** Never fails: the state tells how it went. */
  async #run({ state, stop, listeners }: Entry, { sig, path }: Source) {
    const { store, run, log } = this.#needs;
    const keys = Object.entries(separationKeys(sig, this.kind));
    const outs: Record<string, string> = {};
    const isTime = pace(TELL_EVERY_MS);
    const progress = (fraction: number) => {
      // Progress doesn't go back: after 0.4 a report of 0.3 leaves 0.4, and a report of 1 gives
      // 0.99. The state is updated at each report, even when it isn't yet time to tell the
      // listeners.
      state.progress = Math.max(state.progress, Math.min(fraction, MAX_RUNNING_PROGRESS));
      if (isTime()) tell({ state, listeners });
    };
    try {
      for (const [output, key] of keys) outs[output] = await store.reserve(key);
      // A cancel may have come while the paths were being reserved, and the separator needn't be
      // started then.
      stop.signal.throwIfAborted();
      const made = await readUnchanged([{ sig, path }], () =>
        run({ path, outs }, progress, stop.signal),
      );
      if (!made) throw new Error("no_sound: this media has no sound to separate");
      const lastModified = Date.now();
      for (const [output, key] of keys) {
        const meta = { sig: key, name: `${output}.wav`, type: "audio/wav", lastModified };
        await store.place(outs[output] as string, meta);
      }
      // The paths to hand out are those that the store finds after placing. If one output is
      // missing by now, the run counts as failed.
      const kept = await this.cached(sig);
      if (!kept) throw new Error("the separated sound could not be kept");
      const { durationSec } = made;
      Object.assign(state, { status: "done", progress: 1, files: kept.files, durationSec });
      log?.info(`[separation] ${state.id}: ${durationSec.toFixed(1)} s separated`);
    } catch (error) {
      const message = faultMessage(error);
      // The signal decides, not the kind of error, because an aborted separator may throw
      // anything. The real message still goes to the log.
      const isCancelled = stop.signal.aborted;
      state.status = isCancelled ? "cancelled" : "failed";
      state.error = isCancelled ? "cancelled" : message;
      log?.warn(`[separation] ${state.id}: ${state.status} (${message})`);
    } finally {
      // Runs after success and failure alike. A part that is no longer there is no error because
      // of force, and other faults in deleting are swallowed so that they can't make #run reject.
      for (const part of Object.values(outs)) await rm(part, { force: true }).catch(() => {});
    }
  }
}

function tell({ state, listeners }: Pick<Entry, "state" | "listeners">) {
  // Each listener gets a clone of its own, so changing it reaches neither the entry nor the other
  // listeners.
  for (const listener of listeners) listener(structuredClone(state));
}
