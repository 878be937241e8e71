/*
 * Builds small MP4 files in memory and checks what mp4DurationSec reads from them through a
 * chunkedReader. Each case is a buffer with the seconds expected, or null where the length can't
 * be told. The read callback notes every chunk offset, so a case also checks how little of the
 * file was fetched.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { chunkedReader, mp4DurationSec } from "./mp4-length.ts";

/**
 * The size counts the 8 head bytes too. A case can pass its own size to write one that doesn't
 * match the body, such as 0 or 3.
 */
function box(type: string, body: Buffer, { size = body.length + 8 } = {}): Buffer {
  const head = Buffer.alloc(8);
  head.writeUInt32BE(size);
  head.write(type, 4, "latin1");
  return Buffer.concat([head, body]);
}

/** A box whose size takes 64 bits. */
function longBox(type: string, body: Buffer): Buffer {
  const size = Buffer.alloc(8);
  size.writeBigUInt64BE(BigInt(body.length + 16));
  return box(type, Buffer.concat([size, body]), { size: 1 });
}

/**
 * Version 1 keeps its times in 64 bits, which moves the timescale from byte 12 to 20 and the
 * duration from 16 to 24.
 */
function header(version: 0 | 1, timescale: number, duration: number): Buffer {
  const body = Buffer.alloc(version === 1 ? 112 : 100);
  body[0] = version;
  body.writeUInt32BE(timescale, version === 1 ? 20 : 12);
  if (version === 1) body.writeBigUInt64BE(BigInt(duration), 24);
  else body.writeUInt32BE(duration, 16);
  return box("moov", Buffer.concat([box("udta", Buffer.alloc(4)), box("mvhd", body)]));
}

const film = Buffer.alloc(1_000_000);
const type = box("ftyp", Buffer.alloc(8));
const moov = header(0, 1000, 8500);
/**
 * Cut at 60 bytes, the mvhd body starts at 44 and has 16 bytes left, under the 20 that
 * mvhdDuration needs.
 */
const files: [what: string, file: Buffer, seconds: number | null][] = [
  ["its header at the start", Buffer.concat([type, moov, box("mdat", film)]), 8.5],
  ["its header after a long film", Buffer.concat([type, longBox("mdat", film), moov]), 8.5],
  ["large numbers", Buffer.concat([type, header(1, 90_000, 90_000 * 60_000)]), 60_000],
  ["an unknown length", Buffer.concat([type, header(0, 1000, 0xffffffff)]), null],
  ["no header", Buffer.concat([type, box("mdat", film, { size: 0 })]), null],
  ["a part of no size", Buffer.concat([type, box("free", film, { size: 3 }), moov]), null],
  ["its end missing", Buffer.concat([type, moov]).subarray(0, 60), null],
  ["nothing in it", Buffer.alloc(0), null],
];
for (const [what, file, seconds] of files) {
  test(`the length of a film with ${what}`, async () => {
    const chunks: number[] = [];
    const read = chunkedReader(async (offset, length) => {
      chunks.push(offset);
      return file.subarray(offset, offset + length);
    });
    assert.equal(await mp4DurationSec(read, file.length), seconds);
    // No chunk is read twice. With the header last, moov starts at byte 1,000,032, in chunk 15, so
    // chunks 0 and 15 are enough and the film between them is skipped.
    assert.ok(new Set(chunks).size === chunks.length && chunks.length <= 2, `${chunks}`);
  });
}
