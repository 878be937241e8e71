import { readingOrder } from "../templates/text-conversions.ts";
import { isSpacedAt } from "./words.ts";

const LEFTWARD = /^[\u0590-\u08ff\ufb1d-\ufefc]/;
const LEADING = /^["'“‘«„([]+/;
const TRAILING = /["'”’»)\].,!?;:…،؛؟]+$/;

type Word = { text: string };
/** `isSpaced` where a space stands between a word and what is shown next. */
export type Shown<Item> = Item & { isSpaced: boolean };

/** For the style of lines. */
export const orderOf = (words: readonly Word[]) =>
  readingOrder(words.map(({ text }) => text).join(""));

/**
 * The words of a line in the order in which they are shown. Each is a box of its own, and browsers line
 * boxes up in one direction only. So a name such as "iPhone 15 Pro" is turned around in an Arabic line,
 * and Hebrew words in an English one. Marks at an end of such words then stand at the other one.
 */
export function shownWords<Item extends Word>(
  words: readonly Item[],
  order: ReturnType<typeof orderOf>,
): Shown<Item>[] {
  const shown = words.map((word, i) => ({ ...word, isSpaced: isSpacedAt(words, i) }));
  const spaces = shown.map(({ isSpaced }) => isSpaced);
  for (const [from, to] of turnedRuns(words, order !== false)) {
    const run = shown.slice(from, to + 1);
    const [first, last] = [run[0], run.at(-1)] as [Word, Word];
    const [opening = ""] = LEADING.exec(first.text) ?? [];
    const [closing = ""] = TRAILING.exec(last.text) ?? [];
    first.text = first.text.slice(opening.length) + closing;
    last.text = opening + last.text.slice(0, last.text.length - closing.length);
    run.reverse().forEach((one, k) => {
      one.isSpaced = spaces[k < to - from ? to - 1 - k : to] ?? false;
      shown[from + k] = one;
    });
  }
  return shown;
}

/** The first and the last place of words that are read against the line, with the numbers after them. */
function turnedRuns(words: readonly Word[], isLeftward: boolean) {
  const runs: [from: number, to: number][] = [];
  let isOpen = false;
  words.forEach(({ text }, i) => {
    const [letter] = /\p{L}/u.exec(text) ?? [];
    const isTurned = letter !== undefined && LEFTWARD.test(letter) !== isLeftward;
    const last = runs.at(-1);
    if (isTurned && !isOpen) runs.push([i, i]);
    else if (isOpen && last && (isTurned || (!letter && /\p{N}/u.test(text)))) last[1] = i;
    isOpen = letter ? isTurned : isOpen;
  });
  return runs.filter(([from, to]) => to > from);
}
