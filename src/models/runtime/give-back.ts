/**
 * Gives the memory of arrays back at once, and not only when the collector comes: what is made next
 * lies in the same place, which costs much less than fresh memory. The arrays are empty afterwards.
 */
export function giveBack(...arrays: { buffer: ArrayBufferLike }[]) {
  for (const { buffer } of arrays) {
    if (buffer instanceof ArrayBuffer && !buffer.detached) buffer.transfer(0);
  }
}
