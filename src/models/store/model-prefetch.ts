/*
 * Works through an ordered list of package ids in one background run, staying with a package until
 * the store has it ready. `start` makes the run and its abort controller; the loop in `#fetchAll`
 * alternates between `#wait`, when something stands in the way or an attempt went badly, and
 * `#fetch`. Both record what is going on in `#current` and `#paused`, which `state` joins with the
 * setting and the store's readiness for the listeners. `close` aborts the run, and `resume` cuts
 * short its wait.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { PrefetchState } from "../../core/answers/models.ts";
import { devEnv } from "../../core/dev-env.ts";
import { scoped } from "../../core/log.ts";
import { settings } from "../../core/settings.ts";
import { online } from "../../platform/online.ts";
import { runtimeAvailable } from "../runtime/runtime-available.ts";
import { PREFETCH_ORDER } from "./model-pins.ts";
import type { ModelStore } from "./model-store.ts";

type Paused = PrefetchState["paused"];

export type PrefetchNeeds = {
  store: Pick<ModelStore, "list" | "ready" | "ensure" | "onChange" | "yieldBackground">;
  order: readonly string[];
  online: () => boolean;
  enabled: () => boolean;
  /** Keeps the creator's choice. */
  setEnabled: (enabled: boolean) => void;
  readyToFetch?: () => boolean;
  delayMs?: number;
  pollMs?: number;
  laterMs?: number;
  slowAfterMs?: number;
  slowBytesPerSec?: number;
  log?: (line: string) => void;
};

/**
 * Fetches what a first session needs before anybody asks for it, one package after the other. It
 * gives way to every download that somebody waits for.
 */
export class ModelPrefetch {
  #needs: Required<PrefetchNeeds>;
  #current: string | null = null;
  #paused: Paused = null;
  /** Ends the run that is at work. */
  #run: AbortController | null = null;
  #wake: () => void = () => {};
  #listeners = new Set<(state: PrefetchState) => void>();

  constructor({
    readyToFetch = () => true,
    delayMs = 20_000,
    pollMs = 5000,
    laterMs = 30 * 60_000,
    slowAfterMs = 30_000,
    slowBytesPerSec = 250_000,
    log = () => {},
    ...needs
  }: PrefetchNeeds) {
    const times = { delayMs, pollMs, laterMs, slowAfterMs };
    this.#needs = { ...needs, ...times, readyToFetch, slowBytesPerSec, log };
  }

  get state(): PrefetchState {
    const { enabled, order, store } = this.#needs;
    const isEnabled = enabled();
    return {
      enabled: isEnabled,
      current: this.#current,
      paused: isEnabled ? this.#paused : "stopped",
      left: order.filter((id) => !store.ready([id])),
    };
  }

