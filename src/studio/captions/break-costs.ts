/** What it costs a reader when a caption breaks at a place. */
import { phraseEnds } from "./japanese-phrases.ts";
import { type CaptionWord, segmentTokens } from "./words.ts";

/** Words that belong together: a caption never breaks inside. */
export type WordGroup = { text: string; members: CaptionWord[] };
export type BreakCost<Item> = (left: Item, right: Item) => number;

const PUNCT_END = /[,，。.．!！?？;；、:：…،؛؟۔।]$/;
const OPENERS = "《“‘「『（(【〈";
const CLOSERS = "》”’」』）)】〉";
const SENTENCE_ENDS = "。！？!?؟۔।";

const NUMERAL_END = /[\p{N}零〇一二三四五六七八九十百千万亿两萬億兩]$/u;
const NUMERAL_START = /^[\p{N}零〇一二三四五六七八九十百千万亿萬億]/u;
const CJK_TRAILING = /^(?:[的了吗呢啊吧呀哦嘛么们嗎麼們喔]|[着过得地著過]$)/;
/** "Grand Canyon", "iPhone 17 Pro" */
const NAME = /\p{Lu}[\p{L}\p{M}\p{Nd}]* [\p{Lu}\p{Nd}]/u;

const PAUSE_FULL_SEC = 0.35;
const PAUSE_BONUS = 0.6;
const MIN_PAUSE_SEC = 0.04;
/** Thai has few other marks where a phrase ends, and compounds that no segmenter keeps whole. */
const SPACE_BONUS = 0.3;
const ENCLOSED_BREAK_COST = 1.5;
const WITHIN_PHRASE_COST = 1.5;
/** From here on a title keeps two words together. */
const BAD_BREAK_COST = 0.8;

export const endsClause = ({ text }: { text: string }) => PUNCT_END.test(text);

const lettersAndNumbers = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, "");

export const loneHan = (text: string) => /^\p{Script=Han}$/u.test(lettersAndNumbers(text));

export function lineBreakCost(left: string, right: string): number {
  if (endsClause({ text: left })) return 0;
  const end = left.replace(/[^\p{L}\p{N}]+$/u, "");
  const start = right.replace(/^[^\p{L}\p{N}]+/u, "");
  let cost = 0;
  if (NUMERAL_END.test(end)) {
    if (NUMERAL_START.test(start)) cost += 0.6;
    else if (/^\p{L}/u.test(start)) cost += 0.35;
  }
  if (NAME.test(`${left} ${right}`)) cost += 0.6;
  if (CJK_TRAILING.test(lettersAndNumbers(right))) cost += 0.6;
  return cost + (Number(loneHan(left)) + Number(loneHan(right))) / 2;
}

/** A text without spaces in pieces that a reader would like to see on one line. */
export function phrases(text: string): string[] {
  const tokens = segmentTokens(text);
  const costs = phraseBreakCosts(tokens);
  return tokens.reduce<string[]>((done, token, i) => {
    const last = done.at(-1);
    const cost = (costs[i - 1] ?? 0) + lineBreakCost(last ?? "", token);
    if (last && cost >= BAD_BREAK_COST) done[done.length - 1] = last + token;
    else done.push(token);
    return done;
  }, []);
}

/** What a break after each text costs for the phrases of Japanese ones. */
function phraseBreakCosts(texts: readonly string[]): number[] {
  const ends = phraseEnds(texts.join(""));
  let written = 0;
  return texts.map((text) => {
    written += text.length;
    return ends && !ends.has(written) && !endsClause({ text }) ? WITHIN_PHRASE_COST : 0;
  });
}

/** After which texts a break would fall inside brackets or a quotation. */
export function enclosedBreaks(texts: readonly string[]): Set<number> {
  const enclosed = new Set<number>();
  let depth = 0;
  let isQuoted = false;
  texts.forEach((text, i) => {
    for (const character of text) {
      if (OPENERS.includes(character)) depth++;
      else if (CLOSERS.includes(character)) depth = Math.max(0, depth - 1);
      else if (character === '"') isQuoted = !isQuoted;
      else if (SENTENCE_ENDS.includes(character)) {
        depth = 0;
        isQuoted = false;
      }
    }
    if (depth > 0 || isQuoted) enclosed.add(i);
  });
  return enclosed;
}

/** Where the speaker pauses, a break is welcome. */
export function pauseBreakBonus(left?: CaptionWord, right?: CaptionWord): number {
  const gapSec = (right?.start ?? Number.NaN) - (left?.end ?? Number.NaN);
  if (!Number.isFinite(gapSec) || gapSec <= MIN_PAUSE_SEC) return 0;
  return Math.min(1, gapSec / PAUSE_FULL_SEC) * PAUSE_BONUS;
}

/** The cost of a break between two neighbours, as a share of a line. */
export function breakShare(groups: readonly WordGroup[]): BreakCost<WordGroup> {
  const texts = groups.map(({ text }) => text);
  const enclosed = enclosedBreaks(texts);
  const phraseCosts = phraseBreakCosts(texts);
  // By their last words, since some groups are joined later.
  const costAfter = new Map(
    groups.map(({ members }, i) => [
      members.at(-1),
      (phraseCosts[i] ?? 0) + (enclosed.has(i) ? ENCLOSED_BREAK_COST : 0),
    ]),
  );
  return (left, right) => {
    const last = left.members.at(-1);
    const bonus = Math.max(
      pauseBreakBonus(last, right.members[0]),
      last?.isSpaced ? SPACE_BONUS : 0,
    );
    return lineBreakCost(left.text, right.text) + (costAfter.get(last) ?? 0) - bonus;
  };
}
