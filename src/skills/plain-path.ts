import { lstat, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";

export async function isRealFolder(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => null))?.isDirectory() ?? false;
}

/** Makes a path a real folder, whatever else was there. */
export async function makeRealFolder(path: string) {
  const there = await lstat(path).catch(() => null);
  if (there?.isDirectory()) return;
  if (there) await rm(path);
  await mkdir(path, { recursive: true });
}

/**
 * Makes a folder inside a workspace, all of real folders: a link on the way could lead our writing to
 * the creator's own files. `inner` is written with "/".
 */
export async function plainPath(workspace: string, inner: string): Promise<string> {
  await mkdir(workspace, { recursive: true });
  let path = workspace;
  for (const name of inner.split("/")) {
    path = join(path, name);
    await makeRealFolder(path);
  }
  return path;
}

/** The same folder, if it is there already; else null. */
export async function realDirAt(workspace: string, inner: string): Promise<string | null> {
  let path = workspace;
  for (const name of inner.split("/")) {
    path = join(path, name);
    if (!(await isRealFolder(path))) return null;
  }
  return path;
}
