/**
 * Keeps a table of the fields that can be set on a clip, with the kinds of clips that take each
 * one and the wording for the kinds that don't. Everything else is derived from that table:
 * clipPropertiesFor filters it by kind, and clipPropertySummary runs that filter over the labelled
 * kinds and joins the results into one sentence. A second map answers for field names that aren't
 * in the table, by naming the tool or the field to use instead. The module holds constant data and
 * pure functions, so it changes no clip and checks no value itself.
 */
export type ClipKind = "narrative" | "media" | "graphic" | "codeStage" | "audio";

/**
 * One row of the table. In the rows below, kinds and the keys of elsewhere together cover the five
 * clip kinds without overlap: source is taken by narrative, media and audio, so elsewhere explains
 * graphic and codeStage. The type can't enforce this, because elsewhere is Partial, so a new row
 * or a new kind needs its refusals written by hand.
 */
type ClipProperty = {
  /**
   * The field name as a caller writes it. It is unique within the table, and clipPropertiesFor
   * returns it unchanged.
   */
  key: string;
  /** The kinds of clips that take it. */
  kinds: readonly ClipKind[];
  /** A clip that shows a still image doesn't take it. */
  needsVideo?: boolean;
  /**
   * Says what setting the field does, with its unit and range where it has one. A range such as
   * 0.25 to 4 for speed is wording here, so it has to be kept in step with whatever enforces it.
   */
  summary: string;
  /** What to tell whoever sets it on another kind. */
  elsewhere: Partial<Record<ClipKind, string>>;
};

/**
 * Plural phrases, because clipPropertySummary puts "take" right after them. The Record type makes
 * the compiler demand a label as soon as ClipKind gains a member.
 */
const KIND_LABEL: Readonly<Record<ClipKind, string>> = {
  narrative: "story-spine (narrative) clips",
  media: "B-roll and image (media) clips",
  graphic: "graphic and text clips",
  codeStage: "code stage clips",
  audio: "audio clips",
};
/**
 * Object.keys is typed as string[], hence the cast; it holds because KIND_LABEL must have exactly
 * the members of ClipKind as its keys. The order is that in which the labels are written, and the
 * summary follows it. The table below reads this list while the module loads, so it has to be
 * defined before CLIP_PROPERTIES.
 */
const KINDS = Object.keys(KIND_LABEL) as ClipKind[];

/**
 * Shared by the three kinds that refuse durationFrames. Their length is derived from source, so
 * setting both could contradict: the span decides and the frame count follows.
 */
const MEDIA_LENGTH =
  "a media clip's length follows its source span — pass source [inSec, outSec] instead";
/**
 * Appended to the refusal of opacity on a story-spine clip, after a sentence of its own. It
 * therefore has to be a complete sentence that also reads well in second place.
 */
const SPINE_FRAMING =
  "A story-spine clip is framed with set_clip_framing / box; its level and fades are set here with volumeDb / fades.";
/**
 * One answer for several redirects below (crop, radius, fit, anchor and scale), so a change of
 * wording here reaches them all. The redirect for preset has its own text, since that name could
 * also mean titles or captions.
 */
const FRAMING_REDIRECT =
  "Where a clip sits in the picture and which part of it shows is set_clip_framing (preset, fit, box, crop, radius).";

