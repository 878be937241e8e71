export type Rgb = [red: number, green: number, blue: number];
/** Its share of the picture is from 0 to 1. */
export type Swatch = { hex: string; share: number };
type Cluster = { mean: Rgb; count: number };

const MOST_COLOURS = 4;
const MOST_ROUNDS = 16;
const MIN_DISTANCE = 24;
const MIN_SHARE = 0.01;
/** Always the same, so that a picture always has the same colours. */
const SEED = 24301;

/** The few colours that a picture mostly consists of, the most frequent first. */
export function dominantColors(samples: readonly Rgb[]): Swatch[] {
  return merged(clustersOf(samples, firstCentres(samples)))
    .filter(({ count }) => count >= samples.length * MIN_SHARE)
    .map(({ mean, count }) => ({ hex: hexOf(mean), count }))
    .sort((a, b) => b.count - a.count || (a.hex < b.hex ? -1 : 1))
    .map(({ hex, count }) => ({ hex, share: Math.round((count / samples.length) * 100) / 100 }));
}

export function hexOf(colour: Rgb): string {
  const byte = (value: number) => Math.round(Math.min(255, Math.max(0, value)));
  return `#${colour.map((value) => byte(value).toString(16).padStart(2, "0")).join("")}`;
}

/** Samples that lie far from each other: the farther one is from all chosen, the likelier. */
function firstCentres(samples: readonly Rgb[]): Rgb[] {
  const random = dice(SEED);
  const first = samples[Math.floor(random() * samples.length)];
  if (!first) return [];
  const centres = [first];
  const nearest = samples.map((sample) => distance(sample, first));
  while (centres.length < MOST_COLOURS) {
    const sum = nearest.reduce((all, one) => all + one, 0);
    if (sum === 0) break;
    let left = random() * sum;
    const found = nearest.findIndex((away) => {
      left -= away;
      return left <= 0 && away > 0;
    });
    const centre = samples.at(found) as Rgb; // the last one if none was found
    centres.push(centre);
    for (const [at, sample] of samples.entries()) {
      nearest[at] = Math.min(nearest[at] as number, distance(sample, centre));
    }
  }
  return centres;
}

/** Moves each centre to the middle of the samples that it is nearest to, until none moves. */
function clustersOf(samples: readonly Rgb[], centres: Rgb[]): Cluster[] {
  const owners = new Int8Array(samples.length).fill(-1);
  let clusters: Cluster[] = [];
  for (let round = 0, hasChanged = true; hasChanged && round < MOST_ROUNDS; round++) {
    hasChanged = false;
    clusters = centres.map(() => ({ mean: [0, 0, 0], count: 0 }));
    for (const [at, sample] of samples.entries()) {
      const owner = nearestOf(centres, sample);
      hasChanged ||= owners[at] !== owner;
      owners[at] = owner;
      const cluster = clusters[owner] as Cluster;
      cluster.count++;
      for (const channel of [0, 1, 2] as const) cluster.mean[channel] += sample[channel];
    }
    for (const [at, { mean, count }] of clusters.entries()) {
      if (count === 0) continue;
      for (const channel of [0, 1, 2] as const) mean[channel] /= count;
      centres[at] = mean;
    }
  }
  return clusters.filter(({ count }) => count > 0);
}

function nearestOf(centres: Rgb[], sample: Rgb): number {
  let nearest = 0;
  let least = Number.POSITIVE_INFINITY;
  for (let at = 0; at < centres.length; at++) {
    const away = distance(sample, centres[at] as Rgb);
    if (away >= least) continue;
    least = away;
    nearest = at;
  }
  return nearest;
}

/** Colours that look alike become one. */
function merged(clusters: Cluster[]): Cluster[] {
  for (const [at, one] of clusters.entries()) {
    const isAlike = ({ mean }: Cluster) => distance(one.mean, mean) < MIN_DISTANCE ** 2;
    const other = clusters.slice(at + 1).find(isAlike);
    if (!other) continue;
    const count = one.count + other.count;
    const mix = (channel: 0 | 1 | 2) =>
      (one.mean[channel] * one.count + other.mean[channel] * other.count) / count;
    const both: Cluster = { mean: [mix(0), mix(1), mix(2)], count };
    return merged(clusters.filter((cluster) => cluster !== other).with(at, both));
  }
  return clusters;
}

/** Squared. */
function distance(a: Rgb, b: Rgb): number {
  return (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2;
}

/** Numbers from 0 to 1 that are the same after the same seed (Mulberry32). */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
