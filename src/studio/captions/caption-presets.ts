/** The size of a caption at scale 1. */
export const BASE_CAPTION_FONT_PX = 64;
/**
 * In CSS terms 500 is one step above normal text, which is 400.
 */
export const CAPTION_WEIGHT_REGULAR = 500;
/**
 * The art looks that need still heavier letters set a weight of 900 themselves.
 */
export const CAPTION_WEIGHT_BOLD = 800;

/**
 * Has to be the id of an entry in CAPTION_PRESETS, because getCaptionPreset falls back on it
 * without a further check.
 */
const DEFAULT_CAPTION_PRESET = "em-yellow";
/** Of the translation under a caption. */
export const DEFAULT_SUB_CAPTION_PRESET = "ln-clean";

/** How a caption looks. Colours are CSS, and one em is the size of the text a field is about. */
export type CaptionPreset = {
  /**
   * Has to be unique across all the lists, as BY_ID keeps one look for each id. Once an id is
   * renamed or removed, a lookup by the old one gives the default look and no error.
   */
  id: string;
  /** The key of its display name. */
  name: string;
  /** "emphasis" marks each word while it is spoken. */
  mode: "line" | "emphasis";
  /**
   * The colour of the words. In a stack it serves only where the row gets no colour from
   * stack.colors.
   */
  text: string;
  /**
   * The colour of the spoken word. The looks here give it in "emphasis" mode only, and those of
   * that mode that lack it have a deco to mark the word instead.
   */
  emphasis?: string;
  /**
   * captionStyle doesn't read this one but the weight settled for the caption, so a change here
   * shows only as far as that follows it.
   */
  weight?: number;
  /**
   * Done by CSS when the text is shown, so the words themselves keep their case. Chinese
   * characters have no case and look the same. The translation line under a caption ignores it.
   */
  upper?: boolean;
  /**
   * Unlike upper, trackingEm and tiltDeg, this also applies where the look is used for a
   * translation.
   */
  italic?: boolean;
  /**
   * Left out, the text is sans-serif. A font chosen for the single caption comes before this one,
   * both when measuring and when showing.
   */
  font?: "serif" | "mono";
  /**
   * Degrees, clockwise when positive: the -6 of "art-ticket" makes its right end rise. Zero and a
   * missing value both leave the caption level.
   */
  tiltDeg?: number;
  /**
   * Space added after each letter, negative to draw them together. At a size of 64 px, 0.04 is
   * 2.56 px.
   */
  trackingEm?: number;
  /**
   * The width is centred on the edge of the letter, and the fill is painted over its inner half.
   * At 64 px, 0.2 em is 12.8 px, of which 6.4 px show outside. With a transparent fill, as in the
   * first row of "art-hollow", the inner half shows too.
   */
  stroke?: { color: string; widthEm: number };
  /**
   * Left out, text without a bg gets the default dark shadow, and text with one gets none. Plates
   * of a stack don't count as a bg, so the looks with stack.plates say "none" to keep their
   * letters flat.
   */
  shadow?: string;
  /** The plate behind each line. */
  bg?: string;
  /**
   * Left out, it is 0.28 for the plate from bg and 0.18 for the plates of rows. Zero is a value of
   * its own and gives square corners. At 64 px, 0.28 comes to 18 px after rounding.
   */
  plateRadiusEm?: number;
  /**
   * A CSS border for the plate from bg; the plates of rows take none. Its ems are of the caption's
   * size, so 0.05em at 64 px is 3.2 px.
   */
  plateBorder?: string;
  /** What grows in under or behind the spoken word. */
  deco?: "underline" | "highlight";
  /**
   * Goes with deco: the rule for the deco writes this colour as it is and has no other to fall
   * back on.
   */
  decoColor?: string;
  /**
   * Its presence decides how words are divided: with it, captionLineSegments makes blocks of rows,
   * and without it single lines, for which captionStackRows returns no rows.
   */
  stack?: CaptionStack;
};