  /** Returns a function that ends the listening. */
  onChange(listener: (state: PrefetchState) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  start() {
    if (this.#run || !this.#needs.enabled()) return;
    const run = new AbortController();
    this.#run = run;
    this.#fetchAll(run.signal).finally(() => {
      // A closed run may settle after its successor began. Clearing `#run` then would put the new
      // run out of reach of `close` and let `start` begin another beside it.
      if (this.#run && this.#run !== run) return; // switched off and on, there is a new one
      this.#run = null;
      this.#current = null;
      this.#tell();
    });
  }

  setEnabled(enabled: boolean) {
    this.#needs.setEnabled(enabled);
    if (enabled) {
      this.#paused = null;
      // Comes after the choice is stored, which `start` checks, and before the wake: `start` runs
      // as far as its first wait, so the wake ends the starting delay and fetching begins at once.
      this.start();
      this.#wake();
    } else {
      this.close();
    }
    this.#tell();
  }

  /** Looks again at once whether it can go on. */
  resume() {
    this.#wake();
  }

  close() {
    // Aborting first lets `#fetch` tell a stop from a failure. The signal ends only the waiting in
    // `ensure`, so the download itself has to be given up separately; the store refuses that once
    // somebody else waits for it.
    this.#run?.abort();
    this.#run = null;
    if (this.#current) this.#needs.store.yieldBackground(this.#current);
    this.#current = null;
    this.#wake();
  }

  async #fetchAll(signal: AbortSignal) {
    const { delayMs, laterMs, order, store, log } = this.#needs;
    await this.#wait(delayMs, null, signal);
    for (const id of order) {
      while (!store.ready([id]) && !signal.aborted) {
        const hindrance = this.#hindrance(id);
        if (hindrance !== undefined) {
          await this.#wait(this.#needs.pollMs, hindrance, signal);
          continue;
        }
        const outcome = await this.#fetch(id, signal);
        // After "busy" there is no long wait: the next round finds the other download in
        // `#hindrance` and polls. A package that fails is tried again after `laterMs`, and those
        // behind it in the order wait too.
        if (outcome === "slow" || outcome === "failed") await this.#wait(laterMs, outcome, signal);
      }
    }
    if (signal.aborted) return;
    this.#paused = null;
    log("prefetch: every package a first session needs is here");
  }

  /** Why nothing can be fetched now; null where there is no word for it. */
  #hindrance(id: string): Paused | undefined {
    if (!this.#needs.readyToFetch()) return null;
    if (!this.#needs.online()) return "offline";
    return this.#isAnyoneWaiting(id) ? "busy" : undefined;
  }

  /** For another package than this one. */
  #isAnyoneWaiting(id: string): boolean {
    const rows = this.#needs.store.list();
    return rows.some((row) => row.id !== id && row.state === "downloading" && !row.background);
  }

  async #fetch(id: string, signal: AbortSignal): Promise<"done" | "busy" | "slow" | "failed"> {
    const { store, slowAfterMs, slowBytesPerSec, log } = this.#needs;
    this.#current = id;
    this.#paused = null;
    this.#tell();
    const row = () => store.list().find((one) => one.id === id);
    const startedAt = performance.now();
    // Bytes kept from an earlier try don't count towards the speed: from 40,000,000 to 46,000,000
    // in 40 s is 150,000 bytes per second, under the default 250,000 and past the default 30 s, so
    // "slow".
    const had = row()?.received ?? 0;
    let reason: "busy" | "slow" | null = null;
    const unwatch = store.onChange(() => {
      const now = row();
      // The first reason stands, as giving up makes further changes. Without `background` somebody
      // waits for this very package, and it is left to finish however slow.
      if (reason || !now?.background) return;
      const ms = performance.now() - startedAt;
      const bytesPerSec = (((now.received ?? 0) - had) * 1000) / Math.max(1, ms);
      if (this.#isAnyoneWaiting(id)) reason = "busy";
      else if (ms > slowAfterMs && bytesPerSec < slowBytesPerSec) reason = "slow";
      if (reason) store.yieldBackground(id);
    });
    try {
      await store.ensure([id], signal, { background: true });
      return "done";
    } catch {
      if (signal.aborted) return "done";
      if (reason) log(`prefetch: ${id} paused (${reason})`);
      return reason ?? "failed";
    } finally {
      unwatch();
      if (!signal.aborted) {
        this.#current = null;
        this.#tell();
      }
    }
  }

  /** Ends early when the run is stopped or somebody wants it to look again. */
  async #wait(ms: number, why: Paused, signal: AbortSignal) {
    // A stopped run must not overwrite the pause or the waker of the one that followed it.
    if (signal.aborted) return;
    this.#paused = why;
    this.#tell();
    const woken = new AbortController();
    this.#wake = () => woken.abort();
    const either = AbortSignal.any([signal, woken.signal]);
    // An abort makes the sleep reject, which is swallowed here; the caller's loop checks the
    // signal. The timer doesn't keep the process alive.
    await sleep(ms, undefined, { signal: either, ref: false }).catch(() => {});
  }

  #tell() {
    for (const listener of [...this.#listeners]) listener(this.state);
  }
}

/** The application's prefetch. */
export function createModelPrefetch(store: ModelStore, readyToFetch: () => boolean) {
  const log = scoped("models");
  const delay = devEnv("TAVREN_MODEL_PREFETCH_DELAY_MS");
  // A negative, infinite or non-numeric delay is dropped, and the constructor's 20 s applies.
  const hasDelay = delay !== null && Number(delay) >= 0 && Number.isFinite(Number(delay));
  return new ModelPrefetch({
    store,
    order: runtimeAvailable() ? PREFETCH_ORDER : [],
    online: online,
    // Where downloads are allowed, a choice that was never made counts as on.
    enabled: () => store.downloads && settings().get().models?.prefetch !== false,
    setEnabled(prefetch) {
      settings().update({ models: { ...settings().get().models, prefetch } });
    },
    readyToFetch: devEnv("TAVREN_MODELS_CDN") ? undefined : readyToFetch,
    delayMs: hasDelay ? Number(delay) : undefined,
    log: log.info,
  });
}
