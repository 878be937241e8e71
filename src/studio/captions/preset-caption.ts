/*
 * Settles a caption and renders it. Look, sizes, weight and line breaks are worked out once, and
 * markup, style and timeline all read that one result, so they agree on indexes and colours. Ids
 * are built from the caption's id, with -s for a part, -w for a word and -sub for the translation,
 * and the timeline finds its targets by them. The translation is broken into lines separately.
 */
import type { RenderedGraphic } from "../templates/template-registry.ts";
import { escapeHtml } from "../templates/text-conversions.ts";
import {
  animatedCaptionPreset,
  type CaptionLook,
  DEFAULT_HIGHLIGHT,
} from "./caption-animations.ts";
import { captionLineSegments, captionStackRows, rowColor } from "./caption-lines.ts";
import {
  BASE_CAPTION_FONT_PX,
  DEFAULT_SUB_CAPTION_PRESET,
  getCaptionPreset,
} from "./caption-presets.ts";
import { captionStyle } from "./caption-style.ts";
import { captionTimeline } from "./caption-timeline.ts";
import { captionWeight } from "./line-metrics.ts";
import { type CaptionWord, latinJoin, wordsFromText } from "./words.ts";

const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/** In percent of the canvas: the bottom edge, the middle, the width and the least height. */
type Place = { yPct: number; xPct: number; wPct: number; hPct: number; scale: number };

type LineOverrides = {
  color?: string;
  /** Null takes the plate away. */
  bg?: string | null;
  bold?: boolean;
  font?: string;
};

