import { cosine } from "./cosine.ts";

/** The same direction with length 1; nothing stays nothing. */
export function unitLength(vector: Float32Array | Float64Array): Float32Array {
  const length = Math.sqrt(cosine(vector, vector)) || 1;
  return Float32Array.from(vector, (value) => value / length);
}
