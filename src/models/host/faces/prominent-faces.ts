import type { Picture } from "../../runtime/picture-size.ts";
import type { FaceAdapter, FaceBox } from "./face-adapter.ts";

export type ListedFace = FaceBox & { area: number };

const LEAST_AREA = 0.0015;
const SHARE_OF_LARGEST = 0.3;

/** The faces of a frame, the largest first, and how many of them stand out. */
export async function listFaces(frame: Picture, adapter: FaceAdapter, minScore: number) {
  const frameArea = Math.max(1, frame.width * frame.height);
  const faces: ListedFace[] = (await adapter.editorial(frame))
    .filter(({ width, height, score }) => width > 0 && height > 0 && score >= minScore)
    .map((face) => ({ ...face, area: (face.width * face.height) / frameArea }))
    .sort((a, b) => b.area - a.area);
  return { faces, prominent: prominentAmong(faces.map(({ area }) => area)) };
}

/** How many areas, given from the largest on, are those of people in front. */
export function prominentAmong(areas: readonly number[]): number {
  const floor = Math.max(LEAST_AREA, SHARE_OF_LARGEST * (areas[0] ?? 0));
  return areas.filter((area) => area >= floor).length;
}
