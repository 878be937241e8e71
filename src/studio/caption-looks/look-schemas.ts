/*
 * Builds the JSON schemas that describe a caption look and the parts it is made of. Small schemas
 * for fills, strokes, shadows and the like go into one schema per layer, and the layers go into
 * two objects at the end: one for captions, with speakers, and one for texts on the canvas,
 * without. The words for each choice come from options.ts, the same lists from which looks.ts
 * derives its types, but the ranges stand only here. Constants are built from those above them, so
 * their order matters.
 */
import { arr, bool, enumOf, int, num, obj, orNull, str } from "../tool-schemas/builders.ts";
import { CAPTION_LOOK_IDS, NON_DIALOGUE_CAPTION_LOOK_IDS } from "./look-ids.ts";
import {
  CAPTION_ACTIVE_WORD,
  CAPTION_ALIGNS,
  CAPTION_EMPHASIS_TIMINGS,
  CAPTION_EMPHASIS_TREATMENTS,
  CAPTION_ENTERS,
  CAPTION_EXITS,
  CAPTION_REVEALS,
  CAPTION_SPEAKER_BADGES,
  CAPTION_SURFACE_MATERIALS,
  CAPTION_SURFACE_SHAPES,
  CAPTION_TEXT_CASES,
} from "./options.ts";

// A look as agents send it: they leave out what they don't change.

const COLOR = "Hex or rgba() colour.";
const WEIGHT = "Font weight, 100–900.";

/**
 * Both keys are named as needed: a position without a colour, or the reverse, describes no stop.
 */
export const CAPTION_GRADIENT_STOP = obj(
  { at: num("Position of the stop, 0–1.", { min: 0, max: 1 }), color: str(COLOR) },
  ["at", "color"],
);

/**
 * Three alternatives told apart by `type`, matching the Fill type in looks.ts. A gradient needs
 * two to eight stops, while "none" carries nothing else. It is a bare anyOf because no single
 * object fits all three.
 */
export const CAPTION_FILL = {
  anyOf: [
    obj({ type: enumOf(["solid"]), color: str() }, ["type", "color"]),
    obj(
      {
        type: enumOf(["gradient"]),
        stops: arr(CAPTION_GRADIENT_STOP, { minItems: 2, maxItems: 8 }),
      },
      ["type", "stops"],
    ),
    obj({ type: enumOf(["none"]) }, ["type"]),
  ],
};

/**
 * The width is in em, so it grows with the letters: 0.05 at a font size of 100 is 5 pixels.
 */
export const CAPTION_STROKE = obj({
  color: str(COLOR),
  width: num("Stroke width in em, 0–0.5.", { min: 0, max: 0.5 }),
  outside: bool("true draws the stroke under the fill, as a clean outer outline."),
});

/**
 * Negative offsets go left and up. Serves both the letters, with up to four shadows, and the
 * plate, with one or null.
 */
export const CAPTION_SHADOW = obj({
  color: str(COLOR),
  x: num("Offset to the right in em, −2 to 2.", { min: -2, max: 2 }),
  y: num("Offset downward in em, −2 to 2.", { min: -2, max: 2 }),
  blur: num("Blur in em, 0–4; 0 makes a hard shadow.", { min: 0, max: 4 }),
});

export const CAPTION_EXTRUDE = obj({
  depth: num("Depth of the 3D extrusion in em, 0–0.5.", { min: 0, max: 0.5 }),
  color: str(COLOR),
  angle: num("Direction of the extrusion in degrees, 0–360.", { min: 0, max: 360 }),
});

export const CAPTION_BORDER = obj({
  color: str(),
  width: num("Border width in em, 0–0.5.", { min: 0, max: 0.5 }),
});

/**
 * An agent may send just one of these. When surfaceOf in looks.ts gets { blurScale: 12 }, it keeps
 * the tint, edgeLight and saturate of its base.
 */
export const CAPTION_GLASS = obj({
  blurScale: num("Strength of the blur of the picture behind the plate, 2–32.", {
    min: 2,
    max: 32,
  }),
  tint: str("Tint colour of the glass."),
  edgeLight: num("Brightness of the specular border, 0–1.", { min: 0, max: 1 }),
  saturate: num("Saturation multiplier of the picture behind the plate, 0–4.", {
    min: 0,
    max: 4,
  }),
});

/**
 * A row has a `scale` in place of the text layer's `size`, and no tracking, line height, shadows
 * or extrusion of its own. Keep the keys in step with StackRow in looks.ts.
 */
