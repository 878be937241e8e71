import type { ToolContent } from "../../agents/tool-server/tool-contract.ts";

/** It takes long to load, and the studio starts without it. */
const loadSharp = async () => (await import("sharp")).default;

const PREVIEW = { width: 1280, height: 1600 };

/** A picture as agents see it, no larger than they need. */
export async function preview(picture: Buffer): Promise<ToolContent> {
  const sharp = await loadSharp();
  const how = { ...PREVIEW, fit: "inside", withoutEnlargement: true } as const;
  const data = await sharp(picture).resize(how).jpeg({ quality: 80 }).toBuffer();
  return { type: "image", data: data.toString("base64"), mimeType: "image/jpeg" };
}

export async function asJpeg(picture: Buffer): Promise<Buffer> {
  const sharp = await loadSharp();
  return sharp(picture).jpeg({ quality: 92 }).toBuffer();
}

export type SizedPicture = { bytes: Buffer; width: number; height: number; type: "jpeg" | "png" };

/** What sites call the two kinds. */
const READABLE = /^image\/(p?jpe?g|(x-)?png)$/;

/** A picture that can be kept as it is, or as nearly so. Null for what only a page can draw. */
export async function readPicture(bytes: Buffer, type: string): Promise<SizedPicture | null> {
  if (!READABLE.test(type)) return null;
  const sharp = await loadSharp();
  try {
    // Many sites call other kinds so, too.
    const { format, autoOrient } = await sharp(bytes).metadata();
    if (format === "jpeg") return { bytes, ...autoOrient, type: "jpeg" };
    return format === "png" ? await asPng(bytes) : null;
  } catch {
    return null;
  }
}

export async function asPng(picture: Buffer): Promise<SizedPicture> {
  const sharp = await loadSharp();
  const { data, info } = await sharp(picture).png().toBuffer({ resolveWithObject: true });
  return { bytes: data, width: info.width, height: info.height, type: "png" };
}
