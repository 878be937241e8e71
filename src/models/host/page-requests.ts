/*
 * Turns a message of unknown shape into a typed request or into null. `kind` picks one shape of
 * the union, that shape checks its fields, and where raw arrays come with stated sizes a
 * refinement ties the two together. A field that the shape does not list is dropped from the
 * result, not a reason to refuse it.
 */
import { z } from "zod";

/** What pages may ask a lane directly, with nothing beside the listed fields. */

const id = z.int();
const side = z.int().min(1).max(4096);
const share = z.number().min(0).max(1);
const time = z.number().min(0);
const bytes = z.instanceof(Uint8Array);
const floats = z.instanceof(Float32Array);
const objectKey = z.string().regex(/^[0-9a-f]{32}$/);
const videoKey = z.string().regex(/^[\w:.-]{1,200}$/);

const MAX_TOKENS = 77;
/**
 * Tokens count from 0, so 49,407 is the highest one let in.
 */
const VOCABULARY = 49_408;
/** Values of each frame that the speech model takes. */
const ERB = 32;
const SPEC = 2 * 96;

const picture = { id, rgba: bytes, width: side, height: side };
/**
 * Four bytes for each point: 640 by 360 has to come with exactly 921,600 bytes.
 */
const isWhole = ({ rgba, width, height }: { rgba: Uint8Array; width: number; height: number }) =>
  rgba.length === width * height * 4;

/**
 * Ten frames of `denoise` need 320 floats in `erb` and 1,920 in `spec`; a `clipImage` of size 224
 * needs 200,704 bytes.
 */
const PageRequest = z.discriminatedUnion("kind", [
  z
    .object({ kind: z.literal(["person", "faceMesh", "personSegment"]), ...picture })
    .refine(isWhole),
  z.object({ kind: z.literal("portrait"), ...picture, face: z.boolean() }).refine(isWhole),
  z
    .object({
      kind: z.literal("faceDetect"),
      ...picture,
      detector: z.enum(["short", "full"]),
      minScore: share,
      minSuppression: share,
    })
    .refine(isWhole),
  z.object({ kind: z.literal("portraitAt"), id, key: videoKey, t: time }),
  z
    .object({ kind: z.literal("clipImage"), id, pixels: bytes, size: z.int().min(1).max(1024) })
    .refine(({ pixels, size }) => pixels.length === size * size * 4),
  z.object({
    kind: z.literal("clipText"),
    id,
    tokens: z
      .instanceof(Int32Array)
      .refine(({ length }) => length >= 1 && length <= MAX_TOKENS)
      .refine((tokens) => tokens.every((token) => token >= 0 && token < VOCABULARY)),
  }),
  z.object({ kind: z.literal("objectState"), id, key: objectKey }),
  z.object({ kind: z.literal("objectMatte"), id, key: objectKey, t: time }),
  z.object({ kind: z.literal("objectAt"), id, key: objectKey, t: time, x: share, y: share }),
  z
    .object({
      kind: z.literal("denoise"),
      id,
      erb: floats,
      spec: floats,
      frames: z.int().min(1).max(20_000),
    })
    .refine(
      ({ erb, spec, frames }) => erb.length === frames * ERB && spec.length === frames * SPEC,
    ),
]);
export type PageRequest = z.infer<typeof PageRequest>;

export function admitPageRequest(message: unknown): PageRequest | null {
  // `safeParse` does not throw: `data` is undefined for a refused message.
  return PageRequest.safeParse(message).data ?? null;
}
