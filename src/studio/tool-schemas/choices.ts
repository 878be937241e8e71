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