type Caption = {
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

export function renderPresetCaption(caption: Caption): RenderedGraphic {
  const settled = settle(caption);
  return {
    innerHtml: `${markup(settled)}\n${captionStyle(settled)}`,
    timelineBody: captionTimeline(settled).join("\n"),
  };
}

function settle(caption: Caption): SettledCaption {
  const { words, place, canvasW, overrides } = caption;
  const { bold, font } = overrides;
  const look = ownLook(caption.look, overrides);
  const { stack } = look;
  // Shared by both calls below, so that rows are broken with the same width, scale and font as the
  // parts.
  const room = [place.wPct, place.scale, canvasW, { bold, font }] as const;

  // Runs on through all rows and parts, since it ends up in the ids: parts of two words and one
  // word get 0, 1 and 2. Starting again in each part would give the same id twice.
  let index = 0;
  const segments = captionLineSegments(words, look, ...room).map((segment) => {
    // Without a stack, a part is a single row.
    const rows = stack ? captionStackRows(segment, look, ...room) : [segment];
    return rows.map((row, k) => {
      const color = rowColor(look, k);
      return row.map((word) => ({ word, index: index++, color }));
    });
  });
  // The spread has to come first, so that the settled look and translation replace the ones passed
  // in.
  return {
    ...caption,
    look,
    fontPx: Math.max(10, Math.round(BASE_CAPTION_FONT_PX * place.scale)),
    weight: captionWeight(look, bold),
    segments,
    sub: caption.sub && settleSub(caption.sub, caption),
  };
}

/** The look with what the caption itself says about it. */
function ownLook(look: CaptionLook, overrides: Caption["overrides"]): CaptionLook {
  const { accentColor, emphasis } = overrides;
  const own = repainted(look, overrides);
  // Colours both the letters and the decoration. An emphasis colour is applied after it and
  // therefore wins.
  if (accentColor) {
    own.emphasis = accentColor;
    own.decoColor = accentColor;
  }
  if (emphasis && own.mode === "emphasis") {
    // A look that marks words by decoration alone keeps its letters as they are, and only the
    // decoration takes the colour. If there is no decoration, the letters must take it, or it
    // would not show.
    if (own.emphasis || !own.deco) own.emphasis = emphasis;
    if (own.deco) own.decoColor = emphasis;
  }
  return own;
}

/** A colour of its own is that of all rows. */
function repainted(look: CaptionLook, { color, bg }: LineOverrides): CaptionLook {
  // A new object, which lets ownLook assign to it without altering the look it was given.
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
  // An empty name also falls back to the default, which ?? would let through.
  const preset = getCaptionPreset(overrides.preset || DEFAULT_SUB_CAPTION_PRESET);
  const look = repainted(animatedCaptionPreset(preset, overrides.animation), overrides);
  // Seven tenths of the caption's scale: where the caption has 64px, the translation gets 45px.
  const scale = place.scale ?? caption.place.scale * 0.7;
  const wPct = place.wPct ?? caption.place.wPct;
  const { bold, font } = overrides;
  // These words serve the line breaks and the markup. The timeline moves the lines of a
  // translation as a whole and reads none of them.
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

function markup(caption: SettledCaption): string {
  const { id, look, isCue, sub } = caption;
  const segments = caption.segments.map((rows, s) => {
    // Passes the whole row along, as a word needs its successor to know whether a space follows.
    const spans = rows.map((row) => row.map((_, i) => wordSpan(row, i, caption)).join(""));
    const content = look.stack
      ? spans.map((row, k) => `<div class="cap-row r${k}">${row}</div>`).join("")
      : spans.join("");
    return `<div class="cap-line${look.stack ? " cap-stacked" : ""}" id="${id}-s${s}">${content}</div>`;
  });
  // Only a cue gets this box; its plate is what the timeline fades in around the moving lines.
  const main = isCue ? `<div class="cap-stack">${segments.join("")}</div>` : segments.join("");
  return `<div class="cap-root">${main}${sub ? subMarkup(sub, id) : ""}</div>`;
}

function wordSpan(row: readonly PlacedWord[], i: number, caption: SettledCaption): string {
  const { word, index } = row[i] as PlacedWord;
  const { look, id } = caption;
  const { highlight, color } = word.decoration ?? {};
  const classes = ["w"];
  // The space is a class and not a character, so no text stands between the spans.
  if (isSpaced(word, row[i + 1]?.word)) classes.push("sp");
  let style = "";
  if (highlight === "underline" || highlight === "color") {
    classes.push(`word-${highlight}`);
    // This goes into the style attribute unescaped, so nothing but a six-digit hex colour is taken
    // from the word. Any other value gives way to the caption's highlight.
    const marked = color && HEX_COLOR.test(color) ? color : highlightOf(caption);
    style = ` style="--word-highlight:${marked}"`;
  }
  // Under the same condition the timeline animates .deco, so a look without it has no empty
  // elements.
  const deco = look.mode === "emphasis" && look.deco ? '<span class="deco"></span>' : "";
  const text = `<span class="t">${escapeHtml(word.text)}</span>`;
  return `<span class="${classes.join(" ")}" id="${id}-w${index}"${style}>${deco}${text}</span>`;
}

/** Of marked words that bring no colour of their own. */
function highlightOf({ overrides, look }: SettledCaption): string {
  // The caption's own colour comes first, then the look's colour for letters, then that of its
  // decoration.
  return overrides.emphasis ?? look.emphasis ?? look.decoColor ?? DEFAULT_HIGHLIGHT;
}

/**
 * The last word of a row has no successor and so gets no space.
 */
const isSpaced = (word: CaptionWord, next?: CaptionWord) =>
  next !== undefined && latinJoin(word.text, next.text);

function subMarkup({ lines }: SettledSub, id: string): string {
  const content = lines.map((line) => {
    const spans = line.map((word, i) => {
      const spaced = isSpaced(word, line[i + 1]) ? ' class="sp"' : "";
      return `<span${spaced}>${escapeHtml(word.text)}</span>`;
    });
    return `<div class="cap-sub-line">${spans.join("")}</div>`;
  });
  // Stands beside the parts, not inside one, so it stays while they take turns.
  return `<div class="cap-sub" id="${id}-sub">${content.join("")}</div>`;
}
