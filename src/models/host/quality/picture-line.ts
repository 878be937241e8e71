import { sharedFloats } from "../../runtime/shared-floats.ts";

/** A picture, its neighbours, and one that is being made meanwhile. */
const KEPT = 4;

/**
 * A film's latest pictures side by side in memory, by their places: a picture with both its neighbours
 * is what a model takes, and nothing has to be put together for it.
 */
export class PictureLine {
  #memory: Float32Array;
  #length: number;

  constructor(length: number) {
    this.#length = length;
    this.#memory = sharedFloats((KEPT + 2) * length);
  }

  /** Where a picture lies or is to be put. It takes the memory of the one four places before. */
  at(place: number): Float32Array {
    return this.#pictures(2 + turned(place), 1);
  }

  /** To be called when a picture is complete: the memory's last two also stand before its first. */
  complete(place: number) {
    const behind = turned(place) + 2 - KEPT;
    if (behind >= 0) this.#pictures(behind, 1).set(this.at(place));
  }

  /** A complete picture between its neighbours. */
  around(place: number): Float32Array {
    return this.#pictures(turned(place + 1), 3);
  }

  #pictures(first: number, count: number): Float32Array {
    return this.#memory.subarray(first * this.#length, (first + count) * this.#length);
  }
}

const turned = (place: number) => ((place % KEPT) + KEPT) % KEPT;
