/*
 * Finishes each trace sent to this worker and posts the result back.
 */
import { parentPort } from "node:worker_threads";
import { finishTrace, type UnfinishedTrace } from "./finish-trace.ts";

parentPort?.on("message", async (trace: UnfinishedTrace) => {
  parentPort?.postMessage(await finishTrace(trace));
});
