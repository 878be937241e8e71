import type { SessionRequest } from "./browser/session-fetch.ts";
import { DiskWriter } from "./files/disk-writer.ts";
import { piecesOf } from "./read-bounded.ts";

/** A connection that says nothing for so long won't go on. */
const STREAM_IDLE_TIMEOUT_MS = 60_000;

/**
 * Fetches an address into a new file, which may hold so many bytes at most. It may take as long as
 * something comes, and an answer without a body gives an empty file. Unless the `request` says
 * otherwise, a redirect counts as a failure and no cookies are sent.
 */
export async function downloadFile(
  fetch: (url: string, init: SessionRequest) => Promise<Response>,
  url: string,
  target: string,
  options: {
    maxBytes: number;
    /** What is said of a file with more of them. */
    tooLarge: string;
    /** What is said when nothing has come for so long. */
    silent?: string;
    silenceMs?: number;
    /** How many bytes an earlier try has left in the file, which need not be new then. */
    from?: number;
    request?: Pick<SessionRequest, "headers" | "redirect" | "credentials" | "signal">;
    /** Sees what is answered before any of it is kept, and may refuse it by failing. */
    judge?(answer: Response): void;
    onPiece?(piece: Uint8Array): void;
    onProgress?(bytes: number): void;
  },
): Promise<void> {
  const { maxBytes, tooLarge, from = -1, request = {}, judge, onPiece, onProgress } = options;
  const { silent = "nothing came any more", silenceMs = STREAM_IDLE_TIMEOUT_MS } = options;
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error(silent)), silenceMs);
  try {
    const answer = await fetch(url, {
      credentials: "omit",
      cache: "no-store",
      redirect: "error",
      pastOwnSchemes: true,
      ...request,
      ...(from > 0 && { headers: { ...request.headers, range: `bytes=${from}-` } }),
      signal: AbortSignal.any([silence.signal, ...(request.signal ? [request.signal] : [])]),
    });
    judge?.(answer);
    if (!answer.ok) throw new Error(`answered ${answer.status}`);
    const goesOn = answer.headers.get("content-range")?.startsWith(`bytes ${from}-`);
    let bytes = goesOn ? from : 0;
    if (bytes + Number(answer.headers.get("content-length")) > maxBytes) throw new Error(tooLarge);
    const flags = goesOn ? "a" : "w";
    await using file = await DiskWriter.open(target, from < 0 ? "wx" : flags);
    for await (const piece of piecesOf(answer)) {
      timer.refresh();
      bytes += piece.length;
      if (bytes > maxBytes) throw new Error(tooLarge);
      await file.write(piece);
      onPiece?.(piece); // while the disk is at work
      onProgress?.(bytes);
    }
    await file.finish();
  } finally {
    clearTimeout(timer);
    silence.abort(); // what was not read is not wanted
  }
}
