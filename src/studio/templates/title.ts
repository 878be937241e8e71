/*
 * Turns title slots into a heading with an optional second line, in one of two looks. Slots that
 * count as native display text get a style built from their font, colours, alignment and preset;
 * the others get a card whose look is fixed. Both ways share the same markup, put the style
 * element after it and hand back the timeline as text. The class names on the heading, the
 * selectors of the style and the targets of the timeline have to agree, since nothing else ties
 * them together.
 */
import {
  displayTextLook,
  displayTextUnits,
  isNativeDisplayText,
  safeDisplayColor,
} from "../display-text/display-text.ts";
import {
  displayTextPreset,
  isDisplayTextAnimationId,
} from "../display-text/display-text-presets.ts";
import { displayTextFontCss } from "../fonts/font-families.ts";
import { readingOrder } from "./reading-order.ts";
import { CENTRED_COLUMN, FILLING, scopedStyle } from "./scoped-style.ts";
import type { RenderedGraphic, Slots } from "./template-registry.ts";
import { escapeHtml, round3, str } from "./text-conversions.ts";
import { from, type Values } from "./timeline.ts";

/**
 * Only the two sides are listed. A miss means centred, be it "center", "justify" or no value, and
 * displayTextStyle uses that same miss to centre the text and the editorial line under it.
 */
const FLEX_ALIGN = new Map([
  ["left", "flex-start"],
  ["right", "flex-end"],
]);

/** Of the heading as a whole. */
const WHOLE_MOTIONS = new Map<string, Values>([
  ["popIn", { scale: 0.76, ease: "back.out(1.7)" }],
  ["slideUp", { y: 48, ease: "power3.out" }],
  ["highlightBlock", { scaleX: 0.18, transformOrigin: "left center", ease: "power3.out" }],
]);

/** Of its words or characters, one after another. */
const UNIT_MOTIONS = new Map<string, Values>([
  ["typewriter", { duration: 0.01, ease: "none" }],
  ["wordReveal", { y: 24, duration: 0.28, ease: "power2.out" }],
  ["wordSlide", { x: -28, rotate: -3, duration: 0.32, ease: "power3.out" }],
  ["highlightPop", { scale: 0.82, duration: 0.22, ease: "back.out(1.6)" }],
]);

/**
 * The start goes unused because a graphic's timeline counts in its own seconds. The duration
 * matters to display text alone; the classic card moves at a fixed pace.
 */
export function renderTitle(slots: Slots, id: string, _startSec = 0, durationSec = 3) {
  return isNativeDisplayText(slots) ? displayText(slots, id, durationSec) : classicCard(slots, id);
}

/**
 * The heading must come as finished HTML, while the second line comes as plain text and is escaped
 * here. An empty one leaves no element behind.
 */
function markup(heading: string, sub: string): string {
  const second = sub && `<div class="sub" data-edit="sub">${escapeHtml(sub)}</div>`;
  return `<div class="t-root">${heading}${second}</div>\n`;
}

function classicCard(slots: Slots, id: string): RenderedGraphic {
  const sub = str(slots.sub);
  const heading = `<h1 data-edit="text">${escapeHtml(str(slots.text))}</h1>`;
  const style = scopedStyle(id, [
    [".t-root", FILLING, CENTRED_COLUMN],
    [
      "h1",
      "color:var(--fg);font-family:var(--font-head);font-size:104px;font-weight:800",
      "text-align:center;max-width:82%;line-height:1.15;text-shadow:0 2px 30px rgba(0,0,0,0.5)",
    ],
    [
      ".t-root::after",
      'content:"";width:96px;height:4px;margin-top:32px;background:var(--accent)',
      "border-radius:2px;box-shadow:var(--glow)",
    ],
    [
      ".sub",
      "color:var(--accent);font-size:42px;font-weight:600;margin-top:24px;letter-spacing:0.04em",
    ],
  ]);
  const timeline = [from(`#${id} h1`, { opacity: 0, y: 60, duration: 0.6, ease: "power3.out" }, 0)];
  // Added only when markup has drawn the element, as GSAP would otherwise be given a target that
  // is not there.
  if (sub) timeline.push(from(`#${id} .sub`, { opacity: 0, y: 30, duration: 0.5 }, 0.2));
  return { innerHtml: markup(heading, sub) + style, timelineBody: timeline.join("\n") };
}

function displayText(slots: Slots, id: string, durationSec: number): RenderedGraphic {
  const text = str(slots.text);
  const sub = str(slots.sub);
  const preset = displayTextPreset(slots.preset);
  const animation = isDisplayTextAnimationId(slots.animation)
    ? slots.animation
    : preset.defaultAnimation;
  // These classes switch on rules in displayTextStyle. A preset and an animation may both fill the
  // same box; their selectors weigh the same, so the animation's rule, which stands later, wins.
  const classes = [`preset-${preset.id}`];
  if (animation === "highlightPop") classes.push("anim-highlight-pop");
  if (animation === "highlightBlock") classes.push("anim-highlight-block");
  const heading = `<h1 class="${classes.join(" ")}" data-edit="text">${displayTextUnits(text)}</h1>`;
  return {
    innerHtml: markup(heading, sub) + displayTextStyle(slots, id, preset.id),
    timelineBody: displayTextTimeline(animation, id, [...text].length, sub !== "", durationSec),
  };
}

