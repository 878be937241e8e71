import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";

/** Larger ones save little time, and hold up others while they are worked on. */
const PIECE_BYTES = 1024 * 1024;

/** The SHA-256 of a file, in hexadecimal. */
export async function digestOf(path: string): Promise<string> {
  const digest = createHash("sha256");
  const pieces = createReadStream(path, { highWaterMark: PIECE_BYTES });
  for await (const piece of pieces) digest.update(piece);
  return digest.digest("hex");
}
