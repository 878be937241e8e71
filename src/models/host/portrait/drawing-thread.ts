import { parentPort } from "node:worker_threads";
import type { Drawing } from "./frame-drawers.ts";
import { depthFrame, planPortrait, renderPortraitCpu } from "./render-look.ts";

parentPort?.on("message", (drawing: Drawing) => {
  const drawn = draw(drawing);
  parentPort?.postMessage(drawn, [drawn.buffer]);
});

function draw({ width, height, reading, shown }: Drawing): Uint8Array<ArrayBuffer> {
  if (!shown) return depthFrame(reading, width, height);
  const plan = planPortrait(shown.look, reading, width, height);
  return plan ? renderPortraitCpu(shown.rgba, plan, reading) : shown.rgba;
}
