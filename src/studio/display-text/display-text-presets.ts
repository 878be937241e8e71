type DisplayTextPreset = { id: string; defaultAnimation: string };

/** The looks of a title. */
export const DISPLAY_TEXT_PRESETS: readonly DisplayTextPreset[] = [
  { id: "clean", defaultAnimation: "slideUp" },
  { id: "editorial", defaultAnimation: "wordReveal" },
  { id: "headline", defaultAnimation: "popIn" },
  { id: "outline", defaultAnimation: "wordSlide" },
  { id: "marker", defaultAnimation: "highlightPop" },
  { id: "label", defaultAnimation: "highlightBlock" },
];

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
