/**
 * Finds the phrases of a Japanese text, as "編集に", "時間が", "かかってしまって": a word with its particles
 * and endings, which readers want to see together. Word segmenters take endings in hiragana apart anywhere.
 *
 * The weights are the Japanese model of BudouX (github.com/google/budoux), Copyright Google LLC, under the
 * Apache License 2.0.
 */
import WEIGHTS from "./japanese-phrases.json" with { type: "json" };

type Feature = { from: number; length: number; weights: Map<string, number> };

/** Of which characters around a place the weights speak. */
const PLACES: [name: keyof typeof WEIGHTS, from: number, length: number][] = [
  ["UW1", -3, 1],
  ["UW2", -2, 1],
  ["UW3", -1, 1],
  ["UW4", 0, 1],
  ["UW5", 1, 1],
  ["UW6", 2, 1],
  ["BW1", -2, 2],
  ["BW2", -1, 2],
  ["BW3", 0, 2],
  ["TW1", -3, 3],
  ["TW2", -2, 3],
  ["TW3", -1, 3],
  ["TW4", 0, 3],
];
const FEATURES = PLACES.map(([name, from, length]): Feature => {
  const weights = [...WEIGHTS[name].matchAll(/([^ ]+?)(-?\d+)(?: |$)/g)];
  return {
    from,
    length,
    weights: new Map(weights.map(([, text = "", weight]) => [text, Number(weight)])),
  };
});
const ALL = FEATURES.flatMap(({ weights }) => [...weights.values()]);
const THRESHOLD = ALL.reduce((sum, weight) => sum + weight, 0) / 2;

const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** After how many of its code units phrases of a text end; null for one that isn't Japanese. */
export function phraseEnds(text: string): Set<number> | null {
  if (!KANA.test(text)) return null;
  const characters = [...text];
  const ends = new Set<number>();
  let end = 0;
  characters.forEach((character, at) => {
    const score = FEATURES.reduce((sum, { from, length, weights }) => {
      const first = at + 1 + from;
      const around = first < 0 ? "" : characters.slice(first, first + length).join("");
      return sum + (weights.get(around) ?? 0);
    }, 0);
    end += character.length;
    if (score > THRESHOLD) ends.add(end);
  });
  return ends;
}
