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
const UNSPACED = String.raw`\p{scx=Han}|\p{scx=Hira}|\p{scx=Kana}|\p{scx=Thai}|\p{scx=Lao}|\p{scx=Khmr}|\p{scx=Mymr}`;
/** Marks that make a sign or a digit an emoji, as in "❤️" and "1️⃣", are no letters. */
const EMOJI_MARK = String.raw`\ufe0f|\u20e3`;
const LETTER = String.raw`(?:(?!${UNSPACED}|${EMOJI_MARK})[\p{L}\p{M}])`;
const DIGIT = String.raw`(?:(?!${UNSPACED}|[\uff10-\uff19])\p{Nd})`;
const WORD_REST = `(?:${LETTER}|[0-9])*(?:[-_.+'’@\u200c\u200d](?:${LETTER}|[0-9])+)*`;
const MYRIAD = "[万萬亿億]";
const UNIT = [
  `(?:${MYRIAD}|[千百])?(?:元|块|美元|人民币|人|个|倍|次|年|月|天|秒|分钟|小时|公斤|公里`,
  "塊|人民幣|個|分鐘|小時)", // in Taiwan
].join("|");
/** Dates, ranges and phone numbers have strokes: "2026/3/15", "10~15", "010-1234-5678". */
const NUMBER = `\\p{Sc}?[+-]?[0-9]+(?:[.,:/~〜～–-][0-9]+)*(?:[%％]|°${LETTER}?|\\.(?:[ºª]|er(?!${LETTER}))|${UNIT}|${MYRIAD}|${LETTER}${WORD_REST})?`;
const EMOJI = String.raw`[\p{ExtPict}\p{EMod}\p{RI}\u200d\u20e3\ufe0f]`;
/** What opens quotations elsewhere closes them in German. */
const GERMAN_END = "(?:[.,!?…]*“(?=[-\\s.,!?;:…)]|$))?";
const SIGN = "[-–—&+=♪♫]";
/**
 * What the segmenter would take apart: words such as "e-mail" and "#東京", numbers with their unit, and
 * emoji that stand alone.
 */
const PROTECTED_SEGMENT_TEXT = new RegExp(
  [
    UNPARTED,
    `(?:(?<!\\S)[-–—]?["'«»„”’¿¡#@.…°[]*)?(?:${LETTER}${WORD_REST}|${NUMBER})${GERMAN_END}`,
    "(?<![\\p{L}\\p{N}#＃])[#＃][\\p{L}\\p{M}\\p{Nd}_]+",
    `(?<!\\S)${EMOJI}+`,
  ].join("|"),
  "gu",
);

