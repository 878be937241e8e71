/*
 * Lists the looks a title can take and the motions it can have, and checks unknown values against
 * these lists. The ids of the looks are derived from the presets, so the guard and the lookup
 * follow a new look by themselves. The motions are a list of their own, kept by hand.
 */
import { t } from "../messages.ts";

type DisplayTextPreset = {
  id: string;
  defaultAnimation: string;
  readonly label: string;
  readonly description: string;
};

const DEFAULT_DISPLAY_TEXT_PRESET = "clean";

/** The looks of a title. */
export const DISPLAY_TEXT_PRESETS: readonly DisplayTextPreset[] = [
  preset("clean", "slideUp"),
  preset("editorial", "wordReveal"),
  preset("headline", "popIn"),
  preset("outline", "wordSlide"),
  preset("marker", "highlightPop"),
  preset("label", "highlightBlock"),
];

/** Its texts are looked up whenever they are read, in the language of that moment. */
function preset(id: string, defaultAnimation: string): DisplayTextPreset {
  return {
    id,
    defaultAnimation,
    // A getter, so that a change of language shows at the next read; spreading a preset into a new
    // object would freeze its texts.
    get label() {
      return t(`engine.textPreset.${id}`);
    },
    get description() {
      return t(`engine.textPreset.${id}Detail`);
    },
  };
}

export const DISPLAY_TEXT_PRESET_IDS: readonly string[] = DISPLAY_TEXT_PRESETS.map(({ id }) => id);

export const DISPLAY_TEXT_ANIMATION_IDS: readonly string[] = [
  "none",
  "popIn",
  "slideUp",
  "typewriter",
  "wordReveal",
  "wordSlide",
  "highlightPop",
  "highlightBlock",
];

export function isDisplayTextPresetId(value: unknown): value is string {
  return (DISPLAY_TEXT_PRESET_IDS as readonly unknown[]).includes(value);
}

export function isDisplayTextAnimationId(value: unknown): value is string {
  return (DISPLAY_TEXT_ANIMATION_IDS as readonly unknown[]).includes(value);
}

export function displayTextPreset(id: unknown): DisplayTextPreset {
  // An unknown id, such as "neon" or undefined, becomes "clean", so the search below finds a
  // preset and the cast holds.
  const known = isDisplayTextPresetId(id) ? id : DEFAULT_DISPLAY_TEXT_PRESET;
  return DISPLAY_TEXT_PRESETS.find((one) => one.id === known) as DisplayTextPreset;
}
