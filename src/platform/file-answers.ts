import { open } from "node:fs/promises";
import type { SchemeRequest } from "./schemes.ts";

const ONE_RANGE = /^bytes=(\d*)-(\d*)(?:,|$)/;
/** A seek waits for the first piece only; the larger ones after it cost less. */
const FIRST_PIECE_BYTES = 64 * 1024;
const LARGEST_PIECE_BYTES = 1024 * 1024;

/** Both ends belong to it. */
export type ByteRange = { start: number; end: number };

/** The part of a file that a Range header asks for; null is the whole file. Of a list, the first counts. */
export function parseRange(
  header: string | null | undefined,
  sizeBytes: number,
): ByteRange | null | "unsatisfiable" {
  const [, first = "", last = ""] = ONE_RANGE.exec(header?.trim() ?? "") ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, sizeBytes - Number(last));
  const end = first && last ? Math.min(Number(last), sizeBytes - 1) : sizeBytes - 1;
  return start <= end ? { start, end } : "unsatisfiable";
}

/** Answers with a file, or with the part of it that was asked for. */
export function answerFile(
  { method, headers: asked }: Pick<SchemeRequest, "method" | "headers">,
  sizeBytes: number,
  headers: Headers,
  read: (range: ByteRange) => Uint8Array<ArrayBuffer> | ReadableStream<Uint8Array>,
): Response {
  headers.set("accept-ranges", "bytes");
  const asks = parseRange(asked.get("range"), sizeBytes);
  if (asks === "unsatisfiable") {
    headers.set("content-range", `bytes */${sizeBytes}`);
    return new Response(null, { status: 416, headers });
  }
  const range = asks ?? { start: 0, end: sizeBytes - 1 };
  const length = range.end - range.start + 1;
  headers.set("content-length", String(length));
  if (asks) headers.set("content-range", `bytes ${range.start}-${range.end}/${sizeBytes}`);
  const body = method === "HEAD" || length === 0 ? null : read(range);
  return new Response(body, { status: asks ? 206 : 200, headers });
}

/** Reads a file only as fast as somebody takes it, and lets go of it when nobody does. */
export function streamFile(path: string, range: ByteRange): ReadableStream<Uint8Array> {
  return ReadableStream.from(piecesOf(path, range));
}

async function* piecesOf(path: string, { start, end }: ByteRange) {
  await using file = await open(path);
  let pieceBytes = FIRST_PIECE_BYTES;
  for (let at = start; at <= end; ) {
    const piece = Buffer.allocUnsafeSlow(Math.min(pieceBytes, end + 1 - at));
    pieceBytes = Math.min(pieceBytes * 2, LARGEST_PIECE_BYTES);
    const { bytesRead } = await file.read(piece, 0, piece.length, at);
    if (bytesRead === 0) return; // it has become shorter meanwhile
    yield piece.subarray(0, bytesRead);
    at += bytesRead;
  }
}
