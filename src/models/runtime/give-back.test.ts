import assert from "node:assert/strict";
import { test } from "node:test";
import { giveBack } from "./give-back.ts";

test("memory is given back, but not what small buffers share", () => {
  const own = new Float32Array(8);
  const [small, neighbour] = [Buffer.from("small"), Buffer.from("neighbour")];
  assert.equal(small.buffer, neighbour.buffer);
  giveBack(own, own, small);
  assert.equal(own.length, 0);
  assert.equal(neighbour.toString(), "neighbour");
});