/** Rows of one caption, each with the next entry of every list. */
export type CaptionStack = {
  /** How wide a row may be, in ems of the base size. */
  rowEm: number;
  /**
   * How many rows a block may have before the next words go to a block of their own. With 1,
   * planStackRows accepts only what fits one row; it never plans more than two.
   */
  maxRows: number;
  /**
   * Factors of the font size. A larger row holds less: 6 em of 64 px are 384 px, which at 1.5
   * leaves room for 256 px of text measured at scale 1. A single entry counts for every row, and
   * without a list the factor is 1.
   */
  scales?: readonly number[];
  /**
   * They come before the look's text colour. With two entries, a third row has the first colour
   * again.
   */
  colors?: readonly string[];
  /**
   * Backgrounds of single rows. With this list the plate from bg is left out, and the rows stand
   * further apart, 0.1 em instead of 0.02.
   */
  plates?: readonly string[];
  /**
   * Shifts the first row to the left by this much, the second to the right, and so on, in ems of
   * the row's own size. With 0.6 they lie 1.2 em apart if both are equally large. The shift is a
   * transform, so it takes no room in the layout.
   */
  staggerEm?: number;
  /**
   * Lines the rows up at the side where reading starts; left out, they are centred.
   */
  align?: "start";
};

/**
 * Those ending in "-line" have no stack and stay on one line; the others are blocks of up to two
 * rows. Where both exist they are tuned apart, so a change to one doesn't reach the other:
 * "art-ticket" is tilted by -6 degrees and "art-ticket-line" by -3. Lengths given in em grow with
 * the caption, those in px don't.
 */
