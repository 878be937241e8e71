/*
 * Builds the name-to-definition table of the tools that put visuals on a video: generated
 * components, look pieces, live graphics, code stages and display text. The code runs once at
 * module load and is declarative; it assembles descriptions and input schemas but executes no
 * tool. Small schemas such as the piece, spoken-word and timed-word shapes feed the larger look,
 * graphic and text shapes, which the exported table then uses as tool inputs. Rules that the
 * shapes leave open, such as which fields belong together, live in the description text, so a
 * change to one usually needs a matching change to the other. Two sequences matter to a caller: a
 * contract is composed before its result is applied, and a look is set before its pieces are
 * placed.
 */
import { NON_DIALOGUE_CAPTION_LOOK_IDS } from "../caption-looks/look-ids.ts";
import { DISPLAY_TEXT_LOOK_OBJECT } from "../caption-looks/look-schemas.ts";
import { COMPONENT_ROW_FIELDS } from "../component-properties.ts";
import {
  arr,
  bool,
  enumOf,
  FRAME,
  int,
  num,
  obj,
  type Schema,
  say,
  str,
  type ToolSchema,
} from "./builders.ts";
import { TEXT_ANIMATION_IDS, TEXT_PRESET_IDS } from "./choices.ts";
import { PLACEMENT_PCT, PROPERTY_SCALAR, PROPERTY_VALUE } from "./fragments.ts";

/** What a component can be made of. */
const MG_RUNTIME_CAPABILITIES = say(
  "The motion-graphics runtime is a closed HTML document that the studio assembles.",
  "It offers HTML and CSS (inline SVG, a canvas with 2D or WebGL drawing, container queries, custom properties and the theme's CSS variables), deterministic frame(t, el, ctx) callbacks, and GSAP 3, the page's animation timeline library, driving the pre-created paused timeline tl, which is seeked frame by frame.",
  "Nothing external is loaded: no external script tags, script modules, import maps or libraries from content delivery networks, no iframe, no video element inside the component, no CSS import or font-face rules, no network fetches, and no timers, random numbers or clock reads.",
  "Build every visual deterministically from markup, CSS, SVG or a canvas, and animate it on tl or in frame: the lint rejects anything outside this boundary outright.",
);

/** What to do about a visual that no component can be. */
const MG_BAKE_ROUTE = say(
  "When a visual really needs outside libraries or network resources that the offline runtime excludes, render it outside the studio to a video with an alpha channel, or opt into bake mode, sized to the box it will fill; import that file like any local video and place it as a boxed overlay clip at the same frames and box.",
  "The studio keeps its transparency in preview and export.",
  "The baked clip is footage, not a live graphic: to change it, render it again and replace it.",
);

/**
 * One reusable graphic of a look. The id is the merge key: sending an id that the look already has
 * replaces that piece, while a new one adds to it. Required are id and source, so a piece may come
 * without editable props. propsSchema travels as JSON text, and its property names are the keys
 * that place_graphics later fills. For example, a propsSchema of {"title":{"type":"string"}} is
 * matched by the props entry {key: "title", value: "Hello"}. The permitted list fields are joined
 * in from COMPONENT_ROW_FIELDS, so the text follows that constant when it changes.
 */
const PIECE = obj(
  {
    id: str("Lowercase words joined by hyphens, such as item-card."),
    label: str("The name shown to people."),
    source: str("The piece function expression."),
    propsSchema: str(
      say(
        "A JSON object string of the JSON Schema properties of its props: what the creator edits in the inspector without generating again.",
        "Per property: type (string, number, integer, boolean), enum, format (color, font), minimum and maximum (a slider), title (the label, in the creator's language) and default.",
        `A list is an array of objects whose scalar fields are among ${COMPONENT_ROW_FIELDS.join(", ")}.`,
      ),
    ),
  },
  ["id", "source"],
);

/**
 * Lets a caller give key and value pairs either as an array of items or as one JSON string. With
 * data, [{"key":"count","value":3}] and the string {"count":3} describe the same setting. The
 * string branch is described in words alone, so the schema itself does not prove that the text
 * parses or holds scalars. Mind the argument order: json explains the string branch and
 * description covers the whole field. Both are plain strings, so swapping them would still
 * compile.
 */
