import { roundedTo } from "../rounded.ts";

export { resizeRgb } from "../resample.ts";

export const PORTRAIT_KEYS = ["blur", "smooth", "blemish"] as const;
/** Shares above 0, at most 1. */
export type PortraitLook = { [key in (typeof PORTRAIT_KEYS)[number]]?: number };

/** The side of the map of a frame's parts. */
export const PORTRAIT_PARTS_SIZE = 256;
/** The longer side of the frames that are read. */
export const PORTRAIT_FRAME_LONG = 1280;

/** The places of a face that the effects know, with their points in the face's mesh. */
export const PORTRAIT_POINTS = {
  eyeAOuter: 33,
  eyeAInner: 133,
  eyeAUpper: 159,
  eyeALower: 145,
  eyeBOuter: 263,
  eyeBInner: 362,
  eyeBUpper: 386,
  eyeBLower: 374,
  browAOuter: 70,
  browAMid: 105,
  browAInner: 107,
  browBOuter: 300,
  browBMid: 334,
  browBInner: 336,
  noseTip: 1,
  noseBase: 2,
  nostrilA: 98,
  nostrilB: 327,
  mouthA: 61,
  mouthB: 291,
  lipTop: 0,
  lipBottom: 17,
  forehead: 10,
  chin: 152,
  cheekA: 234,
  cheekB: 454,
  jawA: 172,
  jawB: 397,
} as const;
export type PortraitPoint = keyof typeof PORTRAIT_POINTS;
export const PORTRAIT_POINT_NAMES = Object.keys(PORTRAIT_POINTS) as PortraitPoint[];
export const PORTRAIT_MESH_INDEX: readonly number[] = Object.values(PORTRAIT_POINTS);

/** `x` and `y` of each of `PORTRAIT_POINTS`, as shares of the picture's sides. */
export type PortraitFace = { points: Float32Array };

/** What the effects have to know of a frame. */
export type PortraitReading = {
  /** From 0, far away, to 255. */
  depth: Uint8Array;
  depthWidth: number;
  depthHeight: number;
  /** For each cell of a square, the shares of hair, the face's skin, the body's, and any person. */
  parts: Uint8Array;
  /** The depth that stays sharp. */
  focus: number;
  face: PortraitFace | null;
};

const PLACE = Object.fromEntries(PORTRAIT_POINT_NAMES.map((name, at) => [name, at * 2]));

export function facePoint({ points }: PortraitFace, name: PortraitPoint) {
  const at = PLACE[name] as number;
  return { x: points[at] as number, y: points[at + 1] as number };
}

const hundredths = roundedTo(2);

/** The effects that are on in what may be a look; null where there are none. */
export function normalizePortrait(value: unknown): PortraitLook | null {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return null;
  const look: PortraitLook = {};
  for (const key of PORTRAIT_KEYS) {
    const share: unknown = (value as Record<string, unknown>)[key];
    if (typeof share !== "number" || !(share >= 0 && share <= 1)) continue;
    if (hundredths(share) > 0) look[key] = hundredths(share);
  }
  return Object.keys(look).length > 0 ? look : null;
}

/** Whether it has to be known where the face is. */
export const portraitWantsFace = ({ smooth, blemish }: PortraitLook) => Boolean(smooth || blemish);

const WORDS = { blur: "background blur", smooth: "skin smoothing", blemish: "blemish removal" };

export function describePortrait(look: PortraitLook): string {
  const isOn = PORTRAIT_KEYS.filter((key) => look[key]);
  return isOn.map((key) => `${WORDS[key]} ${look[key]}`).join(", ");
}
