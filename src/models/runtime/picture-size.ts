export type Size = { width: number; height: number };
/** Points as RGBA bytes, rows from top to bottom. */
export type Picture = Size & { data: Uint8Array };

/** A picture's size so that its longer side isn't above `longEdge`. It never grows. */
export function fitLongEdge({ width, height }: Size, longEdge: number, least = 8): Size {
  const scale = Math.min(1, longEdge / Math.max(width, height));
  const fit = (side: number) => Math.max(least, Math.round(side * scale));
  return { width: fit(width), height: fit(height) };
}

/**
 * A part of a picture in another size. The part may begin and end between two points; what lies
 * outside of the picture looks like its edge.
 */
export function cropScale(
  image: Picture,
  x: number,
  y: number,
  w: number,
  h: number,
  width: number,
  height: number,
): Picture {
  const data = new Uint8Array(width * height * 4);
  const across = placesIn(image.width, x, w, width);
  const down = placesIn(image.height, y, h, height);
  const from = (place: number) => image.data[place] as number;
  let at = 0;
  for (const { first, second, share: low } of down) {
    const top = first * image.width;
    const bottom = second * image.width;
    for (const { first: left, second: right, share: far } of across) {
      const corners = [top + left, top + right, bottom + left, bottom + right] as const;
      const [a, b, c, d] = corners;
      for (let channel = 0; channel < 4; channel++) {
        const above = from(a * 4 + channel) * (1 - far) + from(b * 4 + channel) * far;
        const below = from(c * 4 + channel) * (1 - far) + from(d * 4 + channel) * far;
        data[at++] = above * (1 - low) + below * low + 0.5;
      }
    }
  }
  return { data, width, height };
}

/** For each point of a line, the two that it lies between in a part of another, and how far. */
function placesIn(length: number, start: number, part: number, points: number) {
  return Array.from({ length: points }, (_, at) => {
    const place = start + ((at + 0.5) * part) / points - 0.5;
    const inside = Math.min(length - 1, Math.max(0, place));
    const first = Math.floor(inside);
    return { first, second: Math.min(length - 1, first + 1), share: inside - first };
  });
}
