import type { CaptionWord } from "./words.ts";

/**
 * Words that come one after another. Recognisers give some of them the time of a word long past or long
 * to come, or one time to many: those share the time between their neighbours.
 */
export function inTurn(words: readonly CaptionWord[]): readonly CaptionWord[] {
  const rising = risingPlaces(words.map(({ start }) => start));
  let next = 0;
  return words.map((word, i) => {
    if (i === rising[next]) {
      next++;
      return word;
    }
    const from = rising[next - 1] ?? -1;
    const to = rising[next] ?? words.length;
    const later = words[to]?.start;
    const begin = words[from]?.start ?? later ?? word.start;
    const end = later ?? Math.max(begin, words[from]?.end ?? begin);
    const timeAt = (place: number) => begin + ((end - begin) * (place - from)) / (to - from);
    return { ...word, start: timeAt(i), end: timeAt(i + 1) };
  });
}

/** The places of as many times as rise one after another. */
function risingPlaces(times: readonly number[]): number[] {
  /** Of all rows of each length, the last place of the one that ends first. */
  const lasts: number[] = [];
  const formers: (number | undefined)[] = [];
  const timeAt = (place: number | undefined) => times[place ?? -1];
  times.forEach((time, i) => {
    const length = lasts.findLastIndex((last) => (timeAt(last) as number) < time) + 1;
    formers[i] = lasts[length - 1];
    if (timeAt(lasts[length]) !== time) lasts[length] = i;
  });
  const rising: number[] = [];
  for (let place = lasts.at(-1); place !== undefined; place = formers[place]) rising.push(place);
  return rising.reverse();
}
