import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { removeEntrySafe } from "../../platform/files/remove-entry.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { ifExists } from "./runtime-choice.ts";

const LAST_ACCOUNT = ".last-account";
const SIGNED_OUT = "signed-out";
/** A workspace that changed this recently may belong to a project that is being made. */
const SWEEP_SPARES_MS = 60 * 60_000;

type Needs = {
  root: string;
  /** The id of the signed-in account. May fail while it can't be known. */
  account: () => Promise<string | null>;
  /** Every removal goes through this. */
  removing?: (folder: string, remove: () => Promise<void>) => Promise<void>;
};

/** The folders in which agents work: one for each account and project. */
export class ProjectWorkspaces {
  #needs: Needs;
  #seen: string | undefined;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** The folder name of the signed-in account, or of the last one while nobody knows. */
  async account(): Promise<string> {
    const { root, account } = this.#needs;
    let segment: string;
    try {
      segment = accountSegment(await account());
    } catch {
      return this.#seen ?? this.remembered();
    }
    if (segment !== this.#seen) {
      this.#seen = segment;
      await mkdir(root, { recursive: true })
        .then(() => writeAtomic(join(root, LAST_ACCOUNT), segment, { sync: false }))
        .catch(() => {});
    }
    return segment;
  }

  async remembered(): Promise<string> {
    const text = await readFile(join(this.#needs.root, LAST_ACCOUNT), "utf8").catch(() => "");
    return isSegment(text.trim()) ? text.trim() : SIGNED_OUT;
  }

  /**
   * Projects don't belong to accounts: who has no folder for one goes on in another account's, or agents
   * would begin anew after a sign-in, or after its end.
   */
  async dirFor(projectId: string): Promise<string> {
    const own = join(this.#needs.root, await this.account(), workspaceSegment(projectId));
    for (const folder of [own, ...(await this.everyDirFor(projectId))]) {
      if (await ifExists(folder)) return folder;
    }
    return own;
  }

  /** A project's folders of every account, whether they exist or not. */
  async everyDirFor(projectId: string): Promise<string[]> {
    const accounts = await this.#accountFolders();
    return accounts.map((account) => join(account, workspaceSegment(projectId)));
  }

  /** The workspaces of all accounts. */
  async all(): Promise<string[]> {
    return (await Promise.all((await this.#accountFolders()).map(foldersIn))).flat();
  }

  /**
   * Removes the workspaces of projects that are gone, and tells which. Nothing is removed when
   * there are no projects, or no list of them: null says that it couldn't be read.
   */
  async sweep(
    knownProjectIds: () => Promise<string[] | null>,
    now = Date.now(),
  ): Promise<string[]> {
    const known = await knownProjectIds();
    if (!known?.length) return [];
    const kept = new Set(known.flatMap((id) => [id, `folder:${id}`]).map(workspaceSegment));
    const removed: string[] = [];
    for (const folder of await this.all()) {
      if (kept.has(basename(folder))) continue;
      try {
        if (now - (await stat(folder)).mtimeMs < SWEEP_SPARES_MS) continue;
        await this.#remove(folder);
        removed.push(folder);
      } catch {
        // It stays until the next sweep.
      }
    }
    return removed;
  }

  /** Removes a project's workspaces of all accounts. */
  async remove(projectId: string) {
    for (const folder of await this.everyDirFor(projectId)) await this.#remove(folder);
  }

  async #accountFolders(): Promise<string[]> {
    const folders = await foldersIn(this.#needs.root);
    const prefix = join(this.#needs.root, "account-");
    const signedOut = join(this.#needs.root, SIGNED_OUT);
    return folders.filter((folder) => folder === signedOut || folder.startsWith(prefix));
  }

  #remove(folder: string): Promise<void> {
    const remove = () => removeEntrySafe(folder);
    return this.#needs.removing ? this.#needs.removing(folder, remove) : remove();
  }
}

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

export function accountSegment(accountId: string | null): string {
  return accountId ? `account-${sha256(accountId).slice(0, 16)}` : SIGNED_OUT;
}

function isSegment(text: string): boolean {
  return text === SIGNED_OUT || /^account-[0-9a-f]{16}$/.test(text);
}

export function workspaceSegment(id: string): string {
  return `${id.replace(/[^A-Za-z0-9_-]/g, "_").slice(0, 48)}-${sha256(id).slice(0, 10)}`;
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}
