import { renameSync, symlinkSync, unlinkSync } from "node:fs";
import { readlink, rename, rm, symlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { namesIn } from "../../platform/files/read-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";

/** How these links end. Nobody writes a link of their own so. */
const END = "/./.";
/** What everybody may make on Windows, where it leads by a whole path and keeps no such end. */
const KIND = "junction";

const textOf = (folder: string) => (process.platform === "win32" ? folder : basename(folder) + END);

/** Who works by the paths of a project, and the names that its folder has had meanwhile. */
type Use = { users: number; names: Set<string> };

/**
 * Leads from the names that a project's folder had to the one that it has, as long as somebody works by its
 * paths. What they put under an old one would else lie where no project has it, or another one.
 */
export class FormerNames {
  #root: string;
  #uses = new Map<string, Use>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Somebody works by the project's paths until this is disposed of. */
  use(id: string): Disposable {
    const use = this.#uses.get(id) ?? { users: 0, names: new Set() };
    this.#uses.set(id, use);
    use.users++;
    return {
      [Symbol.dispose]: () => {
        if (--use.users > 0) return;
        this.#uses.delete(id);
        void this.#remove(use.names);
      },
    };
  }

  /** Moves a project's folder, perhaps back to a name that it had. */
  async move(id: string, from: string, to: string) {
    const names = this.#uses.get(id)?.names;
    if (!names) return rename(from, to);
    const isBack = await this.isLink(to);
    // At once: who makes a folder of a former name between two of these steps has it for good.
    if (isBack) unlinkSync(to);
    try {
      renameSync(from, to);
    } catch (error) {
      if (isBack) symlinkSync(textOf(from), to, KIND);
      throw error;
    }
    await this.moved(id, from, to);
  }

  /** A project's folder has another name now, by whomever. */
  async moved(id: string, from: string, to: string) {
    const names = this.#uses.get(id)?.names;
    if (!names) return;
    names.add(basename(from));
    try {
      symlinkSync(textOf(to), from, KIND);
    } catch {
      // Not all disks know links, and another folder may have come there.
    }
    await this.#lead(names, to);
  }

  /** Whether a path is one of these links, and no folder of its own. */
  async isLink(path: string): Promise<boolean> {
    const text = await readlink(path).catch(() => "");
    const isBeside = process.platform === "win32" && dirname(resolve(text)) === resolve(this.#root);
    return text.endsWith(END) || (text !== "" && isBeside);
  }

  /** Whether a name still leads to this very project. */
  async leadsTo(id: string, path: string): Promise<boolean> {
    const hasHad = this.#uses.get(id)?.names.has(basename(path)) ?? false;
    return hasHad && (await this.isLink(path));
  }

  /** Removes the links of a project that goes. */
  async close(id: string) {
    await this.#remove(this.#uses.get(id)?.names ?? []);
  }

  /** Removes all links that a killed process has left. */
  async clear() {
    await this.#remove(await namesIn(this.#root).catch(() => []));
  }

  /** All former names lead to a folder from now on, unless something else has them. */
  async #lead(names: Set<string>, folder: string) {
    if (process.platform === "win32") return; // no link takes another's place there: each leads to the next
    for (const path of Array.from(names, (name) => join(this.#root, name))) {
      if (path === folder || !(await this.isLink(path))) continue;
      await buildFile(path, (part) => symlink(textOf(folder), part, KIND)).catch(() => {});
    }
  }

  async #remove(names: Iterable<string>) {
    for (const name of names) {
      const path = join(this.#root, name);
      if (await this.isLink(path)) await rm(path, { force: true }).catch(() => {});
    }
  }
}
