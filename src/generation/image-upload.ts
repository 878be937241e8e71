import { randomBytes } from "node:crypto";
import { readFile, stat, writeFile } from "node:fs/promises";
import { join, parse } from "node:path";
import type { OutputInfo } from "sharp";
import type { ScratchFolder } from "../platform/files/scratch-folder.ts";
import { mimeFor } from "../storage/media/media-kinds.ts";

const MAX_IMAGE_UPLOAD_BYTES = 2 * 1024 * 1024;
const EDGES_PX = [2048, 1600, 1280];
const JPEG_QUALITIES = [86, 78, 70];
const COMPRESSIBLE_IMAGE_MIMES = new Set(["image/jpeg", "image/png", "image/webp", "image/avif"]);
/** Whoever looks doesn't see through what is above it. */
const OPAQUE_FROM = 250;
const STEM_CHARS = 40;

/** What is sent in a file's place. A copy goes with its owner's `using`. */
export type PreparedUpload = AsyncDisposable & {
  path: string;
  size: number;
  contentType: string;
  isCopy: boolean;
};
type Encoded = { bytes: Buffer; extension: "png" | "jpg" };

/** A large picture as a smaller one, that makers see no worse; anything else as it is. */
export async function prepareImageUpload(
  path: string,
  contentType: string,
  scratch: () => Promise<ScratchFolder>,
): Promise<PreparedUpload> {
  const { size } = await stat(path);
  const isSmall = size <= MAX_IMAGE_UPLOAD_BYTES || !COMPRESSIBLE_IMAGE_MIMES.has(contentType);
  const smaller = isSmall ? null : await encodeSmaller(path).catch(() => null);
  if (!smaller || smaller.bytes.length >= size) {
    return { path, size, contentType, isCopy: false, async [Symbol.asyncDispose]() {} };
  }
  await using steps = new AsyncDisposableStack();
  const folder = steps.use(await scratch());
  const copy = join(folder.path, `${copyName(path)}.${smaller.extension}`);
  await writeFile(copy, smaller.bytes);
  const owned = steps.move();
  return {
    path: copy,
    size: smaller.bytes.length,
    contentType: mimeFor(copy),
    isCopy: true,
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
}

function copyName(path: string): string {
  const stem = parse(path)
    .name.replace(/[^\p{L}\p{N}_.-]+/gu, "_")
    .slice(0, STEM_CHARS);
  return `tavren-upload-${stem || "image"}-${randomBytes(6).toString("hex")}`;
}

/** The first that is small enough, else the smallest. Null when nothing can be made of the picture. */
async function encodeSmaller(path: string): Promise<Encoded | null> {
  const { default: sharp } = await import("sharp"); // large, and most references are small
  const photo = await readFile(path); // by its path it would stay open, and on Windows nobody could replace it
  let best: Encoded | null = null;
  let isTransparent: boolean | undefined;
  for (const edge of EDGES_PX) {
    const { data, info } = await sharp(photo)
      .autoOrient()
      .resize(edge, edge, { fit: "inside", withoutEnlargement: true })
      .raw()
      .toBuffer({ resolveWithObject: true });
    isTransparent ??= isSeenThrough(data, info);
    const { width, height, channels } = info;
    const picture = sharp(data, { raw: { width, height, channels } });
    for (const quality of isTransparent ? [null] : JPEG_QUALITIES) {
      const bytes =
        quality === null
          ? await picture.clone().png().toBuffer()
          : await picture.clone().removeAlpha().jpeg({ quality }).toBuffer();
      if (!best || bytes.length < best.bytes.length) {
        best = { bytes, extension: quality === null ? "png" : "jpg" };
      }
      if (bytes.length <= MAX_IMAGE_UPLOAD_BYTES) return best;
    }
  }
  return best;
}

function isSeenThrough(data: Buffer, { channels }: OutputInfo): boolean {
  if (channels !== 2 && channels !== 4) return false; // alpha is the last one
  for (let at = channels - 1; at < data.length; at += channels) {
    if ((data[at] as number) < OPAQUE_FROM) return true;
  }
  return false;
}
