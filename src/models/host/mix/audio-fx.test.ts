/*
 * Holds the rules for effect records as pairs of an input and the exact result wanted, undefined
 * where nothing audible is left. Each pair becomes one test, named after its input's JSON.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { normalizeAudioFx } from "./audio-fx.ts";

/**
 * A bare preset name must come back with these numbers spelled out, and the spelled-out record
 * must come back unchanged.
 */
const voice = { lowCutHz: 80, eqPreset: "voice", eqLowDb: -2, eqMidDb: 3.5, eqHighDb: 2 };
const warm = { eqPreset: "warm", eqLowDb: 3, eqMidDb: 0.5, eqHighDb: -2.5 };

/**
 * The pan of -0.125 pins the rounding of halves: -12.5 hundredths go up to -12.
 */
const records: [unknown, object | undefined][] = [
  [{ eqPreset: "voice" }, voice],
  [voice, voice],
  [
    { eqPreset: "voice", eqMidDb: 1 },
    { eqPreset: "custom", eqMidDb: 1 },
  ],
  [{ eqPreset: "voice", eqMidDb: null }, undefined], // a field that is there counts
  [{ eqLowDb: 3.04, eqMidDb: 0.5, eqHighDb: -2.5 }, warm],
  [
    { ...warm, eqLowDb: 3.06 },
    { ...warm, eqPreset: "custom", eqLowDb: 3.1 },
  ],
  [
    { pan: -0.125, compressor: "voice" },
    { pan: -0.12, compressor: "voice" },
  ],
  [
    { pan: 7, lowCutHz: 100, eqLowDb: -99, channelMode: "swap" },
    { pan: 1, channelMode: "swap", eqPreset: "custom", eqLowDb: -12 },
  ],
  ...[
    { eqPreset: "custom" },
    { eqPreset: "flat" },
    { eqPreset: "toString" },
    { pan: 0.004 },
    { pan: "1" },
    { compressor: "loud" },
    {},
    null,
    "voice",
  ].map((neutral): [unknown, undefined] => [neutral, undefined]),
];

for (const [given, norm] of records) {
  test(`effects ${JSON.stringify(given)}`, () => assert.deepEqual(normalizeAudioFx(given), norm));
}
