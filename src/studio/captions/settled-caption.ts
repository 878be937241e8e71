import { animatedCaptionPreset, type CaptionLook } from "./caption-animations.ts";
import {
  captionLineSegments,
  captionStackRows,
  captionStackScale,
  rowColor,
} from "./caption-lines.ts";
import {
  BASE_CAPTION_FONT_PX,
  DEFAULT_SUB_CAPTION_PRESET,
  getCaptionPreset,
} from "./caption-presets.ts";
import { captionWeight, lineMetrics } from "./line-metrics.ts";
import { type CaptionWord, wordsFromText } from "./words.ts";

/** How much of the canvas a long word may take: letters have outlines, and some rows are tilted. */
const CANVAS_SHARE = 0.94;
/** Beside a line, in ems. */
export const PLATE_PADDING_EM = 0.42;

/** In percent of the canvas: the bottom edge, the middle, the width and the least height. */
type Place = { yPct: number; xPct: number; wPct: number; hPct: number; scale: number };

type LineOverrides = {
  color?: string;
  /** Null takes the plate away. */
  bg?: string | null;
  bold?: boolean;
  font?: string;
};

export type Caption = {
  /** Of the element around the graphic. */
  id: string;
  words: readonly CaptionWord[];
  look: CaptionLook;
  place: Place;
  canvasW: number;
  /** All lines are shown at once. */
  isCue: boolean;
  overrides: LineOverrides & {
    accentColor?: string;
    emphasis?: string;
    strokeColor?: string;
    /** At scale 1. */
    strokePx?: number;
  };
  sub?: {
    text: string;
    place: Partial<Place>;
    overrides: LineOverrides & { animation?: string; preset?: string };
  };
};

/** A word, the place it has among all words of the caption, and its colour when it isn't spoken. */
export type PlacedWord = { word: CaptionWord; index: number; color: string };

/** A caption with all settled that its markup, its style and its timeline need. */
export type SettledCaption = Omit<Caption, "sub"> & {
  fontPx: number;
  weight: number;
  /** By the parts that are shown one after another, then by their rows. */
  segments: PlacedWord[][][];
  /** Rows with a word that is wider than the canvas, and the size at which it isn't. */
  shrunkRows: { segment: number; row: number; fontPx: number }[];
  /**
   * Segments with a word that is wider than their plate, and the width, in percent, at which it isn't. The
   * widest one comes last.
   */
  widePlates: { segment: number; wPct: number }[];
  sub?: SettledSub;
};

export type SettledSub = {
  look: CaptionLook;
  place: Partial<Place> & { wPct: number };
  font?: string;
  fontPx: number;
  weight: number;
  lines: CaptionWord[][];
};

export function settle(caption: Caption): SettledCaption {
  const { words, place, canvasW, overrides } = caption;
  const { bold, font } = overrides;
  const look = ownLook(caption.look, overrides);
  const { stack } = look;
  const room = [place.wPct, place.scale, canvasW, { bold, font }] as const;
  const fontPx = Math.max(10, Math.round(BASE_CAPTION_FONT_PX * place.scale));
  const shrunkRows: SettledCaption["shrunkRows"] = [];
  const widePlates: SettledCaption["widePlates"] = [];
  const isPlated = Boolean(look.bg || stack?.plates);
  const besideEm = 2 * (isPlated ? PLATE_PADDING_EM + (stack?.staggerEm ?? 0) : 0);

  let index = 0;
  const segments = captionLineSegments(words, look, ...room).map((segment, s) => {
    const rows = stack ? captionStackRows(segment, look, ...room) : [segment];
    return rows.map((row, k) => {
      const color = rowColor(look, k);
      const rowPx = Math.round(fontPx * (stack ? captionStackScale(stack, k) : 1));
      const { widthOf, availablePx } = lineMetrics(row, look, ...room);
      const widthEm = row.reduce((sum, word) => sum + widthOf(word), 0) / fontPx;
      const onCanvasPx = (canvasW * CANVAS_SHARE) / (widthEm + besideEm);
      const widestPx = Math.floor(Math.max(availablePx / widthEm, onCanvasPx));
      if (rowPx > widestPx) shrunkRows.push({ segment: s, row: k, fontPx: widestPx });
      const widthPx = Math.min(rowPx, widestPx) * widthEm + 2 * PLATE_PADDING_EM * rowPx;
      const wPct = (100 * widthPx) / canvasW;
      if (isPlated && wPct > place.wPct) widePlates.push({ segment: s, wPct });
      return row.map((word) => ({ word, index: index++, color }));
    });
  });
  return {
    ...caption,
    look,
    fontPx,
    weight: captionWeight(look, bold),
    segments,
    shrunkRows,
    widePlates: widePlates.sort((one, other) => one.wPct - other.wPct),
    sub: caption.sub && settleSub(caption.sub, caption),
  };
}

/** The look with what the caption itself says about it. */
function ownLook(look: CaptionLook, overrides: Caption["overrides"]): CaptionLook {
  const { accentColor, emphasis } = overrides;
  const own = repainted(look, overrides);
  if (accentColor) {
    own.emphasis = accentColor;
    own.decoColor = accentColor;
  }
  if (emphasis && own.mode === "emphasis") {
    if (own.emphasis || !own.deco) own.emphasis = emphasis;
    if (own.deco) own.decoColor = emphasis;
  }
  return own;
}

/** A colour of its own is that of all rows. */
function repainted(look: CaptionLook, { color, bg }: LineOverrides): CaptionLook {
  return {
    ...look,
    text: color ?? look.text,
    stack: color && look.stack ? { ...look.stack, colors: undefined } : look.stack,
    bg: bg === null ? undefined : (bg ?? look.bg),
  };
}

function settleSub(
  { text, place, overrides }: NonNullable<Caption["sub"]>,
  caption: Caption,
): SettledSub {
  const preset = getCaptionPreset(overrides.preset || DEFAULT_SUB_CAPTION_PRESET);
  const look = repainted(animatedCaptionPreset(preset, overrides.animation), overrides);
  const scale = place.scale ?? caption.place.scale * 0.7;
  const wPct = place.wPct ?? caption.place.wPct;
  const { bold, font } = overrides;
  const words = wordsFromText(text, 0, 1);
  return {
    look,
    place: { ...place, wPct },
    font,
    fontPx: Math.max(9, Math.round(BASE_CAPTION_FONT_PX * scale)),
    weight: bold ? 700 : captionWeight(look, bold),
    lines: captionLineSegments(words, look, wPct, scale, caption.canvasW, { font }),
  };
}
