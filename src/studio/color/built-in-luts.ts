import { CAMERA_PROFILES } from "./camera-profiles.ts";
import { CREATIVE_LOOKS } from "./creative-looks.ts";

type BuiltInLut = { id: string; kind: "camera"; name: string } | { id: string; kind: "look" };

export const BUILTIN_LUTS: readonly BuiltInLut[] = [
  ...CAMERA_PROFILES.map(({ id, name }) => ({ id, kind: "camera" as const, name })),
  ...CREATIVE_LOOKS.map(({ id }) => ({ id, kind: "look" as const })),
];

const refsOf = (kind: BuiltInLut["kind"]) =>
  BUILTIN_LUTS.filter((lut) => lut.kind === kind).map(({ id }) => `builtin:${id}`);

/** What a clip's grade takes as its input, and what as its look. */
export const CAMERA_LUT_REFS = refsOf("camera");
export const LOOK_LUT_REFS = refsOf("look");
