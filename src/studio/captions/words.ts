import { round3 } from "../templates/text-conversions.ts";

/** A word of a caption and when it is spoken, in seconds of its media. */
export type CaptionWord = {
  text: string;
  start: number;
  end: number;
  /** "estimated" times were spread over the text, not heard. */
  timing?: string;
  /** It belongs to a key phrase. */
  emphasis?: boolean;
  decoration?: { highlight?: string; color?: string; animation?: string };
};

/** Scripts that put no spaces between words: Chinese, Japanese, Thai and their neighbours. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmr}\p{scx=Mymr}\uff00-\uffef]`;
const HAS_UNSPACED = new RegExp(UNSPACED, "u");

const LATIN_WORD = String.raw`\p{Script=Latin}[\p{Script=Latin}0-9]*(?:[-_.+'’][\p{Script=Latin}0-9]+)*`;
const UNIT = "[万亿千百]?(?:元|块|美元|人民币|人|个|倍|次|年|月|天|秒|分钟|小时|公斤|公里)";
const NUMBER = `[￥¥$€£]?[+-]?[0-9]+(?:[.,][0-9]+)*(?:[%％]|${UNIT}|[万亿])?`;
/** What the segmenter would take apart: words such as "e-mail", and numbers with their unit. */
const PROTECTED_SEGMENT_TEXT = new RegExp(`${LATIN_WORD}|${NUMBER}`, "gu");

const TRAILING_OPENER = /[（(「『“‘《]$/;
const ONLY_OPENERS = /^[（(「『“‘《]+$/;
const EAST_ASIAN = /[\u4e00-\u9fff\u3040-\u30ff\uac00-\ud7af]/;

const SEGMENT_CACHE_MAX = 1024;
const segmentCache = new Map<string, readonly string[]>();

/** Null where there is none. */
let segmenter: Intl.Segmenter | null | undefined;

function wordSegmenter() {
  if (segmenter !== undefined) return segmenter;
  try {
    segmenter = new Intl.Segmenter("zh-Hans", { granularity: "word" });
  } catch {
    segmenter = null;
  }
  return segmenter;
}

/** A text in pieces that a reader would not break apart, each with the punctuation that belongs to it. */
export function segmentTokens(text: string): string[] {
  const trimmed = text.trim();
  if (!trimmed) return [];
  let tokens = segmentCache.get(trimmed);
  if (!tokens) {
    const words = wordSegmenter();
    tokens = words ? tokensBy(words, trimmed) : roughTokens(trimmed);
    if (segmentCache.size >= SEGMENT_CACHE_MAX) {
      segmentCache.delete(segmentCache.keys().next().value as string);
    }
    segmentCache.set(trimmed, tokens);
  }
  return [...tokens];
}

/** Where spaces part the words, nothing has to be looked for. */
function tokensBy(words: Intl.Segmenter, text: string): string[] {
  return text
    .split(/\s+/)
    .flatMap((piece) => (HAS_UNSPACED.test(piece) ? unspacedTokens(words, piece) : [piece]));
}

function unspacedTokens(words: Intl.Segmenter, text: string): string[] {
  const tokens: string[] = [];
  const addStretch = (stretch: string) => {
    for (const { segment, isWordLike } of words.segment(stretch)) {
      if (isWordLike || !tokens.length || TRAILING_OPENER.test(segment)) tokens.push(segment);
      else tokens.push(tokens.pop() + segment);
    }
  };
  let at = 0;
  for (const { 0: whole, index } of text.matchAll(PROTECTED_SEGMENT_TEXT)) {
    addStretch(text.slice(at, index));
    tokens.push(whole);
    at = index + whole.length;
  }
  addStretch(text.slice(at));
  return withOpeners(tokens);
}

/** A bracket that opens stands with what it holds. */
function withOpeners(tokens: string[]): string[] {
  return tokens.reduceRight<string[]>((done, token) => {
    const next = ONLY_OPENERS.test(token) ? done.shift() : undefined;
    done.unshift(token + (next ?? ""));
    return done;
  }, []);
}

function roughTokens(text: string): string[] {
  return text
    .split(/\s+/)
    .flatMap((piece) => (EAST_ASIAN.test(piece) ? (piece.match(/.{1,2}/gsu) ?? []) : [piece]));
}

/** Spreads a text over a time when nobody heard its words: long ones take longer. */
export function wordsFromText(text: string, start: number, end: number): CaptionWord[] {
  const tokens = segmentTokens(text);
  const length = tokens.join("").length || 1;
  const span = Math.max(0, end - start);
  let at = start;
  return tokens.map((token) => {
    const from = at;
    at += (token.length / length) * span;
    return { text: token, start: round3(from), end: round3(at), timing: "estimated" };
  });
}

/**
 * Where words and tokens over the same text end together, by how many letters and numbers each has:
 * ranges of words, or null when they can't be of the same text.
 */
export function agreedWordSpans(
  wordCounts: readonly number[],
  tokenCounts: readonly number[],
): [from: number, to: number][] | null {
  let total = 0;
  const tokenEnds = new Set(
    tokenCounts.map((count) => {
      total += count;
      return total;
    }),
  );
  if (!wordCounts.length || wordCounts.reduce((sum, count) => sum + count, 0) !== total)
    return null;

  const spans: [number, number][] = [];
  let from = 0;
  let reached = 0;
  wordCounts.forEach((count, i) => {
    reached += count;
    // Words of mere punctuation stay with the one before them.
    if (reached === 0 || !tokenEnds.has(reached) || wordCounts[i + 1] === 0) return;
    spans.push([from, i + 1]);
    from = i + 1;
  });
  return spans.length ? spans : [[0, wordCounts.length]];
}

/** The words that belong together: a recogniser may hear one word in pieces. */
export function lexicalWordGroups(words: readonly CaptionWord[]): CaptionWord[][] {
  const texts = words.map(({ text }) => text);
  const tokens = segmentTokens(joinWords(texts));
  const spans = agreedWordSpans(texts.map(alnumCount), tokens.map(alnumCount));
  return spans ? spans.map(([from, to]) => words.slice(from, to)) : words.map((word) => [word]);
}

export const alnumCount = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

const NO_SPACE_AFTER = new RegExp(`(?:^[(\\[{“‘«¿¡]*|${UNSPACED}[”’…]*|—)$`, "u");
const NO_SPACE_BEFORE = new RegExp(`^(?:[.,!?;:…%)\\]}”’»،؛؟۔।]*$|-\\p{L}|[“‘]*${UNSPACED})`, "u");

/** Whether a space stands between a word and the next one. A range such as "10-15" comes as two. */
export const latinJoin = (left: string, right: string): boolean =>
  !NO_SPACE_AFTER.test(left) &&
  !NO_SPACE_BEFORE.test(right) &&
  !(/\d$/.test(left) && /^-\d/.test(right));

export function joinWords(texts: readonly string[]): string {
  return texts
    .map((text, i) => (i && latinJoin(texts[i - 1] ?? "", text) ? ` ${text}` : text))
    .join("");
}
