import { randomBytes } from "node:crypto";

/** Folders whose files pages can load, each by a token that nobody can guess. */
export class WorkFolders {
  #tokens = new Map<string, string>();
  #roots = new Map<string, string>();

  /** The token for a key, which stays the same while it is open on this folder. */
  open(key: string, root: string): string {
    const known = this.#tokens.get(key);
    if (known !== undefined && this.#roots.get(known) === root) return known;
    this.close(key);
    const token = randomBytes(16).toString("hex");
    this.#tokens.set(key, token);
    this.#roots.set(token, root);
    return token;
  }

  close(key: string) {
    const token = this.#tokens.get(key);
    if (token !== undefined) this.#roots.delete(token);
    this.#tokens.delete(key);
  }

  root(token: string): string | null {
    return this.#roots.get(token) ?? null;
  }
}
