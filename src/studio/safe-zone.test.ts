/*
 * Checks which areas safeZoneForRange leaves for text, with made-up frames whose people cover
 * simple shapes on the grid. The expected boxes are shares of the frame, chosen to fall on cell
 * borders so that they compare exactly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Box, GRID_H, GRID_W, safeZoneForRange } from "./safe-zone.ts";

const WHOLE: Box = { x: 0, y: 0, w: 1, h: 1 };

/** A frame where people cover the cells that `isTaken` says. */
const frame = (t: number, isTaken: (column: number, row: number) => boolean, face?: Box) => ({
  t,
  face: face ?? null,
  occ: Uint8Array.from({ length: GRID_W * GRID_H }, (_, cell) =>
    Number(isTaken(cell % GRID_W, Math.floor(cell / GRID_W))),
  ),
});
/**
 * Column 9 of 18 is where the right half starts, which gives the x of 0.5 expected below.
 */
const rightHalf = frame(1, (column) => column >= 9);
const leftHalf = frame(5, (column) => column < 9);

test("text goes where no person is at any time of the range", () => {
  assert.deepEqual(safeZoneForRange([], 0, 1), { rects: [WHOLE], face: null, subject: null });
  const left = { x: 0, y: 0, w: 0.5, h: 1 };
  const right = { x: 0.5, y: 0, w: 0.5, h: 1 };
  // The frame at 1 still counts although the range starts at 1.005, thanks to the margin of 0.01
  // seconds; the one at 5 lies beyond 4.01.
  const { rects, subject } = safeZoneForRange([rightHalf, leftHalf], 1.005, 4);
  assert.deepEqual({ rects, subject }, { rects: [left], subject: right });
  assert.deepEqual(safeZoneForRange([rightHalf, leftHalf], 0, 5).rects, []);
  // No frame lies between 2 and 3: the first one is nearer.
  assert.deepEqual(safeZoneForRange([rightHalf, leftHalf], 2, 3).subject, right);
});

test("faces have some room around them, other texts none, and free areas don't overlap", () => {
  // With its margin of 0.04 the face reaches down to 0.25, which blocks the 8 upper rows of 32.
  // The result still reports the face without that margin.
  const face = { x: 0, y: 0, w: 1, h: 0.21 };
  const text = [{ x: 0, y: 0.5, w: 1, h: 0.25 }];
  const found = safeZoneForRange([frame(0, () => false, face)], 0, 1, text);
  assert.deepEqual(found, {
    rects: [
      { x: 0, y: 0.25, w: 1, h: 0.25 },
      { x: 0, y: 0.75, w: 1, h: 0.25 },
    ],
    face,
    subject: null,
    text,
  });
});

test("an area of less than eight cells is too small", () => {
  // Leaves free just the first cells of the top row, so the count is also the area.
  const allBut = (cells: number) =>
    safeZoneForRange([frame(0, (column, row) => row > 0 || column >= cells)], 0, 0).rects.length;
  assert.deepEqual([allBut(7), allBut(8)], [0, 1]);
});
