/*
 * Checks structuralEqual on pairs of values, each in both directions, since the answer must not
 * depend on which comes first.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { structuralEqual } from "./structural-equal.ts";

/**
 * The object holds a list that holds the object again, so a comparison that did not remember its
 * pairs would never end.
 */
function endless(tail: unknown): unknown {
  const ring: { next?: unknown; tail: unknown } = { tail };
  ring.next = [ring];
  return ring;
}

/**
 * The view starts behind the 9. Reading from the start of the buffer would give 9, 1 for both 1, 2
 * and 1, 3, and call them equal.
 */
const bytes = (...values: number[]) => new DataView(new Uint8Array([9, ...values]).buffer, 1);

const pairs: [a: unknown, b: unknown, isEqual: boolean][] = [
  [{ a: 1, b: undefined }, { a: 1 }, true],
  [{ a: undefined }, { b: 1 }, false],
  [{ a: null }, {}, false],
  [{ a: 1, b: [2, { c: "d" }] }, { b: [2, { c: "d" }], a: 1 }, true],
  [Number.NaN, Number.NaN, true],
  [[0], [-0], true],
  [[1, 2], [2, 1], false],
  [[], {}, false],
  [null, {}, false],
  ["1", 1, false],
  [new Date(5), new Date(5), true],
  [new Date(Number.NaN), new Date(Number.NaN), true],
  [new Date(5), {}, false],
  [/a/g, /a/i, false],
  [new Float32Array([Number.NaN]), new Float32Array([Number.NaN]), true],
  [new Uint8Array([1]), new Int8Array([1]), false],
  [bytes(1, 2), bytes(1, 2), true],
  [bytes(1, 2), bytes(1, 3), false],
  [endless(1), endless(1), true],
  [endless(1), endless(2), false],
];
pairs.forEach(([a, b, isEqual], i) => {
  test(`pair ${i} is ${isEqual ? "equal" : "not equal"}`, () => {
    assert.equal(structuralEqual(a, b), isEqual);
    assert.equal(structuralEqual(b, a), isEqual);
  });
});
