/** A film to try exports with. Each frame says its number, to people and, in squares, to programs. */
import type { Draw } from "./film-picture.ts";

/**
 * Twelve squares tell frames 0 to 4095 apart; frame 4096 would look like frame 0 in them.
 */
const NUMBER_BITS = 12;
const PATCHES = ["#ff0000", "#00ff00", "#0000ff", "#808080"];
const TONE_HZ = 440;
export const SAMPLE_RATE = 48_000;

export const drawNumbers: Draw = async (frames, { canvas }, take) => {
  const { width, height } = canvas;
  const brush = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  const squarePx = width / NUMBER_BITS;
  const bandPx = height / 4;

  function fill(color: string, x: number, y: number, w: number, h: number) {
    brush.fillStyle = color;
    // Rounding the width up leaves no gaps: at 640 pixels a square is 53.3 wide, so the one at 53
    // is drawn 54 wide and reaches the next at 107.
    brush.fillRect(Math.round(x), Math.round(y), Math.ceil(w), Math.ceil(h));
  }

  for (const frame of frames) {
    // The canvas is used again for each frame, so this also wipes out the last number.
    fill("#14141c", 0, 0, width, height);
    for (let bit = 0; bit < NUMBER_BITS; bit++) {
      // The lowest bit is on the left: frame 5 lights the first and the third square.
      const isSet = (frame >> bit) & 1;
      fill(isSet ? "#ffffff" : "#000000", bit * squarePx, 0, squarePx, bandPx);
    }
    const patchPx = width / PATCHES.length;
    for (const [i, color] of PATCHES.entries()) {
      fill(color, i * patchPx, height - bandPx, patchPx, bandPx);
    }
    brush.fillStyle = "#ececf1";
    brush.font = `600 ${Math.round(bandPx)}px system-ui, sans-serif`;
    brush.textAlign = "center";
    brush.textBaseline = "middle";
    brush.fillText(String(frame), width / 2, height / 2);
    // The next frame is drawn over this one, so `take` has to be done with it first.
    await take(frame);
  }
};

/** A tone for as long as the film runs: 32-bit samples of one channel. */
export function tone(seconds: number): Uint8Array {
  const samples = new Float32Array(Math.round(seconds * SAMPLE_RATE));
  for (let at = 0; at < samples.length; at++) {
    samples[at] = 0.2 * Math.sin((2 * Math.PI * TONE_HZ * at) / SAMPLE_RATE);
  }
  // Gives the bytes of the same buffer, four for each sample: half a second is 24,000 samples, or
  // 96,000 bytes.
  return new Uint8Array(samples.buffer);
}
