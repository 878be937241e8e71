/*
 * Measures ClipDspProcessor from outside, by sending tones and steady levels through it and
 * comparing what comes out with known decibels. Further tests check that a stream cut into pieces
 * gives the same samples as one call, and that one bad sample does no lasting harm. As process
 * works in place, inputs are copied or measured beforehand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ClipDspProcessor } from "./clip-effects.ts";

const RATE = 48_000;

const tone = (hz: number, peak: number, frames = RATE) =>
  Float32Array.from({ length: frames }, (_, at) => peak * Math.sin((2 * Math.PI * hz * at) / RATE));

/** How much louder a tone is at the end of a second, on each side. */
function gainsDb(fx: object, hz: number, peak = 0.1): [number, number] {
  const left = tone(hz, peak);
  const right = left.slice();
  // This has to be measured before process overwrites the samples.
  const before = energy(left);
  new ClipDspProcessor(fx, RATE).process(left, right);
  return [left, right].map((side) => 10 * Math.log10(energy(side) / before)) as [number, number];
}

/**
 * The last fifth of a second is measured, when the filters have settled. It holds whole cycles of
 * the tones in the table, four even at 20 Hz.
 */
const energy = (side: Float32Array) => side.subarray(-9600).reduce((sum, v) => sum + v * v, 0);

const gains: [fx: object, hz: number, leftDb: number, rightDb?: number, peak?: number][] = [
  [{ lowCutHz: 80 }, 80, -3.01],
  [{ lowCutHz: 200 }, 50, -24.1],
  [{ eqLowDb: 6 }, 20, 6],
  [{ eqLowDb: 6 }, 120, 3],
  [{ eqMidDb: -8 }, 1500, -8],
  [{ eqHighDb: 5 }, 20_000, 5],
  [{ eqHighDb: 5 }, 8000, 2.5],
  [{ pan: 0.5 }, 1000, -3.01, 0],
  [{ pan: -1 }, 1000, 0, -Infinity],
];
// A row without a right value expects the same on both sides.
for (const [fx, hz, leftDb, rightDb = leftDb] of gains) {
  test(`${JSON.stringify(fx)} at ${hz} Hz`, () => {
    const [left, right] = gainsDb(fx, hz);
    assert.ok(Math.abs(left - leftDb) < 0.15, `left ${left}`);
    // A silent side gives -Infinity, and the difference of two infinities is NaN, so equality is
    // asked first.
    assert.ok(right === rightDb || Math.abs(right - rightDb) < 0.15, `right ${right}`);
  });
}

test("the compressor holds down what is loud, and lifts what is quiet", () => {
  const settledGainDb = (levelDb: number) => {
    // A constant level lets the envelope settle on it within the second, so the last sample shows
    // the static curve. At -10 dB the voice preset is 12 dB over its threshold, takes off 9 and
    // adds 3.5, which gives -5.5.
    const steady = new Float32Array(RATE).fill(10 ** (levelDb / 20));
    new ClipDspProcessor({ compressor: "voice" }, RATE).process(steady, steady.slice());
    return 20 * Math.log10(steady.at(-1) as number) - levelDb;
  };
  for (const [levelDb, gainDb] of [
    [-10, -5.5],
    [-22, 2.9375],
    [-40, 3.5],
  ] as const) {
    assert.ok(Math.abs(settledGainDb(levelDb) - gainDb) < 1e-3, `${levelDb} dB`);
  }
});

test("pieces of any size make one stream, and only what was asked for changes", () => {
  const fx = { eqPreset: "podcast", compressor: "broadcast", channelMode: "left" };
  const whole = [tone(300, 0.5, 5000), tone(700, 0.5, 5000)] as const;
  const pieces = whole.map((side) => side.slice()) as [Float32Array, Float32Array];
  new ClipDspProcessor(fx, RATE).process(...whole);
  assert.deepEqual(whole[0], whole[1]);
  const processor = new ClipDspProcessor(fx, RATE);
  processor.process(...pieces, 0, 1);
  processor.process(...pieces, 1, 3333);
  // Sample 4000 lies behind the 3334 done so far. The right side shows it, since "left" would have
  // overwritten it.
  assert.equal(pieces[1][4000], tone(700, 0.5, 5000)[4000]);
  processor.process(...pieces, 3334);
  assert.deepEqual(pieces, whole);
});

test("a broken sample silences itself and nothing after it", () => {
  const fx = { eqMidDb: 12 };
  // NaN is read as silence and the filter runs on with its memory. The huge number is finite, but
  // the boost lifts it beyond a 32-bit float, so the sample is zeroed and the filters start
  // afresh.
  for (const [broken, restarts] of [
    [Number.NaN, false],
    [3.4e38, true],
  ] as const) {
    const heard = tone(440, 0.5, 3000);
    const rest = heard.slice(1501);
    heard[1500] = broken;
    new ClipDspProcessor(fx, RATE).process(heard, heard.slice());
    assert.ok(heard.every((sample) => Math.abs(sample) < 2));
    const fresh = new ClipDspProcessor(fx, RATE);
    fresh.process(rest, rest.slice());
    assert.equal(heard[1501] === rest[0], restarts);
  }
});
