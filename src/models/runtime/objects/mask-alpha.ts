/** A logit this far from 0 is quite sure. */
const SURE = 8;

/** How much of the object each cell holds: 255 is all of it. */
export function maskAlpha(logits: Float32Array): Uint8Array {
  const alpha = new Uint8Array(logits.length);
  for (let at = 0; at < logits.length; at++) {
    const logit = logits[at] as number;
    if (logit >= SURE) alpha[at] = 255;
    else if (logit > -SURE) alpha[at] = Math.round(255 / (1 + Math.exp(-logit)));
  }
  return alpha;
}
