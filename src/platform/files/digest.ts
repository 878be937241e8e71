import { createHash } from "node:crypto";
import { open } from "node:fs/promises";

/** Larger ones save little time, and hold up others while they are worked on. */
const PIECE_BYTES = 1024 * 1024;

/** The SHA-256 of a file, in hexadecimal. */
export async function digestOf(path: string): Promise<string> {
  await using file = await open(path);
  const digest = createHash("sha256");
  const read = (piece: Buffer) => file.read(piece, 0, PIECE_BYTES);
  let next = read(Buffer.allocUnsafeSlow(PIECE_BYTES));
  for (let spare: Buffer = Buffer.allocUnsafeSlow(PIECE_BYTES); ; ) {
    const { buffer, bytesRead } = await next;
    if (bytesRead === 0) return digest.digest("hex");
    next = read(spare); // while the other piece is worked on
    digest.update(buffer.subarray(0, bytesRead));
    spare = buffer;
  }
}
