/*
 * Describes to an agent the one tool that styles and edits the subtitles of a video, as plain data
 * built once when the module loads. Nested argument shapes come first as constants, and the table
 * at the end reads them while it is evaluated, so they have to stay above it. Several option lists
 * are used twice, as the enum that a validator checks and as words in a description, which keeps
 * the two in step when a list grows. Nothing here changes a caption: the schemas give form and
 * limits, and further rules stand in the descriptions.
 */
import { CAPTION_LOOK_IDS } from "../caption-looks/look-ids.ts";
import {
  CAPTION_BORDER,
  CAPTION_EXTRUDE,
  CAPTION_GLASS,
  CAPTION_GRADIENT_STOP,
  CAPTION_LOOK_OBJECT,
  CAPTION_SHADOW,
  CAPTION_SPEAKER_NAME,
  CAPTION_SPEAKERS,
  CAPTION_STACK,
  CAPTION_STROKE,
} from "../caption-looks/look-schemas.ts";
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
} from "../caption-looks/options.ts";
import { CAPTION_ANIMATION_IDS } from "../captions/caption-animations.ts";
import {
  arr,
  bool,
  currentOf,
  enumOf,
  int,
  num,
  obj,
  orNull,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";
import {
  CAPTION_CURRENT_PRESET_IDS,
  CAPTION_LOOKS,
  CAPTION_MOTIONS,
  CAPTION_PRESET_IDS,
} from "./choices.ts";

/**
 * Both keys are absent from the properties of set_captions, and obj sets additionalProperties to
 * false, so a validator refuses a call that still passes template. The sentence under the key
 * names the field to use instead. A key belongs here only as long as the schema doesn't take it.
 * The look ids are joined from the same list that fills the enum of look, so a new look shows up
 * in this advice without an edit.
 */
const CAPTION_REDIRECTS = {
  template: `HTML caption templates were retired; pass look (${CAPTION_LOOK_IDS.join(", ")}, or a five-layer look object) or flattened layer parameters instead.`,
  templateProps:
    "HTML caption templates were retired; tune captions with look or flattened layer parameters.",
};

/**
 * No field is required at the top, so clear alone is a valid call, as is color "off" with the
 * items that should lose their mark. Inside items both fields are required: { index: 3, text: "for
 * free" } finds the words by their wording within row 3, which is why the text has to be copied
 * exactly. color is a plain string because it takes keywords as well as hex colours, so the schema
 * checks its type and leaves the wording to the description.
 */
const HIGHLIGHTS = obj({
  items: arr(
    obj(
      {
        index: num("The transcript row.", { min: 0 }),
        text: str("The exact words copied from that row."),
      },
      ["index", "text"],
    ),
  ),
  color: str(
    '"style" (the default) follows the emphasis colour, a "#RRGGBB" colour fixes it, "off" clears those words.',
  ),
  treatment: enumOf(
    CAPTION_EMPHASIS_TREATMENTS,
    "Optional emphasis treatment, applied to the look along with these highlights.",
  ),
  clear: bool("Clears every highlight; with items, replaces them."),
  assetId: str("The transcript's owner, default the caption source."),
});

/**
 * One row is replaced as a whole: to fix a single word in row 5, the agent sends index 5 and the
 * full sentence with that word changed, not the word alone. int sets a minimum of 0 by default, so
 * row 0 is accepted and −1 is refused. Both fields are required, since neither means anything
 * without the other.
 */
const CORRECTION = obj(
  {
    index: int("The transcript row."),
    text: str("The complete corrected sentence."),
  },
  ["index", "text"],
);

/**
 * An item without w0 and w1 translates the whole row; with both it overrides that text for one
 * cue. Both ends count, so w0 2 and w1 5 name four words. That the two go together is said in
 * their descriptions, as the schema requires just index and text. An empty text is a meaningful
 * value here, the way to remove one translation, while clear removes them all. The empty list near
 * the end fills the place of the required fields so that the description can follow it.
 */
const TRANSLATIONS = obj(
  {
    lang: str(
      "The target language's name, which also selects the language of the second caption line.",
    ),
    assetId: str(
      "The transcribed source to write, default the story spine or the inserted clip named by clipId.",
    ),
    items: arr(
      obj(
        {
          index: int("The transcript row."),
          text: str("The translation; empty removes it."),
          w0: int(
            "With w1: the first word of one cue, for a line of that cue that overrides the row's translation.",
          ),
          w1: int("With w0: the last word of that cue."),
        },
        ["index", "text"],
      ),
    ),
    clear: bool("Removes every translation and the second line."),
  },
  [],
  "A second line per row.",
);

/**
 * Every top-level field is optional, so a call names just what it changes. Fields wrapped in
 * orNull have three states: left out, null to clear or fall back, or a value; surfaceShadow null
 * removes the shadow, while textColor refuses null. int takes a lower bound only, so the upper
 * limits of textWeight and maxLines stand in their words. preset lists current ids under enum and
 * retired ones under legacyEnum, which is no standard JSON Schema keyword, so a standard validator
 * doesn't accept an id on its account. satisfies checks the shape yet keeps the exact key in the
 * type.
 */
export const CAPTION_TOOLS = {
  set_captions: {
    description: say(
      "Drives the single canvas subtitle layer of the whole video; get_state reads all five layers of its look back (captions.look).",
      "Cues derive from the transcripts by themselves after every cut: never edit them one by one.",
      `Pick a curated built-in look (${CAPTION_LOOK_IDS.join(", ")}) or pass a theme's "caption-look.json" object in look, then tune any of the five layers (text, surface, emphasis, motion, layout) with flattened parameters.`,
      "highlights mark the named words so that the emphasis layer styles them: color, highlighter, underline, box, marker circle, solid bar or pop.",
      "relayout regenerates the cue boundaries after a canvas change; a size, font or look change lays them again by itself.",
    ),
    inputSchema: obj({
      on: bool("Turns the layer on or off."),
      look: {
        anyOf: [enumOf(CAPTION_LOOK_IDS), CAPTION_LOOK_OBJECT],
        description: `A built-in canvas look id (${CAPTION_LOOK_IDS.join(", ")}) or a five-layer look object, such as a theme's "caption-look.json".`,
      },
      font: str(
        '"sans", "serif", "mono", a web library font ("web:<library id from get_state.fonts>", or its display name), "google:<Family>", "user:<id>" (the creator\'s own) or "local:<family>", ids from search_assets kind font; "preset" restores the look\'s own font.',
      ),
      textSize: num("Main font size in pixels on a 1080-pixel short edge.", { min: 12, max: 400 }),
      textWeight: int("Font weight, 100–900.", 100),
      textItalic: bool("Italic letters."),
      textCase: enumOf(CAPTION_TEXT_CASES, "Letter casing."),
      textColor: str("Solid fill of this colour (hex or rgba())."),
      textGradient: arr(CAPTION_GRADIENT_STOP, {
        minItems: 2,
        maxItems: 8,
        description: "Linear vertical gradient fill with these stops.",
      }),
      textHollow: bool(
        "true removes the interior fill (strokes only); false restores the solid fill.",
      ),
      textStrokes: arr(CAPTION_STROKE, {
        maxItems: 4,
        description: "Outlines of the letters, from outer to inner.",
      }),
      textShadows: arr(CAPTION_SHADOW, {
        maxItems: 4,
        description: "Drop shadows of the letters; blur 0 is a hard shadow.",
      }),
      textExtrude: orNull(CAPTION_EXTRUDE, "3D extrusion of the letters; null clears it."),
      textTilt: num("Cue tilt in degrees, also without a plate.", { min: -30, max: 30 }),
      tracking: num("Letter spacing in em.", { min: -0.2, max: 0.5 }),
      lineHeight: num("Line height as a multiple of the font size.", { min: 0.7, max: 3 }),
      surface: enumOf(
        CAPTION_SURFACE_SHAPES,
        `Plate behind the text: ${CAPTION_SURFACE_SHAPES.join(" | ")}.`,
      ),
      surfaceMaterial: enumOf(
        CAPTION_SURFACE_MATERIALS,
        `Plate material: ${CAPTION_SURFACE_MATERIALS.join(" | ")}.`,
      ),
      surfaceColor: str("Plate colour."),
      surfaceOpacity: num("Plate opacity.", { min: 0, max: 1 }),
      surfaceRadius: num("Corner radius in em, not pixels (for example 0.25).", { min: 0, max: 2 }),
      surfacePadX: num("Horizontal padding in em.", { min: 0, max: 3 }),
      surfacePadY: num("Vertical padding in em.", { min: 0, max: 3 }),
      surfaceTilt: num("Plate tilt in degrees.", { min: -30, max: 30 }),
      surfaceEdge: num("Width of a paper plate's torn edge or of a sticker's rim.", {
        min: 0,
        max: 1,
      }),
      surfaceGrain: num("Grain of a paper or tape plate.", { min: 0, max: 1 }),
      surfaceBorder: orNull(CAPTION_BORDER, "Plate border {color, width}; null clears it."),
      surfaceShadow: orNull(CAPTION_SHADOW, "Plate shadow; null clears it."),
      glass: CAPTION_GLASS,
      emphasisTreatment: enumOf(
        CAPTION_EMPHASIS_TREATMENTS,
        `How highlighted words stand out: ${CAPTION_EMPHASIS_TREATMENTS.join(" | ")}.`,
      ),
      emphasisColor: str("Emphasis colour of highlighted words."),
      emphasisTextColor: orNull(
        str(),
        "Text colour of highlighted words; null keeps the main text colour.",
      ),
      emphasisTiming: enumOf(
        CAPTION_EMPHASIS_TIMINGS,
        '"word" (when spoken) or "cue" (with the line).',
      ),
      emphasisRoughness: num("Roughness of a highlighter or marker edge.", { min: 0, max: 0.5 }),
      enter: enumOf(CAPTION_ENTERS, "How a cue enters."),
      enterDur: num("Entrance duration in seconds.", { min: 0, max: 3 }),
      exit: enumOf(CAPTION_EXITS, "How a cue leaves."),
      reveal: enumOf(CAPTION_REVEALS, "The whole cue at once, or word by word."),
      activeWord: enumOf(
        CAPTION_ACTIVE_WORD,
        `Treatment of the word being spoken: ${CAPTION_ACTIVE_WORD.join(" | ")}.`,
      ),
      activeColor: str("Colour of the word being spoken."),
      activeTextColor: orNull(
        str(),
        "Text colour of the spoken word, for pill or glow words; null keeps the main text colour.",
      ),
      xPct: num("Horizontal anchor, percent from the left.", { min: 0, max: 100 }),
      yPct: num("Baseline, percent from the top.", { min: 0, max: 100 }),
      wPct: num("Greatest caption width, percent of the canvas.", { min: 10, max: 100 }),
      align: enumOf(CAPTION_ALIGNS, "Text alignment."),
      maxLines: int("Most lines per cue, 1–6.", 1),
      stack: orNull(CAPTION_STACK, "Typographic stack of rows; null clears it."),
      scale: num("Size multiplier over the look's base size.", { min: 0.5, max: 2 }),
      subScale: num("Translation line: size ratio to the main line.", { min: 0.3, max: 1.5 }),
      subColor: orNull(str(), "Translation line: colour; null follows the main text."),
      subGap: num("Translation line: gap above it in em.", { min: 0, max: 2 }),
      speakers: orNull(
        CAPTION_SPEAKERS,
        "Speaker styling (badge, showLabel, slots); null turns it off.",
      ),
      speakerBadge: enumOf(
        CAPTION_SPEAKER_BADGES,
        `Speaker badge style: ${CAPTION_SPEAKER_BADGES.join(" | ")}.`,
      ),
      speakerLabels: bool("Show speaker names on the badges."),
      speakerNames: arr(CAPTION_SPEAKER_NAME, {
        maxItems: 16,
        description: "Maps transcript speaker ids to the names shown on the badges.",
      }),
      preset: currentOf(
        CAPTION_PRESET_IDS,
        CAPTION_CURRENT_PRESET_IDS,
        `Legacy look id: ${CAPTION_LOOKS}.`,
      ),
      animation: enumOf(CAPTION_ANIMATION_IDS, `Legacy motion id: ${CAPTION_MOTIONS}.`),
      highlightColor: str(
        '"#RRGGBB" colour of the highlighted words; "animation" restores the look\'s own emphasis colour.',
      ),
      highlights: HIGHLIGHTS,
      script: str(
        "The caption copy, one line per caption, for pictures without a spoken transcript. Over a voice-over lane the lines follow the narration, timed by the speech timing it already has (generated speech carries one), else by character share across the clip. Without a voice-over they are timed across the placed picture by character share and become the transcript of those clips.",
      ),
      source: obj(
        {
          trackId: str(),
          clipId: str(),
          assetId: str("A placed, transcribed asset, resolved to the clip or track that plays it."),
        },
        [],
        "The transcript that the captions follow; left out, it is chosen automatically.",
      ),
      clipId: str(
        "For corrections and translations: an inserted clip's transcript instead of the main narration.",
      ),
      corrections: arr(CORRECTION, {
        description: "Fixes caption wording by row; the spoken sound is untouched.",
      }),
      translations: TRANSLATIONS,
      relayout: bool(),
    }),
    redirects: CAPTION_REDIRECTS,
  },
} satisfies Record<string, ToolSchema>;
