const FULL = 65535;

/**
 * Fills the planes of red, green and blue, from 0 to 1, with a picture whose points follow each other.
 * Where the planes are larger, its last column and row go on in them.
 */
export function planar(
  pixels: Uint16Array,
  width: number,
  height: number,
  paddedWidth: number,
  paddedHeight: number,
  planes: Float32Array,
): Float32Array {
  const cells = paddedWidth * paddedHeight;
  // One plane after another is slower: the points would be read three times.
  for (let y = 0; y < height; y++) {
    const row = y * paddedWidth;
    for (let x = 0, from = y * width * 3; x < width; x++, from += 3) {
      planes[row + x] = (pixels[from] as number) / FULL;
      planes[row + x + cells] = (pixels[from + 1] as number) / FULL;
      planes[row + x + 2 * cells] = (pixels[from + 2] as number) / FULL;
    }
  }
  for (let start = 0; start < planes.length; start += cells) {
    if (paddedWidth > width) {
      for (let y = 0; y < height; y++) {
        const end = start + y * paddedWidth + width;
        planes.fill(planes[end - 1] as number, end, end + paddedWidth - width);
      }
    }
    const below = start + height * paddedWidth;
    for (let y = 0; y < paddedHeight - height; y++) {
      planes.copyWithin(below + y * paddedWidth, below - paddedWidth, below);
    }
  }
  return planes;
}

/** The way back: the upper left part of the planes as points that follow each other. */
export function packed(
  planes: Float32Array,
  paddedWidth: number,
  paddedHeight: number,
  width: number,
  height: number,
  pixels: Uint16Array,
): Uint16Array {
  const cells = paddedWidth * paddedHeight;
  for (let y = 0; y < height; y++) {
    const row = y * paddedWidth;
    for (let x = 0, to = y * width * 3; x < width; x++, to += 3) {
      pixels[to] = sixteenBit(planes[row + x] as number);
      pixels[to + 1] = sixteenBit(planes[row + x + cells] as number);
      pixels[to + 2] = sixteenBit(planes[row + x + 2 * cells] as number);
    }
  }
  return pixels;
}

/** What is no number becomes black. */
function sixteenBit(value: number): number {
  if (value >= 1) return FULL;
  return value > 0 ? (value * FULL + 0.5) | 0 : 0;
}
