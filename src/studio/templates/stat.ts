/*
 * Draws a big figure with a label beneath it, as markup plus the statements that bring both in.
 * The value is measured before the style is written, so a long one gets a smaller font instead of
 * a second line. Both texts are read with str, so a slot that holds a number rather than a string
 * shows as empty.
 */
import { sizeOnOneLine } from "../captions/line-metrics.ts";
import { CENTRED_COLUMN, FILLING, scopedStyle } from "./scoped-style.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { escapeHtml, str } from "./text-conversions.ts";
import { from } from "./timeline.ts";

/** Of the picture's width. */
const WIDEST_PCT = 94;

/** A big number with its meaning under it. */
export function renderStat(slots: Slots, id: string): RenderedGraphic {
  const value = str(slots.value);
  const label = str(slots.label);
  const style = scopedStyle(id, [
    [".stat-root", FILLING, CENTRED_COLUMN, "container-type:inline-size"],
    [
      ".stat-val",
      "font-family:var(--font-num);font-weight:800;line-height:1;white-space:nowrap",
      `font-size:${sizeOnOneLine(value, 280, WIDEST_PCT)}`,
      "letter-spacing:-0.03em;color:var(--accent);text-shadow:var(--glow)",
    ],
    [
      ".stat-label",
      "margin-top:28px;font-family:var(--font-head);font-size:48px;font-weight:600;color:var(--fg)",
    ],
  ]);
  // The label sets off at 0.18 s while the figure still grows until 0.4 s, and the whole entrance
  // is over at 0.18 + 0.35 = 0.53 s.
  const timeline = [
    from(`#${id} .stat-val`, { autoAlpha: 0, scale: 0.6, duration: 0.4, ease: "back.out(1.8)" }, 0),
    from(`#${id} .stat-label`, { autoAlpha: 0, y: 24, duration: 0.35 }, 0.18),
  ];
  return {
    innerHtml: `<div class="stat-root"><div class="stat-val" data-edit="value">${escapeHtml(value)}</div><div class="stat-label" data-edit="label">${escapeHtml(label)}</div></div>\n${style}`,
    timelineBody: timeline.join("\n"),
  };
}
