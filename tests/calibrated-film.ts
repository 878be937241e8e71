import { execFileSync } from "node:child_process";
import type { Picture } from "../src/models/runtime/picture-size.ts";

/**
 * A film by which a picture's time, direction, form and colours can be told: above the frame's number in
 * squares, in the middle a disc, and below three colours.
 */
const [WIDTH, HEIGHT] = [320, 180];
const BITS = 5;
const FPS = 10;
const DISC_SHARE = 0.22;
const [DARK, GREY, LIGHT] = [20, 80, 235];
const LEAST_LIGHT = 150;
type Colour = readonly number[];
/** Skin, grass and a wall. */
export const COLOURS: readonly Colour[] = [
  [200, 150, 120],
  [70, 140, 60],
  [150, 150, 150],
];

/** Makes a film of 2 seconds, with 10 frames each. */
export function writeCalibrated(path: string, filters: string, ...args: string[]): string {
  const frames = Array.from({ length: 2 * FPS }, (_, frame) => draw(frame));
  const raw = ["-f", "rawvideo", "-pix_fmt", "rgb24", "-s", `${WIDTH}x${HEIGHT}`];
  const input = ["-v", "error", "-y", ...raw, "-r", String(FPS), "-i", "pipe:0"];
  execFileSync("ffmpeg", [...input, "-vf", filters, ...args, path], {
    input: Buffer.concat(frames),
  });
  return path;
}

function draw(frame: number): Buffer {
  const points = Buffer.alloc(WIDTH * HEIGHT * 3);
  for (let y = 0; y < HEIGHT; y++) {
    for (let x = 0; x < WIDTH; x++) {
      points.set(colourAt(frame, x + 0.5, y + 0.5), (y * WIDTH + x) * 3);
    }
  }
  return points;
}

function colourAt(frame: number, x: number, y: number): Colour {
  const place = (count: number) => Math.floor((x / WIDTH) * count);
  const grey = (level: number) => [level, level, level];
  if (y < HEIGHT / 4) return grey((frame >> place(BITS)) & 1 ? LIGHT : DARK);
  if (y > HEIGHT * 0.75) return COLOURS[place(COLOURS.length)] as Colour;
  const isDisc = Math.hypot(x - WIDTH / 2, y - HEIGHT / 2) < DISC_SHARE * HEIGHT;
  return grey(isDisc ? LIGHT : GREY);
}

/** Reads a picture of such a film back, of three or four bytes a point. */
export function readCalibrated({ data, width, height }: Picture) {
  const bytes = data.length / width / height;
  const at = (x: number, y: number) => {
    const start = (Math.floor(y * height) * width + Math.floor(x * width)) * bytes;
    return Array.from(data.subarray(start, start + 3));
  };
  const isLight = (x: number, y: number) => (at(x, y)[1] ?? 0) > LEAST_LIGHT;
  const steps = (count: number) => Array.from({ length: count }, (_, step) => (step + 0.5) / count);
  const across = steps(width).filter((x) => isLight(x, 0.5)).length;
  const down = steps(height).filter((y) => Math.abs(y - 0.5) < 0.25 && isLight(0.5, y)).length;
  return {
    frame: steps(BITS).reduce((sum, x, bit) => sum + (isLight(x, 0.125) ? 1 << bit : 0), 0),
    /** How many times wider than high the disc is. */
    roundness: across / down,
    colours: steps(COLOURS.length).map((x) => at(x, 0.875)),
  };
}
