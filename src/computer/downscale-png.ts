/** Makes a picture's longer side at most so long. One that is small enough stays as it is. */
export async function downscalePng(
  png: Buffer,
  maxDim: number,
): Promise<{ png: Buffer; width: number; height: number }> {
  const { default: sharp } = await import("sharp"); // large, and most chats take no pictures
  const { width = 0, height = 0 } = await sharp(png).metadata();
  if (!width || !height) return { png, width: 1, height: 1 };
  const scale = maxDim / Math.max(width, height);
  if (scale >= 1) return { png, width, height };
  const [newWidth, newHeight] = [width, height].map((side) =>
    Math.max(1, Math.round(side * scale)),
  );
  const scaled = sharp(png).resize(newWidth, newHeight, { fit: "fill" }).png();
  const { data, info } = await scaled.toBuffer({ resolveWithObject: true });
  return { png: data, width: info.width, height: info.height };
}
