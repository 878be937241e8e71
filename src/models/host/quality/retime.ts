import { sharedFloats } from "../../runtime/shared-floats.ts";
import { Decoded } from "./decoded.ts";
import { type Making, paddedTo } from "./making.ts";
import { planar } from "./pixels.ts";
import { similarity } from "./similarity.ts";

/** A picture this near to a frame of the source, in frames, is that frame. */
const NEAR = 0.01;
/** Pictures that are less alike have a cut between them. */
const SAME_SHOT = 0.2;
/** Keeps what computers can't divide exactly from missing a frame. */
const SLACK = 1e-6;

const padded = paddedTo(64);

/**
 * Gives a film other moments, `step` frames of the source apart, with new pictures between the frames
 * of a shot. Answers how many pictures are new.
 */
export async function retime(making: Making, total: number, step: number): Promise<number> {
  const { nets, stream, width, height, count, write, writeDrawn, progress, signal } = making;
  const [wide, high] = [padded(width), padded(height)];
  const frames = new Decoded(stream);
  let left = sharedFloats(3 * wide * high);
  let right = sharedFloats(3 * wide * high);
  const between = sharedFloats(3 * wide * high);
  /** The frame that `left` shows. */
  let shown = -1;
  let isCut = false;
  let made = 0;

  function show(index: number, pair: [Uint16Array, Uint16Array]) {
    if (index === shown) return;
    const planes = (pixels: Uint16Array, into: Float32Array<SharedArrayBuffer>) =>
      planar(pixels, width, height, wide, high, into);
    if (index === shown + 1 && shown >= 0) [left, right] = [right, left];
    else planes(pair[0], left);
    planes(pair[1], right);
    shown = index;
    isCut = similarity(left, right, wide, high) < SAME_SHOT;
  }

  for (let at = 0; at < total; at++) {
    signal.throwIfAborted();
    const place = at * step;
    const index = Math.min(count - 1, Math.floor(place + SLACK));
    const share = place - index;
    frames.forgetBelow(index);
    const frame = await frames.at(index);
    if (!frame) break;
    const next = share > NEAR ? await frames.at(index + 1) : null;
    if (!next) {
      await write(frame);
    } else if (share >= 1 - NEAR) {
      await write(next);
    } else {
      show(index, [frame, next]);
      if (isCut) {
        await write(share < 0.5 ? frame : next);
      } else {
        await nets.between(left, right, share, high, wide, between);
        await writeDrawn(between, wide, high);
        made++;
      }
    }
    progress((at + 1) / total);
  }
  return made;
}
