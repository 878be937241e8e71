import { accessSync, constants, statfsSync } from "node:fs";
import { tmpdir } from "node:os";

/** How Linux numbers the file system that lies in memory. */
const TMPFS = 0x01021994;

/**
 * Many Linux desktops keep "/tmp" in memory, of which it takes half at most. A long film doesn't fit there, or
 * leaves nothing for all else: such work goes to the disk, where temporary files that are large belong.
 */
export function keepLargeFilesOffMemory({ usual = "/tmp", roomy = "/var/tmp" } = {}) {
  if (process.platform !== "linux" || tmpdir() !== usual) return;
  try {
    accessSync(roomy, constants.W_OK);
    if (isInMemory(usual) && !isInMemory(roomy)) process.env.TMPDIR = roomy;
  } catch {
    // there is no other place
  }
}

const isInMemory = (folder: string) => statfsSync(folder).type === TMPFS;