/** In the order in which a clip's changes list them. */
export const CLIP_PROPERTIES: readonly ClipProperty[] = [
  {
    key: "source",
    kinds: ["narrative", "media", "audio"],
    needsVideo: true,
    summary:
      "source seconds [inSec, outSec] that the clip plays; retrims the clip, whose length follows the span",
    elsewhere: {
      graphic: "a graphic clip has no source; resize it with durationFrames",
      codeStage:
        "a code stage clip has no media source; resize it with durationFrames or update its HTML entry with mount_code_stage",
    },
  },
  {
    key: "durationFrames",
    kinds: ["graphic", "codeStage"],
    summary: "new length in frames of a graphic, text or code stage clip",
    elsewhere: { narrative: MEDIA_LENGTH, media: MEDIA_LENGTH, audio: MEDIA_LENGTH },
  },
  {
    key: "speed",
    kinds: ["narrative", "media", "audio"],
    needsVideo: true,
    summary: "playback speed; on the spine the timeline ripples by default (0.25 to 4)",
    elsewhere: {
      graphic:
        "a graphic clip has no playback speed; retime it with durationFrames or animate through apply_component",
      codeStage:
        "a code stage clip has no playback speed; retime it with durationFrames or inside its HTML page",
    },
  },
  {
    key: "ripple",
    kinds: ["narrative"],
    summary:
      "whether a speed change on the spine shifts later material (default true); false keeps the clip's slot, which then plays less of its source when slower and more when faster",
    elsewhere: {
      media: "ripple applies to speed on the story spine only; other lanes never ripple",
      graphic: "ripple applies to speed on the story spine only",
      codeStage: "ripple applies to speed on the story spine only",
      audio: "ripple applies to speed on the story spine only; other lanes never ripple",
    },
  },
  {
    key: "volumeDb",
    kinds: ["narrative", "media", "audio"],
    needsVideo: true,
    summary: "level in dB, 0 = the source level (−60 to 20)",
    elsewhere: {
      graphic: "a graphic clip has no sound",
      codeStage: "a code stage clip has no sound",
    },
  },
  {
    key: "mute",
    kinds: ["narrative", "media", "audio"],
    needsVideo: true,
    summary: "silences the clip",
    elsewhere: {
      graphic: "a graphic clip has no sound",
      codeStage: "a code stage clip has no sound",
    },
  },
  {
    key: "fades",
    kinds: ["narrative", "media", "audio"],
    needsVideo: true,
    summary:
      "sound fade-in and fade-out lengths in frames (picture fades are opacity keyframes or transitions)",
    elsewhere: {
      graphic:
        "a graphic clip has no audio fades; its entrance and exit are part of the component (apply_component)",
      codeStage: "a code stage clip has no audio fades",
    },
  },
  {
    key: "filter",
    kinds: ["narrative", "media"],
    needsVideo: true,
    summary: "a simple grade of the picture; 1 leaves a channel untouched",
    elsewhere: {
      graphic: "a graphic clip is not graded; change its colours through apply_component",
      codeStage: "a code stage clip is not graded; style colours inside its HTML page",
      audio: "an audio clip has no picture to grade",
    },
  },
  {
    key: "opacity",
    kinds: ["media"],
    summary: "opacity of a B-roll or image clip (0 to 1)",
    elsewhere: {
      narrative: `opacity applies to B-roll, image and graphic clips. ${SPINE_FRAMING}`,
      graphic:
        "a graphic clip has no opacity property; change the component through apply_component or move it with box",
      codeStage:
        "a code stage clip has no opacity property; control transparency inside its HTML page or via opaque in mount_code_stage",
      audio: "an audio clip has no picture",
    },
  },
  {
    key: "cutout",
    kinds: ["narrative", "media"],
    needsVideo: true,
    summary:
      "true keeps only the people of a video clip (objects chosen with select_objects stay too), false shows the whole picture again and drops the chosen objects; on a story-spine clip true makes a cut-out copy of it on a lane over the talk, an ordinary clip from then on, and whatever lies on the lanes between the talk and that copy shows behind the people",
    elsewhere: {
      graphic: "a graphic clip has no footage to cut out",
      codeStage: "a code stage clip has no footage to cut out",
      audio: "an audio clip has no picture",
    },
  },
  {
    key: "portrait",
    kinds: ["narrative", "media"],
    needsVideo: true,
    summary:
      "portrait effects of video clips with people, rendered by the desktop application: background blur by depth behind the people (0.3 soft, 0.6 portrait mode, 1 strong), skin smoothing of faces, neck and hands that keeps pores and shading (0.3 to 0.5 natural, 1 pronounced), and lightening of small dark spots on the skin (which also lightens stubble); 0 turns one off and a field left out keeps its value",
    elsewhere: {
      graphic: "a graphic clip has no footage",
      codeStage: "a code stage clip has no footage",
      audio: "an audio clip has no picture",
    },
  },
  { key: "enabled", kinds: KINDS, summary: "whether the clip plays", elsewhere: {} },
  {
    key: "box",
    kinds: ["narrative", "media", "graphic"],
    summary: "the clip's box in canvas units",
    elsewhere: {
      codeStage: "a code stage clip fills the canvas stage; arrange elements inside its HTML page",
      audio: "an audio clip has no picture",
    },
  },
  {
    key: "props",
    kinds: ["graphic"],
    summary:
      "sets a graphic clip's declared editable properties; keys as listed under component.props in get_state",
    elsewhere: {
      narrative: "props belong to graphic components; a story-spine clip has none",
      media: "props belong to graphic components; a media clip has none",
      codeStage:
        "a code stage clip is configured via mount_code_stage (entry, query, opaque) and its HTML file",
      audio: "props belong to graphic components; an audio clip has none",
    },
  },
  {
    key: "motion",
    kinds: ["graphic"],
    summary:
      "retimes a graphic clip's own animation; speed 1 and delay 0 restore it; off true shows the graphic settled for its whole length with no entrance or exit, false animates it again",
    elsewhere: {
      narrative: "motion belongs to graphic components; retime footage with speed",
      media: "motion belongs to graphic components; retime footage with speed",
      codeStage: "a code stage clip drives its own animation from seek time in its HTML page",
      audio: "motion belongs to graphic components; an audio clip has none",
    },
  },
  {
    key: "texts",
    kinds: ["graphic"],
    summary:
      "replaces a graphic clip's on-screen wording by text key (keys and current wording under component.texts in get_state), plain text, with no regeneration",
    elsewhere: {
      narrative: "texts belong to graphic components; a story-spine clip has none",
      media: "texts belong to graphic components; a media clip has none",
      codeStage:
        "edit wording directly in the code stage HTML file and reload with mount_code_stage",
      audio: "texts belong to graphic components; an audio clip has none",
    },
  },
];

