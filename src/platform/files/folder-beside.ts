import { rm } from "node:fs/promises";
import { join } from "node:path";
import { beingWritten } from "./being-written.ts";
import { makeFolders } from "./new-files.ts";
import { placeBeside } from "./unfinished.ts";

/**
 * A hidden folder in another, for what programs make before it takes its place there. It goes with its
 * owner's `using`, or, when this process was killed, at the next start.
 */
export async function folderBeside(folder: string, name: string) {
  const path = placeBeside(join(folder, name));
  const end = async () => {
    await rm(path, { recursive: true, force: true }).catch(() => {});
    beingWritten.delete(path);
  };
  beingWritten.add(path);
  try {
    await makeFolders(path);
  } catch (error) {
    await end();
    throw error;
  }
  return { path, [Symbol.asyncDispose]: end };
}
