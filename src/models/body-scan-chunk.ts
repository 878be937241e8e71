import { z } from "zod";

/** A stretch of frames, with the body and the hands in each. */
export type BodyScanChunk = {
  /** The time of the first frame, and how far they are apart, in seconds. */
  from: number;
  step: number;
  count: number;
  /** Of the frames that were read. */
  width: number;
  height: number;
  /** `POSE_VALUES` for each frame. */
  pose: Int16Array;
  /** `HAND_VALUES` for each of the `MAX_HANDS` slots of each frame. */
  hands: Int16Array;
};
export type BodyFrame = {
  t: number;
  /** x, y and how visible it is of each of 33 points; places are shares of the frame. */
  pose: Float32Array | null;
  hands: BodyHand[];
};
export type BodyHand = {
  /** A hand keeps its slot as long as it is followed. */
  slot: number;
  /** x and y of each of 21 points. */
  points: Float32Array;
  right: number;
  presence: number;
};

/** What was kept under another revision is not looked for. */
export const BODY_SCAN_REV = "1";
export const MAX_HANDS = 4;
export const POSE_VALUES = 33 * 3;
const POINT_VALUES = 21 * 2;
export const HAND_VALUES = POINT_VALUES + 2;
const SCALE = 10_000;
const MOST = 32_767;
const MISSING = -32_768;

const Head = z.object({
  from: z.number(),
  step: z.number(),
  count: z.int().min(0),
  width: z.number(),
  height: z.number(),
});

/** A stretch in which nothing was found yet. */
export function emptyChunk(head: z.infer<typeof Head>): BodyScanChunk {
  return {
    ...head,
    pose: new Int16Array(head.count * POSE_VALUES).fill(MISSING),
    hands: new Int16Array(head.count * MAX_HANDS * HAND_VALUES).fill(MISSING),
  };
}

/** Puts values into a chunk's block. */
export function putValues(block: Int16Array, at: number, values: Iterable<number>) {
  let place = at;
  for (const value of values) {
    block[place++] = Math.min(MOST, Math.max(-MOST, Math.round(value * SCALE)));
  }
}

/** Only the first frames. */
export function cutChunk(chunk: BodyScanChunk, count: number): BodyScanChunk {
  return {
    ...chunk,
    count,
    pose: chunk.pose.slice(0, count * POSE_VALUES),
    hands: chunk.hands.slice(0, count * MAX_HANDS * HAND_VALUES),
  };
}

/** The length of a head, the head as JSON, and the two blocks, little-endian. */
export function encodeChunk(chunk: BodyScanChunk): Uint8Array {
  const { from, step, count, width, height, pose, hands } = chunk;
  const head = Buffer.from(JSON.stringify({ from, step, count, width, height }));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(head.length);
  return Buffer.concat([length, head, bytesOf(pose), bytesOf(hands)]);
}

/** Null for what is no chunk, or not all of one. */
export function decodeChunk(bytes: Uint8Array): BodyScanChunk | null {
  if (bytes.length < 4) return null;
  const start = 4 + new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true);
  if (start > bytes.length) return null;
  const head = headIn(bytes.subarray(4, start));
  if (!head) return null;
  const end = start + head.count * POSE_VALUES * 2;
  if (bytes.length !== end + head.count * MAX_HANDS * HAND_VALUES * 2) return null;
  const block = (from: number, to?: number) =>
    new Int16Array(Uint8Array.from(bytes.subarray(from, to)).buffer);
  return { ...head, pose: block(start, end), hands: block(end) };
}

export function chunkFrames({ from, step, count, pose, hands }: BodyScanChunk): BodyFrame[] {
  const values = (block: Int16Array, at: number, length: number) =>
    Float32Array.from(block.subarray(at, at + length), (value) => value / SCALE);
  return Array.from({ length: count }, (_, frame) => {
    const found: BodyHand[] = [];
    for (let slot = 0; slot < MAX_HANDS; slot++) {
      const at = (frame * MAX_HANDS + slot) * HAND_VALUES;
      if (hands[at] === MISSING) continue;
      const [right = 0, presence = 0] = values(hands, at + POINT_VALUES, 2);
      found.push({ slot, points: values(hands, at, POINT_VALUES), right, presence });
    }
    const at = frame * POSE_VALUES;
    return {
      t: Math.round((from + frame * step) * 1000) / 1000,
      pose: pose[at] === MISSING ? null : values(pose, at, POSE_VALUES),
      hands: found,
    };
  });
}

function headIn(bytes: Uint8Array) {
  try {
    return Head.parse(JSON.parse(Buffer.from(bytes).toString()));
  } catch {
    return null;
  }
}

const bytesOf = ({ buffer, byteOffset, byteLength }: Int16Array) =>
  new Uint8Array(buffer, byteOffset, byteLength);
