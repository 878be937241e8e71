/** How much each bin of a spectrum counts for a band, from the first that does. */
export type BandFilter = { first: number; weights: Float64Array };

/**
 * Triangles that each reach from one edge over the next to the one after. Edges and bins are given
 * by their places on the same scale.
 */
export function bandFilters(edges: number[], bins: number[]): BandFilter[] {
  return edges.slice(2).map((right, band) => {
    const [left, centre] = edges.slice(band, band + 2) as [number, number];
    const weights = Float64Array.from(bins, (place) =>
      Math.max(0, Math.min((place - left) / (centre - left), (right - place) / (right - centre))),
    );
    const first = weights.findIndex((weight) => weight > 0);
    const end = weights.findLastIndex((weight) => weight > 0) + 1;
    return { first: Math.max(0, first), weights: weights.slice(Math.max(0, first), end) };
  });
}

export function sumOfBand({ first, weights }: BandFilter, values: Float64Array): number {
  let sum = 0;
  for (let at = 0; at < weights.length; at++) {
    sum += (weights[at] as number) * (values[first + at] as number);
  }
  return sum;
}
