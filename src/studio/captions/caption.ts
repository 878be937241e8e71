/*
 * Makes the graphic of a caption from slots whose values may be of any type. Numbers, flags and
 * colours that fail their check become undefined, and a default or the look then takes their
 * place. Words have their missing times filled in first; if there are none, an empty div is
 * returned. The slam effect branches off early, and everything else is handed to
 * renderPresetCaption.
 */
import type { RenderedGraphic, Slots } from "../templates/template-registry.ts";
import { str, wordsOf } from "../templates/text-conversions.ts";
import { animatedCaptionPreset, DEFAULT_CAPTION_WIDTH_PCT } from "./caption-animations.ts";
import { getCaptionPreset } from "./caption-presets.ts";
import { renderSlam } from "./kinetic-slam.ts";
import { renderPresetCaption } from "./preset-caption.ts";
import type { CaptionWord } from "./words.ts";

/** A value that would end its style rule, or the style element, is no colour. */
const UNSAFE_IN_STYLE = /[<>{};\\\p{Cc}]/u;
/** What colours and plates are made of. Others, such as url(), would have the page fetch something. */
const COLOR_FUNCTIONS =
  /^(rgba?|hsla?|hwb|(ok)?(lab|lch)|color(-mix)?|calc|var|(repeating-)?(linear|radial|conic)-gradient|)$/i;
/**
 * Names and short forms don't match: "red" and "#f00" both count as not given.
 */
const HEX_COLOR = /^#[0-9a-f]{6}$/i;
/**
 * Holds at scale 1: a width of 12 is cut to 8, which comes out as 12px at scale 1.5.
 */
const MAX_STROKE_PX = 8;

/** The "caption" template: timed words in a look, with a translation under them if there is one. */
export function renderCaption(slots: Slots, id: string): RenderedGraphic {
  const words = captionWordsOf(slots.words);
  if (!words.length) return { innerHtml: "<div></div>", timelineBody: "" };
  const scale = positive(slots.scale) ?? 1;
  // Only words, id and scale reach this effect; look, place, colours and translation play no part
  // in it.
  if (slots.effect === "kinetic-slam") return renderSlam(words, id, scale);

  const look = animatedCaptionPreset(getCaptionPreset(str(slots.preset)), slots.animation);
  // Both undefined and 0 pass the && below unchanged, so a width of 0 stays distinct from none
  // given.
  const strokePx = finite(slots.strokeWidth);
  const subText = str(slots.sub);
  // The caption's own place gets its defaults here. That of the translation may stay undefined, as
  // settleSub takes width and scale from the caption.
  return renderPresetCaption({
    id,
    words,
    look,
    place: {
      yPct: finite(slots.yPct) ?? 88,
      xPct: finite(slots.xPct) ?? 50,
      wPct: finite(slots.wPct) ?? DEFAULT_CAPTION_WIDTH_PCT,
      hPct: positive(slots.hPct) ?? 0,
      scale,
    },
    canvasW: positive(slots.canvasW) ?? 1080,
    isCue: slots.cue === true,
    overrides: {
      color: styleColor(slots.color),
      bg: plate(slots.bg),
      accentColor: hexColor(slots.accentColor),
      strokeColor: hexColor(slots.strokeColor),
      strokePx: strokePx && Math.min(MAX_STROKE_PX, Math.max(0, strokePx)),
      bold: flag(slots.bold),
      font: str(slots.font) || undefined,
      emphasis: styleColor(slots.emphasis),
    },
    sub: subText
      ? {
          text: subText,
          place: {
            yPct: finite(slots.subYPct),
            xPct: finite(slots.subXPct),
            wPct: finite(slots.subWPct),
            hPct: positive(slots.subHPct),
            scale: positive(slots.subScale),
          },
          overrides: {
            animation: str(slots.subAnimation),
            preset: str(slots.subPreset),
            color: styleColor(slots.subColor),
            bg: plate(slots.subBg),
            bold: flag(slots.subBold),
            font: str(slots.subFont) || undefined,
          },
        }
      : undefined,
  });
}

/** A word that lacks a time takes that of its neighbour, and keeps its place in the list. */
function captionWordsOf(value: unknown): CaptionWord[] {
  const given: (Partial<CaptionWord> | null)[] = wordsOf(value);
  // Starts from the first known time, so that untimed words at the front don't pull the caption's
  // origin to 0.
  let lastEnd = given.map((word) => finite(word?.start)).find((start) => start !== undefined) ?? 0;
  return given.map((word) => {
    // After a word from 4 to 4.5, one without times gets 4.5 for both start and end.
    const start = finite(word?.start) ?? lastEnd;
    lastEnd = finite(word?.end) ?? start;
    return { ...word, text: str(word?.text), start, end: lastEnd };
  });
}

const finite = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);

const positive = (value: unknown) => {
  const number = finite(value);
  return number !== undefined && number > 0 ? number : undefined;
};

/**
 * Undefined has to survive: it keeps the weight of the look, while false asks for the regular one.
 */
const flag = (value: unknown) => (typeof value === "boolean" ? value : undefined);

function styleColor(value: unknown): string | undefined {
  if (typeof value !== "string" || !value || UNSAFE_IN_STYLE.test(value)) return;
  // Collects the name before every bracket; a bare one, as inside calc((1 + 1) / 4), gives an
  // empty name, which the pattern admits. One name outside the list rejects the whole value, and a
  // plain "teal" has no names to check.
  const functions = Array.from(value.matchAll(/([\w-]*)\(/g), ([, name = ""]) => name);
  return functions.every((name) => COLOR_FUNCTIONS.test(name)) ? value : undefined;
}

/** Null stands for no plate at all. */
const plate = (value: unknown) => (value === null ? null : styleColor(value));

const hexColor = (value: unknown) => (HEX_COLOR.test(str(value)) ? str(value) : undefined);
