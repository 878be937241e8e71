const RATIO = /^\s*(\d+(?:\.\d+)?)\s*:\s*(\d+(?:\.\d+)?)\s*$/;
const RATIO_TOLERANCE = 0.02;
const NAMED_RATIOS = "16:9 9:16 1:1 4:3 3:4 21:9 9:21 3:2 2:3 5:4 4:5".split(" ");

/** Width by height of a text such as "16:9"; null for any other. */
export function ratioValue(text: unknown): number | null {
  const [, width, height] = RATIO.exec(typeof text === "string" ? text : "") ?? [];
  const value = Number(width) / Number(height);
  return Number.isFinite(value) && value > 0 ? value : null;
}

export function sameShape(value: number, ratio: string): boolean {
  const asked = ratioValue(ratio);
  return asked !== null && Math.abs(value - asked) / asked <= RATIO_TOLERANCE;
}

/** What a creator would call a shape. */
export function ratioOfSize(width: number, height: number): string {
  const named = NAMED_RATIOS.find((ratio) => sameShape(width / height, ratio));
  if (named) return named;
  const common = commonDivisor(width, height);
  return `${width / common}:${height / common}`;
}

const commonDivisor = (a: number, b: number): number => (b === 0 ? a : commonDivisor(b, a % b));

export type MadeShape = { made: string; width: number; height: number };
type Sized = { width?: unknown; height?: unknown };

/** What came instead of the shape that was asked for; null when one of the media has it, or none a size. */
export function checkMadeShape(media: Sized[], asked: string): MadeShape | null {
  const sizes = media
    .map(({ width, height }) => ({ width: Number(width), height: Number(height) }))
    .filter(({ width, height }) => width > 0 && height > 0);
  const [first] = sizes;
  if (!first || sizes.some(({ width, height }) => sameShape(width / height, asked))) return null;
  return { made: ratioOfSize(first.width, first.height), ...first };
}
