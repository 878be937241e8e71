/*
 * Describes to an agent the tools that place, move, cut, grade, frame and animate clips, and those
 * for tracks, transitions and the canvas. Argument shapes that are long or shared are built first,
 * from the builders and the common fragments, and the table at the end puts them together with the
 * descriptions; since it is evaluated on load, they have to stand above it. Limits and id lists
 * come largely from the feature modules, so the schema and its words follow those. The
 * descriptions send the agent from one tool to another by name, so renaming a tool means changing
 * these sentences too.
 */
import { CAMERA_MOVE_SCALE_MAX, CAMERA_MOVE_SCALE_MIN } from "../camera-moves.ts";
import { CLIP_PROPERTY_REDIRECTS, clipPropertySummary } from "../clip-properties.ts";
import { CAMERA_LUT_REFS, LOOK_LUT_REFS } from "../color/built-in-luts.ts";
import { DIRECTIONAL_TRANSITIONS, MAX_TRANSITION_SEC } from "../cut-transitions.ts";
import {
  MAX_PICTURE_EFFECT_REGIONS,
  MIN_PICTURE_EFFECT_REGION,
  PICTURE_EFFECT_IDS,
  PICTURE_EFFECTS,
} from "../picture-effects/picture-effects.ts";
import { PLACE_ANCHORS } from "../place-anchors.ts";
import {
  arr,
  bool,
  currentOf,
  enumOf,
  FRAME,
  ids,
  int,
  num,
  obj,
  orNull,
  type Schema,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";
import {
  CLIP_ROLES,
  MONTAGE_WANTS,
  TRACK_ROLES,
  TRACK_TYPES,
  TRANSITION_EFFECT_IDS,
  ZOOM_PRESET_IDS,
} from "./choices.ts";
import { CLIP_PROPERTY_ITEM } from "./clip-property-item.ts";
import {
  BOX,
  COLOR_TRIPLE,
  FADES,
  FRAMES_RANGE,
  FRAMING_PRESET,
  PIP,
  SOURCE_RANGE,
  SOURCE_RECT,
  WORD_SPAN,
} from "./fragments.ts";

/**
 * In this module the value just fills a sentence in the description of add_transition, so changing
 * it here changes what agents are told, not how long a transition runs. It is in seconds, while
 * the durationFrames field of the same tool is in frames: at 30 frames a second, 0.6 s is 18
 * frames.
 */
const DEFAULT_TRANSITION_SEC = 0.6;
/**
 * Inclusive bounds for opacity, strength, mix and positions within a picture. num compares each
 * bound with undefined rather than testing whether it is truthy, so the 0 here still becomes a
 * minimum and −0.1 is refused. num copies the two numbers into a new schema, so many fields can
 * share this one object.
 */
const SHARE = { min: 0, max: 1 };

/**
 * Values for the optional mode of plan_montage. The outline action returns an opening hook that
 * depends on the mode, so an agent should pass the same one that it means to cut by. The enum
 * gives bare words, and the field's description says how to choose: by the user's request first,
 * then by the footage.
 */
const EDIT_MODES = [
  "content",
  "timeline",
  "mood",
  "showcase",
  "product",
  "beat",
  "talking",
  "process",
];

/**
 * The names offered to agents. set_canvas passes this list to currentOf twice, once joined with
 * the old names as everything that is understood and once alone as what is current. The result has
 * these four under enum and the seven old names under legacyEnum.
 */
const CANVAS_PRESETS = ["source", "portrait", "landscape", "square"];
/**
 * Names kept apart so that agents aren't offered them. To retire a preset, move its name from the
 * list above to this one: it then leaves enum and appears under legacyEnum. A name that stood in
 * both lists would count as current, because currentOf filters out of the legacy part whatever the
 * current list includes.
 */
const OLD_CANVAS_PRESETS = [
  "auto",
  "follow-source",
  "vertical",
  "9:16",
  "horizontal",
  "16:9",
  "1:1",
];

/**
 * minItems and maxItems are both 2, which makes beats a pair. Both ends count, so [2, 2] covers
 * one beat, and the picks [0, 1], [2, 2], [3, 5] cover six beats in order with no hole. The schema
 * checks a pick by itself; that the picks together cover every beat, and that a source range is
 * longer than its beats, are rules told in the description of plan_montage. want may be left out,
 * the other three fields may not.
 */
const MONTAGE_PICK = obj(
  {
    beats: arr(int("Beat index from outline."), {
      minItems: 2,
      maxItems: 2,
      description: "[first, last] beat that this footage covers.",
    }),
    assetId: str(),
    source: SOURCE_RANGE,
    want: enumOf(
      MONTAGE_WANTS,
      "What the window should show: a face toward the camera, a profile, a back, nobody, or anything.",
    ),
  },
  ["beats", "assetId", "source"],
);

/**
 * A map of two fields, not a schema, so that it can be spread into boxes, points and effect
 * regions alike. The numbers are shares of the clip's own picture before framing: x 0.5 and y 0.5
 * is the middle, which in a 1920 × 1080 source is pixel 960, 540. A later crop or move of the clip
 * on the canvas doesn't change them.
 */
const POINT = { x: num(undefined, SHARE), y: num(undefined, SHARE) };
/**
 * Neither field is required, because an object may be picked by a box, by points or by both.
 * Inside them the rules are strict: a box needs all four numbers and a point needs x and y, while
 * keep may be left out. A point with keep false tells the tracker what to leave out, for example a
 * point on the hand that holds a picked cup.
 */
const PICKED_OBJECT = obj({
  box: obj({ ...POINT, w: num(undefined, SHARE), h: num(undefined, SHARE) }, ["x", "y", "w", "h"]),
  points: arr(obj({ ...POINT, keep: bool() }, ["x", "y"]), { maxItems: 16 }),
});

/**
 * Goes into the description of set_clip_effects, in the sentence about image clips, where these
 * effects hold one still frame. It is derived from the moving flag of the catalogue, so an effect
 * that gains or loses the flag changes the sentence as well. The ids come in the order of the
 * catalogue.
 */
const MOVING_EFFECTS = PICTURE_EFFECTS.filter(({ moving }) => moving)
  .map(({ id }) => id)
  .join(", ");
/**
 * Width and height have a floor above which a region counts, unlike the box of a picked object,
 * whose sides may go down to 0. The bounds apply to one number at a time: x 0.9 with w 0.5 passes
 * the schema, although the two add up to more than the picture's width.
 */
const REGION_SIZE = { min: MIN_PICTURE_EFFECT_REGION, max: 1 };
/**
 * Just id is required; without strength the effect takes its own default. An effect on the whole
 * picture is written by leaving regions out, as an empty list fails minItems. The effects list
 * around it is different: there an empty list is valid and clears the clip. The description of
 * set_clip_effects gives the limit of regions as "1 to 4" in plain words, so a change of the
 * imported maximum needs a change there too. That an effect appears once per clip is also told
 * there, not checked here.
 */
const PICTURE_EFFECT = obj(
  {
    id: enumOf(PICTURE_EFFECT_IDS),
    strength: num(undefined, SHARE),
    regions: arr(
      obj({ ...POINT, w: num(undefined, REGION_SIZE), h: num(undefined, REGION_SIZE) }, [
        "x",
        "y",
        "w",
        "h",
      ]),
      { minItems: 1, maxItems: MAX_PICTURE_EFFECT_REGIONS },
    ),
  },
  ["id"],
);

/**
 * atFrame is a timeline frame although it has to lie inside the clip: for a clip that starts at
 * 300, a move ten frames in starts at 310, not at 10. The frames of KEYFRAME count from the clip
 * start instead. Without durationFrames the move runs to the clip end, and without atFrame it
 * starts with the clip. The limits of scale come from the camera moves, so the schema allows what
 * they allow.
 */
const ZOOM = obj(
  {
    preset: enumOf(ZOOM_PRESET_IDS),
    atFrame: FRAME("Where the move starts, inside the clip"),
    durationFrames: int("How long the move runs or holds; left out, to the clip end.", 1),
    scale: num("Magnification on top of the framing.", {
      min: CAMERA_MOVE_SCALE_MIN,
      max: CAMERA_MOVE_SCALE_MAX,
    }),
    anchorX: num("The layer point that stays still, from the left.", SHARE),
    anchorY: num("The layer point that stays still, from the top.", SHARE),
  },
  ["preset"],
);

/**
 * One shape serves two properties: placement keys carry box, crop or both, and opacity keys carry
 * value. That is why nothing is required here. Time counts from the clip start: in a clip that
 * starts at 300, timeline frame 330 is frame 30, or atSec 1 at 30 frames a second. box and crop
 * run on their own: with a box at 0 and 60 and just a crop at 30, the box moves from 0 to 60
 * straight past the middle key. ease shapes the way to the next key.
 */
const KEYFRAME = obj({
  frame: num("Clip-relative frame.", { min: 0 }),
  atSec: num("Clip-relative seconds, instead of frame.", { min: 0 }),
  box: BOX,
  crop: SOURCE_RECT,
  ease: enumOf(["linear", "in", "out", "in-out", "hold"]),
  value: num("Opacity.", SHARE),
});

/**
 * track is one flat list of numbers, three to a row: [0, 0.4, 0.5, 0.1, 0.42, 0.5] puts the point
 * at 0.4, 0.5 at second 0 and at 0.42, 0.5 at second 0.1. Its length therefore has to be a
 * multiple of three, which the schema doesn't check. The seconds belong to the footage asset, not
 * to the timeline, so the rows stay right when that footage is moved or cut. offset has no limits,
 * so it may be negative, and it needs both of its numbers.
 */
const FOLLOW = obj(
  {
    assetId: str("The footage asset that the point is in."),
    point: str("What is followed, such as right_index_tip."),
    track: arr(num(), {
      description:
        "Flat rows of source second, x and y in time order; x and y are 0 to 1 of the footage picture.",
    }),
    offset: obj({ x: num(), y: num() }, ["x", "y"]),
  },
  ["assetId", "track"],
);

/**
 * A map of fields rather than a finished schema: add_clips wraps it in obj as it is, and
 * INSERTED_CLIP spreads it with shorter words. Nothing is required, because the fields replace one
 * another: words stands in for assetId and source, and startFrame can come from the atFrame of the
 * call. With startFrame 90 and durationFrames 60 a clip fills the frames from 90 up to, but not
 * including, 150. A field added here reaches both tools.
 */
const NEW_CLIP_FIELDS = {
  id: str("Optional new clip id."),
  assetId: str("Leave out when words is given."),
  trackId: str(),
  role: enumOf(CLIP_ROLES),
  startFrame: FRAME("Start"),
  durationFrames: int("Initial duration in frames.", 1),
  source: SOURCE_RANGE,
  words: WORD_SPAN,
  fit: enumOf(
    ["contain", "cover"],
    "cover (the default) fills the box with the picture, cut around anchorX/anchorY; contain shows the whole picture, its box shrunk to the picture inside the box.",
  ),
  box: BOX,
  anchorX: num(
    "The point of the source kept in view (cover) or where the picture sits inside the box (contain).",
    SHARE,
  ),
  anchorY: num(
    "The point of the source kept in view (cover) or where the picture sits inside the box (contain).",
    SHARE,
  ),
  opacity: num("0 to 1.", SHARE),
  enabled: bool(),
  linkGroupId: str(),
  volumeDb: num("Initial level; leave out for the role's default.", { min: -60, max: 20 }),
  fades: FADES,
  speed: num("0.25 to 4.", { min: 0.25, max: 4 }),
  mute: bool(
    "Video placed as B-roll is silent unless this is false; spine and sound clips follow their own level.",
  ),
  pip: PIP,
};

/** As it is, but without its words. */
const bare = ({ description: _words, ...schema }: Schema): Schema => schema;

/**
 * The same fields as in add_clips, with fewer words, since the description of insert_clips points
 * there for the clip shape. The overrides have to follow the spread, or the long versions would
 * win. An overridden key keeps the place that the spread gave it, so agents see the fields in the
 * same order in both tools. bare drops just the description, so volumeDb still runs from −60 to
 * 20. The two anchors get a new sentence and therefore repeat their limits by hand.
 */
const INSERTED_CLIP = obj({
  ...NEW_CLIP_FIELDS,
  id: bare(NEW_CLIP_FIELDS.id),
  fit: bare(NEW_CLIP_FIELDS.fit),
  anchorX: num("As in add_clips.", SHARE),
  anchorY: num("As in add_clips.", SHARE),
  opacity: bare(NEW_CLIP_FIELDS.opacity),
  volumeDb: bare(NEW_CLIP_FIELDS.volumeDb),
  speed: bare(NEW_CLIP_FIELDS.speed),
});

/**
 * Fields left out keep the clip's present grade, so just clipId is required. With copyFrom the
 * other grade is taken first and the fields passed go on top: copyFrom plus exposure 0.5 gives
 * that clip's grade with an exposure of half a stop. Fields passed with matchTo override the match
 * in the same way. The untouched value differs by field: 0 for exposure, temperature and tint, but
 * 1 for brightness, contrast and saturate. The description of set_clip_color repeats these ranges
 * as text, so change both together.
 */
const GRADE = obj(
  {
    clipId: str(),
    copyFrom: str("Clip whose grade this clip takes first."),
    matchTo: str("Reference clip to match."),
    reset: bool("Clear the grade first."),
    exposure: num("Stops.", { min: -4, max: 4 }),
    temperature: num(undefined, { min: -100, max: 100 }),
    tint: num(undefined, { min: -100, max: 100 }),
    brightness: num(undefined, { min: 0.2, max: 3 }),
    contrast: num(undefined, { min: 0.2, max: 3 }),
    saturate: num(undefined, { min: 0, max: 3 }),
    lift: COLOR_TRIPLE,
    gamma: COLOR_TRIPLE,
    gain: COLOR_TRIPLE,
    input: str('Camera LUT ref, or "none".'),
    lut: str('Look LUT ref, or "none".'),
    lutMix: num(undefined, SHARE),
  },
  ["clipId"],
);

/**
 * Serves video, image and graphic clips at once, so which fields make sense depends on the clip.
 * Leaving crop out and passing null are different: with box alone the crop is kept, while null
 * resets it. Units differ too: box is in canvas units, crop in source units, and radius is a share
 * of the canvas height, so 0.05 on a canvas 1080 high is 54 pixels. atFrame turns a change of the
 * whole clip into one placement key at that timeline frame. zoom has a preset and an atFrame of
 * its own, with other values.
 */
const FRAMING = obj(
  {
    clipId: str(),
    preset: FRAMING_PRESET,
    fit: enumOf(["cover", "contain"], "cover fills the box; contain shows the whole source in it."),
    anchorX: num("With fit: the point of the source kept in view.", SHARE),
    anchorY: num("With fit: the point of the source kept in view.", SHARE),
    box: BOX,
    crop: orNull(
      SOURCE_RECT,
      "The part of the source shown in the box; null shows the whole source cut to the box.",
    ),
    radius: orNull(
      num("Corner rounding as a fraction of the canvas height, 0 = square.", { min: 0, max: 0.5 }),
    ),
    atFrame: FRAME("With preset, fit, box or crop: the placement key at this frame of the clip"),
    scale: num("Graphics: multiply the box size."),
    anchor: enumOf(PLACE_ANCHORS),
    pip: PIP,
    zoom: ZOOM,
  },
  ["clipId"],
);

/**
 * Sentences in the descriptions are part of the contract, as they hold rules that the schemas
 * don't check. say joins them with one space, so each needs its own closing mark. Two pairs of
 * frame rules are easily mixed up: inserting 60 frames at 100 moves a clip at 120 to 180, while
 * add_clips leaves it at 120; and a deleted range excludes its end, so [30, 60) removes 30 frames
 * and a clip at 90 lands at 60. Summaries and id lists inside the strings are computed once, on
 * load.
 */
export const CLIP_TOOLS = {
  add_clips: {
    description: say(
      "Places registered assets on the timeline without opening time: existing material is untouched. Many clips go in one call and one undo step.",
      'The role picks the lane; without trackId the lane is reused or created. "primary" is the full-frame story spine, "broll" the B-roll lane, "narration", "music" and "sfx" the sound lanes.',
      "The call is refused, with nothing placed, for speech already on the spine placed so that it plays twice (bring a cut passage back with insert_clips words), for the spine's recording as B-roll over itself (reframe the spine clip instead), and for a full-frame B-roll video overlapping another (only an explicit trackId overwrites that lane); boxed clips and images may sit over other B-roll.",
      'A B-roll picture laid over the speaker keeps the speaker in sight: by default the talk is boxed into a corner window and the picture goes to a lane under the talk (pip presenter, laid out as set_clip_framing pip does). pip picks another layout, pip layout "none" keeps the picture full frame over the speaker, and a box places the picture by hand; get_state shows the result as the picture\'s layout.',
      "Timing is startFrame plus durationFrames (default: the rest of the source), with an optional source range. Give a spoken passage as words from get_transcript instead, and never compute seconds for it.",
      "duplicate copies existing graphic clips to a new start.",
    ),
    inputSchema: obj({
      clips: arr(obj(NEW_CLIP_FIELDS)),
      duplicate: arr(
        obj({ clipId: str("Graphic clip to copy."), startFrame: FRAME("New start") }, ["clipId"]),
      ),
      atFrame: FRAME("Default start of clips that leave out startFrame"),
      includeLinked: bool("Default true: linked partners move together."),
      targetDurationFrames: FRAME(
        "Picture target length when no narration sets it (a silent montage cut to the user's length), ignored while narration is on the timeline",
      ),
    }),
  },
  plan_montage: {
    description: say(
      "Builds the primary picture of a montage by plan, laid to the voice-over on the timeline or, without one, cut to targetSec.",
      'action "outline" returns the beats (the clauses of the narration with timeline seconds; without narration, even slots of about 2.5 s whose cuts may move) and the opening hook for the mode you pass.',
      'action "apply" takes picks that cover every beat in order, each with its beats [first, last], a video asset of the project, a source range that you watched and chose for what it shows (longer than its beats) and a want.',
      "It measures each range locally, takes its cleanest window, settles every cut in the pause between clauses and writes the whole primary track at natural speed, ending with the narration (or at targetSec), in one undo step, replacing the current primary picture.",
      "A beat whose range cannot hold it is reported by index: give it a longer range or other material. Nothing is slowed, stretched or looped to fill time.",
    ),
    inputSchema: obj(
      {
        action: enumOf(["outline", "apply"]),
        mode: enumOf(
          EDIT_MODES,
          "The way to cut: what the user asked for, else what the watched footage calls for.",
        ),
        targetSec: num(
          "Picture length in seconds of a montage without voice-over; ignored while narration is on the timeline.",
          { min: 1 },
        ),
        picks: arr(MONTAGE_PICK, { minItems: 1 }),
      },
      ["action"],
    ),
  },
  insert_clips: {
    description: say(
      "Inserts registered assets and pushes later material on sync-locked lanes to make room (a ripple).",
      "The clip shape is that of add_clips, including words to insert a spoken passage by its transcript: it goes on the story spine, captioned, unless role or trackId names another lane.",
      "When nothing should shift, use add_clips.",
    ),
    inputSchema: obj(
      {
        clips: arr(INSERTED_CLIP, { minItems: 1 }),
        atFrame: FRAME("Insertion point for clips that leave out startFrame"),
        includeLinked: bool(),
      },
      ["clips"],
    ),
  },
  move_clips: {
    description: say(
      "Moves clips to new start frames and between lanes.",
      "trackId names a compatible lane; above/below name a lane to sit next to (a free lane right there is reused, else one is made), and startFrame may then be left out.",
      "What is on top is decided by the lanes' order. A picture under the talk shows only where the talk is boxed, and a clip on a lane below a cut-out copy of the talk shows behind its people: so a background goes above the talk, the far half of something circling the speaker below the lane of the cut-out copy, and the near half over it.",
      "On the story spine a move reorders: the clip lands before the first spine clip that starts at or after startFrame and the spine closes up behind it, never leaving a gap or covering another clip, while speech, captions and graphics keep their positions.",
      "Linked partners move by the same amount unless includeLinked is false.",
      "Anchored graphics keep following their anchor: when the footage moves, move the anchor clip.",
    ),
    inputSchema: obj(
      {
        items: arr(
          obj(
            {
              clipId: str(),
              startFrame: FRAME("New start"),
              trackId: str("Destination track."),
              above: str("Lane to sit directly above (picture and graphic clips)."),
              below: str("Lane to sit directly below (picture and graphic clips)."),
            },
            ["clipId"],
          ),
          { minItems: 1 },
        ),
        includeLinked: bool(),
      },
      ["items"],
    ),
  },
  remove_clips: {
    description: say(
      "Removes clips of any kind, with their linked partners unless includeLinked is false.",
      "Removing a story-spine clip closes the spine (later footage plays earlier) while speech, captions and graphics keep their positions; on other lanes the clip leaves its time in place.",
      "To take a span out of every lane use ripple_delete_ranges, to change what a clip shows swap_clip_media, and to turn captions off set_captions with on false.",
    ),
    inputSchema: obj({ clipIds: ids("Clips to remove."), includeLinked: bool() }, ["clipIds"]),
  },
  split_clips: {
    description: say(
      "Inserts cut points without removing or moving anything.",
      "Each item gives clipId and atFrame; leaving out clipId splits the story spine at that frame.",
      'purpose "framing" marks splits made only to change framing, so that the stable-subject guards apply.',
      "Batch every point into one call.",
    ),
    inputSchema: obj(
      {
        items: arr(obj({ clipId: str(), atFrame: FRAME("Cut point") }, ["atFrame"]), {
          minItems: 1,
        }),
        purpose: enumOf(["editing", "framing"]),
        includeLinked: bool(),
      },
      ["items"],
    ),
  },
  ripple_delete_ranges: {
    description: say(
      "Cuts timeline ranges [fromFrame, toFrame) out of the output and closes the gaps: later material shifts earlier on sync-locked lanes, and overlays and captions are laid out again.",
      "Ranges may span clips but must not overlap each other.",
      "Spoken passages are better cut with remove_words, which addresses the transcript rather than frames.",
    ),
    inputSchema: obj({ ranges: arr(FRAMES_RANGE, { minItems: 1 }) }, ["ranges"]),
  },
  set_clip_properties: {
    description: say(
      "Patches clip properties in one undo step.",
      "source retrims a media clip, whose length follows the span; durationFrames resizes graphic, text and code stage clips only.",
      "speed is 0.25 to 4; the spine ripples by default, other lanes don't.",
      "volumeDb is −60 to +20, 0 = the source level; mute silences the clip; fades are in frames; opacity is 0 to 1.",
      "filter is a simple grade: the full grade with LUTs is set_clip_color.",
      "portrait is rendered on this computer by the desktop application: never set it unless asked.",
      "cutout keeps only the people: any other object is select_objects. On a spine clip it makes a cut-out copy over the talk, whose background is set with set_clip_framing pip backdrop.",
      "enabled switches the clip on or off, and box places it. A graphic's box is an explicit placement, which the program then neither moves nor scales, as place_graphics with fit false.",
      "props changes a graphic's properties as key and value pairs, listed under component.props in get_state, with no regeneration.",
      `What each kind takes: ${clipPropertySummary()}`,
      "A field that a kind does not take is refused, naming the tool that does.",
      "For media use swap_clip_media, for layout and framing set_clip_framing, and for timing move_clips.",
    ),
    inputSchema: obj({ items: arr(CLIP_PROPERTY_ITEM, { minItems: 1 }) }, ["items"]),
    redirects: CLIP_PROPERTY_REDIRECTS,
  },
  select_objects: {
    description: say(
      "Cuts chosen things of a video clip out, not only people: a product, a cup, a microphone, a pet, a person with what they hold.",
      "Pick each thing by a box or points on the clip's own picture (the source frame, before framing) at one timeline frame; the application follows it through the clip on this device, free, at about 0.1 s of work per frame per object (a 20 s clip takes about a minute).",
      "Without objects, the call returns that picture with a 10% grid for reading 0–1 coordinates.",
      "Each object entry is a box, points, or both; a point with keep false marks a spot that is not the thing.",
      'people true also keeps every person; left out, that stays unchanged. mode "add" keeps the earlier choices.',
      "A cut-out B-roll clip shows what it keeps over what lies under it; a cut-out spine stands over black in front of every B-roll lane.",
      "The answer gives each object's share and box at that frame, lostFrames where the object was lost, and the tinted picture. When tracking is still running it gives a jobId to wait on with wait_jobs: the finished part already shows, and inspect_timeline waits for the rest.",
      "set_clip_properties cutout false clears the cut-out.",
    ),
    inputSchema: obj(
      {
        clipId: str("A video clip, spine or B-roll."),
        frame: FRAME("Inside the clip, default its first frame"),
        objects: arr(PICKED_OBJECT),
        people: bool(),
        mode: enumOf(["replace", "add"]),
      },
      ["clipId"],
    ),
  },
  set_clip_color: {
    description: say(
      "Grades video and image clips in one undo step: the fields you pass change, and the rest of each clip's grade stays.",
      "The order on every frame is input (a camera LUT, log footage to Rec.709), then exposure (stops), temperature (+ warmer, − cooler) and tint (+ magenta, − green) in linear light, then brightness, contrast and saturate (1 = untouched), then lift, gamma and gain (one number or [r, g, b]; lift 0, gamma 1, gain 1 = untouched), then lut (a look) mixed by lutMix 0 to 1.",
      "Ranges: exposure −4 to 4, temperature and tint −100 to 100, brightness and contrast 0.2 to 3, saturate 0 to 3, lift −0.5 to 0.5, gamma 0.25 to 4, gain 0 to 2.",
      `Camera LUTs for input: ${CAMERA_LUT_REFS.join(", ")}.`,
      `Looks for lut: ${LOOK_LUT_REFS.join(", ")}.`,
      'The project\'s own LUTs are "lut:<id>", listed under luts in get_state; on the desktop, import_media adds a .cube file and returns its id.',
      '"none" clears input or lut.',
      "copyFrom first copies another clip's whole grade; reset clears the grade.",
      "matchTo matches this clip to another clip as that one looks now (exposure, white balance, contrast and saturation measured from both pictures; this clip keeps its camera LUT and takes the other's look) and writes an ordinary grade, which fields passed with it override.",
    ),
    inputSchema: obj({ items: arr(GRADE, { minItems: 1 }) }, ["items"]),
  },
  set_clip_effects: {
    description: say(
      "Sets the picture effects of video and image clips in one undo step: each item's effects replace that clip's list, and an empty list clears it.",
      "Effects hold their look over the whole clip and are drawn in order after the clip's portrait effects and grade, in the preview, in inspect_timeline and in the export.",
      "The effects: bw (black and white), vhs (VHS tape), crt (CRT screen), glitch (digital glitch), rgbsplit (colour fringes), grain (film grain), lightleak (drifting light leak), glow (glow on highlights), dreamy (soft dreamy look), blur, sharpen, pixelate (mosaic), shake (handheld camera shake), letterbox (2.39:1 bars inside the picture), vignette.",
      "strength is 0 to 1, with a default per effect; each effect may appear once per clip.",
      `On an image clip a moving effect (${MOVING_EFFECTS}) holds one still frame.`,
      "regions, 1 to 4 boxes in 0–1 units of the clip's own picture before framing, limit an effect to those parts with a soft edge, such as pixelate over two faces and a number plate; shake and letterbox take none.",
      "For part of the footage, split it first with split_clips; an effect at a moment or across a cut is add_transition.",
    ),
    inputSchema: obj(
      {
        items: arr(obj({ clipId: str(), effects: arr(PICTURE_EFFECT) }, ["clipId", "effects"]), {
          minItems: 1,
        }),
      },
      ["items"],
    ),
  },
  swap_clip_media: {
    description: say(
      "Replaces what a clip shows or plays without touching its slot.",
      "The clip keeps its frames, source range, framing, level, fades, keyframes and links, and only the asset behind it changes: for a bad take, an upside-down or obstructed picture, or a placeholder, with the edit around it intact.",
      "The replacement must be a registered asset of a fitting kind (video for story-spine clips, video or image for B-roll and graphics, sound for sound clips) that covers the current source range.",
      "You never need to remove a clip and add it again to change its picture.",
    ),
    inputSchema: obj(
      {
        clipId: str("The clip whose media changes."),
        assetId: str("Replacement asset id from get_state or search_assets."),
      },
      ["clipId", "assetId"],
    ),
  },
  set_clip_framing: {
    description: say(
      "Frames video and image clips, and places graphic clips.",
      "A video or image clip is a box on the canvas (canvas units, inside the canvas; left out = the whole canvas) showing a crop of its source (source units; left out = cut to the box's shape, centred), with a corner radius (a fraction of the canvas height); the picture always fills its box.",
      "Set it by one of these: preset (full; zoom, pushed in around a point; corner, a corner window; half, half of the canvas), fit cover or contain inside the box (default the current box) with anchorX/anchorY, or exactly with box (the crop is kept), crop (null resets it) and radius.",
      "With atFrame, preset, fit, box or crop set the placement key at that timeline frame, as set_keyframes does, not the whole clip.",
      "Graphic and text clips take a box in canvas units, one of the nine anchors, or a scale.",
      'zoom writes the placement keys of a push-in: "punch" eases in fast and holds, "instant" cuts in, "slow-push" eases across the span, "in-out" returns by the end, "none" removes the keys; with atFrame (default the clip start), durationFrames (default to the clip end), scale, and anchorX/anchorY (the point that stays still).',
      'pip lays a B-roll picture out with the speaker: "inset" (the picture in a corner window), "presenter" (the speaker in a corner window, the picture full frame under the talk), "split" and "split-bottom" (the picture in the top or left half, or in the bottom or right half, the speaker in the other), "dim" (the picture over the darkened speaker), "backdrop" (the picture as a new background with the speaker cut out in front), "none" (full frame); position and size place the window.',
      "inset, split, split-bottom and dim give the picture its own window and drop keys that move its box; a layout splits the spine at the picture's edges and frames that piece.",
      "Layering is the lanes' order, and several graphic clips in one arrangement are apply_layout.",
    ),
    inputSchema: obj({ items: arr(FRAMING, { minItems: 1 }) }, ["items"]),
  },
  apply_layout: {
    description: say(
      "Arranges one to four graphic clips with the footage into one named layout in one step, computing every box: picture-in-picture, split-left-right, split-top-bottom or grid.",
      "videoPosition tells where the footage sits in a split.",
      "Use this instead of placing boxes by hand and checking their alignment on screenshots.",
    ),
    inputSchema: obj(
      {
        layout: enumOf(["picture-in-picture", "split-left-right", "split-top-bottom", "grid"]),
        blockIds: ids("Graphic clips to arrange."),
        shotId: str("Footage clip to compose with; default the clip under the first graphic."),
        videoPosition: enumOf(["left", "right", "top", "bottom"]),
      },
      ["layout", "blockIds"],
    ),
  },
  set_keyframes: {
    description: say(
      "Replaces or clears one keyframe track of a video or image clip; an empty keyframes list clears it.",
      "The field name is keyframes, not keys.",
      'property "placement" (story spine and B-roll): each keyframe sits at a clip-relative frame (or atSec) and carries a box in canvas units, a crop of the source, or both, with an ease ("linear" by default, "in", "out", "in-out", "hold") for the way to the next keyframe.',
      "Before the first keyframe and after the last the picture holds that keyframe; box and crop each move between the keyframes that carry them, and what no keyframe carries stays as set_clip_framing set it. A zoom of set_clip_framing is written as placement keyframes.",
      'property "opacity" (B-roll): the keyframes are frame or atSec with a value 0 to 1.',
      'property "follow" ties the box to a moving point of the footage: the clip keeps its size, and its box moves so that its centre (plus the offset) sits on the point wherever that footage plays under it. It is written by the desktop application\'s read_body follow; property follow without follow removes it.',
      "Animate graphic components, titles, captions and sound clips through their component instead.",
    ),
    inputSchema: obj(
      {
        clipId: str(),
        property: enumOf(["placement", "opacity", "follow"]),
        keyframes: arr(KEYFRAME),
        follow: FOLLOW,
      },
      ["clipId", "property"],
    ),
  },
  manage_tracks: {
    description: say(
      "Creates, updates, reorders or removes one typed track.",
      `Types: ${TRACK_TYPES.join(" / ")}.`,
      `Roles: ${TRACK_ROLES.join(" / ")}; the role decides which lane add_clips uses and how the mix treats the lane.`,
      "order is the stacking order (larger is drawn above), the talk's own lane included: a lane with a smaller order than the talk is drawn under it and shows only where the talk is boxed. Captions always stay on top.",
      "syncLocked true makes ripple edits move the track.",
      "Removing a track removes its clips.",
      "Prefer add_clips with a role, which creates the lane with real content. Never create an empty music lane ahead of a proposal, a pending generation or an unselected track, and remove abandoned empty lanes before you finish.",
    ),
    inputSchema: obj(
      {
        action: enumOf(["create", "update", "move", "remove"]),
        trackId: str(),
        toIndex: int(
          "move: destination index. It orders sound lanes; picture lanes are layered by order.",
        ),
        type: enumOf(TRACK_TYPES),
        role: enumOf(TRACK_ROLES),
        name: str(),
        muted: bool(),
        hidden: bool(),
        locked: bool(),
        syncLocked: bool(),
        order: num("Stacking order."),
      },
      ["action"],
    ),
  },
  manage_clip_links: {
    description: say(
      '"link" joins clips into one editing group, so that moves, trims and removals apply together; "unlink" separates them.',
      '"sync" aligns clips to a reference by matching clip-local marker times, such as a clap or a word, and links the result unless link is false: for a camera with separately recorded sound.',
    ),
    inputSchema: obj(
      {
        action: enumOf(["link", "unlink", "sync"]),
        clipIds: arr(str(), { description: "link and unlink: the clips." }),
        groupId: str(),
        referenceClipId: str("sync: the reference clip."),
        referenceMarkerSec: num("sync: clip-local marker in the reference, default 0."),
        targets: arr(
          obj({ clipId: str(), markerSec: num("Clip-local marker time.") }, [
            "clipId",
            "markerSec",
          ]),
          { description: "sync: clips to align." },
        ),
        link: bool("sync: link the aligned group, default true."),
      },
      ["action"],
    ),
  },
  add_transition: {
    description: say(
      "Places, restyles or removes a transition on the transition lane.",
      "Transitions are placed by time and need no cut: one that spans a story-spine cut hands the footage over there, elsewhere the effect plays on the running picture.",
      `atFrame adds one there, queued right after any transition already at that frame, ${DEFAULT_TRANSITION_SEC} s long by default, at most ${MAX_TRANSITION_SEC} s, and shortened to the room before the next one.`,
      'id (from the transitions of get_state) changes that transition: effect, direction, atFrame to move it, durationFrames. effect "none" removes it.',
      `Effects: ${TRANSITION_EFFECT_IDS.join(" / ")}.`,
      `These take a direction: ${[...DIRECTIONAL_TRANSITIONS].join(" / ")}.`,
      "Transitions never overlap.",
    ),
    inputSchema: obj({
      atFrame: FRAME("Where to add it, or where to move the one named by id"),
      id: str("A transition from get_state transitions, to change or remove."),
      effect: enumOf(TRANSITION_EFFECT_IDS),
      direction: enumOf(["up", "down", "left", "right"]),
      durationFrames: int("Transition length in frames.", 1),
    }),
  },
  set_canvas: {
    description: say(
      "Changes the output canvas.",
      'preset "source" matches the first placed video (the default); or choose portrait 9:16, landscape 16:9, square 1:1, or an exact width × height from 240 to 7680.',
      "Boxes in canvas units are kept; after a change of ratio, one look at a busy frame is enough.",
    ),
    inputSchema: obj({
      preset: currentOf([...CANVAS_PRESETS, ...OLD_CANVAS_PRESETS], CANVAS_PRESETS),
      width: num(undefined, { min: 240, max: 7680 }),
      height: num(undefined, { min: 240, max: 7680 }),
    }),
  },
} satisfies Record<string, ToolSchema>;
