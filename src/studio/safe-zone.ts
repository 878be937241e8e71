/** The cells into which a frame is divided, whatever its shape. */
export const GRID_W = 18;
export const GRID_H = 32;

/** In shares of the frame. */
export type Box = { x: number; y: number; w: number; h: number };

export type FrameReading = {
  /** In seconds. */
  t: number;
  /** A value for each cell, row by row; it isn't 0 where a person covers the cell's middle. */
  occ: ArrayLike<number>;
  face: Box | null;
};

export type SafeZone = {
  /** Free of faces, people and texts; the largest comes first. */
  rects: Box[];
  face: Box | null;
  subject: Box | null;
  text?: Box[];
};

const MOST_RECTS = 3;
const LEAST_CELLS = 8;
const FACE_MARGIN = 0.04;
const TIME_MARGIN_SEC = 0.01;

/** Where text can stand over a part of a film without covering a face or a person. */
export function safeZoneForRange(
  frames: readonly FrameReading[],
  start: number,
  end: number,
  blockRects: readonly Box[] = [],
): SafeZone {
  const used = framesIn(frames, start, end);
  const isTaken = (cell: number) => used.some(({ occ }) => occ[cell]);
  const occupied = Array.from({ length: GRID_W * GRID_H }, (_, cell) => isTaken(cell));
  const face = boxAround(used.flatMap(({ face }) => face ?? []));

  const blocked = [...occupied];
  if (face) block(blocked, widened(face, FACE_MARGIN));
  for (const rect of blockRects) block(blocked, rect);

  const rects: Box[] = [];
  while (rects.length < MOST_RECTS) {
    const free = largestFree(blocked);
    if (free.w * free.h < LEAST_CELLS) break;
    const rect = inShares(free);
    rects.push(rect);
    blockCells(blocked, free.x, free.y, free.x + free.w, free.y + free.h);
  }
  const text = blockRects.length > 0 ? { text: [...blockRects] } : {};
  return { rects, face, subject: subjectIn(occupied), ...text };
}

/** Where no frame lies in the range, the one nearest to its middle stands for it. */
function framesIn(frames: readonly FrameReading[], start: number, end: number) {
  const from = start - TIME_MARGIN_SEC;
  const to = end + TIME_MARGIN_SEC;
  const inside = frames.filter(({ t }) => t >= from && t <= to);
  if (inside.length > 0) return inside;
  const distance = ({ t }: FrameReading) => Math.abs(t - (start + end) / 2);
  return frames.toSorted((a, b) => distance(a) - distance(b)).slice(0, 1);
}

function boxAround(boxes: Box[]): Box | null {
  if (boxes.length === 0) return null;
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.w));
  const bottom = Math.max(...boxes.map((box) => box.y + box.h));
  return { x, y, w: right - x, h: bottom - y };
}

function widened({ x, y, w, h }: Box, by: number): Box {
  return { x: x - by, y: y - by, w: w + 2 * by, h: h + 2 * by };
}

function inShares({ x, y, w, h }: Box): Box {
  return { x: x / GRID_W, y: y / GRID_H, w: w / GRID_W, h: h / GRID_H };
}

function subjectIn(occupied: boolean[]): Box | null {
  const cells = occupied.flatMap((isTaken, cell) =>
    isTaken ? { x: cell % GRID_W, y: Math.floor(cell / GRID_W), w: 1, h: 1 } : [],
  );
  const around = boxAround(cells);
  return around && inShares(around);
}

function block(grid: boolean[], { x, y, w, h }: Box) {
  const [left, top] = [Math.floor(x * GRID_W), Math.floor(y * GRID_H)];
  blockCells(grid, left, top, Math.ceil((x + w) * GRID_W), Math.ceil((y + h) * GRID_H));
}

function blockCells(grid: boolean[], left: number, top: number, right: number, bottom: number) {
  for (let row = Math.max(0, top); row < Math.min(GRID_H, bottom); row++) {
    const first = row * GRID_W;
    grid.fill(true, first + Math.max(0, left), first + Math.max(0, Math.min(GRID_W, right)));
  }
}

/** In cells. Of several that are as large, the upper one. */
function largestFree(blocked: boolean[]): Box {
  let best = { x: 0, y: 0, w: 0, h: 0 };
  /** How many free cells stand above each other in a column, down to this row. */
  const heights = new Array<number>(GRID_W).fill(0);
  for (let row = 0; row < GRID_H; row++) {
    for (let column = 0; column < GRID_W; column++) {
      const isBlocked = blocked[row * GRID_W + column];
      heights[column] = isBlocked ? 0 : (heights[column] as number) + 1;
    }
    const rising: number[] = [];
    for (let column = 0; column <= GRID_W; column++) {
      const height = heights[column] ?? 0;
      while (rising.length > 0 && (heights[rising.at(-1) as number] as number) >= height) {
        const h = heights[rising.pop() as number] as number;
        const x = (rising.at(-1) ?? -1) + 1;
        const w = column - x;
        if (w * h > best.w * best.h) best = { x, y: row - h + 1, w, h };
      }
      rising.push(column);
    }
  }
  return best;
}