function displayTextStyle(slots: Slots, id: string, preset: string): string {
  const flexAlign = FLEX_ALIGN.get(str(slots.align));
  const align = flexAlign ? str(slots.align) : "center";
  // A size that is not a number becomes 92, and 300 is held to 180. The second line follows at
  // 42%, but never under 24: 92 gives 38.64, so 39px.
  const fontPx = within(24, 180, finite(slots.fontSize, 92), 1);
  // Without a numeric weight no declaration is written, and the preset's look decides. The 0 given
  // to finite below is therefore never used.
  const hasWeight = Number.isFinite(slots.fontWeight);
  const family = displayTextFontCss(slots.fontFamily);
  // For text on a filled box: it drops the shadow that the heading would otherwise pass on to its
  // units.
  const plain = "color:var(--display-fg);text-shadow:none";
  return scopedStyle(id, [
    [
      ".t-root",
      `--display-fg:${safeDisplayColor(slots.color, "#FFFFFF")}`,
      `--display-accent:${safeDisplayColor(slots.accentColor, "#FFD24D")}`,
      FILLING,
      `display:flex;flex-direction:column;align-items:${flexAlign ?? "center"}`,
      "justify-content:center;overflow:visible",
    ],
    [
      "h1",
      `margin:0;max-width:100%;color:var(--display-fg);font-size:${fontPx}px`,
      readingOrder(str(slots.text)),
      displayTextLook(preset),
      family && `font-family:${family}`,
      hasWeight && `font-weight:${within(300, 950, finite(slots.fontWeight, 0), 50)}`,
      `line-height:1.04;text-align:${align};text-wrap:balance`,
      "text-shadow:0 3px 24px rgba(0,0,0,0.48)",
    ],
    [":is(.t-unit,.t-space)", "display:inline-block;white-space:pre"],
    [
      "h1.preset-editorial::after",
      'content:"";display:block;width:1.35em;height:3px',
      `margin:.22em ${flexAlign ? 0 : "auto"} 0;background:var(--display-accent)`,
      "box-shadow:var(--glow)",
    ],
    [
      ".preset-marker .t-unit",
      "padding:.03em .09em;margin:0 .015em",
      "background:linear-gradient(transparent 18%,var(--display-accent) 18% 88%,transparent 88%)",
      plain,
    ],
    [
      ".preset-label",
      "display:inline-block;width:auto;padding:.14em .3em;background:var(--display-accent)",
      "box-shadow:8px 8px 0 rgba(0,0,0,0.34)",
      plain,
    ],
    [
      ".anim-highlight-pop .t-unit",
      "padding:.03em .08em;margin:0 .012em;background:var(--display-accent)",
      plain,
    ],
    [
      ".anim-highlight-block",
      "display:inline-block;width:auto;padding:.12em .28em;background:var(--display-accent)",
      plain,
    ],
    [
      ".sub",
      "color:var(--display-accent);font-family:var(--font-body)",
      `font-size:${Math.max(24, Math.round(fontPx * 0.42))}px;font-weight:650;margin-top:.5em`,
      `letter-spacing:.04em;text-align:${align}`,
    ],
  ]);
}

/**
 * Nothing is converted: the string "40" gets the fallback, as do NaN and Infinity.
 */
const finite = (value: unknown, fallback: number) =>
  Number.isFinite(value) ? (value as number) : fallback;

/**
 * Rounds to the step first and limits afterwards, so the result stays in range. With a step of 50,
 * 640 / 50 = 12.8 becomes 13 and so 650.
 */
const within = (least: number, most: number, value: number, step: number) =>
  Math.min(most, Math.max(least, Math.round(value / step) * step));

function displayTextTimeline(
  animation: string,
  id: string,
  length: number,
  hasSub: boolean,
  durationSec: number,
): string {
  const whole = WHOLE_MOTIONS.get(animation);
  const byUnit = UNIT_MOTIONS.get(animation);
  // 18% of the graphic's time within limits: 3 s gives 0.54, 10 s would give 1.8 and is held to
  // 0.65.
  const duration = round3(Math.min(0.65, Math.max(0.25, durationSec * 0.18)));
  // Spreads the starts over 55% of the time, by characters even where words move. In 3 s, 30
  // characters give 1.65 / 30 = 0.055, 10 are held to 0.12 and 100 are raised to 0.025. The 1
  // keeps empty text from dividing by zero.
  const perUnitSec = (durationSec * 0.55) / Math.max(1, length);
  const stagger = round3(Math.min(0.12, Math.max(0.025, perUnitSec)));
  const timeline: string[] = [];
  // A whole heading takes the duration reckoned above, while units keep the one of their motion
  // and take the stagger. An animation in neither map, such as "none", ends here with no
  // statements, so the second line stands still too.
  if (whole) timeline.push(from(`#${id} h1`, { autoAlpha: 0, ...whole, duration }, 0));
  else if (byUnit) timeline.push(from(`#${id} .t-unit`, { autoAlpha: 0, ...byUnit, stagger }, 0));
  else return "";
  if (hasSub) timeline.push(from(`#${id} .sub`, { autoAlpha: 0, y: 18, duration: 0.35 }, 0.18));
  return timeline.join("\n");
}
