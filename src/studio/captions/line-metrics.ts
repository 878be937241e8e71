import { n } from "../templates/text-conversions.ts";
import { captionCanvasFontFamilies } from "./caption-fonts.ts";
import {
  BASE_CAPTION_FONT_PX,
  CAPTION_WEIGHT_BOLD,
  CAPTION_WEIGHT_REGULAR,
  type CaptionPreset,
} from "./caption-presets.ts";
import { type CaptionWord, latinJoin } from "./words.ts";

/** Tall and square films are as wide, and all others wider. */
const NARROWEST_PX = 1080;

export type LineOptions = {
  bold?: boolean;
  /** A font id. */
  font?: string;
  measureText?: typeof measureTextPx;
};

export type LineMetrics<Item> = {
  fontPx: number;
  availablePx: number;
  widthOf(item: Item): number;
};

type Canvas = {
  getContext(kind: "2d"): { font: string; measureText(text: string): { width: number } } | null;
};
type Page = { document?: { createElement(name: "canvas"): Canvas } };

/** Null where there is no page, as in a worker. */
let measureCtx: ReturnType<Canvas["getContext"]> | undefined;

export function measureTextPx(text: string, font: string): number | null {
  try {
    measureCtx ??= (globalThis as Page).document?.createElement("canvas").getContext("2d") ?? null;
    if (!measureCtx) return null;
    measureCtx.font = font;
    return measureCtx.measureText(text).width;
  } catch {
    return null;
  }
}

/** Chinese, Japanese and Korean characters are as wide as they are high. */
export function estCharEm(character: string): number {
  if ((character.codePointAt(0) ?? 0) >= 0x2e80) return 1;
  if (/[A-Z0-9]/.test(character)) return 0.62;
  return /[a-z]/.test(character) ? 0.52 : 0.34;
}

export const estWordEm = (text: string) =>
  [...text].reduce((sum, character) => sum + estCharEm(character), 0);

/**
 * The size of big letters on one line. Where they would run out of a tall picture, they take no more than
 * a share of the width of their container.
 */
export function sizeOnOneLine(text: string, fontPx: number, widestPct: number): string {
  const widthEm = [...text].reduce((sum, letter) => sum + Math.max(0.52, estCharEm(letter)), 0);
  const fits = widthEm * fontPx <= (widestPct / 100) * NARROWEST_PX;
  return fits ? `${fontPx}px` : `min(${fontPx}px,${n(widestPct / widthEm)}cqw)`;
}

export function captionWeight(preset: CaptionPreset, bold?: boolean): number {
  if (bold === undefined) return preset.weight ?? CAPTION_WEIGHT_REGULAR;
  return bold ? CAPTION_WEIGHT_BOLD : CAPTION_WEIGHT_REGULAR;
}

/** How much a line holds, and how much of it each word takes, with the space after it. */
export function lineMetrics(
  words: readonly CaptionWord[],
  preset: CaptionPreset,
  widthPct: number,
  scale: number,
  canvasW = 1080,
  { bold, font, measureText = measureTextPx }: LineOptions = {},
): LineMetrics<CaptionWord> {
  const fontPx = Math.max(10, Math.round(BASE_CAPTION_FONT_PX * scale));
  const spacePx = Math.round(fontPx * 0.3);
  const isPlated = Boolean(preset.bg || preset.stack?.plates?.length);
  const paddingPx = isPlated ? Math.round(fontPx * 0.42) * 2 : 0;
  const trackingPx = (preset.trackingEm ?? 0) * fontPx;
  const style = preset.italic ? "italic " : "";
  const families = captionCanvasFontFamilies(preset, font);
  const cssFont = `${style}${captionWeight(preset, bold)} ${fontPx}px ${families}`;

  const widths = new Map(
    words.map((word, i) => {
      const text = preset.upper ? word.text.toUpperCase() : word.text;
      const next = words[i + 1];
      const space = next && latinJoin(word.text, next.text) ? spacePx : 0;
      const glyphs = measureText(text, cssFont) ?? estWordEm(text) * fontPx;
      return [word, glyphs + trackingPx * [...text].length + space];
    }),
  );
  const linePx = (Math.max(1, widthPct) / 100) * Math.max(1, canvasW);
  return {
    fontPx,
    availablePx: Math.max(2 * fontPx, linePx - paddingPx - fontPx * 0.15),
    widthOf: (word) => widths.get(word) ?? 0,
  };
}
