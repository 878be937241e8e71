/*
 * Turns a project's entry path into an address that a page can load, and tells editor pages of
 * changes in the project's edit folder. For an address, the file is found in one of the project's
 * workspaces, which is then opened under a key. A watch request starts as a claim, waits in a
 * queue by project, and becomes an owner of the project's one watch. Changes go from that watch
 * through a timer that gathers bursts to the owners' pages. Whoever takes back a request has to
 * look among both claims and owners.
 */
import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import { validateCodeStageEntry } from "../../core/payloads/stages.ts";
import { queueByKey } from "../../platform/queue.ts";
import type { WorkFolders } from "../work-folders/work-folders.ts";
import { staysInside } from "../work-folders/work-paths.ts";
import { buildCodeStageUrl } from "./code-stage-url.ts";
import { CODE_STAGE_EDIT_DIR, EditWatch, HTML_FILE } from "./edit-watch.ts";

const CODE_STAGE_WATCH_DEBOUNCE_MS = 150;

export type CodeStageChange = { projectId: string; path: string; revision: number };

type Needs<Page> = {
  workFolders: WorkFolders;
  /** The folder in which a project's agents work, and then those of other accounts. They may not exist. */
  workspacesOf(projectId: string): Promise<string[]>;
  push(page: Page, change: CodeStageChange): void;
  log(line: string): void;
};

/**
 * A request to watch that isn't served yet. Cancelling only sets the flag; the queued work reads
 * it when its turn comes.
 */
type Claim = { ownerId: number; cancelled: boolean };
type Watched<Page> = {
  workspace: string;
  watch: EditWatch;
  /** By their ids: how often a page asked for it, and which one gets the news. */
  owners: Map<number, { count: number; target: Page }>;
  /**
   * Counts the news of the project. It outlives a change of workspace, but starts at 0 again once
   * the last owner has left.
   */
  revision: number;
  debounceTimer?: NodeJS.Timeout;
  pendingPath?: string | undefined;
};

/** Finds the live pages that agents write for a project, and tells editor pages when they change. */
export class CodeStageHost<Page extends { readonly isDestroyed: boolean }> {
  #needs: Needs<Page>;
  #watched = new Map<string, Watched<Page>>();
  #pending = new Map<string, Claim[]>();
  #ownerFolderKeys = new Map<number, Set<string>>();
  #serialized = queueByKey();

  constructor(needs: Needs<Page>) {
    this.#needs = needs;
  }

  /** Where an editor page can play a code stage; null when there is no such file. */
  async resolveUrl(ownerId: number, projectId: string, entry: string, query?: string) {
    const found = await this.#find(projectId, entry);
    if (!found) return null;
    // The workspace is part of the key: one page may play entries from two workspaces at once, and
    // each needs a root of its own.
    const key = `code-stage:${ownerId}:${projectId}:${found.workspace}`;
    const rootToken = this.#needs.workFolders.open(key, found.workspace);
    const keys = this.#ownerFolderKeys.get(ownerId) ?? new Set();
    this.#ownerFolderKeys.set(ownerId, keys.add(key));
    return { url: buildCodeStageUrl(rootToken, found.entry, { query, liveHost: true }), rootToken };
  }

  /** Where the same page is drawn for a film. Whoever asks closes the folder's key. */
  async resolveCaptureTarget(folderKey: string, projectId: string, entry: string, query?: string) {
    const found = await this.#find(projectId, entry);
    if (!found) throw new Error(`code stage entry not found: ${entry}`);
    const rootToken = this.#needs.workFolders.open(folderKey, found.workspace);
    const url = buildCodeStageUrl(rootToken, found.entry, { query, liveHost: false });
    return { url, rootToken, ...found };
  }

