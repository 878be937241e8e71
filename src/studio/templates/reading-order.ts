/** Hebrew, Arabic and their relatives. */
const LEFTWARD = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/g;
const OPENING = /^["'“‘«„([]+/;
const CLOSING = /["'”’»)\].,!?;:…،؛؟]+$/;

/** Has words, and whatever else is in a row, stand in the order in which a text is read. */
export function readingOrder(text: string): string | false {
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  return (text.match(LEFTWARD)?.length ?? 0) > letters / 2 && "direction:rtl";
}

/** In the markup of Arabic lines, "@anna", "#vlog" and "+966 50" would have their sign behind them. */
export const withSigns = (markup: string, order: ReturnType<typeof readingOrder>) =>
  order ? markup.replace(/(?<![^\s>])[@#+]\w+(?:[-.\s]\w+)*/g, '<bdi dir="ltr">$&</bdi>') : markup;

const CHINESE_OR_JAPANESE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/**
 * Fonts with Chinese letters have quotes and apostrophes as wide as those. Other languages need
 * them narrow.
 */
export const narrowMarks = (text: string) =>
  !CHINESE_OR_JAPANESE.test(text) && "font-variant-east-asian:proportional-width";

/** What a text's letters ask of its style. */
export const textStyle = (text: string) =>
  [readingOrder(text), narrowMarks(text)].filter(Boolean).join(";");

/** Some of the letters that tell a language. Azerbaijani has the capitals of Turkish. */
const LETTERS_OF = [
  ["ja", /[\p{Script=Hiragana}\p{Script=Katakana}]/u],
  ["ko", /\p{Script=Hangul}/u],
  ["tr", /[ıİğĞ]/],
  ["el", /\p{Script=Greek}{2}/u],
] as const;

/**
 * For an element: only when a browser knows the language, it takes fonts with the shapes of Japanese and Korean
 * letters, and makes the right capitals of Turkish and Greek ones.
 */
export function languageMark(text: string): string {
  const [language] = LETTERS_OF.find(([, letters]) => letters.test(text)) ?? [];
  return language ? ` lang="${language}"` : "";
}

/** The places of some words of a line, and the marks around them, which are read as the line is. */
type TurnedRun = { from: number; to: number; opening: string; closing: string };

/**
 * Words that are read against their line, with the numbers after them: "iPhone 15 Pro" in an Arabic one.
 * Where each word is a box of its own, browsers line them up as the line goes.
 */
export function turnedRuns(
  texts: readonly string[],
  order: ReturnType<typeof readingOrder>,
): TurnedRun[] {
  const runs: [from: number, to: number][] = [];
  let isOpen = false;
  texts.forEach((text, i) => {
    const [letter] = /\p{L}/u.exec(text) ?? [];
    const isTurned = letter !== undefined && Boolean(letter.match(LEFTWARD)) !== Boolean(order);
    const last = runs.at(-1);
    if (isTurned && !isOpen) runs.push([i, i]);
    else if (isOpen && last && (isTurned || (!letter && /\p{N}/u.test(text)))) last[1] = i;
    isOpen = letter ? isTurned : isOpen;
  });
  return runs
    .filter(([from, to]) => to > from)
    .map(([from, to]) => {
      const [opening = ""] = OPENING.exec(texts[from] ?? "") ?? [];
      const [closing = ""] = CLOSING.exec(texts[to] ?? "") ?? [];
      return { from, to, opening, closing };
    });
}
