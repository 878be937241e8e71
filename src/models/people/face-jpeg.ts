const QUALITY = 85;

/** A square of red, green and blue bytes as a JPEG. */
export async function faceJpeg(rgb: Uint8Array, size: number): Promise<Buffer> {
  const { default: sharp } = await import("sharp"); // large, and of no use before there are faces
  const raw = { width: size, height: size, channels: 3 } as const;
  return sharp(rgb, { raw }).jpeg({ quality: QUALITY }).toBuffer();
}
