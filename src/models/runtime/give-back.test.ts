/*
 * Checks that an array filling its whole buffer is emptied, while memory that others may share
 * stays as it was.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { giveBack } from "./give-back.ts";

test("memory is given back, but not what small buffers share", () => {
  const own = new Float32Array(8);
  const [small, neighbour] = [Buffer.from("small"), Buffer.from("neighbour")];
  assert.equal(small.buffer, neighbour.buffer);
  const printed = new Uint8Array(64).subarray(0, 54);
  const message = new Uint8Array(printed.buffer, 54).fill(7); // so it comes on Windows
  // `own` comes twice because a buffer already given back has to be skipped.
  giveBack(own, own, small, printed);
  assert.equal(own.length, 0);
  assert.equal(neighbour.toString(), "neighbour");
  assert.equal(message.at(-1), 7);
});