const CAPTION_ART_PRESETS: readonly CaptionPreset[] = [
  {
    id: "art-beast-line",
    name: "engine.artBeastLine",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#ffe600",
    weight: 900,
    upper: true,
    tiltDeg: -2,
    stroke: { color: "#000000", widthEm: 0.18 },
    shadow: "0 0.09em 0 #000000",
  },
  {
    id: "art-comic-line",
    name: "engine.artComicLine",
    mode: "line",
    text: "#ffe600",
    weight: 900,
    tiltDeg: 2,
    stroke: { color: "#000000", widthEm: 0.2 },
    shadow: "0.06em 0.09em 0 #000000",
  },
  {
    id: "art-neon-line",
    name: "engine.artNeonLine",
    mode: "line",
    text: "#ffffff",
    weight: 700,
    trackingEm: 0.04,
    shadow: "0 0 0.1em #ff2bd6,0 0 0.35em #ff2bd6,0 0 0.8em #b100ff",
  },
  {
    id: "art-glitch-line",
    name: "engine.artGlitchLine",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    upper: true,
    shadow: "0.05em 0 0 #ff0050,-0.05em 0 0 #00f0ff",
  },
  {
    id: "art-ticket-line",
    name: "engine.artTicketLine",
    mode: "line",
    text: "#111111",
    weight: 900,
    upper: true,
    tiltDeg: -3,
    bg: "#ffe600",
    plateRadiusEm: 0,
    shadow: "none",
  },
  {
    id: "art-bubble-line",
    name: "engine.artBubbleLine",
    mode: "line",
    text: "#111111",
    weight: 800,
    tiltDeg: 1,
    bg: "#ffffff",
    plateRadiusEm: 0.5,
    shadow: "none",
  },
  {
    id: "art-beast",
    name: "engine.artBeast",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    upper: true,
    tiltDeg: -3,
    stroke: { color: "#000000", widthEm: 0.2 },
    shadow: "0 0.09em 0 #000000",
    stack: { rowEm: 6, maxRows: 2, scales: [1.3], colors: ["#ffffff", "#ffe600"] },
  },
  {
    id: "art-keyline",
    name: "engine.artKeyline",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    stroke: { color: "#111111", widthEm: 0.12 },
    stack: { rowEm: 6, maxRows: 2, scales: [0.9, 1.5], colors: ["#ffffff", "#ffe34f"] },
  },
  {
    id: "art-ribbon",
    name: "engine.artRibbon",
    mode: "line",
    text: "#ffffff",
    weight: 800,
    tiltDeg: -2,
    shadow: "none",
    stack: { rowEm: 6.5, maxRows: 2, plates: ["#ff3b6b", "#161616"], staggerEm: 0.6 },
  },
  {
    id: "art-ticket",
    name: "engine.artTicket",
    mode: "line",
    text: "#111111",
    weight: 900,
    upper: true,
    tiltDeg: -6,
    plateRadiusEm: 0,
    shadow: "none",
    stack: { rowEm: 7, maxRows: 2, plates: ["#ffe600"] },
  },
  {
    id: "art-comic",
    name: "engine.artComic",
    mode: "line",
    text: "#ffe600",
    weight: 900,
    tiltDeg: 3,
    stroke: { color: "#000000", widthEm: 0.22 },
    shadow: "0.06em 0.09em 0 #000000",
    stack: { rowEm: 6, maxRows: 2, scales: [1, 1.2] },
  },
  {
    id: "art-neon",
    name: "engine.artNeon",
    mode: "line",
    text: "#ffffff",
    weight: 700,
    trackingEm: 0.04,
    shadow: "0 0 0.1em #ff2bd6,0 0 0.35em #ff2bd6,0 0 0.8em #b100ff",
    stack: { rowEm: 7, maxRows: 2 },
  },
  {
    id: "art-glitch",
    name: "engine.artGlitch",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    upper: true,
    shadow: "0.05em 0 0 #ff0050,-0.05em 0 0 #00f0ff",
    stack: { rowEm: 7, maxRows: 2 },
  },
  {
    id: "art-hollow",
    name: "engine.artHollow",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    upper: true,
    stroke: { color: "#ffffff", widthEm: 0.05 },
    shadow: "none",
    stack: { rowEm: 6, maxRows: 2, scales: [1, 1.15], colors: ["transparent", "#ffffff"] },
  },
  {
    id: "art-duo",
    name: "engine.artDuo",
    mode: "line",
    text: "#ffffff",
    weight: 800,
    shadow: "0 2px 10px rgba(0,0,0,0.8)",
    stack: { rowEm: 8, maxRows: 2, colors: ["#ffffff", "#c9a6ff"] },
  },
  {
    id: "art-magazine",
    name: "engine.artMagazine",
    mode: "line",
    text: "#ffffff",
    font: "serif",
    weight: 700,
    trackingEm: 0.02,
    shadow: "0 2px 10px rgba(0,0,0,0.75)",
    stack: {
      rowEm: 6,
      maxRows: 2,
      scales: [1.4, 0.8],
      colors: ["#ffffff", "#e6e1d6"],
      align: "start",
    },
  },
  {
    id: "art-tower",
    name: "engine.artTower",
    mode: "line",
    text: "#ffffff",
    weight: 900,
    upper: true,
    trackingEm: -0.02,
    stroke: { color: "#000000", widthEm: 0.1 },
    stack: { rowEm: 4.5, maxRows: 2, colors: ["#ffffff", "#ff4d4d"] },
  },
  {
    id: "art-bubble",
    name: "engine.artBubble",
    mode: "line",
    text: "#111111",
    weight: 800,
    tiltDeg: 1.5,
    shadow: "none",
    plateRadiusEm: 0.5,
    stack: { rowEm: 7, maxRows: 2, plates: ["#ffffff", "#9ff2c8"], staggerEm: 0.4 },
  },
];

/**
 * None of these has a stack or marks the spoken word, so captions in them are single lines of one
 * colour. Those with a bg but no shadow of their own get no shadow at all.
 */
