import { statSync } from "node:fs";

/** Tells a file from another one that has taken its place. */
export function stateOf(path: string): string | null {
  try {
    const { size, mtimeMs } = statSync(path);
    return `${size} ${mtimeMs}`;
  } catch {
    return null;
  }
}
