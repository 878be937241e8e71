/*
 * Sends values through `encode` and `decode` and compares what arrives with what was sent. Most
 * cases go through `travel`; the rest look at how the binary parts are cut, aligned or refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decode, encode } from "./codec.ts";

function travel(value: unknown): unknown {
  const { text, parts } = encode(value);
  return decode(
    text,
    parts.map((part) => part.slice()),
  );
}

/**
 * JSON.parse makes `__proto__` an own member, where an object literal would set the prototype.
 */
const own = JSON.parse('{"__proto__":{"polluted":true},"constructor":1}');
const cases: Record<string, unknown> = {
  "nothing and null": { a: undefined, b: null, c: [undefined, null] },
  "nothing alone": undefined,
  numbers: [Number.NaN, Number.POSITIVE_INFINITY, -0, 0.1, 2 ** 53],
  "lists that look like the format's own": [[0], ["nothing"], ["Uint8Array", 0], []],
  "an own member called __proto__": own,
  "a lone surrogate": "\ud83d and 😀",
  "typed arrays": {
    a: new Int16Array([-1, 2]),
    b: new Float32Array([Number.NaN]),
    c: new Uint8Array(0),
  },
};
for (const [name, value] of Object.entries(cases)) {
  test(`${name} arrives as it was sent`, () => assert.deepStrictEqual(travel(value), value));
}

test("a list of views on one memory, a shared part and a cycle keep their shape", () => {
  const floats = new Float32Array([1, 2, 3]);
  // These two bytes start at offset 5 of the floats' twelve. Only they travel, so the buffer that
  // arrives has 2 bytes and no longer shares memory with the floats.
  const shared = { bytes: new Uint8Array(floats.buffer, 5, 2), floats };
  const value: Record<string, unknown> = { one: shared, two: shared };
  value.self = value;
  const arrived = travel(value) as typeof value;
  assert.equal(arrived.self, arrived);
  assert.equal(arrived.one, arrived.two);
  assert.deepEqual(arrived.one, shared);
  assert.equal((arrived.one as typeof shared).bytes.buffer.byteLength, 2);
});

test("typed arrays arrive out of the middle of what was read from the network", () => {
  const value = new Float32Array([1.5, -2]);
  const { text, parts } = encode(value);
  // The byte in front moves the floats off a four-byte boundary, where no Float32Array can begin,
  // so `decode` has to copy them.
  const read = Buffer.concat([Buffer.alloc(1), ...parts]);
  assert.deepStrictEqual(decode(text, [read.subarray(1)]), value);
});

test("what can't travel is refused and named", () => {
  assert.throws(() => encode({ made: new Date() }), /a Date can't be sent/);
  assert.throws(() => encode([() => 1]), /a function can't be sent/);
});