const CAPTION_STYLE_PRESETS: readonly CaptionPreset[] = [
  {
    id: "style-documentary",
    name: "engine.styleDocumentary",
    mode: "line",
    text: "#ffffff",
    weight: 500,
    shadow: "0 2px 8px #000000,0 0 2px #000000",
  },
  {
    id: "style-outline",
    name: "engine.styleOutline",
    mode: "line",
    text: "#ffffff",
    weight: 800,
    stroke: { color: "#111111", widthEm: 0.16 },
    shadow: "0 3px 0 #111111",
  },
  {
    id: "style-editorial",
    name: "engine.styleEditorial",
    mode: "line",
    text: "#fff7e7",
    font: "serif",
    italic: true,
    weight: 500,
    shadow: "0 2px 7px #000000",
  },
  {
    id: "style-news",
    name: "engine.styleNews",
    mode: "line",
    text: "#ffffff",
    weight: 800,
    bg: "#172c47",
    plateRadiusEm: 0,
    plateBorder: "0.05em solid #e7bc64",
  },
  {
    id: "style-paper",
    name: "engine.stylePaper",
    mode: "line",
    text: "#28231b",
    bg: "#f5eddc",
    font: "serif",
    weight: 500,
    plateRadiusEm: 0.04,
    plateBorder: "0.025em solid #b4a58a",
    shadow: "none",
  },
  {
    id: "style-terminal",
    name: "engine.styleTerminal",
    mode: "line",
    text: "#b9f6bb",
    bg: "#10251d",
    font: "mono",
    plateRadiusEm: 0.06,
    plateBorder: "0.025em solid #629477",
    shadow: "none",
  },
  {
    id: "style-sticker",
    name: "engine.styleSticker",
    mode: "line",
    text: "#171717",
    weight: 800,
    stroke: { color: "#ffffff", widthEm: 0.12 },
    shadow: "4px 5px 0 #ff86b5",
  },
  {
    id: "style-glass",
    name: "engine.styleGlass",
    mode: "line",
    text: "#ffffff",
    weight: 500,
    bg: "rgba(16,22,29,0.58)",
    plateRadiusEm: 0.65,
    plateBorder: "0.025em solid rgba(255,255,255,0.5)",
    shadow: "none",
  },
];

/** The looks to choose from come first; those after them are kept for the captions that have them. */
export const CAPTION_PRESETS: readonly CaptionPreset[] = [
  ...CAPTION_ART_PRESETS,
  ...CAPTION_STYLE_PRESETS,
  {
    id: "em-yellow",
    name: "engine.yellowPop",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#ffe34f",
  },
  {
    id: "kw-yellow",
    name: "engine.keyPhrases",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#ffe34f",
  },
  {
    id: "em-green",
    name: "engine.neonGreen",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#5affb6",
  },
  {
    id: "em-purple-black",
    name: "engine.purpleBlack",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#cf96ff",
    bg: "rgba(0,0,0,0.72)",
  },
  {
    id: "em-serif-black",
    name: "engine.mintSerif",
    mode: "emphasis",
    text: "#ffffff",
    emphasis: "#63ffc7",
    bg: "rgba(0,0,0,0.72)",
    font: "serif",
  },
  {
    id: "em-underline",
    name: "engine.blackUnderline",
    mode: "emphasis",
    text: "#ffffff",
    bg: "rgba(0,0,0,0.8)",
    deco: "underline",
    decoColor: "#ffffff",
  },
  {
    id: "em-blue-line",
    name: "engine.blueUnderline",
    mode: "emphasis",
    text: "#111111",
    emphasis: "#0059ff",
    bg: "rgba(255,255,255,0.78)",
    deco: "underline",
    decoColor: "#0059ff",
  },
  {
    id: "em-box-purple",
    name: "engine.purpleBlocks",
    mode: "emphasis",
    text: "#ffffff",
    bg: "rgba(118,40,187,0.85)",
    deco: "highlight",
    decoColor: "rgba(0,0,0,0.4)",
  },
  {
    id: "em-box-blue",
    name: "engine.blueBlocks",
    mode: "emphasis",
    text: "#ffffff",
    bg: "rgba(0,89,255,0.85)",
    deco: "highlight",
    decoColor: "#000000",
  },
  {
    id: "em-pink",
    name: "engine.pinkPop",
    mode: "emphasis",
    text: "#fccfcf",
    emphasis: "#ffffff",
    bg: "rgba(236,137,134,0.85)",
  },
  {
    id: "em-gold-serif",
    name: "engine.goldCream",
    mode: "emphasis",
    text: "#b89d4c",
    emphasis: "#7f6000",
    bg: "rgba(248,233,192,0.85)",
    font: "serif",
  },
  { id: "ln-clean", name: "engine.cleanWhite", mode: "line", text: "#ffffff" },
  {
    id: "ln-black",
    name: "engine.blackTape",
    mode: "line",
    text: "#ffffff",
    bg: "rgba(0,0,0,0.85)",
  },
  {
    id: "ln-navy",
    name: "engine.navySerif",
    mode: "line",
    text: "#ffffff",
    bg: "rgba(70,80,109,0.85)",
    font: "serif",
  },
  {
    id: "ln-white",
    name: "engine.whiteTape",
    mode: "line",
    text: "#3901ee",
    bg: "rgba(255,255,255,0.85)",
    italic: true,
  },
  {
    id: "ln-orange",
    name: "engine.orangeTape",
    mode: "line",
    text: "#ffffff",
    bg: "rgba(255,140,90,0.85)",
  },
  {
    id: "ln-yellow",
    name: "engine.yellowTape",
    mode: "line",
    text: "#000000",
    bg: "rgba(255,227,79,0.85)",
  },
  {
    id: "ln-red",
    name: "engine.redMono",
    mode: "line",
    text: "#ffffff",
    bg: "rgba(255,0,0,0.85)",
    font: "mono",
  },
  { id: "ln-mint", name: "engine.mintGlow", mode: "line", text: "#63ffc7" },
];

