/*
 * Checks the loosely typed arguments of a graphic call and turns them into tidy values, such as
 * trimmed texts, whole frame counts and boxes with all four sides. The readers keep no state and
 * can be called in any order. A refusal is an error that names the argument, worded so that the
 * caller can mend it.
 */
import { asText } from "../../agents/runtimes/loosely.ts";
import { isRecord } from "../../core/payloads/fields.ts";

const MAX_FONTS = 8;
const WHOLE: Box = { x: 0, y: 0, w: 1, h: 1 };

export const USUAL_LABEL = "Graphic";

/** What a call is about, live or baked. Empty texts are what the agent left out. */
export type Graphic = { html: string; clipId: string; trackId: string; label: string };
/** A place in the picture, in fractions from its top left corner. */
export type Box = { x: number; y: number; w: number; h: number };
/** The words on which a graphic comes. */
export type SpokenWords = { index: number; text: string; assetId?: string };
export type Fonts = string[] | { display?: string; body?: string };

// Each gives null for what the agent left out, and refuses what it got wrong.

export function readOn(value: unknown): SpokenWords | null {
  if (isAbsent(value)) return null;
  if (!isRecord(value)) {
    throw new Error("`on` must be { index, text, assetId? } from get_transcript");
  }
  const { index, text, assetId } = value;
  if (!isWhole(index)) {
    throw new Error("`on.index` must be a non-negative transcript row integer");
  }
  const words = asText(text).trim();
  if (!words) {
    throw new Error("`on.text` must be the exact spoken word(s) from that transcript row");
  }
  // Unlike a blank `text`, a blank `assetId` is not refused. Its key is left out altogether.
  const asset = asText(assetId).trim();
  return { index, text: words, ...(asset && { assetId: asset }) };
}

/** As the JSON text that the editor takes. */
export function readDataJson(value: unknown): string | null {
  if (isAbsent(value)) return null;
  if (typeof value !== "string") {
    if (isRecord(value)) return JSON.stringify(value);
    throw new Error(NO_DATA);
  }
  const text = value.trim();
  if (!text) return null;
  // Parsing serves only as a check, and the text goes on as it was written, merely trimmed. "[1]"
  // parses but is no record and is refused below; "{" already fails in `parsed`.
  if (isRecord(parsed(text))) return text;
  throw new Error(NO_DATA);
}

/**
 * It may stand below its first use, because that use runs only when `readDataJson` is called,
 * after the module has loaded.
 */
const NO_DATA = "`data` must be a plain object of editable values";

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error("`data` string must be valid JSON object");
  }
}

export function readFontFamily(value: unknown): string | null {
  if (isAbsent(value)) return null;
  return fontId(value, "`fontFamily` must be a non-empty font id string");
}

export function readFonts(value: unknown): Fonts | null {
  if (isAbsent(value)) return null;
  if (Array.isArray(value)) {
    const refusal = "`fonts` array entries must be non-empty font id strings";
    // Entries are checked before their number, so a blank id among nine is reported as blank, not
    // as one too many.
    const ids = value.map((one) => fontId(one, refusal));
    if (ids.length > MAX_FONTS) throw new Error(`\`fonts\` accepts at most ${MAX_FONTS} font ids`);
    return ids.length > 0 ? ids : null;
  }
  if (!isRecord(value)) {
    throw new Error("`fonts` must be an array of font ids or `{ display?, body? }`");
  }
  // Just these two keys are looked at and others are dropped. If neither is given, the result is
  // null, as for an empty array.
  const fonts = (["display", "body"] as const)
    .filter((use) => !isAbsent(value[use]))
    .map((use) => [use, fontId(value[use], `\`fonts.${use}\` must be a non-empty font id string`)]);
  return fonts.length > 0 ? Object.fromEntries(fonts) : null;
}

export function readBox(value: unknown): Box {
  const given = isRecord(value) ? value : {};
  // Each side falls back on its own: { w: 0.333, h: 0.5 } becomes x 0, y 0, w 0.333, h 0.5.
  const side = (name: keyof Box) =>
    Number.isFinite(given[name]) ? (given[name] as number) : WHOLE[name];
  const box = { x: side("x"), y: side("y"), w: side("w"), h: side("h") };
  // Sizes up to twice the canvas are let through, and x and y have no limits, so a graphic may
  // reach beyond the picture.
  if ([box.w, box.h].every((length) => length > 0 && length <= 2)) return box;
  throw new Error("`box` w and h are fractions of the canvas, above 0");
}

/** A number of frames, however it was written. */
export function readDuration(value: unknown): number {
  // Rounding comes before the check: "2.6" gives 3, while 0.4 gives 0 and is refused. A missing
  // value becomes NaN and null becomes 0, so both are refused too.
  const frames = Math.round(Number(value));
  if (Number.isFinite(frames) && frames >= 1) return frames;
  throw new Error("`durationFrames` must be a positive number of frames");
}

export const isAbsent = (value: unknown) => value === undefined || value === null;
export const isWhole = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0;

function fontId(value: unknown, refusal: string): string {
  const id = asText(value).trim();
  if (!id) throw new Error(refusal);
  return id;
}
