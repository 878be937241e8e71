import { round3 } from "../templates/text-conversions.ts";
import { areBound, UNPARTED } from "./bound-words.ts";

/** A word of a caption and when it is spoken, in seconds of its media. */
export type CaptionWord = {
  text: string;
  start: number;
  end: number;
  /** "estimated" times were spread over the text, not heard. */
  timing?: string;
  /**
   * Whether a space stands after it, where its text doesn't tell: spaces part phrases in Thai and Japanese, and
   * there are none between the pieces of a number.
   */
  isSpaced?: boolean;
  /** It belongs to a key phrase. */
  emphasis?: boolean;
  decoration?: { highlight?: string; color?: string; animation?: string };
};

/** Scripts that put no spaces between words: Chinese, Japanese, Thai and their neighbours. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmr}\p{scx=Mymr}\uff00-\uffef]`;
const UNSPACED_LETTER = new RegExp(`(?=\\p{L})${UNSPACED}`, "u");
/** Whether a text has letters of a script without spaces between words. */
export const isUnspaced = (text: string) => UNSPACED_LETTER.test(text);

/** Between words as they are written, and after "we—" and "Hello,", where no space may stand. */
const WORD_ENDS = /\s+|(?<=[,!?;…—，。！？；、])(?=\p{L})/u;
/** What is counted, right behind a number. */
const UNIT =
  "[万亿千百]?(?:元|块钱?|美元|人民币|人|个|倍|次|年|月|天|秒|分钟|小时|公斤|公里)|[万亿]";
/** What stands among Chinese, Japanese or Thai words, and the segmenter would take apart: "e-mail", "3万元". */
const OTHER_WORD = `\\p{Sc}?(?:[+-](?=\\d))?(?=[\\p{L}\\p{N}])(?:[-_.+'’@,:/~〜～–°\\p{Sc}]?(?!${UNSPACED})[\\p{L}\\p{M}\\p{N}])+(?:[%％]|(?<=\\d)(?:${UNIT}))?`;
const PROTECTED_SEGMENT_TEXT = new RegExp(`${UNPARTED}|^[#＃][^#＃]+|${OTHER_WORD}`, "gu");

