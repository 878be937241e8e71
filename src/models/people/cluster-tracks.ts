import { breather } from "../runtime/breather.ts";

export const SAME_PERSON = 0.5;
/** Pages wait for the main process, which does this. */
export const BREATHE_EVERY_MS = 8;

type Merge = { first: number; second: number; likeness: number };

/**
 * Groups vectors of length 1: again and again the two groups whose members are most alike on average
 * become one, until none are as alike as the threshold. The groups come in the order of their first
 * vectors.
 *
 * Whoever is nearest to each other can be joined at once, before others that are more alike: the
 * average never makes a group more alike to a third than its parts were. So it is enough to go from
 * each group to its nearest until two point at each other, and to bring the merges in order at the end.
 */
export async function clusterTracks(
  vectors: readonly Float32Array[],
  threshold = SAME_PERSON,
): Promise<number[][]> {
  const breathe = breather(undefined, BREATHE_EVERY_MS);
  const groups = new Groups(vectors);
  const merges: Merge[] = [];
  const chain: number[] = [];
  while (groups.live.length > 0) {
    if (chain.length === 0) chain.push(groups.live[0] as number);
    await breathe();
    const tip = chain.at(-1) as number;
    const before = chain.at(-2);
    const { nearest, likeness } = groups.nearestTo(tip, before);
    if (!(likeness >= threshold)) {
      groups.remove(tip); // nothing will ever be near enough to it
      chain.pop();
    } else if (nearest === before) {
      chain.length -= 2;
      const [first, second] = tip < before ? [tip, before] : [before, tip];
      merges.push({ first, second, likeness });
      groups.join(first, second);
    } else {
      chain.push(nearest);
    }
  }
  return inOrder(vectors.length, merges);
}

/** Groups by the sums of their vectors: the product of two sums is the sum of all likenesses. */
class Groups {
  /** The first vector of each group that may still grow. */
  live: number[];
  #length: number;
  #sums: Float64Array;
  #sizes: Float64Array;

  constructor(vectors: readonly Float32Array[]) {
    this.live = [...vectors.keys()];
    this.#length = vectors[0]?.length ?? 0;
    this.#sums = new Float64Array(vectors.length * this.#length);
    this.#sizes = new Float64Array(vectors.length).fill(1);
    for (const [at, vector] of vectors.entries()) this.#sums.set(vector, at * this.#length);
  }

  /** The group most like one; where another is as near, the one it was reached from. */
  nearestTo(group: number, before = -1) {
    let nearest = before;
    let likeness = before < 0 ? Number.NEGATIVE_INFINITY : this.#likeness(group, before);
    for (const other of this.live) {
      if (other === group || other === before) continue;
      const found = this.#likeness(group, other);
      if (found > likeness) {
        nearest = other;
        likeness = found;
      }
    }
    return { nearest, likeness };
  }

  join(first: number, second: number) {
    const [sums, length] = [this.#sums, this.#length];
    for (let at = 0; at < length; at++) {
      const place = first * length + at;
      sums[place] = (sums[place] as number) + (sums[second * length + at] as number);
    }
    this.#sizes[first] = (this.#sizes[first] as number) + (this.#sizes[second] as number);
    this.remove(second);
  }

  remove(group: number) {
    this.live.splice(this.live.indexOf(group), 1);
  }

  #likeness(one: number, other: number): number {
    const sizes = (this.#sizes[one] as number) * (this.#sizes[other] as number);
    return dot(this.#sums, one * this.#length, other * this.#length, this.#length) / sizes;
  }
}

/** Nearly all of the time is spent here: four sums at once keep the processor busy. */
function dot(values: Float64Array, a: number, b: number, length: number): number {
  let first = 0;
  let second = 0;
  let third = 0;
  let fourth = 0;
  let at = 0;
  for (; at + 3 < length; at += 4) {
    first += (values[a + at] as number) * (values[b + at] as number);
    second += (values[a + at + 1] as number) * (values[b + at + 1] as number);
    third += (values[a + at + 2] as number) * (values[b + at + 2] as number);
    fourth += (values[a + at + 3] as number) * (values[b + at + 3] as number);
  }
  for (; at < length; at++) first += (values[a + at] as number) * (values[b + at] as number);
  return first + second + third + fourth;
}

/** Does the merges once more, the surest first. */
function inOrder(count: number, merges: Merge[]): number[][] {
  const groups = new Map(Array.from({ length: count }, (_, at) => [at, [at]]));
  const placeOf = Array.from({ length: count }, (_, at) => at);
  for (const merge of merges.sort((a, b) => b.likeness - a.likeness)) {
    const places = [placeOf[merge.first] as number, placeOf[merge.second] as number];
    const [first, second] = places.sort((a, b) => a - b) as [number, number];
    const joined = groups.get(second) ?? [];
    groups.get(first)?.push(...joined);
    groups.delete(second);
    for (const member of joined) placeOf[member] = first;
  }
  return [...groups.values()];
}
