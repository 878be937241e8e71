/*
 * Checks the matte file format and the helpers that read masks. Packs are built with emptyPack and
 * packMask, or as raw bytes by `file`, so that the layout is compared byte for byte and headers
 * can be broken one field at a time. Broken headers and short files must fail in decodeMattes, but
 * a broken mask only in maskOf, which is the first to inflate it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deflateRawSync } from "node:zlib";
import { MATTE_SIZE, maskAt, readMask, unionMask } from "./masks.ts";
import {
  decodeMattes,
  emptyPack,
  encodeMattes,
  frameIndex,
  type MattePack,
  maskOf,
  packMask,
} from "./matte-pack.ts";

const LAST = MATTE_SIZE ** 2 - 1;

/** A mask with some cells set. */
function mask(cells: Record<number, number>): Uint8Array {
  const made = new Uint8Array(MATTE_SIZE ** 2);
  for (const [cell, value] of Object.entries(cells)) made[Number(cell)] = value;
  return made;
}

/** Two things on three frames; only one of them is ever seen. */
function somePack(): MattePack {
  const pack = emptyPack({ from: 0.5, step: 1 / 30, count: 3, objects: 2 });
  (pack.packed[1] as Uint8Array[])[2] = packMask(mask({ 7: 200 }));
  return pack;
}

/** A file with any header and any bytes after it. */
function file(header: unknown, rest: Uint8Array = new Uint8Array(24)): Buffer {
  // The 24 zero bytes that follow by default are six empty masks, enough for 3 frames of 2 things,
  // so a bad header is the only thing to refuse.
  const text = Buffer.from(JSON.stringify(header));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(text.length);
  return Buffer.concat([Buffer.from("KVMT1"), length, text, rest]);
}

test("masks come back from their file, frame by frame", () => {
  const bytes = encodeMattes(somePack());
  const text = '{"from":0.5,"step":0.03333333333333333,"count":3,"objects":2,"size":256}';
  const entry = deflateRawSync(mask({ 7: 200 }), { level: 6 });
  // Masks are stored frame by frame, so thing 1 on frame 2 is the last of six, after five zero
  // lengths. Its own length fits the lowest byte only while it is below 256.
  const rest = Buffer.concat([Buffer.alloc(5 * 4), Uint8Array.of(entry.length, 0, 0, 0), entry]);
  assert.deepEqual(bytes, file(JSON.parse(text), rest));
  const pack = decodeMattes(Buffer.concat([bytes, Buffer.from("more")]));
  assert.deepEqual(new Uint8Array(maskOf(pack, 1, 2) ?? []), mask({ 7: 200 }));
  assert.equal(maskOf(pack, 0, 2), null);
  assert.equal(maskOf(pack, 1, 3), null);
});

const header = { from: 0, step: 1 / 30, count: 3, objects: 2, size: 256 };
const whole = encodeMattes(somePack());
/**
 * A count of 1e300 passes as a whole number; the check against the bytes left has to stop it
 * before a pack is allocated.
 */
const broken: [what: string, bytes: Buffer, fault: RegExp][] = [
  ["nothing", Buffer.alloc(0), /not a matte file/],
  ["another file", Buffer.from("KVMT2and more of it"), /not a matte file/],
  ["a cut header", whole.subarray(0, 40), /cut short/],
  ["a cut mask", whole.subarray(0, -1), /cut short/],
  ["no JSON", file({}).fill("x", 9, 11), /JSON/],
  ["other sides", file({ ...header, size: 128 }), /header is not valid/],
  ["half a frame", file({ ...header, count: 2.5 }), /header is not valid/],
  ["no time", file({ ...header, step: 0 }), /header is not valid/],
  ["a list", file([header]), /header is not valid/],
  ["more frames than bytes", file({ ...header, count: 1e300 }), /cut short/],
];
for (const [what, bytes, fault] of broken) {
  test(`a matte file with ${what} is refused`, () => {
    assert.throws(() => decodeMattes(bytes), fault);
  });
}

test("a mask that isn't one is found out when it is needed", () => {
  const pack = emptyPack({ ...header, objects: 3 });
  // One inflates to 9 bytes, the other would exceed a mask's 65536 and is cut off by the output
  // limit; both end as the wrong size.
  const entries = [deflateRawSync(new Uint8Array(9)), deflateRawSync(Buffer.alloc(2 ** 20))];
  pack.packed = [...entries, Buffer.from("garbage")].map((entry) => [entry]);
  assert.throws(() => maskOf(pack, 0, 0), /wrong size/);
  assert.throws(() => maskOf(pack, 1, 0), /wrong size/);
  assert.throws(() => maskOf(pack, 2, 0));
});

test("a time finds its frame, even a hair before it", () => {
  const pack = { from: 0.1, step: 1 / 30, count: 90 };
  // 0.7 - 1e-9 lies just under the border of frame 18 and still gets it, while 0.69 is 17.7 frames
  // in and gets 17.
  const times = [0, 0.1, 0.1 + 1 / 60, 0.1 + 7 / 30, 0.7 - 1e-9, 0.69, 3.5];
  assert.deepEqual(
    times.map((t) => frameIndex(pack, t)),
    [0, 0, 0, 7, 18, 17, 89],
  );
});

test("masks are read and joined", () => {
  const faint = mask({ 0: 127, [LAST]: 40 });
  const corner = mask({ [LAST]: 128 });
  assert.deepEqual(readMask(faint), { coverage: 0, box: null });
  // One cell of 65536 rounds to a coverage of 0, yet there is a box: 255/256 gives 0.996 and 1/256
  // gives 0.004.
  assert.deepEqual(readMask(corner), {
    coverage: 0,
    box: { x: 0.996, y: 0.996, w: 0.004, h: 0.004 },
  });
  assert.deepEqual(unionMask([faint, null, corner]), mask({ 0: 127, [LAST]: 128 }));
  assert.equal(maskAt(corner, 1, 1), 128);
  assert.equal(maskAt(null, 1, 1), 0);
});
