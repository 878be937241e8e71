/*
 * Checks both rate converters by comparing tones and a ramp with what they should be at the new
 * rate. The blocks are of uneven length, so mistakes at their seams would show.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { monoAtRate } from "./mono.ts";
import { monoResampler } from "./mono-resampler.ts";

const tone = (hz: number, rate: number, seconds = 1) =>
  Float32Array.from({ length: rate * seconds }, (_, at) =>
    Math.sin((2 * Math.PI * hz * at) / rate),
  );

/** A second of a tone and silence beside it, resampled in uneven blocks. */
function resampled(hz: number, from: number, to: number) {
  const { push, flush } = monoResampler(from, to);
  const sound = tone(hz, from);
  const pieces: number[] = [];
  for (let at = 0; at < sound.length; at += 777) {
    const block = sound.subarray(at, at + 777);
    pieces.push(...push([block, new Float32Array(block.length)]));
  }
  return [...pieces, ...flush()];
}

for (const [from, to] of [
  [44_100, 48_000],
  [96_000, 48_000],
  [48_000, 48_000],
  [8000, 48_000],
] as const) {
  test(`a tone at ${from} Hz is the same tone at ${to} Hz`, () => {
    const made = resampled(440, from, to);
    assert.equal(made.length, to);
    // The other channel is silent, so the mix has half the tone's height. The first and last 200
    // samples are left out, as the filter there lacks neighbours.
    const wanted = tone(440, to);
    const isNear = (sample: number, at: number) => Math.abs(sample - (wanted[at] ?? 0) / 2) < 1e-3;
    assert.ok(made.slice(200, -200).every((sample, at) => isNear(sample, at + 200)));
  });
}

test("what the lower rate can't carry doesn't come back as another tone", () => {
  // 48 kHz carries up to 24 kHz; unfiltered, 40 kHz would come back as 8 kHz.
  const made = resampled(40_000, 96_000, 48_000).slice(200, -200);
  assert.ok(made.every((sample) => Math.abs(sample) < 1e-3));
});

test("the cheap converter goes on from block to block", () => {
  const convert = monoAtRate(32_000, 48_000);
  const ramp = Float32Array.from({ length: 3200 }, (_, at) => at / 4096);
  // Blocks of 1, 1, 998, 2200 and 0 samples: the first gives nothing yet, the last must do no
  // harm.
  const made = [0, 1, 2, 1000, 3200].flatMap((from, index, all) => [
    ...convert([ramp.subarray(from, all[index + 1] ?? from)]),
  ]);
  assert.ok(made.length >= 4796 && made.length <= 4800);
  assert.ok(made.every((sample, at) => Math.abs(sample - (at * 2) / 3 / 4096) < 1e-6));
});
