import { lstat, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type PackageFiles, validateRelativePackagePath } from "./package-files.ts";

const READ_ONLY = 0o444;

/** Writes files that nobody is to change, by exactly their names. `flush`: they outlive a power cut. */
export async function writeFilesReadOnly(
  root: string,
  files: PackageFiles,
  { mode = READ_ONLY, flush = false }: { mode?: number; flush?: boolean } = {},
) {
  const makeFolder = (path: string) => mkdir(path, { recursive: true, mode: 0o700 });
  await makeFolder(root);
  for (const [given, bytes] of files) {
    const checked = validateRelativePackagePath(given);
    if (!checked.ok) throw new Error(checked.reason);
    const path = join(root, given);
    await makeFolder(dirname(path));
    await writeFile(path, bytes, { mode, flush });
  }
}

/** Null for a folder that isn't there, or that holds anything but files and folders. */
export async function readTreeVerified(root: string): Promise<PackageFiles | null> {
  const entry = await lstat(root).catch(() => null);
  if (!entry?.isDirectory()) return null;
  const files: PackageFiles = new Map();
  const folders = [""];
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => null);
    if (!entries) return null;
    for (const found of entries) {
      const path = folder + found.name;
      if (found.isDirectory()) folders.push(`${path}/`);
      else if (found.isFile()) files.set(path, await readFile(join(root, path)));
      else return null;
    }
  }
  return files;
}
