/*
 * Runs ffmpeg or ffprobe on a finished film or sound file and turns the raw bytes or JSON they
 * print into values a test can compare. The functions don't depend on one another and share only
 * the small picture size and the time limit handed to each run.
 */
import { run } from "../src/platform/run.ts";
import { PATIENCE_MS } from "./processes.ts";

const WIDTH = 96;
const HEIGHT = 32;
const BITS = 12;

type Colour = [red: number, green: number, blue: number];

/** Reads a film of `ui/counting-film.ts` back: the number of each frame, and the last one's colours. */
export async function countingFrames(path: string) {
  const args = ["-v", "error", "-i", path, "-vf", `scale=${WIDTH}:${HEIGHT}`, "-fps_mode"];
  const raw = ["passthrough", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  const points = await run("ffmpeg", [...args, ...raw], AbortSignal.timeout(PATIENCE_MS));
  const frameBytes = WIDTH * HEIGHT * 3;
  const colourAt = (frame: number, x: number, y: number) =>
    [...points.subarray(frame * frameBytes + (y * WIDTH + x) * 3).subarray(0, 3)] as Colour;
  // `passthrough` keeps ffmpeg from repeating or dropping frames to even out the rate, so each 96
  // × 32 × 3 bytes are one frame of the film.
  const numbers = Array.from({ length: points.length / frameBytes }, (_, frame) => {
    let number = 0;
    for (let bit = 0; bit < BITS; bit++) {
      // The lowest bit is leftmost: bit 0 is read at x = 4, bit 11 at x = 92.
      const [red] = colourAt(frame, ((bit + 0.5) * WIDTH) / BITS, HEIGHT / 8);
      if (red > 128) number |= 1 << bit;
    }
    return number;
  });
  const patches = [0, 1, 2, 3].map((i) =>
    colourAt(numbers.length - 1, ((i + 0.5) * WIDTH) / 4, (HEIGHT * 7) / 8),
  );
  return { numbers, patches };
}

type Stream = Record<string, string | undefined>;

/** What a file says of its streams. */
export async function streamsOf(path: string): Promise<{ video?: Stream; audio?: Stream }> {
  const args = ["-v", "error", "-show_streams", "-of", "json", path];
  const printed = await run("ffprobe", args, AbortSignal.timeout(PATIENCE_MS));
  const { streams } = JSON.parse(String(printed)) as { streams: Stream[] };
  // Of several streams of one type, the last is kept.
  return Object.fromEntries(streams.map((stream) => [stream.codec_type, stream]));
}

/** How a file sounds: for how long, and the pitch of a pure tone. */
export async function toneOf(path: string): Promise<{ seconds: number; hertz: number }> {
  const args = ["-v", "error", "-i", path, "-ac", "1", "-ar", "48000", "-f", "s16le", "-"];
  const bytes = await run("ffmpeg", args, AbortSignal.timeout(PATIENCE_MS));
  // The copy has a buffer of its own, starting at 0. `bytes` may be a view into a larger one.
  const samples = new Int16Array(new Uint8Array(bytes).buffer);
  const seconds = samples.length / 48_000;
  const rises = samples.filter((sample, at) => sample >= 0 && (samples[at - 1] ?? 0) < 0).length;
  return { seconds, hertz: rises / seconds };
}
