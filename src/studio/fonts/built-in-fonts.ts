export const DISPLAY_TEXT_FONT_IDS = ["preset", "sans", "serif", "mono"] as const;
