/** What one frame leaves behind of an object: its look, where that lies, and its pointer. */
export type FrameMemory = {
  features: Float32Array;
  positions: Float32Array;
  pointer: Float32Array;
};

export type MemoryInputs = {
  spatial: Float32Array;
  spatialPositions: Float32Array;
  pointers: Float32Array;
  pointerPositions: Float32Array;
  blocks: number;
  pointerCount: number;
};

/** The tokens of one frame, and the numbers in each. */
export const MEMORY_TOKENS = 512;
export const MEMORY_WIDTH = 64;
export const POINTER_WIDTH = 256;
/** A place in time for each remembered frame; the last one is for frames with a prompt. */
export const MEMORY_FRAMES = 7;

const BLOCK = MEMORY_TOKENS * MEMORY_WIDTH;
/** How far back, or ahead, tracked frames are remembered. */
const REACH_FRAMES = 16;

/** What is remembered of one object while it is followed, forwards and then backwards. */
export class ObjectMemory {
  #temporal: Float32Array;
  #conditioned = new Map<number, FrameMemory>();
  #tracked = new Map<number, FrameMemory>();

  constructor(temporal: Float32Array) {
    if (temporal.length !== MEMORY_FRAMES * MEMORY_WIDTH) {
      throw new Error("object memory: temporal encoding has the wrong size");
    }
    this.#temporal = temporal;
  }

  /** Keeps a frame on which the object was marked; it is never forgotten. */
  condition(frame: number, memory: FrameMemory) {
    this.#conditioned.set(frame, memory);
  }

  /** Keeps a frame on which the object was followed, and forgets those too far back. */
  remember(frame: number, memory: FrameMemory, reverse: boolean) {
    this.#tracked.set(frame, memory);
    const prompted = [...this.#conditioned.keys()];
    for (const old of this.#tracked.keys()) {
      const age = reverse ? old - frame : frame - old;
      const isNearPrompt = prompted.some((at) => Math.abs(at - old) < REACH_FRAMES);
      if (age >= REACH_FRAMES && !isNearPrompt) this.#tracked.delete(old);
    }
  }

  /**
   * What the frame is compared with, in a run of so many frames. It is written where `floats` says,
   * which gives memory by name and length.
   */
  inputs(
    frame: number,
    reverse: boolean,
    frames: number,
    floats = (_name: string, length: number): Float32Array => new Float32Array(length),
  ): MemoryInputs {
    const before = (distance: number) => (reverse ? frame + distance : frame - distance);
    const blocks = [...this.#conditioned.values()].map((memory) => ({
      memory,
      slot: MEMORY_FRAMES - 1,
    }));
    for (let distance = MEMORY_FRAMES - 1; distance >= 1; distance--) {
      const memory = this.#tracked.get(before(distance));
      if (memory) blocks.push({ memory, slot: distance - 1 });
    }

    const pointers = [...this.#conditioned]
      .filter(([at]) => (reverse ? at >= frame : at <= frame))
      .map(([, memory]) => memory.pointer);
    for (let distance = 1; distance < Math.min(frames, REACH_FRAMES); distance++) {
      const at = before(distance);
      if (at < 0 || at >= frames) break;
      const memory = this.#tracked.get(at);
      if (memory) pointers.push(memory.pointer);
    }

    const spatial = floats("spatial", blocks.length * BLOCK);
    const spatialPositions = floats("spatialPositions", blocks.length * BLOCK);
    blocks.forEach(({ memory, slot }, block) => {
      spatial.set(memory.features, block * BLOCK);
      const places = spatialPositions.subarray(block * BLOCK, (block + 1) * BLOCK);
      const time = this.#temporal.subarray(slot * MEMORY_WIDTH, (slot + 1) * MEMORY_WIDTH);
      addToRows(memory.positions, time, places);
    });
    const pointerFloats = floats("pointers", pointers.length * POINTER_WIDTH);
    pointers.forEach((pointer, at) => {
      pointerFloats.set(pointer, at * POINTER_WIDTH);
    });
    return {
      spatial,
      spatialPositions,
      pointers: pointerFloats,
      pointerPositions: floats("pointerPositions", pointerFloats.length).fill(0),
      blocks: blocks.length,
      pointerCount: pointers.length,
    };
  }
}

function addToRows(rows: Float32Array, added: Float32Array, sums: Float32Array) {
  for (let row = 0; row < sums.length; row += added.length) {
    for (let at = 0; at < added.length; at++) {
      sums[row + at] = (rows[row + at] as number) + (added[at] as number);
    }
  }
}
