/*
 * Reads the main face in a film's frames at given times and reports how open its mouth is.
 * `readFrames` fetches the pictures and calls `mouthObservation` for them; that lists the faces,
 * crops the first one and has the adapter read it.
 */
import type { MouthObservation } from "../../../core/answers/scans.ts";
import type { FaceModel } from "../../runtime/faces/face-model.ts";
import { readFrames } from "../../runtime/films/read-frames.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import { type FaceAdapter, faceCrop, models } from "./face-adapter.ts";
import { isMouthVisiblyOpen } from "./mesh-reading.ts";
import { listFaces } from "./prominent-faces.ts";

export type FaceTools = { ffmpeg: string; ffprobe: string; faces: FaceModel };

const EDITORIAL_FACE_LONG_EDGE = 720;

/** Says for each time whether the main face speaks, or at least could. */
export async function scanMouths(
  tools: FaceTools,
  path: string,
  times: readonly number[],
  signal: AbortSignal,
): Promise<MouthObservation[] | null> {
  const adapter = models(tools.faces);
  const read = (time: number, frame: Picture) => mouthObservation(time, frame, adapter);
  return readFrames(tools, path, times, EDITORIAL_FACE_LONG_EDGE, read, signal);
}

async function mouthObservation(
  timeSec: number,
  frame: Picture,
  adapter: FaceAdapter,
): Promise<MouthObservation> {
  // The score limit is 0 here, while the people scan asks for 0.6, so faint faces count towards
  // the background too.
  const { faces, prominent } = await listFaces(frame, adapter, 0);
  const [main] = faces;
  // A face can be found and still give no reading. Then `faceDetected` is true, `mouthReadable` is
  // false and both mouth measures are null.
  const reading = main ? await adapter.read(faceCrop(frame, main).picture) : null;
  const jawOpenScore = reading?.jawOpen ?? null;
  const lipApertureRatio = reading?.lipApertureRatio ?? null;
  // Five faces with two prominent ones leave three in the background. `faceHeight` and `yaw` are
  // left out altogether when there is no face, since spreading undefined adds no fields; a face
  // without a reading has a `yaw` of null.
  return {
    timeSec,
    faceDetected: main !== undefined,
    mouthReadable: reading !== null,
    jawOpenScore,
    lipApertureRatio,
    visiblyOpen: isMouthVisiblyOpen({ jawOpenScore, lipApertureRatio }),
    prominentFaceCount: prominent,
    backgroundFaceCount: faces.length - prominent,
    ...(main && { faceHeight: main.height / frame.height, yaw: reading?.yaw ?? null }),
  };
}
