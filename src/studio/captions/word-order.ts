import { readingOrder, textStyle, turnedRuns } from "../templates/reading-order.ts";
import { isSpacedAt } from "./words.ts";

type Word = { text: string };
/** `isSpaced` where a space stands between a word and what is shown next. */
export type Shown<Item> = Item & { isSpaced: boolean };

export const orderOf = (words: readonly Word[]) =>
  readingOrder(words.map(({ text }) => text).join(""));

/** For the style of lines. */
export const lineStyle = (words: readonly Word[]) =>
  textStyle(words.map(({ text }) => text).join(""));

/**
 * The words of a line in the order in which they are shown. Those that are read against it are turned
 * around, and the marks at their ends then stand at the other one.
 */
export function shownWords<Item extends Word>(
  words: readonly Item[],
  order: ReturnType<typeof orderOf>,
): Shown<Item>[] {
  const shown = words.map((word, i) => ({ ...word, isSpaced: isSpacedAt(words, i) }));
  const spaces = shown.map(({ isSpaced }) => isSpaced);
  const texts = words.map(({ text }) => text);
  for (const { from, to, opening, closing } of turnedRuns(texts, order)) {
    const run = shown.slice(from, to + 1);
    const [first, last] = [run[0], run.at(-1)] as [Word, Word];
    first.text = first.text.slice(opening.length) + closing;
    last.text = opening + last.text.slice(0, last.text.length - closing.length);
    run.reverse().forEach((one, k) => {
      one.isSpaced = spaces[k < to - from ? to - 1 - k : to] ?? false;
      shown[from + k] = one;
    });
  }
  return shown;
}
