import { stat } from "node:fs/promises";

/** Names a file as it is now: once it has changed, it counts as another one. */
export async function versionOf(path: string): Promise<string> {
  const found = await stat(path).catch(() => null);
  return found ? `${path}:${found.size}:${found.mtimeMs}` : path;
}
