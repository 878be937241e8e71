/*
 * Checks which frames an `ObjectMemory` offers for comparison, in what order, and which it
 * forgets. Every number stored for a frame is the frame's own number, and the encoding of each
 * place in time is a multiple of 1000, so both can be read back from the sums. The tests fill a
 * memory with marked and followed frames, then compare what it gives with lists of frame numbers.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  type FrameMemory,
  MEMORY_TOKENS,
  MEMORY_WIDTH,
  ObjectMemory,
  POINTER_WIDTH,
} from "./object-memory.ts";

const BLOCK = MEMORY_TOKENS * MEMORY_WIDTH;

/** Every number of a frame's memory is the frame's. */
const memoryOf = (frame: number): FrameMemory => ({
  features: new Float32Array(BLOCK).fill(frame),
  positions: new Float32Array(BLOCK).fill(frame),
  pointer: new Float32Array(POINTER_WIDTH).fill(frame),
});
/** Every number of a place in time is 1000 times the place's. */
const temporal = Float32Array.from(
  { length: 7 * MEMORY_WIDTH },
  (_, at) => Math.floor(at / MEMORY_WIDTH) * 1000,
);

/**
 * The marked frames go in first, because each `remember` spares what is near a mark it already
 * knows. The order of the tracked ones counts too: age is measured from the latest.
 */
function remembering(prompted: number[], tracked: number[], reverse = false) {
  const memory = new ObjectMemory(temporal);
  for (const frame of prompted) memory.condition(frame, memoryOf(frame));
  for (const frame of tracked) memory.remember(frame, memoryOf(frame), reverse);
  return memory;
}

/** The frames that a frame is compared with, each with its place in time, and the pointers'. */
function comparedWith(memory: ObjectMemory, frame: number, reverse: boolean, frames: number) {
  const inputs = memory.inputs(frame, reverse, frames);
  const blocks = Array.from({ length: inputs.blocks }, (_, block) => {
    // The last token shows that all have been written.
    const at = (block + 1) * BLOCK - 1;
    const seen = inputs.spatial[at] as number;
    // Positions are the frame's number plus 1000 times its place: 5015 for frame 15 gives (5015 -
    // 15) / 1000 = 5.
    return [seen, ((inputs.spatialPositions[at] as number) - seen) / 1000];
  });
  const pointers = Array.from(
    { length: inputs.pointerCount },
    (_, pointer) => inputs.pointers[(pointer + 1) * POINTER_WIDTH - 1],
  );
  assert.deepEqual(inputs.pointerPositions, new Float32Array(inputs.pointers.length));
  return { blocks, pointers };
}

/**
 * Both ends are included, and it counts down if `to` is the smaller.
 */
const range = (from: number, to: number) =>
  Array.from({ length: Math.abs(to - from) + 1 }, (_, at) => from + Math.sign(to - from) * at);

test("a frame is compared with the marked ones and those just before it", () => {
  const memory = remembering([10, 30, 20], range(11, 19));
  // All marked frames give a block, even 30, which lies ahead, but only 10 and 20 give a pointer.
  // Tracked blocks reach six frames back, to 15, and pointers up to fifteen. Frame 20 is marked,
  // not tracked, so place 0 stays empty.
  assert.deepEqual(comparedWith(memory, 21, false, 100), {
    blocks: [
      [10, 6],
      [30, 6],
      [20, 6],
      [15, 5],
      [16, 4],
      [17, 3],
      [18, 2],
      [19, 1],
    ],
    pointers: [10, 20, ...range(19, 11)],
  });
  // Of a short film fewer pointers count.
  assert.deepEqual(comparedWith(memory, 21, false, 25).pointers, [10, 20, ...range(19, 11)]);
  // Frame 12 is already outside a run of 3 frames, which ends the search at its first step.
  assert.deepEqual(comparedWith(memory, 13, false, 3).pointers, [10]);
});

test("backwards, what lies ahead counts", () => {
  const memory = remembering([10, 30], range(29, 22), true);
  // Distances now count upwards: 27 is six ahead and gets place 5, 22 gets place 0. Frames 28 and
  // 29 are too far for a block but still give pointers.
  assert.deepEqual(comparedWith(memory, 21, true, 100), {
    blocks: [
      [10, 6],
      [30, 6],
      [27, 5],
      [26, 4],
      [25, 3],
      [24, 2],
      [23, 1],
      [22, 0],
    ],
    pointers: [30, ...range(22, 29)],
  });
});

test("no pointer comes from beyond the ends of a film", () => {
  const memory = remembering([0, 9], range(1, 8));
  // One step back from 0 is -1, and one step ahead of 9 is 10, the length of the film. Either ends
  // the search.
  assert.deepEqual(comparedWith(memory, 0, false, 10).pointers, [0]);
  assert.deepEqual(comparedWith(memory, 9, true, 10).pointers, [9]);
});

test("only the last frames and those near a mark are remembered", () => {
  const memory = remembering([0], range(1, 40));
  const isKept = (frame: number) =>
    comparedWith(memory, frame + 1, false, 100).pointers.includes(frame);
  // After frame 40, those of age 16 or more are gone, which is 24 and older, except 1 to 15, less
  // than 16 frames from the mark at 0.
  assert.deepEqual(range(1, 40).filter(isKept), [...range(1, 15), ...range(25, 40)]);
});