const CAPTION_STACK_ROW = obj({
  scale: num("Size multiplier of the row, 0.4–2.5.", { min: 0.4, max: 2.5 }),
  font: str("Optional font id of the row."),
  fill: CAPTION_FILL,
  strokes: arr(CAPTION_STROKE, { maxItems: 4 }),
  plate: orNull(str()),
  plateText: orNull(str()),
  tilt: num("Tilt of the row in degrees, −30 to 30.", { min: -30, max: 30 }),
  italic: bool(),
  weight: int(WEIGHT, 100),
  case: enumOf(CAPTION_TEXT_CASES),
});

/**
 * Only the rows are needed. A negative rowGap, down to −0.3 em, draws the rows closer together.
 */
export const CAPTION_STACK = obj(
  {
    rows: arr(CAPTION_STACK_ROW, { minItems: 1, maxItems: 6 }),
    stagger: num("Horizontal offset in em that alternates from row to row, −2 to 2.", {
      min: -2,
      max: 2,
    }),
    rowGap: num("Extra gap between the rows in em, −0.3 to 2.", { min: -0.3, max: 2 }),
  },
  ["rows"],
);

/**
 * The size refers to a short edge of 1080 pixels, so 54 is a twentieth of that edge. Null takes
 * the extrusion away, which differs from leaving the key out.
 */
const CAPTION_LOOK_TEXT = obj({
  font: str(
    'Font id: "google:<Family>", "web:<id>", "local:<family>", "user:<id>", "sans", "serif" or "mono".',
  ),
  weight: int(WEIGHT, 100),
  italic: bool(),
  case: enumOf(CAPTION_TEXT_CASES),
  size: num("Font size in pixels on a 1080-pixel short edge.", { min: 12, max: 400 }),
  tracking: num("Letter spacing in em.", { min: -0.2, max: 0.5 }),
  lineHeight: num("Line height as a multiple of the font size.", { min: 0.7, max: 3 }),
  tilt: num("Tilt of the text in degrees.", { min: -30, max: 30 }),
  fill: CAPTION_FILL,
  strokes: arr(CAPTION_STROKE, { maxItems: 4 }),
  shadows: arr(CAPTION_SHADOW, { maxItems: 4 }),
  extrude: orNull(CAPTION_EXTRUDE),
});

/**
 * The undefined in `opacity` holds the place of the description so that the range can follow it.
 * Edge and grain matter to some materials only, yet are accepted beside any of them.
 */
const CAPTION_LOOK_SURFACE = obj({
  shape: enumOf(CAPTION_SURFACE_SHAPES),
  material: enumOf(CAPTION_SURFACE_MATERIALS),
  color: str(),
  opacity: num(undefined, { min: 0, max: 1 }),
  radius: num("Corner radius in em.", { min: 0, max: 2 }),
  padX: num("Horizontal padding in em.", { min: 0, max: 3 }),
  padY: num("Vertical padding in em.", { min: 0, max: 3 }),
  tilt: num("Tilt of the plate in degrees.", { min: -30, max: 30 }),
  edge: num("Width of a paper plate's torn edge or of a sticker's rim.", { min: 0, max: 1 }),
  grain: num("Grain of a paper or tape plate.", { min: 0, max: 1 }),
  border: orNull(CAPTION_BORDER),
  shadow: orNull(CAPTION_SHADOW),
  glass: CAPTION_GLASS,
});

/**
 * The `textColor` may be null, as it is in the base of looks.ts, whereas `color` must be a string
 * when sent.
 */
const CAPTION_LOOK_EMPHASIS = obj({
  treatment: enumOf(CAPTION_EMPHASIS_TREATMENTS),
  color: str(),
  textColor: orNull(str()),
  timing: enumOf(CAPTION_EMPHASIS_TIMINGS),
  roughness: num("Wobble of a highlighter or marker edge.", { min: 0, max: 0.5 }),
});

/**
 * The enter keys and `reveal` concern how the caption appears, the active ones the word being
 * spoken. Only the entrance has a duration.
 */
const CAPTION_LOOK_MOTION = obj({
  enter: enumOf(CAPTION_ENTERS),
  enterDur: num("Entrance duration in seconds.", { min: 0, max: 3 }),
  exit: enumOf(CAPTION_EXITS),
  reveal: enumOf(CAPTION_REVEALS),
  active: enumOf(CAPTION_ACTIVE_WORD),
  activeColor: str(),
  activeTextColor: orNull(str()),
});

