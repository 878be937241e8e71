/*
 * Runs one measurement of a film, chosen by the request's `op`. Cuts need no files; pictures and
 * speech get a new folder inside `scratch`, which is removed when the work ends, also by a failure
 * or a stop.
 */
import { mkdir, mkdtempDisposable } from "node:fs/promises";
import { join } from "node:path";
import type { FootageShot, SpeechExtract } from "../../../core/answers/scans.ts";
import type { MeasureRequest } from "../../../core/payloads/scans.ts";
import { footage } from "./footage.ts";
import { shotCuts } from "./shot-cuts.ts";
import { speech } from "./speech.ts";

/**
 * Half an hour.
 */
const TIMEOUT_MS = 30 * 60_000;

/** Finds a film's cuts, small pictures of its shots, or its speech. Files go to the folder `scratch`. */
export async function measure(
  path: string,
  request: MeasureRequest,
  signal: AbortSignal,
  scratch: string,
): Promise<number[] | FootageShot[] | SpeechExtract | null> {
  signal.throwIfAborted();
  // Where no cuts can be told, the caller gets an empty list.
  if (request.op === "cuts") return (await shotCuts(path, TIMEOUT_MS, signal)) ?? [];
  if (request.op !== "footage" && request.op !== "speech") return null;
  await mkdir(scratch, { recursive: true });
  const name = request.op === "footage" ? "footage-" : "tavren-speech-";
  await using folder = await mkdtempDisposable(join(scratch, name));
  if (request.op === "speech") {
    // The `await` matters: without it the folder would be removed while the work still writes to
    // it.
    return await speech(path, request.range, folder.path, TIMEOUT_MS, signal);
  }
  const { asset, perVideo } = request;
  return await footage(path, asset, perVideo, folder.path, TIMEOUT_MS, signal);
}