/** Fields that belong to other tools or have other names. */
export const CLIP_PROPERTY_REDIRECTS = {
  assetId: "Replacing a clip's media is swap_clip_media {clipId, assetId}.",
  keyframes:
    "Framing that moves (box, crop) and opacity over time is set_keyframes {clipId, property: placement | opacity, keyframes}.",
  startFrame: "Timing moves are move_clips {items: [{clipId, startFrame, trackId?}]}.",
  trackId: "Moving a clip between lanes is move_clips {items: [{clipId, startFrame, trackId}]}.",
  crop: FRAMING_REDIRECT,
  radius: FRAMING_REDIRECT,
  fit: FRAMING_REDIRECT,
  preset:
    "Framing presets are set_clip_framing preset; title presets are set_texts; caption presets are set_captions.",
  anchor: FRAMING_REDIRECT,
  scale: FRAMING_REDIRECT,
  text: "Title text and its look are set_texts.",
  muted: "The field is mute.",
  volume: "The field is volumeDb (−60…+20, 0 = source level).",
  fadeIn: "Fades are fades {in, out} in frames.",
  fadeOut: "Fades are fades {in, out} in frames.",
};

/**
 * Takes any string, which is why kinds is widened before includes: on an array of ClipKind the
 * compiler would refuse a plain string. An unknown kind matches no row and gives an empty list
 * rather than an error. The keys come in table order, so "codeStage" gives durationFrames,
 * enabled. needsVideo isn't consulted, so "media" gives what a video clip takes, including fields
 * that a still image refuses.
 */
export const clipPropertiesFor = (kind: string) =>
  CLIP_PROPERTIES.filter(({ kinds }) => (kinds as readonly string[]).includes(kind)).map(
    ({ key }) => key,
  );

/** Which kind takes what, in one sentence. */
export function clipPropertySummary(): string {
  const parts = KINDS.map((kind) => {
    // For audio this reads "audio clips take source, speed, volumeDb, mute, fades, enabled". Since
    // the keys come from the table, a new row shows up here without further work.
    const taken = `${KIND_LABEL[kind]} take ${clipPropertiesFor(kind).join(", ")}`;
    // The list for image clips is written out by hand. It matches the media rows without
    // needsVideo, which are opacity, enabled and box; adding such a row, or changing that flag on
    // one, means changing this text too.
    return kind === "media" ? `${taken} (image clips: opacity, box, enabled only)` : taken;
  });
  // The parts are separated by semicolons because each already contains commas; the single full
  // stop closes the whole sentence.
  return `${parts.join("; ")}.`;
}
