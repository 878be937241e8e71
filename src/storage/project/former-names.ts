import { readlink, rm, symlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { namesIn } from "../../platform/files/read-files.ts";

/** How these links end. Nobody writes a link of their own so. */
const END = "/./.";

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

  /** Before a project's folder moves: it may get back a name that it had. */
  async close(id: string) {
    await this.#remove(this.#uses.get(id)?.names ?? []);
  }

  /** Once it has moved, or stays where it is. */
  async lead(id: string, folder: string, former?: string) {
    const names = this.#uses.get(id)?.names;
    if (!names) return;
    if (former !== undefined) names.add(former);
    await this.#remove(names);
    const name = basename(folder);
    for (const one of names) {
      if (one === name) continue;
      await symlink(name + END, join(this.#root, one)).catch(() => {}); // not all disks know links
    }
  }

  /** Whether a path is one of these links, and no folder of its own. */
  async isLink(path: string): Promise<boolean> {
    return (await readlink(path).catch(() => "")).endsWith(END);
  }

  /** Removes all of them, also what a killed process has left. */
  async clear() {
    await this.#remove(await namesIn(this.#root).catch(() => []));
  }

  async #remove(names: Iterable<string>) {
    for (const name of names) {
      const path = join(this.#root, name);
      if (await this.isLink(path)) await rm(path, { force: true }).catch(() => {});
    }
  }
}