const listOrJson = (item: Schema, json: string, description: string): Schema => ({
  anyOf: [arr(item), str(json)],
  description,
});

/**
 * Two shapes for one setting: the object form says which face is for headlines and which for body
 * text, while the array form is an ordered list of at most 8 ids. Order matters in the array,
 * because its first id becomes the display face when fontFamily is absent. With ["google:Anton",
 * "google:Inter"] and no fontFamily, "--font-display" is Anton; if fontFamily is sent, that field
 * does the binding instead. A look's own fonts field accepts just the object form.
 */
const LIVE_FONTS = {
  anyOf: [
    arr(str("Font id from search_assets kind font."), { maxItems: 8 }),
    obj({ display: str('Binds "--font-display".'), body: str('Binds "--font-body".') }),
  ],
  description:
    'Optional font ids to load for a live code graphic; in the array form the first id also binds "--font-display" when fontFamily is left out.',
};

/**
 * Ties a graphic to speech by quoting it. The row number and the quoted text are both required,
 * since a row can hold more words than the graphic should cover and the text picks out the part
 * that counts. Timing then follows from the words: if they run from frame 90 to frame 150, the
 * graphic starts at 90 and lasts through 150 plus a short hold, unless durationFrames sets the
 * length. This is why startFrame is meant for graphics sent without it.
 */
const SPOKEN_WORDS = obj(
  {
    index: int("The transcript row from get_transcript."),
    text: str("The exact words copied from that row."),
    assetId: str("The transcribed source, default the narration."),
  },
  ["index", "text"],
);

/**
 * Points at one word by its position, row first and then word within the row, whereas SPOKEN_WORDS
 * finds words by their quoted text. The offset is counted in frames, unlike the times in
 * TIMED_WORD, which are seconds. No field is marked as required here.
 */
const WORD_ANCHOR = obj({
  assetId: str("The transcribed source."),
  segmentIndex: int("The transcript row."),
  wordIndex: int("The word in the row."),
  offsetFrames: int("Frames after the word."),
});

/**
 * A word with its times measured from the start of the graphic, not of the timeline, so the values
 * stay right when the graphic moves together with its speech. For a graphic starting at 3.0
 * seconds, a word spoken from 3.5 to 3.9 seconds has start 0.5 and end 0.9. Sending absolute times
 * would make the word land 3 seconds late.
 */
const TIMED_WORD = obj({
  text: str(),
  start: num("Seconds from the graphic's start."),
  end: num("Seconds from the graphic's start."),
});

/**
 * Serves both the first look and later partial updates, which is why no field is marked as
 * required and the need for css on the first call is stated in words. The parts update
 * differently: pieces merge by id, but css is replaced whole. If a look has pieces a and b,
 * sending b alone leaves a untouched, yet sending a stylesheet with just b's rules would strip
 * those of a, and the call is refused. To leave the pieces unchanged, omit the list, because an
 * empty one falls below its minimum of 1.
 */
const LOOK = obj({
  css: str(
    "The whole stylesheet: required for the first look. Later calls send it only to change it, and then complete: css replaces the previous stylesheet (pieces merge by id, the stylesheet does not), so a partial one that drops rules the pieces use is refused.",
  ),
  pieces: arr(PIECE, { minItems: 1, maxItems: 12 }),
  notes: str(
    "Your statement of the system: what colours mean, where graphics live, how things move.",
  ),
  fonts: obj({
    display: str("The headline face: any font id from search_assets kind font."),
    body: str("The face of the rest of the type: same ids."),
  }),
  removePieces: arr(str("A piece id."), { description: "Pieces of the current look to drop." }),
});

/**
 * One shape covers two kinds of graphic: a look instance uses pieceId with props, and a live code
 * graphic uses html, or innerHtml with its optional companions. The schema does not enforce that
 * split, so the field descriptions have to say which kind each belongs to. The box is in fractions
 * of the canvas: on a canvas 1920 pixels wide, x 0.1 and w 0.5 give a left edge at 192 and a width
 * of 960. The default of fit depends on the kind: true for look pieces, false for live graphics.
 */
