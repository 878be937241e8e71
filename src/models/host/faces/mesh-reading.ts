import { BLENDSHAPE_NAMES } from "../../runtime/faces/blendshapes.ts";
import type { Point } from "../../runtime/faces/crop-tensor.ts";

/** What a face's points and expression say; null where the points aren't there or lie too close. */
export type MeshReading = {
  /** How far the lips are apart, in widths of the mouth. */
  lipApertureRatio: number | null;
  /** The same in heights of the face. */
  lipGapToFaceHeight: number | null;
  jawOpen: number | null;
  /** Where the nose's tip lies between the cheeks, from −1 to 1. */
  yaw: number | null;
};

const UPPER_LIP = 13;
const LOWER_LIP = 14;
const MOUTH_CORNERS = [78, 308] as const;
const FOREHEAD = 10;
const CHIN = 152;
const NOSE = 1;
const CHEEKS = [234, 454] as const;
const LEAST_LENGTH = 0.001;

export const MESH_JAW_OPEN = BLENDSHAPE_NAMES.indexOf("jawOpen");
/** A mouth is open with a wide jaw, with lips far apart, or with some of both. */
const WIDE_JAW = 0.3;
const WIDE_LIPS = 0.13;
const SOME_JAW = 0.12;
const SOME_LIPS = 0.065;

type PointOf = (index: number) => Point | null;

/** A landmark's place in shares of the picture. */
export const landmarksOf =
  (landmarks: ArrayLike<number>): PointOf =>
  (index) => {
    const [x, y] = [landmarks[3 * index], landmarks[3 * index + 1]];
    return x === undefined || y === undefined ? null : { x, y };
  };

export function readingFromMesh(point: PointOf, jawOpen: number | null): MeshReading {
  const between = (one: number, other: number) => distance(point(one), point(other));
  const hasLips = point(UPPER_LIP) !== null && point(LOWER_LIP) !== null;
  const gap = between(UPPER_LIP, LOWER_LIP);
  const share = (part: number, whole: number) => (whole > LEAST_LENGTH ? part / whole : null);
  const [left, right] = [between(NOSE, CHEEKS[0]), between(NOSE, CHEEKS[1])];
  return {
    lipApertureRatio: hasLips ? share(gap, between(...MOUTH_CORNERS)) : null,
    lipGapToFaceHeight: hasLips ? share(gap, between(FOREHEAD, CHIN)) : null,
    jawOpen,
    yaw: share(left - right, left + right),
  };
}

function distance(one: Point | null, other: Point | null): number {
  return one && other ? Math.hypot(one.x - other.x, one.y - other.y) : 0;
}

export function isMouthVisiblyOpen(reading: {
  jawOpenScore: number | null;
  lipApertureRatio: number | null;
}): boolean {
  const known = (value: number | null) => (Number.isFinite(value) ? (value as number) : -1);
  const [jaw, lips] = [known(reading.jawOpenScore), known(reading.lipApertureRatio)];
  return jaw >= WIDE_JAW || lips >= WIDE_LIPS || (jaw >= SOME_JAW && lips >= SOME_LIPS);
}
