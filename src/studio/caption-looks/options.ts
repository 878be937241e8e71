/**
 * Lists the words that a look may use for each of its choices. Because of `as const`, looks.ts can
 * derive union types from the arrays that look-schemas.ts turns into enums, so a new word reaches
 * both.
 */
export const CAPTION_TEXT_CASES = ["as-is", "upper", "lower"] as const;
export const CAPTION_SURFACE_SHAPES = ["none", "cue", "line", "word"] as const;
export const CAPTION_SURFACE_MATERIALS = ["solid", "paper", "glass", "tape", "sticker"] as const;
export const CAPTION_EMPHASIS_TREATMENTS = [
  "none",
  "color",
  "highlighter",
  "underline",
  "box",
  "block",
  "circle",
  "pop",
] as const;
export const CAPTION_EMPHASIS_TIMINGS = ["word", "cue"] as const;
export const CAPTION_ENTERS = [
  "cut",
  "fade",
  "rise",
  "pop",
  "pop-tilt",
  "slide",
  "blur",
  "typewriter",
] as const;
export const CAPTION_EXITS = ["cut", "fade"] as const;
export const CAPTION_REVEALS = ["cue", "word"] as const;
export const CAPTION_ACTIVE_WORD = ["none", "color", "karaoke", "bounce", "glow", "pill"] as const;
export const CAPTION_ALIGNS = ["center", "left", "right"] as const;
/**
 * Used by the speakers schema, which also spells the words out in its description.
 */
export const CAPTION_SPEAKER_BADGES = ["none", "pill", "tag", "bar", "dot"] as const;
