import { stat } from "node:fs/promises";
import { basename, sep } from "node:path";
import { PARTIAL } from "../../platform/files/file-names.ts";
import { watchFolder } from "../../platform/files/watch-folder.ts";
import { queueByKey } from "../../platform/queue.ts";
import {
  DOCS_DIR,
  GENERATED_DIR,
  LIBRARY_DIR,
  LUTS_DIR,
  MEDIA_DIR,
  RENDERS_DIR,
} from "../project/project-layout.ts";
import { documentPath } from "./document-path.ts";

const WATCHED = [MEDIA_DIR, DOCS_DIR, GENERATED_DIR, LIBRARY_DIR, RENDERS_DIR, LUTS_DIR];
/** When the owners hear that a folder has changed, counted from the last change. */
const DEBOUNCE_MS = 250;
/** When they hear of it again: a little after the media book takes up what creators and programs put there. */
const SETTLE_AFTER_MS = [2300, 10_300];
/** How long changed documents are gathered from the first one on. */
const DOCUMENTS_MS = 150;
/** How often a look is taken whether a folder is there: of a disk that is pulled out nothing is heard. */
const LOOK_EVERY_MS = 2000;

type Needs = {
  folderOf: (id: string) => Promise<string | null>;
  /** Something in the project's folder has changed. */
  changed: (id: string, owners: number[]) => void;
  /** These documents have changed. */
  documents: (id: string, paths: string[], owners: number[]) => void;
  started: (id: string) => void;
  stopped: (id: string) => void;
  log: (line: string) => void;
  watch?: typeof watchFolder;
};

type Watched = {
  folder: string;
  /** By this the folder is told from one that was made anew in its place. */
  ino: number | undefined;
  /** Its disk was pulled out, or it was deleted: what comes back in its place has to be watched anew. */
  isAway: boolean;
  isLookedAfter?: boolean;
  /** How often each owner has asked for the watch. */
  owners: Map<number, number>;
  watcher: { close(): void };
  notices: NodeJS.Timeout[];
  documents: Set<string>;
  batch?: NodeJS.Timeout;
  looks: NodeJS.Timeout;
};