const TRAILING_OPENER = /[（(「『“‘《]$/;
/** French ones have a space after them, which stays where it is written. */
const ONLY_OPENERS = /^[（(「『“‘《¿¡«]+$/;
/** No Japanese word begins so: the segmenter parts "食" and "べ". */
const JAPANESE_REST =
  /^(?:[んンーゝゞヽヾぁぃぅぇぉっゃゅょゎァィゥェォッャュョヮヵヶ]|[たてべめけげれえぎびみりち]$)/;
/** Nor does one end so: "お" of "お届け", "なかっ" of "なかった". */
const JAPANESE_START = /^[まおご]$|[っッ]$/;
const EAST_ASIAN = /[\u4e00-\u9fff\u3040-\u30ff\uac00-\ud7af]/;

/** Words that may be pieces of one, as "20" and "26", or "i" and "Phone". */
const PIECES = /\d[-.,:/]? \d|^i \p{Lu}/u;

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

function tokensBy(words: Intl.Segmenter, text: string): string[] {
  return text
    .split(WORD_ENDS)
    .flatMap((piece) => (isUnspaced(piece) ? unspacedTokens(words, piece) : [piece]));
}

function unspacedTokens(words: Intl.Segmenter, text: string): string[] {
  const tokens: string[] = [];
  const add = (piece: string, isWord = true) => {
    const last = tokens.pop() ?? "";
    const isRest = JAPANESE_START.test(last) || JAPANESE_REST.test(piece);
    const isNew = (isWord && !isRest) || TRAILING_OPENER.test(piece);
    if (last && isNew && !ONLY_OPENERS.test(last)) tokens.push(last, piece);
    else tokens.push(last + piece);
  };
  const addStretch = (stretch: string) => {
    for (const { segment, isWordLike } of words.segment(stretch)) add(segment, isWordLike);
  };
  let at = 0;
  for (const { 0: whole, index } of text.matchAll(PROTECTED_SEGMENT_TEXT)) {
    addStretch(text.slice(at, index));
    add(whole);
    at = index + whole.length;
  }
  addStretch(text.slice(at));
  return tokens;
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
  let written = 0;
  return tokens.map((token, i) => {
    const from = at;
    at += (token.length / length) * span;
    written = text.indexOf(token, written) + token.length;
    const next = tokens[i + 1] ?? "";
    const isSpaced = /\s/.test(text[written] ?? "");
    const isTold = isSpaced === latinJoin(token, next) && !PIECES.test(`${token} ${next}`);
    return {
      text: token,
      start: round3(from),
      end: round3(at),
      timing: "estimated",
      ...(!isTold && next && { isSpaced }),
    };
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
  const tokens = segmentTokens(textOf(words));
  const spans = agreedWordSpans(texts.map(alnumCount), tokens.map(alnumCount));
  const groups = spans?.map(([from, to]) => words.slice(from, to)) ?? words.map((word) => [word]);
  // A bracket that opens stands with what it holds, also where it was heard as a word of its own.
  groups.forEach((group, i) => {
    const next = groups[i + 1];
    const opens = group.findLastIndex(({ text }) => !ONLY_OPENERS.test(text)) + 1;
    if (next && opens > 0) next.unshift(...group.splice(opens));
  });
  return groups.reduce<CaptionWord[][]>((done, group) => {
    const last = done.at(-1);
    if (last && areBound(last.at(-1)?.text ?? "", group[0]?.text ?? "")) last.push(...group);
    else done.push(group);
    return done;
  }, []);
}

export const alnumCount = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

const NO_SPACE_AFTER = new RegExp(`(?:^[(\\[{“‘«¿¡]*|${UNSPACED}|—)$`, "u");
const NO_SPACE_BEFORE = new RegExp(`^(?:[.,!?;:…%)\\]}”’»،؛؟۔।]*$|-\\p{L}|${UNSPACED})`, "u");

/** Some recognisers hear "l'ami", "dell'arte" and "o'clock" as two words. */
const ELISION =
  /(?:^[^\p{L}'’]*(?:[cdjlmnosty]|(?:jus|lors|puis|quoi|quel)?qu|un|[dn]ell|dall|sull)|aujourd)(?:['’] | ['’])\p{L}[^'’]*$/iu;

/** Whether a space stands between a word and the next one. */
export const latinJoin = (left: string, right: string): boolean =>
  !NO_SPACE_AFTER.test(left) && !NO_SPACE_BEFORE.test(right) && !ELISION.test(`${left} ${right}`);

/** Whether a space stands between a word of a list and what comes next: some words are empty. */
export function isSpacedAt(
  words: readonly Pick<CaptionWord, "text" | "isSpaced">[],
  place: number,
): boolean {
  let next = place + 1;
  while (words[next]?.text === "") next++;
  const [word, other] = [words[place], words[next]];
  if (!word || !other) return false;
  return word.isSpaced ?? latinJoin(word.text, other.text);
}

/** What words say together. */
export const textOf = (words: Parameters<typeof isSpacedAt>[0]) =>
  words.map(({ text }, i) => (isSpacedAt(words, i) ? `${text} ` : text)).join("");

export const joinWords = (texts: readonly string[]) => textOf(texts.map((text) => ({ text })));

/**
 * Words with the spaces that a recogniser heard. Where a script has none between words, it hears pieces of
 * them: "20", "26", "年". In other languages each word has a space.
 */
export function withHeardSpaces(words: readonly CaptionWord[]): CaptionWord[] {
  const trimmed = words.map((word) => ({ ...word, text: word.text.trim() }));
  if (!isUnspaced(textOf(trimmed))) return trimmed;
  const isParted = words.map(
    ({ text }, i) => /\s$/.test(text) || /^\s/.test(words[i + 1]?.text ?? ""),
  );
  const partedCount = isParted.filter(Boolean).length;
  if (partedCount > (words.length - 1) / 2) return trimmed;
  return trimmed.map((word, i) => {
    const isPiece = PIECES.test(`${word.text} ${trimmed[i + 1]?.text}`);
    return word.text && (partedCount || isPiece) ? { isSpaced: isParted[i], ...word } : word;
  });
}
