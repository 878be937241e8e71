import { BLENDSHAPE_NAMES } from "../../runtime/faces/blendshapes.ts";
import { readFrames } from "../../runtime/films/read-frames.ts";
import { readStill } from "../../runtime/films/still-picture.ts";
import type { Picture } from "../../runtime/picture-size.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { faceCrop, models, readingOf } from "./face-adapter.ts";
import { occupancy } from "./occupancy.ts";
import type { FaceTools } from "./scan-mouths.ts";
import { PEOPLE_FACE_LONG_EDGE } from "./scan-people.ts";

type Box = { x: number; y: number; w: number; h: number };
type Expression = keyof typeof EXPRESSIONS;
/** Places are shares of the frame's sides; what the face's points don't tell is null. */
export type FaceRecord = Box & {
  score: number;
  /** How far the lips are apart, in heights of the face. */
  mouth: number | null;
  yaw: number | null;
} & Record<Expression, number | null>;
export type FaceSample = {
  t: number;
  /** Where the largest face is. */
  face: Box | null;
  /** 1 for each cell of the frame whose middle a person covers, row by row. */
  occ: Uint8Array;
  /** The largest comes first. */
  faces: FaceRecord[];
};

const MOST_FACES = 6;
const EXPRESSIONS = {
  smile: ["mouthSmileLeft", "mouthSmileRight"],
  eyesClosed: ["eyeBlinkLeft", "eyeBlinkRight"],
  browsUp: ["browInnerUp"],
  jawOpen: ["jawOpen"],
} as const satisfies Record<string, readonly (typeof BLENDSHAPE_NAMES)[number][]>;

/** Says for each time, or for a picture, where faces and people are and how the faces look. */
export async function readFaces(
  tools: FaceTools,
  path: string,
  times: readonly number[],
  signal: AbortSignal,
  still = false,
): Promise<FaceSample[] | null> {
  if (still) {
    const picture = await readStill(tools.ffmpeg, tools.ffprobe, path, PEOPLE_FACE_LONG_EDGE);
    return picture && [await faceSample(tools, 0, picture)];
  }
  const read = (time: number, frame: Picture) => faceSample(tools, time, frame);
  return readFrames(tools, path, times, PEOPLE_FACE_LONG_EDGE, read, signal);
}

async function faceSample(tools: FaceTools, t: number, frame: Picture): Promise<FaceSample> {
  const adapter = models(tools.faces);
  const boxes = (await adapter.editorial(frame))
    .filter(({ width, height }) => width > 0 && height > 0)
    .sort((a, b) => b.width * b.height - a.width * a.height)
    .slice(0, MOST_FACES);
  const faces: FaceRecord[] = [];
  for (const box of boxes) {
    const mesh = await tools.faces.mesh(faceCrop(frame, box).picture);
    const reading = mesh && readingOf(mesh);
    const rounded = (value: number | null | undefined) =>
      value == null ? null : thousandths(value);
    const expression = (name: Expression) => {
      if (!mesh) return null;
      const scores = EXPRESSIONS[name].map(
        (shape) => mesh.blendshapes[BLENDSHAPE_NAMES.indexOf(shape)] ?? 0,
      );
      return thousandths(scores.reduce((sum, score) => sum + score, 0) / scores.length);
    };
    faces.push({
      x: thousandths(box.originX / frame.width),
      y: thousandths(box.originY / frame.height),
      w: thousandths(box.width / frame.width),
      h: thousandths(box.height / frame.height),
      score: thousandths(box.score),
      mouth: rounded(reading?.lipGapToFaceHeight),
      yaw: rounded(reading?.yaw),
      smile: expression("smile"),
      eyesClosed: expression("eyesClosed"),
      browsUp: expression("browsUp"),
      jawOpen: expression("jawOpen"),
    });
  }
  const [largest] = faces;
  const face = largest ? { x: largest.x, y: largest.y, w: largest.w, h: largest.h } : null;
  return { t, face, occ: await occupancy(frame, adapter), faces };
}
