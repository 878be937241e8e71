/*
 * Deletes a path with all below it, and lifts write protection by changing modes: beforehand on
 * Windows, elsewhere only after a first try was refused with EPERM or EACCES. Other errors pass on
 * at once.
 */
import { chmod, lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";

/** Removes a file or a folder with all that is in it, also what was made read-only. */
export async function removeEntrySafe(path: string): Promise<void> {
  const remove = () => rm(path, { recursive: true, force: true });
  if (process.platform === "win32") await makeWritableRecursive(path);
  try {
    await remove();
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "EPERM" && code !== "EACCES") throw error;
    await makeWritableRecursive(path);
    await remove();
  }
}

async function makeWritableRecursive(path: string) {
  // A link itself is looked at here, so what it leads to is neither changed nor entered.
  const entry = await lstat(path).catch(() => null);
  if (entry?.isFile()) await chmod(path, 0o600).catch(() => {});
  if (!entry?.isDirectory()) return;
  // This has to come before the names are read, since a closed folder would give none.
  await chmod(path, 0o700).catch(() => {});
  for (const name of await readdir(path).catch(() => []))
    await makeWritableRecursive(join(path, name));
}
