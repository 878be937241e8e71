import { realpath, stat } from "node:fs/promises";
import { join, posix, resolve } from "node:path";
import { entriesIn, type FolderEntry } from "../platform/files/read-files.ts";

const MAX_OPEN_FOLDER_DEPTH = 4;
const MAX_OPEN_FILES = 50;
const MAX_OPEN_SCAN_ENTRIES = 2000;

const SKIP_DIRS = new Set(["node_modules", "__pycache__", "venv", ".venv"]);
/** Folders that their system shows as one thing. */
const BUNDLE_EXT =
  /\.(app|framework|bundle|kext|plugin|appex|xcodeproj|xcworkspace|playground|photoslibrary|fcpbundle|imovielibrary|lproj|rtfd|pkg)$/i;
/** One letter alone names a drive. */
const ADDRESS = /^[a-z][a-z0-9+.-]+:/i;

/** The files and folders that a copy of the application was started with. */
export function findOpenFileArgs(
  argv: string[],
  options: {
    /** The first argument is the application's own script. */
    isDefaultApp: boolean;
    workingDirectory?: string;
  },
): string[] {
  const { isDefaultApp, workingDirectory = process.cwd() } = options;
  return argv
    .slice(1)
    .filter((argument) => argument && !argument.startsWith("-"))
    .slice(isDefaultApp ? 1 : 0)
    .filter((argument) => argument !== "." && argument !== ".." && !ADDRESS.test(argument))
    .map((path) => (isAbsolute(path) ? path : resolve(workingDirectory, path)));
}

function isAbsolute(path: string): boolean {
  return posix.isAbsolute(path) || /^[a-z]:[\\/]/i.test(path) || path.startsWith("\\\\");
}

/** The media files at some paths and in the folders among them, as many as one batch may hold. */
export async function expandOpenPaths(
  paths: string[],
  isMedia: (name: string) => boolean,
): Promise<string[]> {
  const files = new Set<string>();
  let looked = 0;
  const isFull = () => files.size >= MAX_OPEN_FILES;

  async function walk(folder: string, depth: number) {
    const subFolders: string[] = [];
    for (const entry of await entriesOf(folder)) {
      if (isFull() || looked >= MAX_OPEN_SCAN_ENTRIES) return;
      looked++;
      const { name } = entry;
      const path = join(folder, name);
      if (name.startsWith(".") || entry.isSymbolicLink()) continue;
      if (entry.isFile() && isMedia(name)) files.add(path);
      const isOpen = !SKIP_DIRS.has(name) && !BUNDLE_EXT.test(name);
      if (entry.isDirectory() && depth < MAX_OPEN_FOLDER_DEPTH && isOpen) subFolders.push(path);
    }
    for (const subFolder of subFolders) await walk(subFolder, depth + 1);
  }

  for (const named of paths) {
    if (isFull()) break;
    const path = await realpath(named).catch(() => resolve(named));
    const found = await stat(path).catch(() => null);
    if (found?.isDirectory()) await walk(path, 0);
    else if (found?.isFile() && isMedia(path)) files.add(path);
  }
  return [...files];
}

/** In the plain order of their names, whatever order the system has. */
async function entriesOf(folder: string): Promise<FolderEntry[]> {
  const entries = await entriesIn(folder).catch(() => []);
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1));
}