/** What agents read about the looks to choose from, in the order they read it. */
export const CAPTION_LOOK_HINTS: ReadonlyMap<string, string> = new Map([
  ["art-beast", "bold caps, thick black outline, tilted, second row yellow"],
  ["art-keyline", "small row then a big yellow key row"],
  ["art-ribbon", "each row on its own pink/black ribbon, staggered"],
  ["art-ticket", "black caps on a tilted yellow tag"],
  ["art-comic", "yellow comic lettering, heavy outline, slight tilt"],
  ["art-neon", "white text with pink neon glow"],
  ["art-glitch", "caps with red/cyan split shadow"],
  ["art-hollow", "outlined hollow row over a solid row"],
  ["art-duo", "two rows, second in lilac"],
  ["art-magazine", "left-aligned serif, big row over small row"],
  ["art-tower", "narrow stacked caps, last row red"],
  ["art-bubble", "white/mint rounded speech bubbles, staggered"],
  ["art-beast-line", "one line of bold caps, thick black outline, slight tilt, key words yellow"],
  ["art-comic-line", "one line of yellow comic lettering, heavy outline"],
  ["art-neon-line", "one line of white text with pink neon glow"],
  ["art-glitch-line", "one line of caps with red/cyan split shadow"],
  ["art-ticket-line", "one line of black caps on a tilted yellow tag"],
  ["art-bubble-line", "one line of dark text on a white rounded bubble"],
  ["style-documentary", "clean white text with soft shadow"],
  ["style-outline", "heavy white text, thick black outline"],
  ["style-editorial", "italic serif, warm white"],
  ["style-news", "navy news bar with gold border"],
  ["style-paper", "dark serif on a paper-colored plate"],
  ["style-terminal", "green mono text on a dark terminal plate"],
  ["style-sticker", "black text, white sticker outline, pink drop shadow"],
  ["style-glass", "white text on a frosted rounded plate"],
]);

/**
 * Built once when the module loads, so it has to stand below CAPTION_PRESETS. If two looks had the
 * same id, the later one would win.
 */
const BY_ID = new Map(CAPTION_PRESETS.map((preset) => [preset.id, preset]));

/**
 * Never fails: a missing or unknown id gives the default look, so callers can't tell from the
 * result that an id was wrong. The object is the shared one from the list; to vary a look, copy it
 * first, as in { ...preset, stack }.
 */
export function getCaptionPreset(id?: string): CaptionPreset {
  // The cast holds only while the default id is in the list.
  return BY_ID.get(id ?? "") ?? (BY_ID.get(DEFAULT_CAPTION_PRESET) as CaptionPreset);
}
