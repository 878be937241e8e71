/** The built-in looks in their order. */
export const CAPTION_LOOK_META = [
  { id: "clean", category: "minimal" },
  { id: "documentary", category: "minimal" },
  { id: "editorial", category: "minimal" },
  { id: "cinema", category: "minimal" },
  { id: "paper", category: "craft" },
  { id: "tape", category: "craft" },
  { id: "sketch", category: "craft" },
  { id: "magazine", category: "craft" },
  { id: "glass", category: "glass" },
  { id: "news", category: "glass" },
  { id: "terminal", category: "glass" },
  { id: "industrial", category: "glass" },
  { id: "sticker", category: "pop" },
  { id: "comic", category: "pop" },
  { id: "bubble", category: "pop" },
  { id: "karaoke", category: "pop" },
  { id: "vcr", category: "retro" },
  { id: "neon", category: "retro" },
  { id: "glitch", category: "retro" },
  { id: "ticket", category: "retro" },
  { id: "art", category: "kinetic" },
  { id: "beast", category: "kinetic" },
  { id: "ribbon", category: "kinetic" },
  { id: "hollow", category: "kinetic" },
  { id: "podcast", category: "dialogue" },
  { id: "chat", category: "dialogue" },
  { id: "variety", category: "dialogue" },
  { id: "interview", category: "dialogue" },
] as const;

/**
 * The union of the literal ids, which exists because `as const` on the table keeps each id from
 * widening to string. A row added to the table extends this type by itself.
 */
export type CaptionLookId = (typeof CAPTION_LOOK_META)[number]["id"];

/**
 * Keeps the order of the table. The test in looks.test.ts compares this list with the keys of
 * BUILTIN_CAPTION_LOOKS, order included, so a look has to be added to both at the same place. The
 * schema of a look also spells the ids out for agents.
 */
export const CAPTION_LOOK_IDS = CAPTION_LOOK_META.map(({ id }) => id);

/** What a text on the canvas takes: only captions have speakers. */
export const NON_DIALOGUE_CAPTION_LOOK_IDS = CAPTION_LOOK_META.filter(
  ({ category }) => category !== "dialogue",
).map(({ id }) => id);
