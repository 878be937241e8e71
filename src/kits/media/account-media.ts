import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { Readable } from "node:stream";
import { asRecord } from "../../agents/runtimes/loosely.ts";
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

/** Sends a file of any size to the place that the account gave for it. */
export async function sendFile(
  { site }: Pick<Site, "site">,
  url: string,
  path: string,
  headers: Record<string, string>,
  signal: AbortSignal,
) {
  const { size } = await stat(path);
  const range = { end: Math.max(0, size - 1), highWaterMark: PIECE_BYTES };
  const response = await site(url, {
    method: "PUT",
    headers: { ...headers, "content-length": String(size) }, // such places take no chunks
    body: Readable.toWeb(createReadStream(path, range)) as ReadableStream,
    duplex: "half",
    redirect: "error", // else all of it would be kept in memory, to be sent again
    signal,
  });
  await response.body?.cancel();
  return { ok: response.ok, status: response.status };
}
