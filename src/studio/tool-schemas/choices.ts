/*
 * Holds the ids and labels that fill the enums and descriptions of the tool schemas. Some lists
 * are written out here; others are derived once, at load, from the catalogues of moves,
 * transitions and caption presets, so an entry added there reaches the agents by itself.
 */
import { CAMERA_MOVES } from "../camera-moves.ts";
import { CAPTION_ANIMATIONS } from "../captions/caption-animations.ts";
import { CAPTION_LOOK_HINTS, CAPTION_PRESETS } from "../captions/caption-presets.ts";
import { CUT_TRANSITION_EFFECTS } from "../cut-transitions.ts";
import {
  DISPLAY_TEXT_ANIMATION_IDS,
  DISPLAY_TEXT_PRESET_IDS,
} from "../display-text/display-text-presets.ts";

export const CLIP_ROLES = ["primary", "broll", "narration", "music", "sfx"];
export const TRACK_TYPES = ["visual", "graphics", "codeStage", "audio", "caption"];
export const TRACK_ROLES = [
  "broll",
  "graphics",
  "codeStage",
  "narration",
  "music",
  "sfx",
  "managedCaptions",
];
export const VOICE_LANGUAGES = [
  "zh",
  "yue",
  "en",
  "pt",
  "ko",
  "es",
  "ja",
  "id",
  "ru",
  "fr",
  "it",
  "de",
  "nl",
  "ar",
  "tr",
  "uk",
  "vi",
];
export const MONTAGE_WANTS = ["front", "side", "back", "none", "any"];

const idsOf = (list: readonly { id: string }[]) => list.map(({ id }) => id);

// With "none", what is there goes away.
export const ZOOM_PRESET_IDS = [...idsOf(CAMERA_MOVES), "none"];
/**
 * "none" is added by hand because it is a request to remove a transition, not an effect of the
 * catalogue.
 */
export const TRANSITION_EFFECT_IDS = [...idsOf(CUT_TRANSITION_EFFECTS), "none"];

export const TEXT_PRESET_IDS = DISPLAY_TEXT_PRESET_IDS;
export const TEXT_ANIMATION_IDS = DISPLAY_TEXT_ANIMATION_IDS;

export const CAPTION_PRESET_IDS = idsOf(CAPTION_PRESETS);
/** Only looks with a hint are still offered. */
export const CAPTION_CURRENT_PRESET_IDS = CAPTION_PRESET_IDS.filter((id) =>
  CAPTION_LOOK_HINTS.has(id),
);

/**
 * Iterating the hints yields pairs, so an entry "clean" with the hint "plain white" reads "clean
 * (plain white)".
 */
export const CAPTION_LOOKS = Array.from(CAPTION_LOOK_HINTS, ([id, hint]) => `${id} (${hint})`).join(
  ", ",
);
export const CAPTION_MOTIONS = CAPTION_ANIMATIONS.map(({ id, hint }) => `${id} (${hint})`).join(
  ", ",
);
