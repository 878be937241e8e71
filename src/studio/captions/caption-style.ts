/*
 * Turns a settled caption into the CSS that belongs to its id. captionStyle gathers rules from the
 * helpers below: the place of the line, the words, the deco, the rows of a stack, and the
 * translation if there is one. Sizes are worked out here from fontPx and the ems of the look.
 * Where lines break was settled before, so the rules keep the browser from wrapping them again.
 */
import { readingOrder } from "../templates/reading-order.ts";
import { FILLING, scopedStyle } from "../templates/scoped-style.ts";
import { n } from "../templates/text-conversions.ts";
import type { CaptionLook } from "./caption-animations.ts";
import { captionFontCss } from "./caption-fonts.ts";
import { captionStackScale, cycled, rowColor } from "./caption-lines.ts";
import type { SettledCaption, SettledSub } from "./preset-caption.ts";
import { type CaptionWord, joinWords } from "./words.ts";

/** Without a plate, text needs a shadow to stand out from any picture. */
const DEFAULT_SHADOW = "0 2px 12px rgba(0,0,0,0.85),0 0 3px rgba(0,0,0,0.8)";

/**
 * No wrapping, since a break made by the browser would undo the measured lines.
 */
const LINE = "display:flex;flex-wrap:nowrap;align-items:center;justify-content:center";
/**
 * The relative position also makes the word the box in which its deco is placed. Without flex:none
 * a tight line would squeeze its words.
 */
const WORD = "position:relative;top:-0.04em;flex:none;white-space:nowrap";

type Rule = Parameters<typeof scopedStyle>[1][number];

export function captionStyle(caption: SettledCaption): string {
  const { id, look, sub } = caption;
  return scopedStyle(id, [
    [".cap-root", FILLING, sub && raised(sub, caption)],
    ...lineRules(caption),
    wordRule(caption),
    ...(look.deco ? [decoRule(caption)] : []),
    ...stackRules(caption),
    ...textRules(caption),
    ...(sub ? subRules(sub, caption) : []),
  ]);
}

const orderOf = (words: readonly CaptionWord[]) =>
  readingOrder(joinWords(words.map(({ text }) => text)));

/**
 * Rounded to whole pixels: 0.28 em of 64 px is 17.92 and becomes 18px.
 */
const em = (fontPx: number, ems: number) => `${Math.round(fontPx * ems)}px`;

/** What stands behind the lines of a caption. */
function plate(look: CaptionLook, fontPx: number, upEm: number, asideEm: number): string | false {
  if (!look.bg) return false;
  const border = look.plateBorder ? `;border:${look.plateBorder}` : "";
  const radius = em(fontPx, look.plateRadiusEm ?? 0.28);
  // The font size is set here so that ems in the border are of the caption's size, not of the text
  // around it.
  return `font-size:${fontPx}px;background:${look.bg};padding:${em(fontPx, upEm)} ${em(fontPx, asideEm)};border-radius:${radius}${border}`;
}

function lineRules({ look, place, fontPx, isCue, words }: SettledCaption): Rule[] {
  const { xPct, yPct, wPct, hPct } = place;
  const tilt = look.tiltDeg ? `rotate(${n(look.tiltDeg)}deg)` : "";
  // Placed by its lower edge, so further rows grow upwards: a yPct of 90 gives bottom:10%.
  const placed = [
    `position:absolute;left:${n(xPct)}%;bottom:${n(100 - yPct)}%;box-sizing:border-box`,
    hPct > 0 && `min-height:${n(hPct)}%`,
    "pointer-events:auto",
    !look.stack?.plates && plate(look, fontPx, 0.22, 0.42),
  ];
  if (!isCue) {
    // A margin centres it: a tween of the line would take a shift by its own width for its place.
    const centred = `width:${n(wPct)}%;margin-left:${n(-wPct / 2)}%`;
    const tilted = tilt && `transform:${tilt};transform-origin:center bottom`;
    return [[".cap-line", LINE, orderOf(words), ...placed, centred, tilted]];
  }
  const align = look.stack?.align === "start" ? "flex-start" : "center";
  // A cue's box is only as wide as its text, so it can be centred only by half its own width. The
  // tilt stands in the same transform, as a second one would replace the first.
  return [
    [
      ".cap-stack",
      ...placed,
      `transform:translateX(-50%) ${tilt}`,
      `width:max-content;max-width:${n(wPct)}%;display:flex;flex-direction:column`,
      `align-items:${align};justify-content:center;row-gap:${em(fontPx, 0.12)}`,
    ],
    [".cap-line", LINE, orderOf(words), "position:relative;max-width:100%;pointer-events:auto"],
  ];
}

/** What the words of both lines take from their looks. */
function lettering(look: CaptionLook) {
  // Only a missing shadow gets the default; "none" is kept.
  const { stroke, shadow = look.bg ? undefined : DEFAULT_SHADOW } = look;
  return [
    look.italic && "font-style:italic",
    shadow && `text-shadow:${shadow}`,
    stroke && outline(`${n(stroke.widthEm)}em`, stroke.color),
  ];
}

/**
 * The stroke is painted first, so that a thick one doesn't eat into the letters.
 */
const outline = (width: string, color: string) =>
  `-webkit-text-stroke:${width} ${color};paint-order:stroke fill`;

function wordRule({ look, fontPx, weight, overrides }: SettledCaption): Rule {
  return [
    ".w",
    WORD,
    `color:${look.text};font-family:${captionFontCss(look, overrides.font)}`,
    `font-size:${fontPx}px;font-weight:${weight};line-height:1.2`,
    look.upper && "text-transform:uppercase",
    look.trackingEm && `letter-spacing:${n(look.trackingEm)}em`,
    ...lettering(look),
  ];
}

