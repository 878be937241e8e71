/*
 * Writes smoothed frames and gestures as one JSON file inside the workspace. writeFrameFile
 * settles the place and makes its folders before it streams the text there. textsOf yields that
 * text piece by piece, so the whole of it never has to exist as one string, while plain and inRows
 * turn each frame's flat arrays into rows.
 */
import { createWriteStream } from "node:fs";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import { roundedTo } from "../../models/runtime/rounded.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { placeInWorkspace } from "../media/working-folder.ts";
import { HAND_NAMES, POSE_NAMES } from "./body-points.ts";
import type { GestureEvent } from "./gestures.ts";
import type { SmoothFrame } from "./smooth-bodies.ts";

type About = { source: string; from: number; to: number; step: number };

/** An hour of frames makes a text of 150 MB. */
const FRAMES_AT_ONCE = 300;
const exact = roundedTo(4);

/** Writes all that was read into a file of the agent's working folder, and says where it lies. */
export async function writeFrameFile(
  given: string,
  workspace: string | undefined,
  about: About,
  frames: SmoothFrame[],
  gestures: GestureEvent[],
): Promise<string> {
  if (!workspace) {
    throw new Error(
      "no_working_directory: this session has no working directory to write the JSON in",
    );
  }
  const place = await placeInWorkspace(workspace, given);
  if (!place) throw new Error("file_outside: write the JSON inside your working directory");
  await makeFolders(dirname(place));
  await buildFile(place, (part) =>
    pipeline(textsOf(about, frames, gestures), createWriteStream(part)),
  );
  return place;
}

function* textsOf(about: About, frames: SmoothFrame[], gestures: GestureEvent[]) {
  const names = { body: POSE_NAMES, hand: HAND_NAMES };
  // The closing brace is cut off so that "frames" and "gestures" can follow as further keys of the
  // same object.
  yield `${JSON.stringify({ ...about, names }).slice(0, -1)},"frames":[`;
  for (let first = 0; first < frames.length; first += FRAMES_AT_ONCE) {
    const some = frames.slice(first, first + FRAMES_AT_ONCE).map(plain);
    // Each batch loses its own brackets and, but for the first, gains a leading comma: 700 frames
    // go out as 300, 300 and 100 in one array. No frames leave a valid empty array.
    yield (first > 0 ? "," : "") + JSON.stringify(some).slice(1, -1);
  }
  yield `],"gestures":${JSON.stringify(gestures)}}`;
}

function plain({ t, pose, hands }: SmoothFrame) {
  return {
    t,
    body: pose && inRows(pose, 3),
    hands: hands.map(({ side, points }) => ({ hand: side, points: inRows(points, 2) })),
  };
}

/**
 * Six values with a stride of 3 become two rows. Plain arrays are needed because JSON.stringify
 * writes a typed array as an object with numbered keys.
 */
function inRows(values: Float32Array, stride: number): number[][] {
  return Array.from({ length: values.length / stride }, (_, row) =>
    Array.from(values.subarray(row * stride, (row + 1) * stride), exact),
  );
}
