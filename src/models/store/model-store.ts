import { rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import type { ModelPackageState } from "../../core/answers/models.ts";
import { pace } from "../../platform/pace.ts";
import { queueByKey } from "../../platform/queue.ts";
import { loadShippedModels } from "../../shell/shipped-models.ts";
import { DownloadFault, type Failure, ModelUnavailable } from "./download-fault.ts";
import type { Fetch } from "./download-file.ts";
import { hasDigests, type ModelPin } from "./model-pins.ts";
import {
  downloadPackage,
  hasSizes,
  isInstalled,
  packageFolder,
  removeUnused,
} from "./package-files.ts";

type Rows = ModelPackageState[];
type Job = { stop: AbortController; done: Promise<void> };
type Changes = { [Field in keyof ModelPackageState]?: ModelPackageState[Field] | undefined };

export type StoreNeeds = {
  /** Where downloaded packages go. */
  root: string;
  /** The folder of the models that come with the application. */
  shipped: string | null;
  pins: readonly ModelPin[];
  /** Where a file may be fetched, in the order to try. */
  addresses(pin: ModelPin, file: string): readonly string[];
  fetch: Fetch;
  downloads?: boolean;
  log?: (line: string) => void;
  freeBytes?: (folder: string) => Promise<number | null>;
  retryMs?: readonly number[];
  stallMs?: number;
  progressMs?: number;
};

/** The model packages of this computer: what came along, what has been fetched, and what can be. */
export class ModelStore {
  /** Whether missing packages may be fetched. */
  readonly downloads: boolean;
  #needs: StoreNeeds;
  #pins: Map<string, ModelPin>;
  #rows = new Map<string, ModelPackageState>();
  #jobs = new Map<string, Job>();
  #inTurn = queueByKey();
  #changeListeners = new Set<(rows: Rows) => void>();
  #installedListeners = new Set<(id: string) => void>();
  /** Whether it's time to tell of a package again. */
  #isTime = new Map<string, ReturnType<typeof pace>>();
  #stoppedByCreator = new Set<string>();

  constructor(needs: StoreNeeds) {
    this.#needs = needs;
    this.downloads = needs.downloads !== false;
    this.#pins = new Map(needs.pins.map((pin) => [pin.id, pin]));
    const shipped = needs.shipped ? loadShippedModels(needs.shipped) : null;
    for (const pin of needs.pins) {
      const place = (path: string) => shipped?.file(`${pin.id}/${path}`, pin.rev) ?? "";
      const here = isInstalled(needs.root, pin) ? "installed" : "missing";
      const bytes = Object.values(pin.files).reduce((sum, [, size]) => sum + size, 0);
      const state = shipped && hasSizes(pin, place) ? "shipped" : here;
      this.#rows.set(pin.id, { id: pin.id, bytes, state });
      this.#isTime.set(pin.id, pace(needs.progressMs ?? 250));
    }
  }

  /** Copies: what is done with them changes nothing here. */
  list(): Rows {
    return Array.from(this.#rows.values(), (row) => ({ ...row }));
  }

  pin(id: string): ModelPin | undefined {
    return this.#pins.get(id);
  }

  ready(ids: readonly string[]): boolean {
    return ids.every((id) => isReady(this.#rows.get(id)));
  }

  /** Whether the packages are here or can be had. */
  offered(ids: readonly string[]): boolean {
    return ids.every((id) => {
      const pin = this.#pins.get(id);
      return pin && (this.ready([id]) || this.#canFetch(pin));
    });
  }

  /** A package's folder, whether or not it is there yet. */
  dir(id: string): string {
    const pin = this.#known(id);
    return this.#needs.shipped && this.#rows.get(id)?.state === "shipped"
      ? join(this.#needs.shipped, id)
      : packageFolder(this.#needs.root, pin);
  }

  /** A file of a package that is here, by the package's id and the path in it. */
  file(path: string, revision: string | null): string | null {
    const [id = "", ...rest] = path.split("/");
    const inside = rest.join("/");
    const pin = this.#pins.get(id);
    const isThere = pin?.rev === revision && Object.hasOwn(pin.files, inside) && this.ready([id]);
    return isThere ? join(this.dir(id), ...rest) : null;
  }

  /** Returns a function that ends the listening. */
  onChange(listener: (rows: Rows) => void): () => void {
    this.#changeListeners.add(listener);
    return () => void this.#changeListeners.delete(listener);
  }

  /** Hears of packages that have come and of those that were removed. */
  onInstalled(listener: (id: string) => void): () => void {
    this.#installedListeners.add(listener);
    return () => void this.#installedListeners.delete(listener);
  }

  /**
   * Resolves when all packages are here. The signal ends only the waiting. Who has `waiting` set
   * doesn't take up again what the creator has stopped.
   */
  async ensure(
    ids: readonly string[],
    signal?: AbortSignal,
    options: { background?: boolean; waiting?: boolean } = {},
  ) {
    await Promise.all(ids.map((id) => this.#ensureOne(id, signal, options)));
  }

  /** Fetches what is missing. How that ends is seen in the package's state. */
  start(ids: readonly string[], { background = false } = {}) {
    for (const id of ids) {
      const pin = this.#pins.get(id);
      if (pin && !this.ready([id]) && this.#canFetch(pin)) this.#job(pin, background);
    }
  }

  stopByCreator(id: string) {
    if (!this.#jobs.has(id)) return;
    this.#stoppedByCreator.add(id);
    this.#cancel(id);
  }

  /** Gives up a download that nobody waits for. */
  yieldBackground(id: string): boolean {
    if (!this.#jobs.has(id) || !this.#rows.get(id)?.background) return false;
    this.#cancel(id);
    return true;
  }

  /** Deletes a downloaded package; false for one that came with the application. */
  async remove(id: string): Promise<boolean> {
    const pin = this.#known(id);
    if (this.#rows.get(id)?.state === "shipped") return false;
    this.#cancel(id);
    this.#giveUp(id);
    await this.#inTurn(id, () => this.#removeFiles(pin));
    return true;
  }

  /** Deletes packages and revisions that this version doesn't use. Gives their number. */
  prune(): Promise<number> {
    const used = (id: string) =>
      (this.#rows.get(id)?.state !== "shipped" && this.#pins.get(id)) || null;
    return removeUnused(this.#needs.root, used, (id) => this.#jobs.has(id));
  }

  /** Who wants a package that is being deleted gets a new one. */
  #giveUp(id: string) {
    if (this.ready([id])) this.#change(id, { state: "missing" });
  }

  async #removeFiles(pin: ModelPin) {
    const { id } = pin;
    const { root } = this.#needs;
    const wasInstalled = isInstalled(root, pin);
    this.#giveUp(id); // it may have come just before it was cancelled
    try {
      const patience = { maxRetries: 3, retryDelay: 200 };
      await rm(join(root, id), { recursive: true, force: true, ...patience });
    } finally {
      // Half of it may be left.
      const isLeft = isInstalled(root, pin);
      if (!this.#jobs.has(id)) {
        const state = isLeft ? "installed" : "missing";
        this.#change(id, { state, received: undefined, failure: undefined });
      }
      if (wasInstalled && !isLeft) this.#tellInstalled(id);
    }
  }

  #known(id: string): ModelPin {
    const pin = this.#pins.get(id);
    if (!pin) throw new Error(`no model package ${id}`);
    return pin;
  }

  #canFetch(pin: ModelPin): boolean {
    return this.downloads && hasDigests(pin);
  }

  async #ensureOne(
    id: string,
    signal: AbortSignal | undefined,
    { background = false, waiting = false },
  ) {
    const pin = this.#known(id);
    if (this.ready([id])) return;
    if (!this.downloads) {
      const message = `${id} is not on this computer and downloads are off`;
      throw new ModelUnavailable(id, "unavailable", message);
    }
    if (!hasDigests(pin)) {
      const message = `${id} is not on this computer, and this copy of the app can't fetch it`;
      throw new ModelUnavailable(id, "unavailable", message);
    }
    // A stopped download takes a moment to end.
    const isStopped = this.#jobs.has(id)
      ? this.#stoppedByCreator.has(id)
      : this.#rows.get(id)?.failure === "cancelled";
    if (waiting && isStopped) {
      throw new ModelUnavailable(id, "cancelled", `the creator stopped the download of ${id}`);
    }
    signal?.throwIfAborted();
    const { done } = this.#job(pin, background);
    if (!signal) return done;
    const left = Promise.withResolvers<never>();
    const leave = () => left.reject(signal.reason);
    signal.addEventListener("abort", leave, { once: true });
    try {
      await Promise.race([done, left.promise]);
    } finally {
      signal.removeEventListener("abort", leave);
    }
  }

  /** The package's one download, which begins if there is none. */
  #job(pin: ModelPin, background: boolean): Job {
    const { id } = pin;
    const running = this.#jobs.get(id);
    if (running && !running.stop.signal.aborted) {
      if (!background && this.#rows.get(id)?.background)
        this.#change(id, { background: undefined });
      return running;
    }
    this.#stoppedByCreator.delete(id);
    const stop = new AbortController();
    const done = Promise.withResolvers<void>();
    done.promise.catch(() => {}); // nobody may be waiting
    const job = { stop, done: done.promise };
    this.#jobs.set(id, job);
    this.#change(id, {
      state: "downloading",
      received: this.#rows.get(id)?.received ?? 0,
      failure: undefined,
      background: background || undefined,
    });
    // The next one may have begun already: then the package's state is its own.
    const end = () => this.#jobs.get(id) === job && this.#jobs.delete(id);
    // What was cancelled or is being deleted comes to its end first.
    this.#inTurn(id, () => this.#download(pin, stop.signal)).then(
      () => {
        if (end()) {
          const none = { received: undefined, failure: undefined, background: undefined };
          this.#change(id, { state: "installed", ...none });
          this.#needs.log?.(`${id}: installed`);
          this.#tellInstalled(id);
        }
        done.resolve();
      },
      (error) => {
        const reason = stop.signal.aborted ? stop.signal.reason : error;
        const { failure, message } = DownloadFault.from(reason);
        if (end()) this.#showFailure(id, failure, message);
        const text = `${id} could not be downloaded (${failure}): ${message}`;
        const isKnown = reason instanceof ModelUnavailable;
        done.reject(isKnown ? reason : new ModelUnavailable(id, failure, text));
      },
    );
    return job;
  }

  #download(pin: ModelPin, signal: AbortSignal): Promise<void> {
    const { root, addresses, fetch, freeBytes = freeBytesOf } = this.#needs;
    return downloadPackage(root, pin, {
      addresses,
      fetch,
      freeBytes,
      signal,
      retryMs: this.#needs.retryMs ?? [1000, 2000, 4000, 8000],
      stallMs: this.#needs.stallMs ?? 30_000,
      received: (bytes) => this.#received(pin.id, bytes),
    });
  }

  #showFailure(id: string, failure: Failure, message: string) {
    if (failure === "cancelled") {
      const byCreator = this.#stoppedByCreator.delete(id);
      const shown = byCreator ? failure : undefined;
      this.#change(id, { state: "missing", failure: shown, background: undefined });
    } else {
      this.#change(id, { state: "failed", failure, background: undefined });
      this.#needs.log?.(`${id}: the download failed (${failure}): ${message}`);
    }
  }

  #cancel(id: string) {
    const message = `the download of ${id} was stopped`;
    this.#jobs.get(id)?.stop.abort(new ModelUnavailable(id, "cancelled", message));
  }

  #received(id: string, received: number) {
    const row = this.#rows.get(id);
    if (row?.state !== "downloading") return;
    row.received = received;
    if (this.#isTime.get(id)?.({ isEnd: received >= row.bytes })) this.#change(id, {});
  }

  /** A field given as undefined leaves the row. */
  #change(id: string, changes: Changes) {
    const row = { ...this.#rows.get(id), ...changes } as ModelPackageState;
    for (const [field, value] of Object.entries(changes)) {
      if (value === undefined) delete row[field as keyof ModelPackageState];
    }
    this.#rows.set(id, row);
    this.#isTime.get(id)?.({ isEnd: true });
    for (const listener of [...this.#changeListeners]) listener(this.list());
  }

  #tellInstalled(id: string) {
    for (const listener of [...this.#installedListeners]) listener(id);
  }
}

function isReady(row: ModelPackageState | undefined): boolean {
  return row?.state === "shipped" || row?.state === "installed";
}

/** Null where the system doesn't tell. */
async function freeBytesOf(folder: string): Promise<number | null> {
  const disk = await statfs(folder).catch(() => null);
  return disk && disk.bavail * disk.bsize;
}
