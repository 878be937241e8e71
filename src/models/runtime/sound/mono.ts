/** The mean of a block's channels. A single channel is given as it is, not copied. */
export function monoOf(channels: Float32Array[]): Float32Array {
  const [first = new Float32Array(0), ...others] = channels;
  if (others.length === 0) return first;
  const share = 1 / channels.length;
  const mono = new Float32Array(first.length);
  for (const plane of channels) {
    for (let at = 0; at < mono.length; at++) {
      mono[at] = (mono[at] as number) + (plane[at] as number) * share;
    }
  }
  return mono;
}

/**
 * Turns a stream of blocks into mono at another rate, cheaply: a line is drawn between neighbouring
 * samples. It has no low-pass, so it suits measuring; what is heard goes through `monoResampler`.
 */
export function monoAtRate(
  fromRate: number,
  toRate: number,
): (channels: Float32Array[]) => Float32Array {
  const ratio = fromRate / toRate;
  /** Where the next sample lies in the next block; before its beginning is the last one's end. */
  let position = 0;
  let last = 0;
  return (channels) => {
    const mono = monoOf(channels);
    const { length } = mono;
    if (ratio === 1 || length === 0) return mono;
    const made = new Float32Array(Math.max(0, Math.ceil((length - 1 - position) / ratio)));
    for (let k = 0; k < made.length; k++) {
      const place = position + k * ratio;
      const at = Math.floor(place);
      const from = at < 0 ? last : (mono[at] as number);
      const to = mono[Math.min(length - 1, at + 1)] as number;
      made[k] = from + (to - from) * (place - at);
    }
    position += made.length * ratio - length;
    last = mono[length - 1] as number;
    return made;
  };
}
