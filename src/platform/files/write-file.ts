import { rename, rm, writeFile } from "node:fs/promises";
import { queueByKey } from "../queue.ts";

const inTurn = queueByKey();

/**
 * Writes a file so that it appears whole or not at all. Writes of one path land in the order of
 * their calls. With `sync` false a power cut may still lose the new text: for what can be made again.
 */
export function writeFileWhole(
  path: string,
  data: string | Uint8Array,
  { sync = true }: { sync?: boolean } = {},
): Promise<void> {
  const part = `${path}.${process.pid}.tmp`;
  return inTurn(path, async () => {
    try {
      await writeFile(part, data, { flush: sync });
      await rename(part, path);
    } catch (error) {
      await rm(part, { force: true }).catch(() => {});
      throw error;
    }
  });
}
