/*
 * Checks the camera curves against known code values and against their own inverses, then checks
 * the creative looks on a few colours. The tests are generated from tables, so a new case is one
 * more row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CAMERA_PROFILES } from "./camera-profiles.ts";
import { CREATIVE_LOOKS } from "./creative-looks.ts";
import type { Rgb } from "./cube-lut.ts";

const profile = (id: string) => CAMERA_PROFILES.find((camera) => camera.id === id);

const codes: [string, number, number][] = [
  ["slog3-sgamut3", 0.18, 420 / 1023],
  ["vlog-vgamut", 0.18, 0.4233],
  ["flog-fgamut", 0.18, 0.4593],
  ["slog3-sgamut3cine", 0, 95 / 1023],
  ["vlog-vgamut", 0, 0.125],
  ["flog-fgamut", 0, 0.092864],
  ["dlog-dgamut", 0, 0.0929],
];
for (const [id, linear, code] of codes) {
  test(`${id} writes ${linear} as ${code.toFixed(4)}`, () => {
    // An unknown id gives NaN, and since no comparison with NaN is true, the assertion fails
    // instead of passing unnoticed.
    const written = profile(id)?.encode(linear) ?? Number.NaN;
    assert.ok(Math.abs(written - code) < 1e-4, `${written}`);
  });
}

/** Where the two halves of a maker's curve don't quite meet. */
const JOINTS: Readonly<Record<string, number>> = { nlog: 0.328, "flog-fgamut": 0.00089 };

for (const { id, decode, encode } of CAMERA_PROFILES) {
  test(`${id} gives light back as it was`, () => {
    // 1/4096 is exact in binary, so the sum doesn't drift and the loop ends on exactly 1.
    for (let linear = 0; linear <= 1; linear += 1 / 4096) {
      // Curves without a listed joint get -1, which is too far from the range to skip anything.
      if (Math.abs(linear - (JOINTS[id] ?? -1)) < 0.002) continue;
      assert.ok(Math.abs(decode(encode(linear)) - linear) < 1e-6, `${linear}`);
    }
  });
}

const GRAY: Rgb = [0.5, 0.5, 0.5];
const looked: [string, Rgb, Rgb][] = [
  ["look-mono", GRAY, GRAY],
  ["look-cool", [1, 1, 1], [0.9685, 1, 1]],
  ["look-fade", [0, 0, 0], [0.06, 0.06, 0.06]],
  ["look-fade", [1, 1, 1], [0.94, 0.94, 0.94]],
  ["look-punch", GRAY, GRAY],
];
for (const [id, from, to] of looked) {
  test(`${id} turns ${from} into ${to}`, () => {
    const color = CREATIVE_LOOKS.find((look) => look.id === id)?.colorOf(from);
    for (const [i, value] of to.entries()) {
      assert.ok(Math.abs((color?.[i] ?? Number.NaN) - value) < 1e-4, `${color}`);
    }
  });
}