function decoRule({ look, fontPx }: SettledCaption): Rule {
  // The underline is never thinner than 3 px: 8% of 64 px gives 5, but of 20 px only 2.
  const shape =
    look.deco === "highlight"
      ? `inset:-${n(fontPx * 0.08)}px -${n(fontPx * 0.12)}px;border-radius:${em(fontPx, 0.16)}`
      : `left:2px;right:2px;bottom:-${n(fontPx * 0.14)}px;height:${Math.max(3, Math.round(fontPx * 0.08))}px;border-radius:3px`;
  // Squeezed to no width, it stays unseen until the scale is raised, and then grows from the left.
  const hidden = "transform:scaleX(0);transform-origin:left center";
  return [".w .deco", "position:absolute", shape, `background:${look.decoColor}`, hidden];
}

function stackRules({ look, fontPx, segments }: SettledCaption): Rule[] {
  const { stack } = look;
  if (!stack) return [];
  const align = stack.align === "start" ? "flex-start" : "center";
  // A clause that fits no other way may run to more rows than maxRows, and those need rules too.
  const rowCount = Math.max(stack.maxRows, ...segments.map((rows) => rows.length));
  const rows = Array.from({ length: rowCount }, (_, k): Rule[] => {
    const rowPx = Math.round(fontPx * captionStackScale(stack, k));
    const bg = cycled(stack.plates, k);
    // Even rows go left and odd ones right: 0.4 gives -0.4em, then 0.4em.
    const shiftEm = stack.staggerEm && (k % 2 ? stack.staggerEm : -stack.staggerEm);
    return [
      [
        `.r${k}`,
        bg && `background:${bg};padding:${em(rowPx, 0.16)} ${em(rowPx, 0.36)}`,
        bg && `border-radius:${em(rowPx, look.plateRadiusEm ?? 0.18)}`,
        shiftEm && `transform:translateX(${n(shiftEm)}em)`,
        `font-size:${rowPx}px`,
      ],
      [`.r${k} .w`, `font-size:${rowPx}px;color:${rowColor(look, k)}`],
    ];
  });
  return [
    [
      ".cap-line.cap-stacked",
      `flex-direction:column;align-items:${align};row-gap:${em(fontPx, stack.plates ? 0.1 : 0.02)}`,
    ],
    [
      ".cap-row",
      `display:flex;flex-wrap:nowrap;align-items:center;justify-content:${align};max-width:100%`,
    ],
    ...rows.flat(),
  ];
}

function textRules({ fontPx, place, overrides }: SettledCaption): Rule[] {
  const { strokePx, strokeColor = "#000000" } = overrides;
  // Set on the inner element, a chosen stroke replaces the one inherited from the look. It grows
  // with the caption: 4 px at scale 1.5 are 6 px.
  return [
    [
      ".w .t",
      "position:relative;display:inline-block;z-index:1",
      strokePx && outline(`${n(strokePx * place.scale)}px`, strokeColor),
    ],
    [".w.sp", `margin-inline-end:${em(fontPx, 0.3)}`],
    [".w.word-color .t", "color:var(--word-highlight)"],
    [
      ".w.word-underline .t",
      "text-decoration:underline 0.09em var(--word-highlight);text-underline-offset:0.16em",
    ],
  ];
}

/** Of a long translation under the caption, the last lines would lie below the canvas. */
function raised({ place, fontPx, lines }: SettledSub, main: SettledCaption) {
  // A translation with a place of its own doesn't hang below the caption, so nothing has to move.
  if (place.yPct !== undefined) return false;
  // A caption of 64 px with two lines of 40 px below needs 12.8 + 40 * 3.4, rounded 149 px. With
  // yPct at 90, a canvas 1080 px high has 108 px there, so all moves up by 41 px; one of 1920 px
  // has 192, and min() keeps it in place.
  const neededPx = Math.round(main.fontPx * 0.2 + fontPx * (1.5 * lines.length + 0.4));
  return `transform:translateY(min(0px,calc(${n(100 - main.place.yPct)}% - ${neededPx}px)))`;
}

function subRules(
  { look, place, font, fontPx, weight, lines }: SettledSub,
  main: SettledCaption,
): Rule[] {
  const { xPct = main.place.xPct, yPct, wPct, hPct } = place;
  // A fifth of the caption's font size below its lower edge, the same gap that raised() reckons
  // with.
  const below = `top:calc(${n(main.place.yPct)}% + ${em(main.fontPx, 0.2)})`;
  return [
    [
      ".cap-sub",
      `position:absolute;left:${n(xPct)}%;box-sizing:border-box;pointer-events:auto`,
      yPct === undefined ? below : `bottom:${n(100 - yPct)}%`,
      `transform:translateX(-50%);width:max-content;max-width:${n(wPct)}%`,
      `display:flex;flex-direction:column;align-items:center;justify-content:center`,
      `gap:${em(fontPx, 0.15)}`,
      hPct && `min-height:${n(hPct)}%`,
      plate(look, fontPx, 0.18, 0.5),
    ],
    [".cap-sub-line .sp", `margin-inline-end:${em(fontPx, 0.3)}`],
    [".cap-sub-line span", WORD],
    [
      ".cap-sub-line",
      LINE,
      orderOf(lines.flat()),
      `max-width:100%;text-align:center;color:${look.text}`,
      `font-family:${captionFontCss(look, font)};font-size:${fontPx}px;font-weight:${weight}`,
      "line-height:1.35",
      ...lettering(look),
    ],
  ];
}