/**
 * Position and width are fractions of the canvas, not em: on one of 1080 × 1920, y 0.9 puts the
 * baseline at 1728 and width 0.5 allows 540 pixels. Null for `stack` means no stacked rows.
 */
const CAPTION_LOOK_LAYOUT = obj({
  x: num("Horizontal anchor, from the left edge of the canvas.", { min: 0, max: 1 }),
  y: num("Vertical anchor (the baseline), from the top edge of the canvas.", { min: 0, max: 1 }),
  width: num("Greatest caption width as a fraction of the canvas width.", { min: 0.1, max: 1 }),
  align: enumOf(CAPTION_ALIGNS),
  maxLines: int("Most lines per cue, 1–6.", 1),
  stack: orNull(CAPTION_STACK),
  sub: obj({
    scale: num("Size relative to the main line, 0.3–1.5.", { min: 0.3, max: 1.5 }),
    color: orNull(str()),
    gap: num("Gap above the line in em, 0–2.", { min: 0, max: 2 }),
  }),
});

/**
 * What one speaker changes in the look. The keys are flat, such as `strokeColor` and
 * `surfaceColor`, instead of repeating the layers.
 */
const CAPTION_SPEAKER_SLOT = obj({
  label: str("Default short badge label (such as A, B or Host)."),
  accent: str("Accent colour of the badge or bar."),
  badgeText: str("Text colour inside pill and tag badges."),
  fill: CAPTION_FILL,
  strokeColor: str("Colour of the speaker's main text stroke."),
  surfaceColor: str("The speaker's plate colour."),
  borderColor: str("The speaker's plate border colour."),
  emphasisColor: str("The speaker's emphasis colour."),
  emphasisTextColor: orNull(str()),
  activeColor: str("The speaker's colour of the word being spoken."),
  activeTextColor: orNull(str()),
  align: enumOf(CAPTION_ALIGNS),
  tilt: num("The speaker's cue tilt in degrees.", { min: -30, max: 30 }),
});

/**
 * At least one slot is needed, as speakers beyond the last slot start over: with two slots the
 * third speaker takes the first one.
 */
export const CAPTION_SPEAKERS = obj(
  {
    badge: enumOf(CAPTION_SPEAKER_BADGES, `Badge style: ${CAPTION_SPEAKER_BADGES.join(" | ")}.`),
    showLabel: bool("Show the speaker's name, or the slot's label, on the badge."),
    slots: arr(CAPTION_SPEAKER_SLOT, {
      minItems: 1,
      maxItems: 8,
      description:
        "Styles per speaker, in the order in which the speakers first appear in the transcript; with more speakers than slots they repeat from the first.",
    }),
  },
  ["slots"],
);

/**
 * Stands apart from the look objects below, since it names a speaker of one transcript. The id is
 * a string even when it consists of digits.
 */
export const CAPTION_SPEAKER_NAME = obj(
  {
    speaker: str('Speaker id from the transcript, such as "0" or "1".'),
    name: str("Name shown on that speaker's caption badge."),
  },
  ["speaker", "name"],
);

/**
 * Shared by both look objects, so that a change to a layer reaches captions and canvas texts
 * alike. The keys have to be those of the layers in CaptionLook.
 */
const LAYERS = {
  text: CAPTION_LOOK_TEXT,
  surface: CAPTION_LOOK_SURFACE,
  emphasis: CAPTION_LOOK_EMPHASIS,
  motion: CAPTION_LOOK_MOTION,
  layout: CAPTION_LOOK_LAYOUT,
};

/**
 * The id is free text and not an enum, because an agent may label a look of its own. Each built-in
 * look is tested against this schema, so a range narrowed above must still admit their values.
 */
export const CAPTION_LOOK_OBJECT = obj({
  id: str(`Optional look label or built-in look id: ${CAPTION_LOOK_IDS.join(" | ")}.`),
  ...LAYERS,
  speakers: orNull(CAPTION_SPEAKERS),
});

/** A text on the canvas has no speakers. */
export const DISPLAY_TEXT_LOOK_OBJECT = obj({
  id: str(
    `Optional look label or built-in non-dialogue look id: ${NON_DIALOGUE_CAPTION_LOOK_IDS.join(" | ")}.`,
  ),
  ...LAYERS,
});
