/*
 * Lists the prominent faces in a film's frames at given times, with their place, mouth and look.
 * `readFrames` fetches the pictures and `facesFrame` turns each into an entry, its boxes given as
 * fractions of the picture so that they don't depend on the size it was read at. `lookOf` adds a
 * coarse grid of colours around the head.
 */
import type { PeopleFace, PeopleFrame } from "../../../core/answers/scans.ts";
import type { PixelBox } from "../../runtime/faces/detections.ts";
import { readFrames } from "../../runtime/films/read-frames.ts";
import { cropScale, type Picture } from "../../runtime/picture-size.ts";
import { type FaceAdapter, faceCrop, models } from "./face-adapter.ts";
import { listFaces } from "./prominent-faces.ts";
import type { FaceTools } from "./scan-mouths.ts";

export const PEOPLE_FACE_LONG_EDGE = 1280;
const PEOPLE_FACE_MIN_SCORE = 0.6;
const MOST_FACES = 4;
const [LOOK_COLUMNS, LOOK_ROWS] = [4, 6];

/** Says for each time who stands out in the picture, and what they look like. */
export async function scanPeople(
  tools: FaceTools,
  path: string,
  times: readonly number[],
  signal: AbortSignal,
): Promise<PeopleFrame[] | null> {
  const adapter = models(tools.faces);
  const read = (time: number, frame: Picture) => facesFrame(time, frame, adapter);
  return readFrames(tools, path, times, PEOPLE_FACE_LONG_EDGE, read, signal);
}

async function facesFrame(t: number, frame: Picture, adapter: FaceAdapter): Promise<PeopleFrame> {
  const { faces, prominent } = await listFaces(frame, adapter, PEOPLE_FACE_MIN_SCORE);
  // This counts on `listFaces` putting the prominent faces first. With six faces and five
  // prominent ones, the first four are kept.
  const kept = faces.slice(0, Math.min(prominent, MOST_FACES));
  const found: PeopleFace[] = [];
  for (const face of kept) {
    // The mouth is read only when several faces are kept; a lone face gets a `mouth` of null and
    // saves the model run. The value is the lip gap where there is one and otherwise the jaw
    // score, which is another measure.
    const reading = kept.length > 1 ? await adapter.read(faceCrop(frame, face).picture) : null;
    found.push({
      x: face.originX / frame.width,
      y: face.originY / frame.height,
      w: face.width / frame.width,
      h: face.height / frame.height,
      mouth: reading?.lipGapToFaceHeight ?? reading?.jawOpen ?? null,
      look: lookOf(frame, face),
    });
  }
  return { t, faces: found };
}

/** The colours of a person's head and of what lies below it. */
function lookOf(frame: Picture, { originX, originY, width, height }: PixelBox): number[] {
  // The box grows around the face and is then held inside the picture. A face of 100 by 100 at
  // (200, 150) gives a box from (175, 110) that is 150 wide and 260 high, so most of it lies below
  // the chin.
  const x = Math.max(0, originX - 0.25 * width);
  const y = Math.max(0, originY - 0.4 * height);
  const w = Math.min(frame.width - x, 1.5 * width);
  const h = Math.min(frame.height - y, 2.6 * height);
  const { data } = cropScale(frame, x, y, w, h, LOOK_COLUMNS, LOOK_ROWS);
  // Every fourth byte is alpha and is dropped: 4 by 6 cells of 4 bytes are 96 bytes, which leave
  // 72 numbers.
  return [...data].filter((_, at) => at % 4 !== 3);
}
