import type { ModelPackageState } from "../core/answers/models.ts";

type Rows = ModelPackageState[];

/** The model packages that a page's own features need. */
export const modelFeatures = {
  "frame-search": ["siglip2"],
  portrait: ["depth", "portrait"],
  denoise: ["dfn3"],
  person: ["portrait"],
};

/** Who wants something for every frame wants it anew only after such a pause. */
const PAUSE_MS = 5000;

type Wait = { ids: string[]; refuse: (error: unknown) => void };

/** What the page knows of the model packages on this computer, and what it has had fetched. */
export class ModelPackages {
  #rows: Rows;
  #download: (ids: string[]) => Promise<Rows>;
  /** Packages that this page asked for, until they are there or their download has ended. */
  #asked = new Set<string>();
  #wantedAt = new Map<string, number>();
  #listeners = new Set<(rows: Rows) => void>();
  #waits = new Set<Wait>();

  constructor(rows: Rows, download: (ids: string[]) => Promise<Rows>) {
    this.#rows = rows;
    this.#download = download;
  }

  get rows(): Rows {
    return this.#rows;
  }

  /** Whether none of them is missing. A package that isn't listed needs no download. */
  areReady(ids: string[]): boolean {
    return ids.every((id) => isReady(this.#rows, id));
  }

  /** Takes over a newer list. */
  take(rows: Rows): Rows {
    const before = this.#rows;
    this.#rows = rows;
    for (const id of this.#asked) {
      if (isReady(rows, id) || hasStopped(before, rows, id)) this.#asked.delete(id);
    }
    for (const listener of [...this.#listeners]) listener(rows);
    return rows;
  }

  onChange(listener: (rows: Rows) => void): () => void {
    const once = (rows: Rows) => listener(rows);
    this.#listeners.add(once);
    return () => {
      this.#listeners.delete(once);
    };
  }

  /**
   * Whether the packages are there; if not, they are fetched. An effect that is playing doesn't
   * overrule a creator who stops or deletes one.
   */
  wantModels(ids: string[]): boolean {
    const now = Date.now();
    const wanted = ids.filter((id) => {
      const isAnew = now - (this.#wantedAt.get(id) ?? -Infinity) > PAUSE_MS;
      return isAnew || rowOf(this.#rows, id)?.state === "failed";
    });
    for (const id of ids) this.#wantedAt.set(id, now);
    if (this.areReady(ids)) return true;
    this.#fetch(wanted);
    return false;
  }

  #fetch(ids: string[]) {
    const wanted = ids.filter((id) => !this.#asked.has(id));
    if (wanted.length === 0) return;
    for (const id of wanted) this.#asked.add(id);
    this.#download(wanted).then(
      (rows) => this.take(rows),
      (error) => {
        for (const id of wanted) this.#asked.delete(id);
        for (const wait of this.#waits) {
          if (wait.ids.some((id) => wanted.includes(id))) wait.refuse(error);
        }
      },
    );
  }

  /** Has the packages fetched, and waits for them. */
  async whenModels(ids: string[]): Promise<void> {
    if (this.areReady(ids)) return;
    this.#fetch(ids);
    const { promise, resolve, reject: refuse } = Promise.withResolvers<void>();
    let before = this.#rows;
    const stop = this.onChange((rows) => {
      if (this.areReady(ids)) return resolve();
      const stopped = ids.find((id) => hasStopped(before, rows, id));
      before = rows;
      if (stopped === undefined) return;
      const why = rowOf(rows, stopped)?.failure ?? "cancelled";
      refuse(new Error(`${stopped} could not be downloaded (${why})`));
    });
    const wait = { ids, refuse };
    this.#waits.add(wait);
    try {
      await promise;
    } finally {
      stop();
      this.#waits.delete(wait);
    }
  }
}

const rowOf = (rows: Rows, id: string) => rows.find((row) => row.id === id);

function isReady(rows: Rows, id: string): boolean {
  const state = rowOf(rows, id)?.state ?? "shipped";
  return state === "shipped" || state === "installed";
}

function hasStopped(before: Rows, now: Rows, id: string): boolean {
  const state = rowOf(now, id)?.state;
  const hasEnded = state === "failed" || state === "missing";
  return hasEnded && rowOf(before, id)?.state === "downloading";
}
