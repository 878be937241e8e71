/** What it costs a reader when a caption breaks at a place. */
import type { CaptionWord } from "./words.ts";

/** Words that belong together: a caption never breaks inside. */
export type WordGroup = { text: string; members: CaptionWord[] };
export type BreakCost<Item> = (left: Item, right: Item) => number;

const PUNCT_END = /[,，。.．!！?？;；、:：…]$/;
const OPENERS = "《“‘「『（(【〈";
const CLOSERS = "》”’」』）)】〉";
const SENTENCE_ENDS = "。！？!?";

const NUMERAL_END = /[\p{N}零〇一二三四五六七八九十百千万亿两]$/u;
const NUMERAL_START = /^[\p{N}零〇一二三四五六七八九十百千万亿]/u;
const CJK_TRAILING = /^(?:[的了吗呢啊吧呀哦嘛么们]|[着过得地]$)/;

const PAUSE_FULL_SEC = 0.35;
const PAUSE_BONUS = 0.6;
const MIN_PAUSE_SEC = 0.04;
const ENCLOSED_BREAK_COST = 1.5;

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
    else if (/^\p{Script=Han}/u.test(start)) cost += 0.35;
  }
  if (CJK_TRAILING.test(lettersAndNumbers(right))) cost += 0.6;
  return cost + (Number(loneHan(left)) + Number(loneHan(right))) / 2;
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
  const enclosed = enclosedBreaks(groups.map(({ text }) => text));
  const inside = new Set(groups.filter((_, i) => enclosed.has(i)));
  return (left, right) =>
    lineBreakCost(left.text, right.text) +
    (inside.has(left) ? ENCLOSED_BREAK_COST : 0) -
    pauseBreakBonus(left.members.at(-1), right.members[0]);
}
