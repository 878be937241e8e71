/*
 * Turns a reading of one frame into a single deflated block of bytes and back. After a header of
 * fixed size come the depth map, the parts map and, only where there is a face, its points as
 * floats. No lengths or offsets are stored besides the depth's size, so both directions work out
 * where each stretch begins from that and the constants, and have to change together.
 */
import { promisify } from "node:util";
import { deflateRaw, inflateRawSync } from "node:zlib";
import {
  PORTRAIT_MESH_INDEX,
  PORTRAIT_PARTS_SIZE,
  type PortraitReading,
} from "../../runtime/portrait/look.ts";

const HEADER_BYTES = 8;
const PARTS_BYTES = PORTRAIT_PARTS_SIZE ** 2 * 4;
const POINTS = PORTRAIT_MESH_INDEX.length * 2;
const FACE_BYTES = POINTS * 4;
/** Of a reading, compressed or not. */
export const MAX_FRAME_BYTES = 16 * 2 ** 20;

const compress = promisify(deflateRaw) as (
  bytes: Uint8Array,
  options: { level: number },
) => Promise<Buffer<ArrayBuffer>>;

/** The form in which a reading is stored: the depth's size, the focus, the maps, and the face. */
export function encodeReading(reading: PortraitReading): Promise<Buffer> {
  const { depth, depthWidth, depthHeight, parts, focus, face } = reading;
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt16LE(depthWidth, 0);
  header.writeUInt16LE(depthHeight, 2);
  header[4] = focus;
  header[5] = face ? 1 : 0;
  const points = Buffer.alloc(face ? FACE_BYTES : 0);
  for (const [at, place] of (face?.points ?? []).entries()) points.writeFloatLE(place, at * 4);
  return compress(Buffer.concat([header, depth, parts, points]), { level: 6 });
}

export function decodeReading(stored: Uint8Array): PortraitReading {
  // Broken deflate data throws here, and so does anything that would unpack to more than the
  // limit.
  const bytes = inflateRawSync(stored, { maxOutputLength: MAX_FRAME_BYTES });
  if (bytes.length < HEADER_BYTES) throw new Error("corrupt portrait reading: header too short");
  const depthWidth = bytes.readUInt16LE(0);
  const depthHeight = bytes.readUInt16LE(2);
  const hasFace = bytes[5] !== 0;
  const partsAt = HEADER_BYTES + depthWidth * depthHeight;
  const faceAt = partsAt + PARTS_BYTES;
  // Without this check a map cut short would go unnoticed, since `subarray` quietly stops at the
  // end of the buffer.
  if (bytes.length < faceAt + (hasFace ? FACE_BYTES : 0)) {
    throw new Error("corrupt portrait reading: payload truncated");
  }
  const place = (_: unknown, at: number) => bytes.readFloatLE(faceAt + at * 4);
  return {
    depth: bytes.subarray(HEADER_BYTES, partsAt),
    depthWidth,
    depthHeight,
    parts: bytes.subarray(partsAt, faceAt),
    focus: bytes[4] as number,
    face: hasFace ? { points: Float32Array.from({ length: POINTS }, place) } : null,
  };
}
