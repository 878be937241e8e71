/*
 * Mixes two unlike sides that begin in opposite directions and checks that the voice they share
 * survives.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MonoMixer } from "./mono.ts";

const RATE = 48_000;

test("who speaks in the middle of a wide sound is heard, however that begins", () => {
  const tone = (hertz: number, peak: number) =>
    Float32Array.from({ length: 2 * RATE }, (_, at) => {
      return peak * Math.sin((2 * Math.PI * hertz * at) / RATE);
    });
  const voice = tone(1000, 0.1);
  const [left, right] = [tone(100, 0.3), tone(130, -0.3)].map((side) =>
    side.map((sample, at) => sample + (voice[at] as number)),
  );
  const mono = new MonoMixer().mix([left, right] as Float32Array[]).subarray(RATE);
  // Over a whole second the other tones cancel out of this product, which leaves the voice's peak,
  // 0.1, after the scaling below.
  const heard = mono.reduce((sum, sample, at) => sum + sample * (voice[at] as number), 0);
  assert.ok(Math.abs((2 * heard) / RATE / 0.1 - 0.1) < 0.001, String(heard));
});
