import { type FileHandle, open } from "node:fs/promises";

/** What a film's pictures, sound and index lie in. */
const BOXES_NEEDED = ["mdat", "moov", "moof"];
const EBML = 0x1a45dfa3;
const SEGMENT = 0x18538067;
const HEADER_BYTES = 16;

/** Whether a film states to be longer than its file: the rest of a copy or download never came. */
export async function isCutOff(path: string): Promise<boolean> {
  await using file = await open(path);
  const { size } = await file.stat();
  const head = await headerAt(file, 0);
  if (head.readUInt32BE(0) === EBML) return (await matroskaEnd(file, head)) > size;
  return (await endOfBoxes(file, size)) > size;
}

/** An MP4 or MOV is a row of boxes, each with its length before its name. */
async function endOfBoxes(file: FileHandle, size: number): Promise<number> {
  let at = 0;
  while (at < size) {
    const box = await headerAt(file, at);
    const name = box.toString("latin1", 4, 8);
    const [short, long] = [box.readUInt32BE(0), Number(box.readBigUInt64BE(8))];
    const length = short === 1 ? long : short;
    if (length < 8 || !/^[a-z]{4}$/.test(name)) return at; // it goes to the end, or is no such film
    if (at + length > size && !BOXES_NEEDED.includes(name)) return at;
    at += length;
  }
  return at;
}

/** A WebM or MKV is one segment behind its head. A live recording doesn't state its length. */
async function matroskaEnd(file: FileHandle, head: Buffer): Promise<number> {
  const ebml = lengthIn(head, 4);
  const at = 4 + ebml.bytes + ebml.value;
  const segment = await headerAt(file, at);
  if (segment.readUInt32BE(0) !== SEGMENT) return 0;
  const { bytes, value, isUnknown } = lengthIn(segment, 4);
  return isUnknown ? 0 : at + 4 + bytes + value;
}

/** The first byte's leading zeros tell how many bytes a length has. */
function lengthIn(header: Buffer, at: number) {
  const bytes = Math.clz32(header.readUInt8(at)) - 23;
  const digits = header.subarray(at, at + bytes).toString("hex");
  const all = (1n << BigInt(7 * bytes)) - 1n;
  const value = BigInt(`0x${digits}`) & all;
  return { bytes, value: Number(value), isUnknown: value === all };
}

async function headerAt(file: FileHandle, at: number): Promise<Buffer> {
  const { buffer } = await file.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, at);
  return buffer;
}
