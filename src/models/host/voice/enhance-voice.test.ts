/*
 * Checks speech enhancement at three depths. A lane runs whole jobs with a small graph written for
 * the test, EnhanceSplit is fed gains of one to see that cutting and joining leave a sound alone,
 * and EnhanceSpectra shows which band a plain tone falls in.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { beginOf, levelAt, soundOf } from "../../../../tests/levels.ts";
import { lateVoice, mediaFolder } from "../../../../tests/made-media.ts";
import { writeEnhanceGraph } from "../../../../tests/sound-graphs.ts";
import { EnhanceSpectra } from "./enhance-spectra.ts";
import { EnhanceSplit } from "./enhance-voice.ts";

const RATE = 48_000;

let media: Awaited<ReturnType<typeof mediaFolder>>;
before(async () => {
  media = await mediaFolder();
});
after(() => media[Symbol.asyncDispose]());

const near = (value: number, wanted: number, by: number) =>
  assert.ok(Math.abs(value - wanted) < by, `${value} is not ${wanted}`);

test("only the words of a late mono voice are left, in time and as loud as they were", async () => {
  const enhanceModel = media.path("enhance.onnx");
  await writeEnhanceGraph(enhanceModel);
  await using lane = startLane({ enhanceModel });
  const film = await media.make("late.mkv", ...lateVoice());
  const out = media.path("voice.wav");
  assert.deepEqual(await lane.enhanceVoice({ path: film, out, strength: 1 }), {
    samples: 6.75 * RATE,
  });
  const [voice] = await soundOf(out);
  assert.ok(voice);
  near(levelAt(voice, RATE, 3.3, 3.7), 20 * Math.log10(0.4 / Math.sqrt(3)), 0.3);
  near(beginOf(voice, RATE), 1.75, 0.02);
  // At full strength the pauses are all but silent.
  assert.ok(levelAt(voice, RATE, 4, 4.6) < -90);

  await lane.enhanceVoice({ path: film, out, strength: 0.5 });
  const [half] = await soundOf(out);
  // With the cleaned pause silent, half strength leaves half of the noise, an RMS of 0.002 /
  // sqrt(3) or about -58.8 dB.
  near(levelAt(half as Float32Array, RATE, 4, 4.6), 20 * Math.log10(0.002 / Math.sqrt(3)), 0.5);

  await using bare = startLane();
  await assert.rejects(bare.enhanceVoice({ path: film, out, strength: 1 }), {
    message: "the speech enhancement model is not installed",
  });
});

test("gains of one leave a sound as it is, however many pieces it has", async () => {
  // 1919 samples are one short of a window, so the model isn't asked. 4 seconds give (192,000 -
  // 1920) / 384 + 1 = 496 frames, and anything longer takes a second piece.
  const lengths: [samples: number, runs: number][] = [
    [1919, 0],
    [4 * RATE, 1],
    [196_800, 2],
  ];
  for (const [length, runs] of lengths) {
    const sound = Float32Array.from({ length }, (_, at) => Math.sin(at * at) / 2);
    const asked: number[] = [];
    let count = 0;
    const split = new EnhanceSplit(
      async (features, frames) => {
        asked.push(frames);
        // 180 is 60 bands, their changes and the changes of those. The 961 gains below are 1920 /
        // 2 + 1 bins.
        assert.equal(features.length, frames * 180);
        return new Float32Array(frames * 961).fill(1);
      },
      async (cleaned, plain) => {
        for (const [at, sample] of cleaned.entries()) {
          const given = sound[count++] as number;
          // Of 196,800 samples the last whole frame ends at 507 * 384 + 1920 = 196,608. No frame
          // reaches the last 192, so there only the plain sound is compared.
          const isReached = runs > 0 && count <= Math.max(length - 192, 3.5 * RATE);
          if (plain[at] !== given || (isReached && Math.abs(sample - given) > 1e-5)) {
            assert.fail(`${count}: ${sample}, ${plain[at]}, ${given}`);
          }
        }
      },
    );
    // Pushes of 50,000 samples don't line up with the pieces, so a piece has to be gathered from
    // several of them.
    for (let at = 0; at < length; at += 50_000) await split.push(sound.subarray(at, at + 50_000));
    assert.equal(await split.finish(), length);
    assert.deepEqual([count, asked], [length, Array(runs).fill(496)]);
  }
});

test("the model hears a tone in its band, and the same each time", () => {
  // 48 samples a turn make 1000 Hz, and 3840 samples hold (3840 - 1920) / 384 + 1 = 6 frames.
  const tone = Float32Array.from({ length: 3840 }, (_, at) => Math.sin((2 * Math.PI * at) / 48));
  const spectra = new EnhanceSpectra();
  const features = spectra.features(tone);
  assert.equal(features.length, 6 * 180);
  const bands = features.subarray(0, 60);
  // 1000 Hz lies where the scale of 60 bands from 20 Hz to 24 kHz has its 15th.
  assert.equal(bands.indexOf(Math.max(...bands)), 14);
  // A steady tone barely changes from frame to frame; what is left comes from the added noise.
  assert.ok(features.subarray(60, 180).every((change) => Math.abs(change) < 1));
  // The added noise is the same at each call, so the features are equal to the last digit.
  assert.deepEqual(spectra.features(tone), features);
});
