/** Mixes a voice as it was with the cleaned one. The mix is as long as the shorter one. */
export function blendPcm(dry: Float32Array, wet: Float32Array, strength: number): Float32Array {
  const share = Math.max(0, Math.min(1, strength));
  const mix = new Float32Array(Math.min(dry.length, wet.length));
  for (let at = 0; at < mix.length; at++) {
    mix[at] = (dry[at] as number) * (1 - share) + (wet[at] as number) * share;
  }
  return mix;
}
