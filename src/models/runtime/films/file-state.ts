import { statSync } from "node:fs";
import { hasChanged } from "../../../storage/media/read-unchanged.ts";

/** Tells a file from another one that has taken its place. */
export function stateOf(path: string): string | null {
  try {
    const { size, mtimeMs } = statSync(path);
    return `${size} ${mtimeMs}`;
  } catch {
    return null;
  }
}

/** What was read of a file while another one was written over it is a mixture of both. */
export function checkUnchanged(path: string, before: string | null) {
  const after = stateOf(path); // null is fine: it went away when all of it had been read
  if (after === null || after === before) return;
  throw hasChanged(path);
}
