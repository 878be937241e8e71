/** Takes sound apart whose left and right take turns. */
export function split(
  sound: Float32Array,
  frames: number,
  [left, right]: readonly [Float32Array, Float32Array],
  offset = 0,
) {
  for (let at = 0; at < frames; at++) {
    left[offset + at] = sound[at * 2] as number;
    right[offset + at] = sound[at * 2 + 1] as number;
  }
}

let spare = new Float32Array(0);

/**
 * The channels, one or two, of decoded sound. They lie in its own memory, which it can't be used in
 * any more: new memory would cost more than all the rest.
 */
export function channelsOf(sound: Float32Array, channels: number): Float32Array[] {
  if (channels === 1) return [sound];
  const frames = sound.length / 2;
  if (spare.length < frames) spare = new Float32Array(frames);
  const left = sound.subarray(0, frames);
  split(sound, frames, [left, spare]);
  const right = sound.subarray(frames);
  right.set(spare.subarray(0, frames));
  return [left, right];
}
