import { isMarkedAsUntransferable } from "node:worker_threads";

/**
 * Gives the memory of arrays back at once, and not only when the collector comes: what is made next
 * lies in the same place, which costs much less than fresh memory. The arrays are empty afterwards.
 * Small buffers of Node.js lie in memory that they share, which stays.
 */
export function giveBack(...arrays: { buffer: ArrayBufferLike }[]) {
  for (const { buffer } of arrays) {
    if (!(buffer instanceof ArrayBuffer) || buffer.detached) continue;
    if (!isMarkedAsUntransferable(buffer)) buffer.transfer(0);
  }
}
