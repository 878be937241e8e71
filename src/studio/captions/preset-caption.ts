import { languageMark, withSigns } from "../templates/reading-order.ts";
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
import { orderOf, type Shown, shownWords } from "./word-order.ts";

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
  const order = orderOf(caption.words);
  const language = look.upper ? languageMark(caption.words.map(({ text }) => text).join(" ")) : "";
  const segments = caption.segments.map((rows, s) => {
    const spans = rows.map((row) => {
      const words = row.map((placed) => ({ ...placed.word, ...placed }));
      return shownWords(words, order)
        .map((word) => wordSpan(word, caption, order))
        .join("");
    });
    const content = look.stack
      ? spans.map((row, k) => `<div class="cap-row r${k}">${row}</div>`).join("")
      : spans.join("");
    return `<div class="cap-line${look.stack ? " cap-stacked" : ""}" id="${id}-s${s}"${language}>${content}</div>`;
  });
  const main = isCue ? `<div class="cap-stack">${segments.join("")}</div>` : segments.join("");
  return `<div class="cap-root">${main}${sub ? subMarkup(sub, id) : ""}</div>`;
}

function wordSpan(
  { word, index, text, isSpaced }: Shown<PlacedWord & { text: string }>,
  caption: SettledCaption,
  order: ReturnType<typeof orderOf>,
): string {
  const { look, id } = caption;
  const { highlight, color } = word.decoration ?? {};
  const classes = ["w"];
  if (isSpaced) classes.push("sp");
  let style = "";
  if (highlight === "underline" || highlight === "color") {
    classes.push(`word-${highlight}`);
    const marked = color && HEX_COLOR.test(color) ? color : highlightOf(caption);
    style = ` style="--word-highlight:${marked}"`;
  }
  const deco = look.mode === "emphasis" && look.deco ? '<span class="deco"></span>' : "";
  const content = `${deco}<span class="t">${withSigns(escapeHtml(text), order)}</span>`;
  return `<span class="${classes.join(" ")}" id="${id}-w${index}"${style}>${content}</span>`;
}

/** Of marked words that bring no colour of their own. */
function highlightOf({ overrides, look }: SettledCaption): string {
  return overrides.emphasis ?? look.emphasis ?? look.decoColor ?? DEFAULT_HIGHLIGHT;
}

function subMarkup({ lines }: SettledSub, id: string): string {
  const order = orderOf(lines.flat());
  const content = lines.map((line) => {
    const spans = shownWords(line, order).map(
      ({ text, isSpaced }) =>
        `<span${isSpaced ? ' class="sp"' : ""}>${withSigns(escapeHtml(text), order)}</span>`,
    );
    return `<div class="cap-sub-line">${spans.join("")}</div>`;
  });
  return `<div class="cap-sub" id="${id}-sub">${content.join("")}</div>`;
}
