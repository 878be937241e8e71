import { parentPort } from "node:worker_threads";
import { giveBack } from "../../runtime/give-back.ts";
import { packed, planar } from "./pixels.ts";

export type Turning = {
  to: "planes" | "pixels";
  pixels: Uint16Array;
  width: number;
  height: number;
  paddedWidth: number;
  paddedHeight: number;
  planes: Float32Array;
};

/** Turns pictures for models and back: whoever reads and writes films has no time for it. */
parentPort?.on("message", (turning: Turning) => {
  const { to, pixels, width, height, paddedWidth, paddedHeight, planes } = turning;
  if (to === "planes") planar(pixels, width, height, paddedWidth, paddedHeight, planes);
  else packed(planes, paddedWidth, paddedHeight, width, height, pixels);
  giveBack(pixels);
  parentPort?.postMessage(null);
});
