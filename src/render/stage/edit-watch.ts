import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import { watchEntries, watchFolder } from "../../platform/files/watch-folder.ts";

/** Where a project's workspace has its code stages. */
export const CODE_STAGE_EDIT_DIR = "edit";

const PENDING_WORKSPACE_POLL_MS = 1000;
const IGNORED_SEGMENTS = ["frames", "stills", ".download-cache", ".audio-cache", "node_modules"];
const PARTIAL_FILE = /(\.(tmp|part|swp|swx|crdownload|download)|~)$/i;
/** As a page's own film has its frames, whichever folder they are drawn into. */
const FRAME_FILE = /^\d{5,}\.(jpg|png)$/;
export const HTML_FILE = /\.html?$/i;

type Needs = {
  workspace: string;
  /** Hears the path of what changed, from the workspace. */
  changed(path: string): void;
  /** Says why a folder can't be watched. */
  failed(what: "code-stage watcher" | "code-stage workspace watcher", reason: string): void;
};

/**
 * Watches the "edit" folder of a workspace. Either may come later, go, or be replaced: until there is
 * one, the innermost folder that is there is watched.
 */
export class EditWatch {
  #needs: Needs;
  #edit: string;
  #watcher: { close(): void } | undefined;
  #pollTimer: NodeJS.Timeout | undefined;
  #isStopped = false;
  #checkingUpgrade = false;
  #mustLookAgain = false;

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#edit = join(needs.workspace, CODE_STAGE_EDIT_DIR);
  }

  /** Says whether it still watches when all is in place. */
  async start(): Promise<boolean> {
    await this.#attach();
    return !this.#isStopped;
  }

  stop() {
    this.#isStopped = true;
    this.#detach();
  }

  /** Gives whether "edit" itself is watched now. */
  async #attach(): Promise<boolean> {
    const { workspace } = this.#needs;
    const hasEdit = await isFolder(this.#edit);
    const hasWorkspace = hasEdit || (await isFolder(workspace));
    if (this.#isStopped) return false;
    if (hasEdit && this.#watchEdit()) return true;
    if (hasWorkspace && this.#watchWorkspace()) {
      // It may have come just before anybody watched.
      return !hasEdit && (await isFolder(this.#edit)) ? this.#attach() : false;
    }
    this.#awaitWorkspace();
    return false;
  }

  #detach() {
    try {
      this.#watcher?.close();
    } catch {
      // it has gone with its folder
    }
    this.#watcher = undefined;
    clearInterval(this.#pollTimer);
    this.#pollTimer = undefined;
  }

  #watchEdit(): boolean {
    return this.#watch("code-stage watcher", () =>
      watchFolder(this.#edit, (name) => {
        // A folder that goes is told by its own name, and what comes in its place isn't heard.
        if (name === undefined || name === CODE_STAGE_EDIT_DIR) return this.#look(true);
        const path = normalizeCodeStageWatchPath(name);
        if (path !== null) this.#needs.changed(`${CODE_STAGE_EDIT_DIR}/${path}`);
      }),
    );
  }

  #watchWorkspace(): boolean {
    const { workspace } = this.#needs;
    const own = [undefined, CODE_STAGE_EDIT_DIR, basename(workspace)];
    return this.#watch("code-stage workspace watcher", () =>
      watchEntries(workspace, (name) => own.includes(name) && this.#look()),
    );
  }

  #watch(what: Parameters<Needs["failed"]>[0], open: () => { close(): void }): boolean {
    this.#detach();
    try {
      this.#watcher = open();
      return true;
    } catch (error) {
      // A folder that has just gone is waited for.
      const hasGone = (error as NodeJS.ErrnoException).code === "ENOENT";
      if (!hasGone) this.#needs.failed(what, faultMessage(error));
      return false;
    }
  }

  #awaitWorkspace() {
    this.#detach();
    this.#pollTimer = setInterval(() => this.#look(), PENDING_WORKSPACE_POLL_MS).unref();
    try {
      this.#watcher = watchEntries(dirname(this.#needs.workspace), () => this.#look());
    } catch {
      // looking now and then is enough
    }
  }

  /** Something came, went or was replaced. */
  async #look(hadEdit = false) {
    if (this.#isStopped) return;
    this.#mustLookAgain = this.#checkingUpgrade;
    if (this.#checkingUpgrade) return;
    this.#checkingUpgrade = true;
    const isPending = this.#pollTimer && !(await isFolder(this.#needs.workspace));
    const hasEdit = !isPending && (await this.#attach());
    const path = hasEdit && !hadEdit ? await firstHtmlInEdit(this.#edit) : CODE_STAGE_EDIT_DIR;
    this.#checkingUpgrade = false;
    if (this.#isStopped) return;
    if (hasEdit) this.#needs.changed(path);
    if (this.#mustLookAgain) void this.#look(hasEdit);
  }
}

/** A changed file's path as pages are told it; null when its change doesn't count. */
export function normalizeCodeStageWatchPath(changed: string): string | null {
  const path = changed.replaceAll("\\", "/").replace(/^\.\//, "").replace(/^\/+/, "");
  const segments = path.split("/").filter(Boolean);
  const isIgnored = segments.some((one) => one.startsWith(".") || IGNORED_SEGMENTS.includes(one));
  const name = segments.at(-1) ?? "";
  if (!name || isIgnored || PARTIAL_FILE.test(name) || FRAME_FILE.test(name)) return null;
  return segments.join("/");
}

/** The newest page in the "edit" folder, by its path from the workspace. */
export async function firstHtmlInEdit(edit: string): Promise<string> {
  let newest = { path: CODE_STAGE_EDIT_DIR, changedMs: Number.NEGATIVE_INFINITY };
  for (const name of await readdir(edit).catch(() => [])) {
    if (name.startsWith(".") || !HTML_FILE.test(name)) continue;
    const file = await stat(join(edit, name)).catch(() => null);
    if (!file?.isFile() || file.mtimeMs <= newest.changedMs) continue;
    newest = { path: `${CODE_STAGE_EDIT_DIR}/${name}`, changedMs: file.mtimeMs };
  }
  return newest.path;
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}
