/**
 * Gives the memory of arrays back at once, and not only when the collector comes: what is made next
 * lies in the same place, which costs much less than fresh memory. The arrays are empty afterwards.
 * What doesn't fill its memory may share it, which then stays: small buffers of Node.js do, and on
 * Windows the next message of another process comes to lie behind what a program has printed.
 */
export function giveBack(...arrays: { buffer: ArrayBufferLike; byteLength: number }[]) {
  for (const { buffer, byteLength } of arrays) {
    if (!(buffer instanceof ArrayBuffer) || buffer.detached) continue;
    if (byteLength === buffer.byteLength) buffer.transfer(0);
  }
}
