/*
 * Writes small files to a temporary folder and compares their signatures with digests put together
 * here, on both sides of the size where reading in slices begins. A second table checks how
 * signature texts are recognised and what size is read from them.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { contentSigForFile, isContentSig, sigSize } from "./content-signature.ts";

const SLICE = 65_536;

/** Bytes without a repeating pattern, so that no slice equals another. */
function noise(size: number): Buffer {
  const bytes = Buffer.alloc(size);
  for (let at = 0, state = 1; at < size; at++) {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    bytes[at] = state >>> 24;
  }
  return bytes;
}

function digestOf(...parts: (string | Buffer)[]): string {
  const digest = createHash("sha256");
  for (const part of parts) digest.update(part);
  return digest.digest("hex").slice(0, 32);
}

const whole = noise(5 * SLICE);
const larger = noise(5 * SLICE + 1);
/**
 * For 327681 bytes, a quarter is 81920 after rounding down, and half a slice less gives 49152. The
 * half and three quarters give 131072 and 212992 likewise, and the last slice starts at 327681 -
 * 65536 = 262145.
 */
const slices = [0, 49_152, 131_072, 212_992, 262_145].map((at) => larger.subarray(at, at + SLICE));
const files: [name: string, bytes: Buffer | string, digest: string][] = [
  ["three letters", "abc", "b00c078ef550998002854805b6d1fac3"],
  ["an empty file", "", digestOf("0\n")],
  ["the largest file read whole", whole, digestOf("327680\n", whole)],
  ["the smallest file read in slices", larger, digestOf("327681\n", ...slices)],
];
for (const [name, bytes, digest] of files) {
  test(`the signature of ${name}`, async () => {
    await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-signature-"));
    const path = join(temp.path, "clip.mp4");
    await writeFile(path, bytes);
    assert.equal(await contentSigForFile(path), `tavren2:${digest}:${bytes.length}`);
  });
}

const digits = "0123456789abcdef0123456789abcdef";
/**
 * The two answers are independent: a size needs only a colon and digits at the end, so
 * "gen:video:7" has one without being a content signature. 9007199254740992 is 2^53, one more than
 * the largest safe integer, hence null.
 */
const sigs: [sig: string, isContent: boolean, size: number | null][] = [
  [`tavren2:${digits}:00012`, true, 12],
  [`tavren2:${digits.toUpperCase()}:12`, false, 12],
  [`tavren2:${digits}:9007199254740992`, true, null],
  [`tavren2:${digits}:1x`, false, null],
  [`tavren2:${digits}:`, false, null],
  [`tavren2:${digits}:12\n`, false, null],
  ["gen:video:7", false, 7],
  ["12", false, null],
];
for (const [sig, isContent, size] of sigs) {
  test(`what the signature ${JSON.stringify(sig)} tells`, () => {
    assert.deepEqual([isContentSig(sig), sigSize(sig)], [isContent, size]);
  });
}
