import { type FSWatcher, lstatSync, readdirSync, watch } from "node:fs";
import { basename, join, sep } from "node:path";

/** Hears the path of what changed, from the watched folder; none when the system can't say. */
type Listener = (path?: string) => void;

/** Tells of every change in a folder and below it. Doesn't keep the process running. */
export function watchFolder(folder: string, listener: Listener): { close(): void } {
  return process.platform === "linux"
    ? new FolderTree(folder, listener)
    : watchOne(folder, { recursive: true }, (_event, path) => listener(path));
}

/** Tells of changes among a folder's own entries. Once it has gone itself, nothing more is heard. */
export function watchEntries(folder: string, listener: Listener): { close(): void } {
  return watchOne(folder, {}, (_event, name) => listener(name));
}

function watchOne(
  folder: string,
  options: { recursive?: boolean },
  hear: (event: string, name?: string) => void,
): FSWatcher {
  const watcher = watch(folder, { ...options, persistent: false }, (event, name) =>
    hear(event, name ?? undefined),
  );
  return watcher.on("error", () => hear("change"));
}

/**
 * Linux only watches single folders, and Node.js's own way around that goes deaf to a folder that is
 * replaced by another of its name. Hidden folders are left out: they may hold thousands.
 */
class FolderTree {
  #root: string;
  #listener: Listener;
  #watchers = new Map<string, FSWatcher>();

  constructor(root: string, listener: Listener) {
    this.#root = root;
    this.#listener = listener;
    this.#watch("");
  }

  close() {
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #watch(path: string, found?: Listener) {
    const watcher = watchOne(join(this.#root, path), {}, (event, name) => {
      const changed = name && join(path, name);
      this.#listener(changed);
      if (changed && event === "rename") this.#replaced(changed);
    });
    this.#watchers.set(path, watcher);
    for (const entry of readdirSync(join(this.#root, path), { withFileTypes: true })) {
      const inner = join(path, entry.name);
      found?.(inner);
      if (entry.isDirectory()) this.#watchInner(inner, found);
    }
  }

  #watchInner(path: string, found?: Listener) {
    if (basename(path).startsWith(".")) return;
    try {
      this.#watch(path, found);
    } catch {} // it has gone again, or is closed to us
  }

  /** What came under a name may be another folder, with files that nobody has heard of. */
  #replaced(path: string) {
    if (this.#watchers.has(path)) {
      for (const [inner, watcher] of this.#watchers) {
        if (inner !== path && !inner.startsWith(path + sep)) continue;
        watcher.close();
        this.#watchers.delete(inner);
      }
    }
    if (isFolder(join(this.#root, path))) this.#watchInner(path, this.#listener);
  }
}

function isFolder(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    return false; // it has gone, or the folder around it is a file by now
  }
}
