/*
 * Builds the JSON Schema pieces that tool definitions take in by reference, so that a range, a box
 * or a job placement is described to agents in one wording. The pieces are plain values made once
 * when the module loads, except EDGE_FRAME, which builds a new object per call around the sentence
 * it is given. Tools embed the same object instances, so changing a piece in place would change it
 * for each tool that holds it.
 */
import {
  COMPONENT_PROPERTY_MAX_FIELDS,
  COMPONENT_PROPERTY_MAX_ROWS,
  COMPONENT_PROPERTY_MAX_TEXT,
  COMPONENT_ROW_FIELDS,
} from "../component-properties.ts";
import { arr, bool, enumOf, FRAME, int, num, obj, type Schema, say, str } from "./builders.ts";
import { CLIP_ROLES } from "./choices.ts";

/** Goes with every tool that starts a generation job. */
export const JOB_RUNS = say(
  "The job runs on its own and its result lands in the project media: keep working, and wait on the job's id with wait_jobs before you depend on it.",
  "Repeating the call returns the same job, charged once.",
);

/**
 * Stays optional because a repeated call already returns the same job; a new key is what asks for
 * another take.
 */
export const IDEMPOTENCY_KEY = str(
  "Optional. The same key returns the same job; a new key makes an explicit second take.",
);

/**
 * [30, 90) covers 60 frames, 30 to 89, so a following [90, 120) neither overlaps nor leaves a gap.
 */
export const FRAMES_RANGE = arr(int(), {
  minItems: 2,
  maxItems: 2,
  description: "Half-open [startFrame, endFrame) range in timeline frames.",
});

/**
 * Takes fractions, unlike the frame range: [1.5, 4] spans 2.5 seconds.
 */
export const SOURCE_RANGE = arr(num(undefined, { min: 0 }), {
  minItems: 2,
  maxItems: 2,
  description: "Source seconds [inSec, outSec].",
});

/**
 * A single id is accepted too, where the two ranges above need exactly two numbers.
 */
export const WORD_SPAN = arr(str(), {
  minItems: 1,
  maxItems: 2,
  description:
    "[firstWordId, lastWordId] from get_transcript words: the clip plays exactly the source span that those words cover, and the asset is inferred from the ids.",
});

/** One value for all three channels, or one for each. */
export const COLOR_TRIPLE = { anyOf: [num(), arr(num(), { minItems: 3, maxItems: 3 })] };

/**
 * Shared by both exports below; the text variant gets its length limit by spreading str() and
 * adding maxLength to the copy.
 */
const SCALARS = [{ ...str(), maxLength: COMPONENT_PROPERTY_MAX_TEXT }, num(), bool()];
export const PROPERTY_SCALAR = { anyOf: SCALARS };

/**
 * Gives each allowed field the same scalar schema, so a row cannot hold rows; no field is marked
 * required, so a row may carry just some of them.
 */
const PROPERTY_ROW = {
  ...obj(Object.fromEntries(COMPONENT_ROW_FIELDS.map((field) => [field, PROPERTY_SCALAR]))),
  maxProperties: COMPONENT_PROPERTY_MAX_FIELDS,
};
/**
 * Copies SCALARS into a new array, so the row variant stays out of PROPERTY_SCALAR.
 */
export const PROPERTY_VALUE = {
  anyOf: [...SCALARS, arr(PROPERTY_ROW, { maxItems: COMPONENT_PROPERTY_MAX_ROWS })],
  description:
    "A scalar colour, number, boolean, select or text; kit rows as an array of flat row objects that match the component's declared schema.",
};

/**
 * An x of -0.2 with w 0.5 hangs partly off the left side and ends at 0.3.
 */
export const BOX = obj(
  {
    x: num("Left edge in canvas units (0–1; may lie outside for off-canvas)."),
    y: num("Top edge in canvas units."),
    w: num("Width in canvas units, above 0."),
    h: num("Height in canvas units, above 0."),
  },
  ["x", "y", "w", "h"],
);

const SHARE = { min: 0, max: 1 };

/**
 * Measured on the source, not the canvas: x 0.25 with w 0.5 takes the middle half.
 */
export const SOURCE_RECT = obj(
  {
    x: num("Left edge as a fraction of the source picture.", SHARE),
    y: num("Top edge as a fraction of the source picture.", SHARE),
    w: num("Width as a fraction of the source picture, above 0.", SHARE),
    h: num("Height as a fraction of the source picture, above 0.", SHARE),
  },
  ["x", "y", "w", "h"],
);

/**
 * One flat object serves four kinds, so only kind can be required; the prefix in a description
 * names the kind that the field belongs to.
 */
export const FRAMING_PRESET = obj(
  {
    kind: enumOf(["full", "zoom", "corner", "half"]),
    scale: num("zoom: how far the picture is pushed in.", { min: 1, max: 4 }),
    anchorX: num("zoom: the point of the source that stays put, from the left.", SHARE),
    anchorY: num("zoom: the point of the source that stays put, from the top.", SHARE),
    position: enumOf(
      ["top-left", "top-right", "bottom-left", "bottom-right"],
      "corner: which corner.",
    ),
    width: num("corner: window width as a fraction of the canvas width, default 0.35.", {
      min: 0.05,
      max: 0.9,
    }),
    side: enumOf(["left", "right", "top", "bottom"], "half: which part of the canvas."),
    size: num("half: share of the canvas, default 0.5.", { min: 0.3, max: 0.7 }),
    focus: num(
      "half: which part of the source shows; 0 keeps the edge nearest the canvas edge; default 0.5.",
      SHARE,
    ),
  },
  ["kind"],
);

export const PIP = obj(
  {
    layout: enumOf(["inset", "presenter", "split", "split-bottom", "dim", "backdrop", "none"]),
    position: enumOf(
      ["bottom-right", "bottom-left", "top-right", "top-left"],
      "Corner of the window (inset, presenter).",
    ),
    size: enumOf(["small", "medium", "large"], "Window size (inset, presenter)."),
  },
  ["layout"],
);

export const FADES = obj({
  in: int("Fade-in length of the clip's sound, in frames."),
  out: int("Fade-out length of the clip's sound, in frames."),
});

/**
 * Only startFrame is required; a durationFrames that is given must be at least 1.
 */
export const JOB_PLACE = obj(
  {
    role: enumOf(CLIP_ROLES),
    startFrame: FRAME("Start"),
    durationFrames: int("Default: the whole result.", 1),
    trackId: str(),
  },
  ["startFrame"],
  "In the desktop studio: places the result like one add_clips clip when the job finishes. Leave it out, and the result only lands in the project media.",
);

/** The opening or closing picture of a generated take; `edge` says which. */
export const EDGE_FRAME = (edge: string): Schema =>
  obj(
    {
      frame: int(
        "A timeline frame: the composed picture there as the viewer shows it, captions and graphics on screen included.",
      ),
      assetId: str(
        "With sourceSec: the clean picture of a project video at that source second. Alone: an image asset.",
      ),
      sourceSec: num("Source seconds in assetId.", { min: 0 }),
      image: str("An image address, or in the desktop application a file path."),
    },
    [],
    `${edge} Give exactly one of frame, assetId (+sourceSec) or image.`,
  );

export const PLACEMENT_PCT = obj({ xPct: num(), yPct: num(), widthPct: num(), heightPct: num() }, [
  "xPct",
  "yPct",
  "widthPct",
  "heightPct",
]);
