import { deflateRawSync, inflateRawSync } from "node:zlib";
import { z } from "zod";
import { MATTE_SIZE } from "./masks.ts";

/** The masks of things that were followed through a stretch of a film. */
export type MattePack = MatteHeader & {
  size: typeof MATTE_SIZE;
  /** Each thing's mask on each frame, compressed; without bytes where the thing isn't seen. */
  packed: Uint8Array[][];
};
type MatteHeader = {
  /** In seconds of the film. */
  from: number;
  /** Seconds from one frame to the next. */
  step: number;
  count: number;
  objects: number;
};

/** Stands at the beginning of every stored file. */
const MAGIC = Buffer.from("KVMT1");
const LENGTH_BYTES = 4;
const MASK_BYTES = MATTE_SIZE * MATTE_SIZE;
const UNSEEN = new Uint8Array(0);
const COMPRESSION = { level: 6 };

const whole = z.number().min(1).refine(Number.isInteger);
const Header = z.object({
  from: z.number(),
  step: z.number().positive(),
  count: whole,
  objects: whole,
  size: z.literal(MATTE_SIZE),
});

export function emptyPack({ from, step, count, objects }: MatteHeader): MattePack {
  const packed = Array.from({ length: objects }, () => Array(count).fill(UNSEEN));
  return { from, step, count, objects, size: MATTE_SIZE, packed };
}

export function encodeMattes({ from, step, count, objects, size, packed }: MattePack): Buffer {
  const header = Buffer.from(JSON.stringify({ from, step, count, objects, size }));
  const pieces: Uint8Array[] = [MAGIC, lengthOf(header), header];
  for (let frame = 0; frame < count; frame++) {
    for (let object = 0; object < objects; object++) {
      const mask = packed[object]?.[frame] ?? UNSEEN;
      pieces.push(lengthOf(mask), mask);
    }
  }
  return Buffer.concat(pieces);
}

/** The masks stay where they are in the file's bytes. */
export function decodeMattes(bytes: Buffer): MattePack {
  let at = 0;
  const take = (length: number) => {
    if (length > bytes.length - at) throw new Error("matte file is cut short");
    at += length;
    return bytes.subarray(at - length, at);
  };
  const takeNext = () => take(take(LENGTH_BYTES).readUInt32LE());

  const isMattes = bytes.length >= MAGIC.length + LENGTH_BYTES && take(MAGIC.length).equals(MAGIC);
  if (!isMattes) throw new Error("not a matte file");
  const header = Header.safeParse(JSON.parse(takeNext().toString())).data;
  if (!header) throw new Error("matte file header is not valid");
  const { count, objects } = header;
  if (count * objects * LENGTH_BYTES > bytes.length - at) {
    throw new Error("matte file is cut short");
  }
  const pack = emptyPack(header);
  for (let frame = 0; frame < count; frame++) {
    for (const masks of pack.packed) masks[frame] = takeNext();
  }
  return pack;
}

export function packMask(mask: Uint8Array | null): Uint8Array {
  // What the compressor gives is a small part of a large buffer, which would be kept with it.
  return mask ? new Uint8Array(deflateRawSync(mask, COMPRESSION)) : UNSEEN;
}

/** Null where the thing isn't seen. */
export function maskOf({ packed }: MattePack, object: number, frame: number): Uint8Array | null {
  const bytes = packed[object]?.[frame];
  if (!bytes?.length) return null;
  const mask = inflated(bytes);
  if (mask?.length !== MASK_BYTES) throw new Error("matte file holds a mask of the wrong size");
  return mask;
}

/** Null for what would become larger than a mask. */
function inflated(bytes: Uint8Array): Uint8Array | null {
  try {
    return inflateRawSync(bytes, { maxOutputLength: MASK_BYTES });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") return null;
    throw error;
  }
}

/** The frame that holds a time of the film, or the nearest one. */
export function frameIndex(
  { from, step, count }: Pick<MatteHeader, "from" | "step" | "count">,
  t: number,
): number {
  // A time on a frame's border may lie a hair before it.
  const frame = Math.floor((t - from) / step + 1e-6);
  return Math.min(count - 1, Math.max(0, frame));
}

function lengthOf({ length }: Uint8Array): Buffer {
  const bytes = Buffer.alloc(LENGTH_BYTES);
  bytes.writeUInt32LE(length);
  return bytes;
}
