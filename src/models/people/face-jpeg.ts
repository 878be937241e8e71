import sharp from "sharp";

const QUALITY = 85;

/** A square of red, green and blue bytes as a JPEG. */
export function faceJpeg(rgb: Uint8Array, size: number): Promise<Buffer> {
  const raw = { width: size, height: size, channels: 3 } as const;
  return sharp(rgb, { raw }).jpeg({ quality: QUALITY }).toBuffer();
}
