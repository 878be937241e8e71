import { open } from "node:fs/promises";
import { asRecord } from "../../agents/runtimes/loosely.ts";
import { contentSigOf, isContentSig } from "../../storage/media/content-signature.ts";
import { hasChanged, type MediaFile } from "../../storage/media/read-unchanged.ts";
import type { KitNeeds } from "../kit.ts";

const PIECE_BYTES = 2 ** 20;

type Site = Pick<KitNeeds, "site" | "origin">;

/** Asks for a place in the creator's account, or tells what now lies there. */
export async function askAccountMedia(
  { site, origin }: Site,
  question: { action: string; [more: string]: unknown },
  signal: AbortSignal,
) {
  const response = await site(`${origin}/api/studio/media`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(question),
    signal,
  });
  const { ok, status } = response;
  const answer = asRecord(await response.json().catch(() => null));
  signal.throwIfAborted();
  return { ok, status, answer };
}

/**
 * Sends a file of any size to the place that the account gave for it. One that changes meanwhile never
 * arrives whole: the account would keep it as what it was.
 */
export async function sendFile(
  { site }: Pick<Site, "site">,
  url: string,
  { path, sig }: MediaFile,
  headers: Record<string, string>,
  signal: AbortSignal,
) {
  await using file = await open(path);
  const { size, mtimeMs } = await file.stat();
  if (isContentSig(sig) && sig !== (await contentSigOf(file))) throw hasChanged(path);
  let fault: Error | undefined;
  async function* pieces() {
    for (let at = 0; at < size; ) {
      const piece = Buffer.allocUnsafeSlow(Math.min(PIECE_BYTES, size - at));
      const { bytesRead } = await file.read(piece, 0, piece.length, at);
      if (bytesRead === 0 || (await file.stat()).mtimeMs !== mtimeMs) {
        fault = hasChanged(path);
        throw fault;
      }
      yield piece.subarray(0, bytesRead);
      at += bytesRead;
    }
  }
  const response = await site(url, {
    method: "PUT",
    headers: { ...headers, "content-length": String(size) }, // such places take no chunks
    body: ReadableStream.from(pieces()),
    duplex: "half",
    redirect: "error", // else all of it would be kept in memory, to be sent again
    signal,
  }).catch((error) => {
    throw fault ?? error;
  });
  await response.body?.cancel();
  return { ok: response.ok, status: response.status };
}