const TRAILING_OPENER = /[（(「『“‘《¿¡]$/;
const ONLY_OPENERS = /^[（(「『“‘《¿¡]+$/;
/** French ones have a space after them, which stays where it is written. */
const HEARD_OPENERS = /^[（(「『“‘《¿¡«]+$/;
/** These may have a space before them, as in "12 €" and "A → B", and French has one in "« Oui ! »". */
const OWN_SIGN = /^[-–—"'&%/·•*|｜?!:;«»\p{S}]/u;
/** No Japanese word begins so, nor ends so: the segmenter parts "なかっ" and "た", "食" and "べ", "お" and "届け". */
const JAPANESE_REST =
  /^(?:[んンーゝゞヽヾぁぃぅぇぉっゃゅょゎァィゥェォッャュョヮヵヶ]|[たてべめけげれえぎびみりち]$)/;
const JAPANESE_STEM = /[っッ]$|^[まおご]$/;
const EAST_ASIAN = /[\u4e00-\u9fff\u3040-\u30ff\uac00-\ud7af]/;

/** Lines may end after these, also where no space is written. */
const CLAUSE_END = /(?:[,!?;…]|\.{3})$/;

/** These count only where they are words of their own, unlike in "2026日本" and "5分享". */
const COUNTER = "(?:[円本回枚岁歲歳日時分つ]|時間|日間|分間|回目)";
const COUNTED = new RegExp(
  `(?:[0-9０-９一二两兩三四五六七八九十百](?:${UNIT}|${MYRIAD}|${COUNTER})?|[半几幾][个個])$`,
  "u",
);
const COUNTS = new RegExp(`^(?:${UNIT}|${COUNTER}|[目間钱錢])\\P{L}*$`, "u");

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
  const tokens: string[] = [];
  const addStretch = (stretch: string) => {
    for (const { segment, index, isWordLike } of words.segment(stretch)) {
      const piece = segment.trim();
      if (!piece) continue;
      const isApart = /\s/.test(stretch[index - 1] ?? "") && OWN_SIGN.test(piece);
      const isWord =
        isWordLike && !JAPANESE_REST.test(piece) && !JAPANESE_STEM.test(tokens.at(-1) ?? "");
      const isNew = isWord || isApart || !tokens.length || TRAILING_OPENER.test(piece);
      if (isNew) tokens.push(piece);
      else tokens.push(tokens.pop() + piece);
    }
  };
  let at = 0;
  for (const { 0: whole, index } of text.matchAll(PROTECTED_SEGMENT_TEXT)) {
    addStretch(text.slice(at, index));
    tokens.push(whole);
    at = index + whole.length;
  }
  addStretch(text.slice(at));
  return withNeighbours(withOpeners(tokens), text);
}

/**
 * A number stands with what it counts. Parts of what is written as one, as in "friend(s)", "NT$500" and
 * "EU:n", would be shown with a space between them.
 */
function withNeighbours(tokens: string[], text: string): string[] {
  const spaced = endsBeforeSpaces(text);
  let written = 0;
  return tokens.reduce<string[]>((done, token) => {
    const last = done.at(-1) ?? "";
    const isCounted = COUNTED.test(last) && COUNTS.test(token);
    const isOnto = /^["']$/.test(last) || (!CLAUSE_END.test(last) && latinJoin(last, token));
    if (!spaced.has(written) && (isCounted || isOnto)) done[done.length - 1] = last + token;
    else done.push(token);
    written += token.length;
    return done;
  }, []);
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
  const spacedEnds = endsBeforeSpaces(text);
  let at = start;
  let written = 0;
  return tokens.map((token, i) => {
    const from = at;
    at += (token.length / length) * span;
    written += token.length;
    const next = tokens[i + 1] ?? "";
    const isTold = latinJoin(token, next) && !PIECES.test(`${token} ${next}`);
    const isSpaced = spacedEnds.has(written) && !isTold;
    return {
      text: token,
      start: round3(from),
      end: round3(at),
      timing: "estimated",
      ...(isSpaced && { isSpaced }),
    };
  });
}

/** After how many characters, spaces not counted, a text has spaces. */
function endsBeforeSpaces(text: string): Set<number> {
  let written = 0;
  const ends = text
    .trim()
    .split(/\s+/)
    .map((piece) => {
      written += piece.length;
      return written;
    });
  return new Set(ends.slice(0, -1));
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

/** Phone numbers have as many pieces. Who counts "10 20 30 40 50 60" says no number that long. */
const MOST_BOUND = 5;

/** The words that belong together: a recogniser may hear one word in pieces. */
export function lexicalWordGroups(words: readonly CaptionWord[]): CaptionWord[][] {
  const texts = words.map(({ text }) => text);
  const tokens = segmentTokens(textOf(words));
  const spans = agreedWordSpans(texts.map(alnumCount), tokens.map(alnumCount));
  const groups = spans?.map(([from, to]) => words.slice(from, to)) ?? words.map((word) => [word]);
  // A bracket that opens stands with what it holds, also where it was heard as a word of its own.
  groups.forEach((group, i) => {
    const next = groups[i + 1];
    const opens = group.findLastIndex(({ text }) => !HEARD_OPENERS.test(text)) + 1;
    if (next && opens > 0) next.unshift(...group.splice(opens));
  });
  return groups.reduce<CaptionWord[][]>((done, group) => {
    const last = done.at(-1);
    const isOpen = last && last.length < MOST_BOUND;
    if (isOpen && areBound(last.at(-1)?.text ?? "", group[0]?.text ?? "")) last.push(...group);
    else done.push(group);
    return done;
  }, []);
}

export const alnumCount = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

const BEFORE_SPACE = new RegExp(
  `(?:(?:[.,!?;:'")\\]%#+*°٪،؛؟۔]|(?<!\\d)~|\\p{No}|\\p{Sc}|(?:${DIGIT}|${LETTER})-?)[”’“…«»]*|${EMOJI}|^${SIGN}|^»)$`,
  "u",
);
const AFTER_SPACE = new RegExp(
  `^(?:[('"[$*]|[–—]?[“”‘’«»„¿¡#@]*\\p{Sc}?(?:${LETTER}|${DIGIT})|${EMOJI}|${SIGN}$|[«¿¡]$)`,
  "u",
);

/** Some recognisers hear "l'ami", "dell'arte" and "o'clock" as two words. */
const ELISION =
  /(?:^[^\p{L}'’]*(?:[cdjlmnosty]|(?:jus|lors|puis|quoi|quel)?qu|un|[dn]ell|dall|sull)|aujourd)(?:['’] | ['’])\p{L}[^'’]*$/iu;

/** Whether a space stands between a word and the next one. */
export const latinJoin = (left: string, right: string): boolean =>
  BEFORE_SPACE.test(left) && AFTER_SPACE.test(right) && !ELISION.test(`${left} ${right}`);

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

const UNSPACED_LETTER = new RegExp(`(?=\\p{L})(?:${UNSPACED})`, "u");
/** Whether a text has letters of a script without spaces between words. */
export const isUnspaced = (text: string) => UNSPACED_LETTER.test(text);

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