const GRAPHIC = obj({
  pieceId: str("A piece of the current look; left out for a live code graphic."),
  clipId: str("An existing graphic clip to update in place (live code graphic)."),
  html: str(
    "A self-contained live graphic in HTML, CSS, SVG or a canvas, with an optional inline script that defines DATA and frame(t, el, ctx) or tl.",
  ),
  innerHtml: str("Structured live graphic markup with a style element (instead of whole html)."),
  css: str("An optional extra stylesheet for a live code graphic."),
  frameSource: str("A deterministic function expression of (t, el, ctx) for a live code graphic."),
  timelineBody: str("Optional GSAP statements against the paused timeline tl, in local time."),
  data: listOrJson(
    obj({ key: str("An editable data key."), value: PROPERTY_SCALAR }, ["key", "value"]),
    'A JSON object string of plain scalar DATA values (text, "#hex" colour, number, boolean), reflected in the inspector.',
    "Optional plain editable DATA object for a live code graphic.",
  ),
  textPatches: listOrJson(
    obj(
      {
        key: str('A text patch key: "path:0/1", "data-edit:key" or a selector.'),
        value: str("The replacement text."),
      },
      ["key", "value"],
    ),
    "A JSON object string mapping selector or path keys to replacement texts.",
    "Optional deterministic text patches applied after drawing.",
  ),
  fontFamily: str(
    'An optional display font id for a live code graphic ("google:Anton", "web:<id>", "user:<id>", "local:<family>", "sans", "serif", "mono"): loads the font and binds "--font-display".',
  ),
  fonts: LIVE_FONTS,
  props: arr(
    obj({ key: str("A prop name from the piece's propsSchema."), value: PROPERTY_VALUE }, [
      "key",
      "value",
    ]),
    { description: "The look piece's props." },
  ),
  box: obj({
    x: num("Left, 0–1."),
    y: num("Top, 0–1."),
    w: num("Width, 0–1."),
    h: num("Height, 0–1."),
  }),
  on: SPOKEN_WORDS,
  startFrame: FRAME("The graphic's start, only without on"),
  durationFrames: int(
    "Length in frames; with on it may be left out, lasting through the last word plus a hold.",
    1,
  ),
  anchor: WORD_ANCHOR,
  words: arr(TIMED_WORD, {
    description: "The spoken words that the graphic lands on; filled from on when left out.",
  }),
  trackId: str("An optional destination graphics track."),
  label: str("The name shown on the timeline."),
  id: str("An optional id to mint."),
  fit: bool(
    "false keeps the instance exactly where and as large as placed; default true for look pieces, false for live graphics.",
  ),
});

/**
 * Handles adding and updating alike, so nothing is marked as required: a new text needs text and
 * startFrame, whereas an update may send an id and just the fields that change. An unknown id is
 * not simply an error, since with text and startFrame it creates the clip under that id. Look ids
 * come from one constant for both the enum and its description, but the font size limits of 24 and
 * 320 are repeated by hand in the set_texts description and must be changed in both places.
 * Placement is a percent box, unlike the 0 to 1 box of GRAPHIC.
 */
const TEXT_ITEM = obj({
  id: str(
    "The text clip to update. An id that names no clip, given with text and startFrame, creates the text under that id.",
  ),
  text: str(),
  startFrame: FRAME("Start"),
  durationFrames: int("Duration in frames.", 1),
  trackId: str(),
  look: {
    anyOf: [enumOf(NON_DIALOGUE_CAPTION_LOOK_IDS), DISPLAY_TEXT_LOOK_OBJECT],
    description: `A built-in canvas display-text look id (${NON_DIALOGUE_CAPTION_LOOK_IDS.join(", ")}) or a look override object.`,
  },
  preset: enumOf(TEXT_PRESET_IDS),
  animation: enumOf(TEXT_ANIMATION_IDS),
  color: str("#RGB / #RRGGBB"),
  accentColor: str("#RGB / #RRGGBB"),
  fontSize: num(undefined, { min: 24, max: 320 }),
  fontWeight: num(undefined, { min: 300, max: 950 }),
  fontFamily: str(
    '"preset" (the preset\'s own face), "sans", "serif", "mono", "web:<library id from get_state.fonts>", "google:<Family>", "user:<id>" or "local:<installed family>", ids from search_assets kind font.',
  ),
  align: enumOf(["left", "center", "right"]),
  placement: PLACEMENT_PCT,
});

