import { lstat, mkdir, mkdtemp, readdir, rm, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { isRunning } from "../programs.ts";

/** Says which process a folder belongs to, after the name that its maker gave. */
const OWNED = /-(\d+)-[A-Za-z0-9]{6}$/;

export type ScratchFolder = AsyncDisposable & { path: string };

/**
 * A temporary folder for one piece of work, below the one that all work of its kind shares. It goes with
 * its owner's `using`, or, when the application was killed, at the next start.
 */
export async function scratchFolder(
  kind: string,
  name: string,
  root: string = tmpdir(),
): Promise<ScratchFolder> {
  for (;;) {
    const shared = await sharedFolder(join(root, kind));
    const path = await mkdtemp(join(shared, `${name}-${process.pid}-`)).catch((error) => {
      if (error.code === "ENOENT") return null; // the last one of its kind has just gone
      throw error;
    });
    if (path === null) continue;
    return {
      path,
      async [Symbol.asyncDispose]() {
        await rm(path, { recursive: true, force: true }).catch(() => {}); // it goes at a later start
        await rmdir(shared).catch(() => {}); // others are still in it
      },
    };
  }
}

/** On a computer with several users each has one of their own. */
async function sharedFolder(path: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await ownFolder(path);
  const user = process.getuid?.();
  const found = await lstat(path).catch(() => null);
  if (!found || user === undefined || (found.uid === user && found.isDirectory())) return path;
  const own = `${path}-${user}`;
  await ownFolder(own);
  return own;
}

/** `recursive` would fail when the last work of its kind takes the folder away at this moment. */
async function ownFolder(path: string) {
  await mkdir(path, { mode: 0o700 }).catch((error) => {
    if (error.code !== "EEXIST") throw error;
  });
}

/** Removes what killed applications have left of all kinds that begin so. Gives the number of folders. */
export async function sweepScratch(prefix: string, root: string = tmpdir()): Promise<number> {
  let swept = 0;
  for (const kind of (await namesIn(root)).filter((name) => name.startsWith(prefix))) {
    const shared = join(root, kind);
    for (const name of await namesIn(shared)) {
      const [, pid] = OWNED.exec(name) ?? [];
      if (pid === undefined || isRunning(Number(pid))) continue;
      await rm(join(shared, name), { recursive: true, force: true }).then(
        () => swept++,
        () => {}, // another user's, or it goes another time
      );
    }
    if (swept > 0) await rmdir(shared).catch(() => {});
  }
  return swept;
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);
