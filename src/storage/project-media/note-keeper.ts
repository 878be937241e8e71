import { queueByKey } from "../../platform/queue.ts";
import { isCutOff } from "../media/cut-off.ts";
import { kindFor } from "../media/media-kinds.ts";
import { isOnlineOnly, reachFile } from "../media/reach-file.ts";
import { type MediaEntry, manifestAt, type Project } from "../project/project-manifest.ts";
import {
  type AssetSidecar,
  type NotePatch,
  type NoteSources,
  patchSidecars,
  refreshSidecars,
} from "./asset-notes.ts";

const SIDECAR_DELAY_MS = 300;

type Needs = {
  /** Without sources nothing is refreshed. */
  sources?: NoteSources;
  find: (id: string) => Promise<Project | null>;
  /** Hears that a medium of the project turned out to be broken. */
  foundBroken: (id: string) => void;
  log: (line: string) => void;
  now: () => number;
};

/** Keeps the asset notes of all projects up to date, in the background and one job at a time each. */
export class NoteKeeper {
  #needs: Needs;
  #sidecarChains = queueByKey();
  #sidecarTimers = new Map<string, NodeJS.Timeout>();
  #refreshing = new Map<string, AbortController>();
  /** The projects whose notes this process has read. */
  #read = new Set<string>();
  /** Whether a film or sound is broken, by its signature. */
  #broken = new Map<string, boolean>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Refreshes a project's notes soon, once for a burst of changes. */
  refreshSoon(id: string) {
    const { sources } = this.#needs;
    if (!sources) return;
    this.#cancel(id);
    const refresh = () => this.#refreshNow(id, sources);
    this.#sidecarTimers.set(id, setTimeout(refresh, SIDECAR_DELAY_MS).unref());
  }

  /** Whether a medium of a project is broken. While nobody knows, that is found out. */
  isBroken(id: string, sig: string): boolean | undefined {
    const isSoon = this.#read.has(id) || this.#sidecarTimers.has(id);
    if (!this.#broken.has(sig) && !isSoon) this.refreshSoon(id);
    return this.#broken.get(sig);
  }

  /**
   * Changes the notes that a project has of the media with a signature. `coming` is one that the project's
   * book may not have yet.
   */
  patch({ id, stateFolder }: Project, sig: string, patch: NotePatch, coming?: MediaEntry) {
    const { sources } = this.#needs;
    // Until then the note of a renamed file lies where another file may be now.
    if (sources && this.#sidecarTimers.has(id)) this.#refreshNow(id, sources);
    return this.#inSidecars(id, async () => {
      const manifest = await manifestAt(stateFolder);
      const isKnown = manifest?.media.some((entry) => entry.sig === sig);
      const book = coming && !isKnown ? { media: [coming], removed: [] } : manifest;
      if (book) await patchSidecars(stateFolder, book, sig, patch, this.#needs.now());
    });
  }

  /** Runs a job that needs a project's notes to lie still, and gives up what is being written. */
  async hold<T>(id: string, job: () => Promise<T>): Promise<T> {
    this.#cancel(id);
    this.#refreshing.get(id)?.abort();
    return this.#sidecarChains(id, job);
  }

  #cancel(id: string) {
    clearTimeout(this.#sidecarTimers.get(id));
    this.#sidecarTimers.delete(id);
  }

  #refreshNow(id: string, sources: NoteSources) {
    this.#cancel(id);
    void this.#inSidecars(id, () => this.#refresh(id, sources));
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
      this.#read.add(id);
      const noted = async (note: AssetSidecar, file: string) => {
        if (this.#broken.has(note.sig) || !note.media) return;
        const found = await reachFile(file).catch(() => null);
        if (!found || isOnlineOnly(found)) return; // a cloud would fetch whole shoots for that
        const isBroken = await isBrokenFilm(note, file, sources);
        this.#broken.set(note.sig, isBroken);
        if (isBroken) this.#needs.foundBroken(id);
      };
      await refreshSidecars(folder, stateFolder, manifest, { ...sources, now, signal, noted });
    } finally {
      this.#refreshing.delete(id);
    }
  }

  /** Nobody waits for notes, so nobody else hears of a failure. */
  #inSidecars(id: string, job: () => Promise<void>): Promise<void> {
    return this.#sidecarChains(id, job).catch((error: Error) => {
      if (error.name === "AbortError") return;
      this.#needs.log(`the asset notes of ${id} were not written: ${error.message}`);
    });
  }
}

async function isBrokenFilm({ media }: AssetSidecar, file: string, { probe }: NoteSources) {
  const kind = kindFor(file);
  if (kind !== "video" && kind !== "audio") return false;
  // The disk may only have been slow when its note was written.
  if (media?.container === null) return (await probe(file))?.container === null;
  return isCutOff(file).catch(() => false);
}