/**
 * The keys are the tool names, and the descriptions refer to one another by them, so renaming a
 * key means editing those texts too. Using satisfies checks each entry against ToolSchema yet
 * keeps the exact keys in the type, so a misspelled lookup fails to compile. The runtime limits
 * are spelled out in compose_component, and apply_component points back there, adding the bake
 * route for visuals the limits exclude. Take care with remove in mount_code_stage: sent with
 * neither clipId nor entry it unmounts all code-stage clips, not just the default page.
 */
export const COMPONENT_TOOLS = {
  compose_component: {
    description: say(
      "Returns the generation contract {system, prompt, target} for one motion-graphic component, assembled from the live output: the real box, the backdrop under it, the creator's brand graphics (when the creator has a brand) and the spoken beats in its window.",
      "Decide atFrame, durationFrames, placement and backdrop first; pass clipId to rewrite an existing component, whose timing and box are then supplied.",
      "Generate the response yourself with your own model and submit it with apply_component; no credits are charged here.",
      MG_RUNTIME_CAPABILITIES,
    ),
    inputSchema: obj(
      {
        instruction: str("What the component must communicate, in one concrete sentence."),
        clipId: str("An existing graphic clip to rewrite."),
        atFrame: FRAME("The new component's start"),
        durationFrames: int("The new component's duration in frames.", 1),
        placement: PLACEMENT_PCT,
        backdrop: str("What sits under the box and which zones must stay clear."),
        fontFamily: str(
          'Optional display face: any font id from search_assets kind font ("user:", "web:", "google:", "local:"). The brief then defines the CSS variable "--font-display"; copy the same value to apply_component.',
        ),
      },
      ["instruction"],
    ),
  },
  set_look: {
    description: say(
      "Writes the output's look: its visual system and the few parametric pieces that every graphic of the video is an instance of. Instances keep their props and are drawn again.",
      'css is a plain stylesheet applied inside pieces only; ":root" means the look.',
      "A piece's source is a function expression that takes props and ctx and returns a record of html (the markup: HTML, CSS, SVG, or a canvas with 2D or WebGL drawing), animate(tl, el, ctx) (builds motion with GSAP 3 on the paused timeline tl, time 0 being the instance's start) and frame(t, el, ctx) (draws deterministically at local time t, and may return a promise).",
      "el is the piece's host element; ctx holds width, height, duration, t, words, active, data and progress(start, dur).",
      "Every frame depends on time only: no timers, clock or randomness; no network, storage, scripts, iframes or embedded video; no outside stylesheets or CSS font-face rules.",
      'The look\'s fonts define "--font-display" and "--font-body" inside pieces and ship with the export: never write a font family name literally.',
      "propsSchema declares what can be edited without generating again. Every word that a graphic shows comes from its props: a text prop is always in the markup, an empty one draws nothing, and this video's wording is never written into the source.",
      "Each piece is test-rendered before the look is accepted; placed instances whose text the change leaves cut off are listed (textCutOff).",
      "Once a look exists, a call updates it: sent pieces replace the pieces of those ids and the others stay; css, fonts and notes keep their values unless sent; removePieces drops pieces.",
    ),
    inputSchema: obj({ look: LOOK }, ["look"]),
  },
  place_graphics: {
    description: say(
      "Places or updates graphics on the graphics tracks: instances of the current look's pieces (pieceId with props), or self-contained live code graphics (html, or innerHtml with optional frameSource or timelineBody and optional plain data; no look needed; clipId updates an existing graphic in place).",
      "Live graphics support HTML, CSS, SVG, a canvas with 2D or WebGL drawing, deterministic frame(t, el, ctx) callbacks and the timeline tl, with optional DATA fields reflected in the inspector.",
      "box is in canvas units (0 to 1; left out, the full frame).",
      "on names spoken words (index: the get_transcript row; text: the exact copied words): the graphic starts on the first, lasts through the last plus a short hold (or durationFrames), stays tied to them and receives their times in the words of ctx. startFrame with durationFrames is for a moment when nobody speaks.",
      "Look instances are measured and fitted unless fit is false.",
      "Values, placement and timing change later through set_clip_properties and move_clips, without generating again.",
    ),
    inputSchema: obj({ items: arr(GRAPHIC, { minItems: 1 }) }, ["items"]),
  },
  mount_code_stage: {
    description: say(
      'Mounts, reloads or removes a workspace HTML page on a dedicated "codeStage" lane, for live playback and export in the studio.',
      'The entry defaults to "edit/page.html". On a timeline that is not empty, the stage covers the whole timeline when startFrame and durationFrames are left out; pass durationFrames on an empty timeline, or when you stage several scenes one after another without overlapping.',
      "Calling again for an existing entry updates it in place and bumps its revision, so the live preview reloads at once.",
      "remove true unmounts by clipId, by entry, or every code-stage clip.",
    ),
    inputSchema: obj({
      entry: str(
        'The page\'s path relative to the workspace, default "edit/page.html"; it must end with ".html" or ".htm" and must not leave the workspace.',
      ),
      startFrame: FRAME("The stage's start (0 when left out)"),
      durationFrames: int(
        "The stage's duration in timeline frames; on a timeline that is not empty, the rest of the timeline when left out.",
        1,
      ),
      label: str("A short label shown on the timeline clip."),
      query: str('An optional query string passed to the page, without the leading "?".'),
      opaque: bool(
        "true paints an opaque stage; false lays it transparently over the lower lanes.",
      ),
      enabled: bool("Whether the code-stage clip is enabled (default true)."),
      clipId: str("An existing code-stage clip to update or remove."),
      trackId: str("An optional target code-stage track."),
      remove: bool(
        "true unmounts the matching code-stage clip (by clipId, by entry, or all when neither is given).",
      ),
      bumpRevision: bool(
        "Increment the revision so the live preview reloads the page (default true on an update).",
      ),
    }),
  },
  apply_component: {
    description: say(
      "Validates and places the component that you generated from a compose_component contract: raw (your whole generated text), with the target clipId, atFrame, durationFrames and placement copied unchanged.",
      "Lint rejections list the exact issues: fix those and nothing else, and apply again with the same clipId.",
      "A placed component comes back with one image of its settled frame on the real picture (settledFrame).",
      "A rejection for a script element, an outside library, an iframe or embedded video cannot be fixed by retrying, because the runtime is closed (see compose_component): rebuild the visual in markup, CSS, SVG or a canvas.",
      MG_BAKE_ROUTE,
      'Here this means import_media, then add_clips with role "broll" and the component\'s box.',
    ),
    inputSchema: obj({
      raw: str("The whole generated text in the contract that compose_component returned."),
      clipId: str("The target from compose_component, or the graphic clip to edit."),
      atFrame: FRAME("Start"),
      durationFrames: int("Duration in frames.", 1),
      placement: PLACEMENT_PCT,
      label: str("A short timeline label."),
      fontFamily: str(
        'The fontFamily passed to compose_component, copied unchanged; it binds "--font-display" on the placed component.',
      ),
    }),
  },
  set_texts: {
    description: say(
      "Adds or updates native canvas display-text clips in one call: items without id are added (text and startFrame are required), items with id update that clip.",
      `look is a built-in canvas look id (${NON_DIALOGUE_CAPTION_LOOK_IDS.join(", ")}) or a look override object (text, surface, motion, layout).`,
      `The legacy preset (${TEXT_PRESET_IDS.join(" / ")}) and animation (${TEXT_ANIMATION_IDS.join(" / ")}) also work.`,
      "placement is a percent box; color, accentColor, fontSize (24 to 320), fontWeight, fontFamily and align are optional overrides.",
      "Simple hooks, titles, labels and calls to action belong here, not in a bespoke component.",
    ),
    inputSchema: obj({ items: arr(TEXT_ITEM, { minItems: 1 }) }, ["items"]),
  },
  read_brand: {
    description: say(
      "Returns the brand snapshot explicitly selected for this project, with its reusable style guidance, editing preferences and fixed caption and logo settings.",
      "Check get_state first, and call read_brand only when get_state includes a brand.",
      "Apply the brand where the current request leaves a choice open; enabled capabilities are optional when useful, not quotas; the latest explicit instruction of the user wins.",
      "It answers brand null (no_brand) when the project has no brand, and never adopts an account default.",
    ),
    inputSchema: obj({}),
  },
} satisfies Record<string, ToolSchema>;