  /** Tells a page of changes until it has taken back each of its requests. */
  async watch(ownerId: number, projectId: string, target: Page): Promise<boolean> {
    const claim: Claim = { ownerId, cancelled: false };
    // The claim is noted before the queue is joined, so that unwatch finds it even when called
    // right after this.
    const claims = this.#pending.get(projectId) ?? [];
    this.#pending.set(projectId, claims);
    claims.push(claim);
    return this.#serialized(projectId, async () => {
      try {
        const [workspace] = claim.cancelled ? [] : await this.#needs.workspacesOf(projectId);
        // Asked again, since the claim may have been cancelled while the workspaces were looked
        // up.
        if (claim.cancelled || !workspace) return false;
        return await this.#serve(claim, projectId, workspace, target);
      } finally {
        this.#forget(projectId, claim);
      }
    });
  }

  unwatch(ownerId: number, projectId: string) {
    // A claim still waiting goes first, one for each call. With one request served and one
    // waiting, the served one stays.
    const claim = this.#pending
      .get(projectId)
      ?.find((one) => one.ownerId === ownerId && !one.cancelled);
    if (claim) {
      claim.cancelled = true;
      return;
    }
    const owner = this.#watched.get(projectId)?.owners.get(ownerId);
    if (!owner) return;
    owner.count--;
    if (owner.count === 0) this.#leave(projectId, ownerId);
  }

  /** Frees all that is held for a page. */
  release(ownerId: number) {
    for (const claim of [...this.#pending.values()].flat()) {
      if (claim.ownerId === ownerId) claim.cancelled = true;
    }
    for (const projectId of [...this.#watched.keys()]) this.#leave(projectId, ownerId);
    for (const key of this.#ownerFolderKeys.get(ownerId) ?? []) this.#needs.workFolders.close(key);
    this.#ownerFolderKeys.delete(ownerId);
  }

  closeAll() {
    for (const claim of [...this.#pending.values()].flat()) claim.cancelled = true;
    for (const projectId of [...this.#watched.keys()]) this.#stop(projectId);
    for (const ownerId of [...this.#ownerFolderKeys.keys()]) this.release(ownerId);
  }

  async #find(projectId: string, asked: string) {
    const entry = validateCodeStageEntry(asked);
    if (entry === null) throw new Error("invalid code stage entry path");
    // A film keeps its pages when its creator signs in or out.
    for (const workspace of await this.#needs.workspacesOf(projectId)) {
      const file = join(workspace, entry);
      // This sees a link itself, so even one that leads nowhere gets to the check below instead of
      // counting as absent.
      if (!(await lstat(file).catch(() => null))) continue;
      if (!(await staysInside(workspace, file))) {
        throw new Error("code stage entry escapes project workspace");
      }
      // A folder of that name doesn't count, and the search goes on in the next workspace.
      if ((await stat(file).catch(() => null))?.isFile()) return { workspace, entry };
    }
    return null;
  }

  async #serve(claim: Claim, projectId: string, workspace: string, target: Page) {
    // From here on, unwatch must find the owner and not the claim. Nothing is awaited until the
    // owner is set, so there is no moment with neither.
    this.#forget(projectId, claim);
    const { ownerId } = claim;
    const current = this.#watched.get(projectId);
    // The same map goes over to a new watch, so pages that asked before the workspace changed
    // still get their news.
    const owners = current?.owners ?? new Map();
    owners.set(ownerId, { count: (owners.get(ownerId)?.count ?? 0) + 1, target });
    if (current?.workspace === workspace) return true;
    this.#stop(projectId);
    const watch = new EditWatch({
      workspace,
      // The callback uses a constant declared below, so it must not be called before that line has
      // run.
      changed: (path) => this.#scheduleNotify(projectId, watched, path),
      failed: (what, reason) => this.#needs.log(`${what} failed for ${projectId}: ${reason}`),
    });
    const watched: Watched<Page> = { workspace, watch, owners, revision: current?.revision ?? 0 };
    this.#watched.set(projectId, watched);
    return watch.start();
  }

  #forget(projectId: string, claim: Claim) {
    const left = this.#pending.get(projectId)?.filter((one) => one !== claim) ?? [];
    if (left.length) this.#pending.set(projectId, left);
    else this.#pending.delete(projectId);
  }

  #leave(projectId: string, ownerId: number) {
    const owners = this.#watched.get(projectId)?.owners;
    owners?.delete(ownerId);
    if (owners?.size === 0) this.#stop(projectId);
  }

  #stop(projectId: string) {
    const watched = this.#watched.get(projectId);
    this.#watched.delete(projectId);
    watched?.watch.stop();
    clearTimeout(watched?.debounceTimer);
  }

  /** Files often change several at a time. Of those, a page counts most. */
  #scheduleNotify(projectId: string, watched: Watched<Page>, path: string) {
    const { pendingPath } = watched;
    // A new path replaces the kept one unless that would swap a page for another kind of file.
    // After a.css, deep/page.html and b.css the page is kept; after a.css and b.css it is b.css.
    if (!pendingPath || HTML_FILE.test(path) || !HTML_FILE.test(pendingPath)) {
      watched.pendingPath = path;
    }
    // Each change starts the wait anew, so the news comes 150 ms after the last one of a burst.
    // The timer doesn't keep the process alive.
    clearTimeout(watched.debounceTimer);
    const notify = () => this.#notify(projectId, watched);
    watched.debounceTimer = setTimeout(notify, CODE_STAGE_WATCH_DEBOUNCE_MS).unref();
  }

  #notify(projectId: string, watched: Watched<Page>) {
    const { owners, pendingPath: path = CODE_STAGE_EDIT_DIR } = watched;
    watched.pendingPath = undefined;
    watched.revision++;
    // Goes over a copy, as leaving takes the owner out of this map. When the last one goes, the
    // watch stops too.
    for (const [ownerId, { target }] of [...owners]) {
      if (target.isDestroyed) this.#leave(projectId, ownerId);
      else this.#needs.push(target, { projectId, path, revision: watched.revision });
    }
  }
}
