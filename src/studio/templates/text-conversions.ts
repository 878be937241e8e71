/** What the graphics templates read their values with, and write them with. */

/** To thousandths, halves going up. */
export const round3 = (x: number) => Math.round(x * 1000) / 1000;

/** A number for a style or a timeline. */
export const n = (x: number) => String(round3(x));

type Span = { start?: number; end?: number };

/** From the first word, which need not be the earliest, to a little after the last end. */
export function span2(words: readonly Span[]) {
  const start = words[0]?.start ?? 0;
  const end = Math.max(0, ...words.map((word) => word.end ?? 0)) + 0.3;
  return { start, end, dur: Math.max(0.3, end - start) };
}

export const str = (value: unknown, fallback = "") =>
  typeof value === "string" ? value : fallback;

export const strArr = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);

export const wordsOf = (value: unknown) => (Array.isArray(value) ? value : []);

/** Hebrew, Arabic and their relatives. */
const LEFTWARD = /[\u0590-\u08ff]/g;

/** For a style: has words, and whatever else is in a row, stand in the order in which a text is read. */
export function readingOrder(text: string): string | false {
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  return (text.match(LEFTWARD)?.length ?? 0) > letters / 2 && "direction:rtl";
}

export { escapeHtml, escapeHtml as escapeAttr } from "../../core/escape-html.ts";
