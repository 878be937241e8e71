/*
 * Shows the words of a caption singly, each in the middle of the picture. Their spans lie on top
 * of one another and are hidden before playback; each then gets one tween in at its start and one
 * out at its end, counted from the first word. The size is set per word, so a long one shrinks
 * without making the others smaller.
 */
import { FILLING, scopedStyle } from "../templates/scoped-style.ts";
import type { RenderedGraphic } from "../templates/template-registry.ts";
import { escapeHtml, round3 } from "../templates/text-conversions.ts";
import { fromTo, setNow, to } from "../templates/timeline.ts";
import { sizeOnOneLine } from "./line-metrics.ts";
import type { CaptionWord } from "./words.ts";

/**
 * Also the least time before a word may leave.
 */
const ENTRANCE_SEC = 0.22;
/** Of the picture's width. Bold letters need the rest. */
const WIDEST_PCT = 78;
/** Where the words come from in turn. */
const OFFSETS = [
  { x: "-0.6em", y: 0 },
  { x: "0.6em", y: 0 },
  { x: 0, y: "0.5em" },
  { x: 0, y: "-0.5em" },
] as const;

/** One big word at a time. */
export function renderSlam(words: readonly CaptionWord[], id: string, scale = 1): RenderedGraphic {
  const startSec = words[0]?.start ?? 0;
  const fontPx = Math.max(24, Math.round(150 * scale));
  const spans = words.map(({ text }, i) => {
    const size = sizeOnOneLine(text, fontPx, WIDEST_PCT);
    return `<span class="w" id="${id}-w${i}" style="font-size:${size}">${escapeHtml(text)}</span>`;
  });
  const style = scopedStyle(id, [
    [
      ".cap-root",
      FILLING,
      "display:flex;align-items:center;justify-content:center;container-type:inline-size",
    ],
    [".w", "position:absolute;color:var(--fg);font-weight:800;max-width:90%;text-align:center"],
  ]);
  // The exit waits for the entrance: a first word of 0.1 seconds leaves from 0.22, not from 0.1.
  // The four offsets repeat, so the fifth word comes from the left again.
  const timeline = words.flatMap(({ start, end }, i) => {
    const target = `#${id}-w${i}`;
    const at = start - startSec;
    const there = { autoAlpha: 1, scale: 1, x: 0, y: 0 };
    return [
      fromTo(
        target,
        { autoAlpha: 0, scale: 0.55, ...OFFSETS[i % OFFSETS.length] },
        { ...there, duration: ENTRANCE_SEC, ease: "back.out(2.2)" },
        round3(at),
      ),
      to(
        target,
        { autoAlpha: 0, scale: 1.08, duration: 0.12 },
        round3(Math.max(at + ENTRANCE_SEC, end - startSec)),
      ),
    ];
  });
  return {
    innerHtml: `<div class="cap-root">${spans.join("")}</div>\n${style}`,
    timelineBody: [setNow(`#${id} .w`, { autoAlpha: 0 }), ...timeline].join("\n"),
  };
}
