/** It takes long to load, and the studio starts without it. */
const loadSharp = async () => (await import("sharp")).default;

export type Rect = { x: number; y: number; width: number; height: number };

/** A picture of a page: premultiplied blue, green, red, alpha, without gaps, from the top. */
export type CapturedImage = {
  /** Each is a fresh copy, which the caller may overwrite. */
  pixels(at: "one to one" | "own scale"): Uint8Array;
  /** In points. Not every image knows it. */
  size?: { width: number; height: number };
  resized(width: number, height: number): Promise<CapturedImage>;
};

/** The premultiplied colour for alpha × 256 + straight colour. */
const PREMUL = new Uint8Array(65_536);
for (let alpha = 0; alpha < 256; alpha++) {
  for (let colour = 0; colour < 256; colour++) {
    PREMUL[alpha * 256 + colour] = Math.round((colour * alpha) / 255);
  }
}

/** Reads what the browser gives for a picture. Its colours are straight, those painted were not. */
export async function decodePicture(png: Uint8Array): Promise<CapturedImage> {
  const sharp = await loadSharp();
  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  return imageOf(data, info);
}

function imageOf(
  data: Buffer,
  { width, height, channels }: { width: number; height: number; channels: 1 | 2 | 3 | 4 },
): CapturedImage {
  return {
    size: { width, height },
    pixels: () => (channels === 4 ? premultiplied(data) : opaque(data)),
    async resized(newWidth, newHeight) {
      const sharp = await loadSharp();
      const raw = sharp(data, { raw: { width, height, channels } });
      const scaled = raw.resize(newWidth, newHeight, { fit: "fill" }).raw();
      const made = await scaled.toBuffer({ resolveWithObject: true });
      return imageOf(made.data, made.info);
    },
  };
}

/** Both byte orders have alpha last; this machine's words are read from the lowest byte. */
function premultiplied(rgba: Buffer): Uint8Array {
  const bgra = new Uint8Array(rgba.length);
  if (rgba.byteOffset % 4) return premultiplied(Buffer.from(new Uint8Array(rgba).buffer));
  const from = new Uint32Array(rgba.buffer, rgba.byteOffset, rgba.length >> 2);
  const to = new Uint32Array(bgra.buffer);
  for (let at = 0; at < from.length; at++) {
    const pixel = from[at] as number;
    if (pixel === 0) continue; // most of an overlay
    const row = (pixel >>> 24) << 8;
    const red = PREMUL[row | (pixel & 255)] as number;
    const green = PREMUL[row | ((pixel >>> 8) & 255)] as number;
    const blue = PREMUL[row | ((pixel >>> 16) & 255)] as number;
    to[at] = (pixel & 0xff000000) | (red << 16) | (green << 8) | blue;
  }
  return bgra;
}

/** A page that shows nothing through comes without alpha. */
function opaque(rgb: Buffer): Uint8Array {
  const bgra = new Uint8Array((rgb.length / 3) * 4);
  for (let from = 0, to = 0; from < rgb.length; from += 3, to += 4) {
    bgra[to] = rgb[from + 2] as number;
    bgra[to + 1] = rgb[from + 1] as number;
    bgra[to + 2] = rgb[from] as number;
    bgra[to + 3] = 255;
  }
  return bgra;
}
