import { queueByKey } from "../../platform/queue.ts";
import { manifestAt, type Project } from "../project/project-manifest.ts";
import { type NotePatch, type NoteSources, patchSidecars, refreshSidecars } from "./asset-notes.ts";

const DELAY_MS = 300;

type Needs = {
  /** Without sources nothing is refreshed. */
  sources?: NoteSources;
  find: (id: string) => Promise<Project | null>;
  log: (line: string) => void;
  now: () => number;
};

/** Keeps the asset notes of all projects up to date, in the background and one job at a time each. */
export class NoteKeeper {
  #needs: Needs;
  #inTurn = queueByKey();
  #timers = new Map<string, NodeJS.Timeout>();
  #refreshing = new Map<string, AbortController>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Refreshes a project's notes soon, once for a burst of changes. */
  refreshSoon(id: string) {
    const { sources } = this.#needs;
    if (!sources) return;
    this.#cancel(id);
    const refresh = () => this.#refreshNow(id, sources);
    this.#timers.set(id, setTimeout(refresh, DELAY_MS).unref());
  }

  /** Changes the notes that a project has of the media with a signature. */
  patch({ id, stateFolder }: Project, sig: string, patch: NotePatch) {
    const { sources } = this.#needs;
    // Until then the note of a renamed file lies where another file may be now.
    if (sources && this.#timers.has(id)) this.#refreshNow(id, sources);
    return this.#run(id, async () => {
      const manifest = await manifestAt(stateFolder);
      if (manifest) await patchSidecars(stateFolder, manifest, sig, patch, this.#needs.now());
    });
  }

  /** Runs a job that needs a project's notes to lie still, and gives up what is being written. */
  async hold<T>(id: string, job: () => Promise<T>): Promise<T> {
    this.#cancel(id);
    this.#refreshing.get(id)?.abort();
    return this.#inTurn(id, job);
  }

  #cancel(id: string) {
    clearTimeout(this.#timers.get(id));
    this.#timers.delete(id);
  }

  #refreshNow(id: string, sources: NoteSources) {
    this.#cancel(id);
    void this.#run(id, () => this.#refresh(id, sources));
  }

  async #refresh(id: string, sources: NoteSources) {
    const stop = new AbortController();
    this.#refreshing.set(id, stop);
    try {
      const project = await this.#needs.find(id);
      if (!project) return;
      const { signal } = stop;
      const { folder, stateFolder, manifest } = project;
      const { now } = this.#needs;
      await refreshSidecars(folder, stateFolder, manifest, { ...sources, now, signal });
    } finally {
      this.#refreshing.delete(id);
    }
  }

  /** Nobody waits for notes, so nobody else hears of a failure. */
  #run(id: string, job: () => Promise<void>): Promise<void> {
    return this.#inTurn(id, job).catch((error: Error) => {
      if (error.name === "AbortError") return;
      this.#needs.log(`the asset notes of ${id} were not written: ${error.message}`);
    });
  }
}
