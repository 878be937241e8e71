/*
 * Draws a frame for each message and posts its bytes back: a picture of the depth where nothing is
 * shown, else the frame itself, drawn over in place.
 */
import { parentPort } from "node:worker_threads";
import type { Drawing } from "./frame-drawers.ts";
import { depthFrame, drawPortrait, planPortrait } from "./render-look.ts";

parentPort?.on("message", (drawing: Drawing) => {
  const drawn = draw(drawing);
  // The memory moves with the answer instead of being copied, so `drawn` can't be used here
  // afterwards.
  parentPort?.postMessage(drawn, [drawn.buffer as ArrayBuffer]);
});

function draw({ width, height, reading, shown }: Drawing): Uint8Array {
  if (!shown) return depthFrame(reading, width, height);
  const plan = planPortrait(shown.look, reading, width, height);
  if (plan) drawPortrait(shown.rgba, plan, reading);
  return shown.rgba;
}