/** Watches the folders of projects for as long as a page wants that. */
export class ProjectWatch {
  #needs: Needs;
  #inTurn = queueByKey();
  /** Who has asked and not been answered. Taken out early, a request comes to nothing. */
  #requests = new Set<{ id: string; owner: number }>();
  #watched = new Map<string, Watched>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** One more wish of an owner. Answers whether the project is watched now. */
  async add(id: string, owner: number): Promise<boolean> {
    const request = { id, owner };
    this.#requests.add(request);
    try {
      return await this.#inTurn(id, async () => {
        const folder = this.#requests.has(request) ? await this.#needs.folderOf(id) : null;
        const ino = folder ? await inodeOf(folder) : undefined;
        if (!folder || !this.#requests.delete(request)) return false;
        const owners = this.#watched.get(id)?.owners ?? new Map<number, number>();
        owners.set(owner, (owners.get(owner) ?? 0) + 1);
        this.#watch(id, { folder, ino }, owners);
        const watched = this.#watched.get(id);
        return watched !== undefined && !watched.isAway;
      });
    } finally {
      this.#requests.delete(request);
    }
  }

  remove(id: string, owner: number) {
    for (const request of this.#requests) {
      if (request.id === id && request.owner === owner) {
        this.#requests.delete(request);
        return;
      }
    }
    const owners = this.#watched.get(id)?.owners;
    const wishes = owners?.get(owner) ?? 0;
    if (wishes > 1) owners?.set(owner, wishes - 1);
    else this.#leave(id, owner);
  }

  removeOwner(owner: number) {
    for (const request of this.#requests) {
      if (request.owner === owner) this.#requests.delete(request);
    }
    for (const id of this.#watched.keys()) this.#leave(id, owner);
  }

  /** Goes on in the project's present folder: a new title moves it, and one that was deleted is made anew. */
  follow(id: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const folder = this.#watched.has(id) ? await this.#needs.folderOf(id) : null;
      const ino = folder ? await inodeOf(folder) : undefined;
      const watched = this.#watched.get(id);
      if (!folder || !watched) return;
      this.#watch(id, { folder, ino }, watched.owners);
      const next = this.#watched.get(id);
      if (next && next !== watched) this.#poke(id, next); // the former watch tells nothing more
    });
  }

  /** Nobody waits for that: a disk may take its time to answer. */
  followSoon(id: string) {
    this.follow(id).catch(() => {}); // the next look finds it
  }

  /** Tells a project's owners that there is news of its folder. */
  tell(id: string) {
    const owners = this.#watched.get(id)?.owners;
    if (owners) this.#needs.changed(id, [...owners.keys()]);
  }

  /** Tells of news outside of the folders, as often as of those in them. */
  tellAllSoon() {
    for (const [id, watched] of this.#watched) this.#poke(id, watched);
  }

  close() {
    this.#requests.clear();
    for (const id of this.#watched.keys()) this.#stop(id);
  }

  #leave(id: string, owner: number) {
    const watched = this.#watched.get(id);
    if (watched?.owners.delete(owner) && watched.owners.size === 0) this.#stop(id);
  }

  #watch(id: string, place: Pick<Watched, "folder" | "ino">, owners: Map<number, number>) {
    const { folder, ino } = place;
    const former = this.#watched.get(id);
    const isSame = ino === undefined || (ino === former?.ino && !former.isAway);
    if (former?.folder === folder && isSame) return;
    this.#stop(id);
    const watched = {
      ...place,
      owners,
      isAway: false,
      notices: [],
      documents: new Set<string>(),
      looks: setInterval(() => this.#lookAfter(id), LOOK_EVERY_MS).unref(),
    };
    try {
      const { watch = watchFolder } = this.#needs;
      const watcher = watch(folder, (path) => this.#hear(id, path));
      this.#watched.set(id, { ...watched, watcher });
      this.#needs.started(id);
    } catch (error) {
      this.#needs.log(`the folder of ${id} cannot be watched: ${(error as Error).message}`);
      if (ino === undefined) {
        this.#watched.set(id, { ...watched, watcher: { close() {} }, isAway: true });
      } else {
        clearInterval(watched.looks);
      }
    }
  }

  /** Once its folder is there again, or under another name, a project is watched on and its owners hear of it. */
  async #lookAfter(id: string) {
    const watched = this.#watched.get(id);
    if (!watched || watched.isLookedAfter) return;
    watched.isLookedAfter = true;
    let { folder } = watched;
    let ino = await inodeOf(folder);
    if (ino === undefined) {
      folder = (await this.#needs.folderOf(id).catch(() => null)) ?? folder;
      ino = await inodeOf(folder);
    }
    watched.isLookedAfter = false;
    if (this.#watched.get(id) !== watched) return;
    const wasAway = watched.isAway;
    watched.isAway ||= ino === undefined;
    if (ino !== undefined) this.#watch(id, { folder, ino }, watched.owners);
    if (this.#watched.get(id) !== watched || watched.isAway !== wasAway) this.tell(id);
  }

  #stop(id: string) {
    const watched = this.#watched.get(id);
    if (!watched) return;
    const { notices, batch, looks } = watched;
    for (const timer of [...notices, batch, looks]) clearTimeout(timer);
    watched.watcher.close();
    this.#watched.delete(id);
    this.#needs.stopped(id);
  }

  #hear(id: string, file?: string) {
    const watched = this.#watched.get(id);
    if (!watched) return;
    const path = file?.split(sep).join("/");
    if (path === basename(watched.folder)) void this.#lookAfter(id); // it has gone, or moved
    if (path === undefined || watchedChange(path)) this.#poke(id, watched);
    const document = path && documentPath(path);
    if (document) this.#changedDocument(id, watched, document);
  }

  #poke(id: string, watched: Watched) {
    for (const notice of watched.notices) clearTimeout(notice);
    watched.notices = [DEBOUNCE_MS, ...SETTLE_AFTER_MS].map((ms) =>
      setTimeout(() => this.tell(id), ms).unref(),
    );
  }

  /** The time isn't extended: who writes all the time is heard all the time. */
  #changedDocument(id: string, watched: Watched, path: string) {
    watched.documents.add(path);
    watched.batch ??= setTimeout(() => {
      const paths = [...watched.documents];
      watched.documents.clear();
      watched.batch = undefined;
      this.#needs.documents(id, paths, [...watched.owners.keys()]);
    }, DOCUMENTS_MS).unref();
  }
}

async function inodeOf(folder: string): Promise<number | undefined> {
  return (await stat(folder).catch(() => null))?.ino;
}

function watchedChange(path: string): boolean {
  const names = path.split("/");
  const isHidden = names.some((name) => name.startsWith("."));
  return WATCHED.includes(names[0] ?? "") && !isHidden && !PARTIAL.test(path);
}
