import { open } from "node:fs/promises";

const CHUNK = 65_536;
/** More than any real file has on one level. */
const MAX_BOXES = 256;
const UNKNOWN_DURATION = 0xffffffff;

/** Gives fewer bytes only where the file ends. */
type Read = (offset: number, length: number) => Promise<Buffer>;
/** A part of an MP4 or MOV file. `body` is where its content begins. */
type Box = { type: string; body: number; end: number };

/** The length of an MP4 or MOV file, by its own words; null for any other. */
export async function localVideoSeconds(path: string): Promise<number | null> {
  try {
    await using file = await open(path);
    const { size } = await file.stat();
    const read = chunkedReader(async (offset, length) => {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), { position: offset });
      return buffer.subarray(0, bytesRead);
    });
    return await mp4DurationSec(read, size);
  } catch {
    return null;
  }
}

/** Reads each chunk once, and only those that are asked for. */
export function chunkedReader(read: Read, chunkBytes = CHUNK): Read {
  const chunks = new Map<number, Promise<Buffer>>();
  const chunkAt = (index: number) => {
    const chunk = chunks.get(index) ?? read(index * chunkBytes, chunkBytes);
    chunks.set(index, chunk);
    return chunk;
  };
  return async (offset, length) => {
    const parts: Buffer[] = [];
    for (let at = offset; at < offset + length; ) {
      const index = Math.floor(at / chunkBytes);
      const start = index * chunkBytes;
      const chunk = await chunkAt(index);
      parts.push(chunk.subarray(at - start, offset + length - start));
      if (chunk.length < chunkBytes) break;
      at = start + chunkBytes;
    }
    return Buffer.concat(parts);
  };
}

export async function mp4DurationSec(read: Read, size: number): Promise<number | null> {
  const moov = await findBox(read, "moov", 0, size);
  const mvhd = moov && (await findBox(read, "mvhd", moov.body, moov.end));
  return mvhd && mvhdDuration(await read(mvhd.body, 32));
}

async function findBox(read: Read, type: string, from: number, end: number): Promise<Box | null> {
  for (let at = from, seen = 0; at < end && seen < MAX_BOXES; seen++) {
    const box = await boxAt(read, at, end);
    if (!box || box.type === type) return box;
    at = box.end;
  }
  return null;
}

async function boxAt(read: Read, offset: number, limit: number): Promise<Box | null> {
  if (offset + 8 > limit) return null;
  const head = await read(offset, 16);
  if (head.length < 8) return null;
  const type = head.toString("latin1", 4, 8);
  let size = head.readUInt32BE(0);
  const headBytes = size === 1 ? 16 : 8;
  if (head.length < headBytes) return null;
  if (size === 1) size = Number(head.readBigUInt64BE(8));
  else if (size === 0) size = limit - offset; // the last one goes on to the end
  return size < headBytes ? null : { type, body: offset + headBytes, end: offset + size };
}

function mvhdDuration(header: Buffer): number | null {
  if (header.length < 20) return null;
  const isLong = header[0] === 1;
  if (isLong && header.length < 32) return null;
  const timescale = header.readUInt32BE(isLong ? 20 : 12);
  const duration = isLong ? Number(header.readBigUInt64BE(24)) : header.readUInt32BE(16);
  const isUnknown = !isLong && duration === UNKNOWN_DURATION;
  return timescale && duration && !isUnknown ? duration / timescale : null;
}
