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

export { escapeHtml, escapeHtml as escapeAttr } from "../../core/escape-html.ts";
