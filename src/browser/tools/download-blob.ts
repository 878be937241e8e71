import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { makeFolders } from "../../platform/files/new-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import type { CdpSession } from "../cdp/cdp-session.ts";
import type { Download, DownloadResult } from "./download.ts";

const BLOB_CHUNK_BYTES = 256 * 1024;
const FETCH_MS = 20_000;
const CHUNK_MS = 15_000;
const RELEASE_MS = 3000;

const KEEP = `async (url) => {
  const answer = await fetch(url);
  if (!answer.ok) throw new Error("blob_fetch_failed: HTTP " + answer.status);
  const blob = await answer.blob();
  const handle = "__tavren_blob_" + Math.random().toString(36).slice(2);
  globalThis[handle] = blob;
  return { size: blob.size, type: blob.type || "application/octet-stream", handle };
}`;
const READ = `async (handle, start, end) => {
  const reader = new FileReader();
  const read = new Promise((resolve, reject) => {
    reader.onload = resolve;
    reader.onerror = () => reject(reader.error);
  });
  reader.readAsDataURL(globalThis[handle].slice(start, end));
  await read;
  return reader.result.split(",")[1];
}`;

const Kept = z.object({ size: z.number(), type: z.string(), handle: z.string() });

/** Saves what lies in the page itself, a slice at a time. */
export async function downloadBlob(
  cdp: CdpSession,
  address: string,
  destination: string,
  { maxBytes, signal, onProgress }: Download,
): Promise<DownloadResult> {
  const inPage = (script: string, args: unknown[], timeoutMs: number, ended = signal) => {
    const given = args.map((value) => JSON.stringify(value)).join(", ");
    return cdp.evaluateInIsolatedWorld(`(${script})(${given})`, { timeoutMs, signal: ended });
  };
  const { data: blob } = Kept.safeParse(await inPage(KEEP, [address], FETCH_MS));
  if (!blob) {
    throw new Error("blob_read_failed: isolated world returned invalid blob metadata");
  }
  const { size, type: mimeType, handle } = blob;
  const digest = createHash("sha256");
  let bytes = 0;

  async function write(part: string) {
    await using file = await open(part, "wx");
    while (bytes < size) {
      if (signal?.aborted) throw new Error("cancelled: blob download aborted");
      const end = Math.min(size, bytes + BLOB_CHUNK_BYTES);
      const text = await inPage(READ, [handle, bytes, end], CHUNK_MS);
      if (typeof text !== "string" || !text) {
        throw new Error("blob_read_failed: isolated world did not return a base64 chunk");
      }
      const piece = Buffer.from(text, "base64");
      bytes += piece.length;
      if (bytes > maxBytes) throw new Error(`download_too_large: exceeded ${maxBytes} bytes`);
      digest.update(piece);
      await file.writeFile(piece);
      onProgress?.(bytes, size);
    }
  }

  try {
    if (size > maxBytes) {
      throw new Error(`download_too_large: blob size ${size} exceeds limit ${maxBytes}`);
    }
    await makeFolders(dirname(destination));
    await buildFile(destination, write);
  } finally {
    await inPage("(handle) => delete globalThis[handle]", [handle], RELEASE_MS, undefined).catch(
      () => {},
    );
  }
  const sha256 = digest.digest("hex");
  return { path: destination, bytes, mimeType, finalUrl: address, sha256 };
}
