const GRID = 16;
const CELLS = GRID * GRID;
/** Pixels of the searched square from one cell to the next. */
const STRIDE = 16;
/** How much it counts that a cell is near the middle, where the object was. */
const WINDOW_SHARE = 0.455;
const CHANGE_PENALTY = 0.055;
const LEARNING_RATE = 0.37;

const hann = Array.from(
  { length: GRID },
  (_, at) => 0.5 - 0.5 * Math.cos((2 * Math.PI * at) / (GRID - 1)),
);
const NEARNESS = Float64Array.from(hann.flatMap((row) => hann.map((column) => row * column)));

/** Where the object went, in pixels of the picture, and how far the box should follow its size. */
export type Move = {
  dx: number;
  dy: number;
  w: number;
  h: number;
  score: number;
  rate: number;
};

/**
 * Picks the likeliest cell: sure of itself, near the middle, and with a box not too unlike the
 * last one, which was `w` by `h`. `scale` is the square's size over the picture's.
 */
export function bestBox(
  cls: Float32Array,
  loc: Float32Array,
  w: number,
  h: number,
  scale: number,
): Move {
  const size = sized(w * scale, h * scale);
  /** How far the box reaches from its cell: to the left, the top, the right and the bottom. */
  const side = (cell: number, which: 0 | 1 | 2 | 3) => loc[which * CELLS + cell] as number;
  let best = { cell: -1, weight: Number.NEGATIVE_INFINITY, score: 0, penalty: 0 };
  for (let cell = 0; cell < CELLS; cell++) {
    const score = 1 / (1 + Math.exp((cls[cell] as number) - (cls[CELLS + cell] as number)));
    const width = side(cell, 2) + side(cell, 0);
    const height = side(cell, 3) + side(cell, 1);
    const changes = change(w / h / (width / height)) * change(sized(width, height) / size);
    const penalty = Math.exp(-(changes - 1) * CHANGE_PENALTY);
    const near = (NEARNESS[cell] as number) * WINDOW_SHARE;
    const weight = penalty * score * (1 - WINDOW_SHARE) + near;
    if (weight > best.weight) best = { cell, weight, score, penalty };
  }
  // Without any cell that makes sense, the box stays where it is.
  if (best.cell < 0) return { dx: 0, dy: 0, w, h, score: 0, rate: 0 };

  const { cell, score, penalty } = best;
  const x = ((cell % GRID) - GRID / 2) * STRIDE;
  const y = (Math.floor(cell / GRID) - GRID / 2) * STRIDE;
  const [left, top] = [side(cell, 0), side(cell, 1)];
  const [right, bottom] = [side(cell, 2), side(cell, 3)];
  return {
    dx: (x - left + (x + right)) / 2 / scale,
    dy: (y - top + (y + bottom)) / 2 / scale,
    w: (left + right) / scale,
    h: (top + bottom) / scale,
    score,
    rate: penalty * score * LEARNING_RATE,
  };
}

/** A size that a box and the same one with its surroundings have in common. */
function sized(w: number, h: number): number {
  const around = (w + h) / 2;
  return Math.sqrt((w + around) * (h + around));
}

function change(ratio: number): number {
  return Math.max(ratio, 1 / ratio);
}
