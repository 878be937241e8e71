/** Pictures are compared as so many cells in a row and in a column. */
const SIDE = 32;
/** So many cells move together, by at most so many. */
const BLOCK = 4;
const REACH = 3;
/** Within a shot, light may change this much from frame to frame. */
const LIGHT = 0.12;
/** What differs less than this can't be seen. */
const FAINT = 0.0002;
/** What a shot leaves unexplained is far less than a quarter of what two of them do. */
const STRICTNESS = 4;
/** Cells are measured at so many points across and down. */
const POINTS = 8;

/**
 * How alike two pictures are: 1 when they are the same, above 0.2 when they follow each other in one
 * shot, and below it when there is a cut between them. Each block of the one is looked for in the
 * other, near its place; what is then still different is compared with how much there is to see.
 */
export function similarity(
  a: Float32Array,
  b: Float32Array,
  paddedWidth: number,
  paddedHeight: number,
): number {
  const [one, other] = [a, b].map((picture) => cellsOf(picture, paddedWidth, paddedHeight)) as [
    Float32Array[],
    Float32Array[],
  ];
  let [different, seen] = [0, 0];
  for (const [channel, cells] of one.entries()) {
    const others = other[channel] as Float32Array;
    const brighter = meanOf(others) - meanOf(cells);
    const change = Math.min(LIGHT, Math.max(-LIGHT, brighter));
    for (const at of cells.keys()) cells[at] = (cells[at] as number) + change;
    const mean = (meanOf(cells) + meanOf(others)) / 2;
    for (const all of [cells, others]) for (const cell of all) seen += (cell - mean) ** 2;
  }
  for (let y = 0; y < SIDE; y += BLOCK) {
    for (let x = 0; x < SIDE; x += BLOCK) {
      different += (leastDifference(one, other, x, y) + leastDifference(other, one, x, y)) / 2;
    }
  }
  return 1 - (STRICTNESS * different) / (seen + FAINT * SIDE * SIDE);
}

/** How far a block of one picture is from the most similar one around its place in the other. */
function leastDifference(one: Float32Array[], other: Float32Array[], x: number, y: number): number {
  const last = SIDE - BLOCK;
  let least = Number.POSITIVE_INFINITY;
  for (let top = Math.max(0, y - REACH); top <= Math.min(last, y + REACH); top++) {
    for (let left = Math.max(0, x - REACH); left <= Math.min(last, x + REACH); left++) {
      let sum = 0;
      for (const [channel, cells] of one.entries()) {
        const others = other[channel] as Float32Array;
        for (let row = 0; row < BLOCK; row++) {
          const [from, to] = [(y + row) * SIDE + x, (top + row) * SIDE + left];
          for (let at = 0; at < BLOCK; at++) {
            sum += ((cells[from + at] as number) - (others[to + at] as number)) ** 2;
          }
        }
      }
      least = Math.min(least, sum);
    }
  }
  return least;
}

/** The mean brightness of every cell in each of a picture's planes. */
function cellsOf(planes: Float32Array, width: number, height: number): Float32Array[] {
  const [across, down] = [width / SIDE, height / SIDE];
  const [stepX, stepY] = [across, down].map((size) => Math.max(1, Math.floor(size / POINTS))) as [
    number,
    number,
  ];
  return [0, 1, 2].map((channel) => {
    const plane = planes.subarray(channel * width * height, (channel + 1) * width * height);
    return Float32Array.from({ length: SIDE * SIDE }, (_, cell) => {
      const [left, top] = [(cell % SIDE) * across, Math.floor(cell / SIDE) * down];
      let [sum, count] = [0, 0];
      for (let y = top; y < top + down; y += stepY) {
        for (let x = left; x < left + across; x += stepX, count++) {
          sum += plane[Math.floor(y) * width + Math.floor(x)] as number;
        }
      }
      return sum / count;
    });
  });
}

function meanOf(cells: Float32Array): number {
  let sum = 0;
  for (const cell of cells) sum += cell;
  return sum / cells.length;
}
