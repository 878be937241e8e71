/*
 * Defines what a complete caption look consists of, and fills partial layers up to complete ones.
 * Each layer has a type, a base with its defaults and a function that lays the given values over
 * that base. The result has every field, so code that reads a look needs no defaults of its own.
 * The option lists are imported as types only, since just their literal words are used here.
 */
import type {
  CAPTION_ACTIVE_WORD,
  CAPTION_ALIGNS,
  CAPTION_EMPHASIS_TIMINGS,
  CAPTION_EMPHASIS_TREATMENTS,
  CAPTION_ENTERS,
  CAPTION_EXITS,
  CAPTION_REVEALS,
  CAPTION_SURFACE_MATERIALS,
  CAPTION_SURFACE_SHAPES,
  CAPTION_TEXT_CASES,
} from "./options.ts";

// Lengths are in em, angles in degrees, font sizes in pixels on a canvas whose short edge has 1080.

type OneOf<List extends readonly unknown[]> = List[number];
/**
 * Check `type` first: only "solid" has a color and only "gradient" has stops.
 */
type Fill =
  | { type: "solid"; color: string }
  | { type: "gradient"; stops: { at: number; color: string }[] }
  | { type: "none" };
type Stroke = { color: string; width: number; outside: boolean };
type Shadow = { color: string; x: number; y: number; blur: number };

type TextLayer = {
  font: string;
  weight: number;
  italic: boolean;
  case: OneOf<typeof CAPTION_TEXT_CASES>;
  size: number;
  tracking: number;
  lineHeight: number;
  tilt: number;
  fill: Fill;
  /** From the outermost to the innermost. */
  strokes: Stroke[];
  shadows: Shadow[];
  extrude: { depth: number; color: string; angle: number } | null;
};

/**
 * Edge and grain are numbers whatever the material, and the glass values are present even on a
 * plate that isn't glass.
 */
type SurfaceLayer = {
  shape: OneOf<typeof CAPTION_SURFACE_SHAPES>;
  material: OneOf<typeof CAPTION_SURFACE_MATERIALS>;
  color: string;
  opacity: number;
  radius: number;
  padX: number;
  padY: number;
  tilt: number;
  edge: number;
  grain: number;
  border: { color: string; width: number } | null;
  shadow: Shadow | null;
  glass: { blurScale: number; tint: string; edgeLight: number; saturate: number };
};

type EmphasisLayer = {
  treatment: OneOf<typeof CAPTION_EMPHASIS_TREATMENTS>;
  color: string;
  textColor: string | null;
  timing: OneOf<typeof CAPTION_EMPHASIS_TIMINGS>;
  roughness: number;
};

type MotionLayer = {
  enter: OneOf<typeof CAPTION_ENTERS>;
  enterDur: number;
  exit: OneOf<typeof CAPTION_EXITS>;
  reveal: OneOf<typeof CAPTION_REVEALS>;
  /** What happens to the word being spoken. */
  active: OneOf<typeof CAPTION_ACTIVE_WORD>;
  activeColor: string;
  activeTextColor: string | null;
};

/**
 * A row gives only what differs. The omitted fields can't be set per row, and `scale` stands in
 * for the size.
 */
type StackRow = Partial<
  Omit<TextLayer, "size" | "tracking" | "lineHeight" | "shadows" | "extrude">
> & { scale?: number; plate?: string | null; plateText?: string | null };

type LayoutLayer = {
  x: number;
  y: number;
  width: number;
  align: OneOf<typeof CAPTION_ALIGNS>;
  maxLines: number;
  stack: { rows: StackRow[]; stagger: number; rowGap: number } | null;
  /** The translation line. */
  sub: { scale: number; color: string | null; gap: number };
};

export type CaptionLook = {
  id: string;
  text: TextLayer;
  surface: SurfaceLayer;
  emphasis: EmphasisLayer;
  motion: MotionLayer;
  layout: LayoutLayer;
};

export const solid = (color: string): Fill => ({ type: "solid", color });

/** Only the strokes of the letters show. */
export const NO_FILL: Fill = { type: "none" };

/**
 * Font and size have no default, so each look must name them.
 */
const TEXT_BASE: Omit<TextLayer, "font" | "size"> = {
  weight: 400,
  italic: false,
  case: "as-is",
  tracking: 0,
  lineHeight: 1.15,
  tilt: 0,
  fill: solid("#FFFFFF"),
  strokes: [],
  shadows: [],
  extrude: null,
};

/**
 * With the shape "none" a look has no plate by default. The other values are there for a look that
 * sets little more than a shape.
 */
const SURFACE_BASE: SurfaceLayer = {
  shape: "none",
  material: "solid",
  color: "#000000",
  opacity: 1,
  radius: 0.3,
  padX: 0.5,
  padY: 0.25,
  tilt: 0,
  edge: 0.14,
  grain: 0,
  border: null,
  shadow: null,
  glass: { blurScale: 8, tint: "rgba(255,255,255,0.12)", edgeLight: 0.45, saturate: 1.4 },
};

const EMPHASIS_BASE: EmphasisLayer = {
  treatment: "none",
  color: "#FFE34D",
  textColor: null,
  timing: "word",
  roughness: 0.07,
};

const MOTION_BASE: MotionLayer = {
  enter: "cut",
  enterDur: 0.25,
  exit: "cut",
  reveal: "cue",
  active: "none",
  activeColor: "#FFE08A",
  activeTextColor: null,
};

const LAYOUT_BASE: LayoutLayer = {
  x: 0.5,
  y: 0.9,
  width: 0.84,
  align: "center",
  maxLines: 2,
  stack: null,
  sub: { scale: 0.6, color: null, gap: 0.25 },
};

/** What a look gives of a layer replaces the base field by field. */
export type Given = {
  /**
   * The Pick makes font and size mandatory again after the Partial, which matches their absence
   * from TEXT_BASE.
   */
  text: Partial<TextLayer> & Pick<TextLayer, "font" | "size">;
  surface?: Partial<Omit<SurfaceLayer, "glass">> & { glass?: Partial<SurfaceLayer["glass"]> };
  emphasis?: Partial<EmphasisLayer>;
  motion?: Partial<MotionLayer>;
  layout?: Partial<Omit<LayoutLayer, "sub">> & { sub?: Partial<LayoutLayer["sub"]> };
};

/**
 * A given list replaces the base list whole. Fields not given share the base's own arrays and fill
 * object, so the result must not be changed in place.
 */
export const textOf = (given: Given["text"]): TextLayer => ({ ...TEXT_BASE, ...given });

/**
 * Glass has to come after `...given`, or a glass of { blurScale: 12 } would replace the whole base
 * glass and lose its tint, edgeLight and saturate.
 */
export const surfaceOf = (given: Given["surface"] = {}): SurfaceLayer => ({
  ...SURFACE_BASE,
  ...given,
  glass: { ...SURFACE_BASE.glass, ...given.glass },
});

export const emphasisOf = (given: Given["emphasis"] = {}): EmphasisLayer => ({
  ...EMPHASIS_BASE,
  ...given,
});

export const motionOf = (given: Given["motion"] = {}): MotionLayer => ({
  ...MOTION_BASE,
  ...given,
});

/**
 * Merges the translation line by itself, as surfaceOf does the glass: { scale: 0.8 } keeps the gap
 * of 0.25. A given stack is taken whole.
 */
export const layoutOf = (given: Given["layout"] = {}): LayoutLayer => ({
  ...LAYOUT_BASE,
  ...given,
  sub: { ...LAYOUT_BASE.sub, ...given.sub },
});
