import type { RenderedGraphic } from "../templates/template-registry.ts";
import { escapeHtml } from "../templates/text-conversions.ts";
import { DEFAULT_HIGHLIGHT } from "./caption-animations.ts";
import { captionStyle } from "./caption-style.ts";
import { captionTimeline } from "./caption-timeline.ts";
import {
  type Caption,
  type PlacedWord,
  type SettledCaption,
  type SettledSub,
  settle,
} from "./settled-caption.ts";
import { type CaptionWord, latinJoin } from "./words.ts";

const HEX_COLOR = /^#[0-9a-f]{6}$/i;

export function renderPresetCaption(caption: Caption): RenderedGraphic {
  const settled = settle(caption);
  return {
    innerHtml: `${markup(settled)}\n${captionStyle(settled)}`,
    timelineBody: captionTimeline(settled).join("\n"),
  };
}

function markup(caption: SettledCaption): string {
  const { id, look, isCue, sub } = caption;
  const segments = caption.segments.map((rows, s) => {
    const spans = rows.map((row) => row.map((_, i) => wordSpan(row, i, caption)).join(""));
    const content = look.stack
      ? spans.map((row, k) => `<div class="cap-row r${k}">${row}</div>`).join("")
      : spans.join("");
    return `<div class="cap-line${look.stack ? " cap-stacked" : ""}" id="${id}-s${s}">${content}</div>`;
  });
  const main = isCue ? `<div class="cap-stack">${segments.join("")}</div>` : segments.join("");
  return `<div class="cap-root">${main}${sub ? subMarkup(sub, id) : ""}</div>`;
}

function wordSpan(row: readonly PlacedWord[], i: number, caption: SettledCaption): string {
  const { word, index } = row[i] as PlacedWord;
  const { look, id } = caption;
  const { highlight, color } = word.decoration ?? {};
  const classes = ["w"];
  if (isSpaced(word, row[i + 1]?.word)) classes.push("sp");
  let style = "";
  if (highlight === "underline" || highlight === "color") {
    classes.push(`word-${highlight}`);
    const marked = color && HEX_COLOR.test(color) ? color : highlightOf(caption);
    style = ` style="--word-highlight:${marked}"`;
  }
  const deco = look.mode === "emphasis" && look.deco ? '<span class="deco"></span>' : "";
  const text = `<span class="t">${escapeHtml(word.text)}</span>`;
  return `<span class="${classes.join(" ")}" id="${id}-w${index}"${style}>${deco}${text}</span>`;
}

/** Of marked words that bring no colour of their own. */
function highlightOf({ overrides, look }: SettledCaption): string {
  return overrides.emphasis ?? look.emphasis ?? look.decoColor ?? DEFAULT_HIGHLIGHT;
}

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
  return `<div class="cap-sub" id="${id}-sub">${content.join("")}</div>`;
}
