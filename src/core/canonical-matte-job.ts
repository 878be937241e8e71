import type { ObjectsTrack } from "./payloads/scans.ts";

/** Part of every key: with another model, things are followed anew. */
export const OBJECT_MODEL_REV = "edgetam-1";

/** What `objectMatteKey` is made of. Pages know the key by it while things are still followed. */
export function canonicalMatteJob(sig: string, { from, to, objects }: ObjectsTrack["job"]): string {
  const things = objects.map(({ prompts }) =>
    prompts.map(({ t, points = [], box }) => [
      rounded(t),
      points.map(({ x, y, keep }) => [rounded(x), rounded(y), keep ? 1 : 0]),
      box ? [box.x, box.y, box.w, box.h].map(rounded) : null,
    ]),
  );
  const span = { from: rounded(from), to: rounded(to) };
  return JSON.stringify({ rev: OBJECT_MODEL_REV, sig, ...span, objects: things });
}

const rounded = (value: number) => Math.round(value * 10_000) / 10_000;
