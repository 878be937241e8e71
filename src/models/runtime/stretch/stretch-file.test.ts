/*
 * Stretches made tones and measures what comes out: length, pitch, loudness at the seams, where a
 * late sound begins, and which errors come back. Most of it goes through one lane that the tests
 * share, with sources and results in one media folder that is set up before them and disposed of
 * after. The helpers make the tone, read the WAV back and count its periods. Two tests go around
 * the lane and call an engine directly, with samples made in memory.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { after, before, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { programsFor, until } from "../../../../tests/processes.ts";
import { installStretchProgram } from "../../../../tests/stretch-program.ts";
import { resampleLinear, tiledStretch } from "./stretch.ts";
import { nativeStretch } from "./stretch-program.ts";

const lane = startLane();
let media: Awaited<ReturnType<typeof mediaFolder>>;
before(async () => {
  media = await mediaFolder();
});
after(async () => {
  // The lane ends first, so that no job is still using the folder when that is disposed of.
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

const sine = (seconds: number, hz = 500) => [
  ...["-f", "lavfi", "-i", `sine=f=${hz}:r=48000:d=${seconds}`],
];

/** The first channel of a WAV file, and how many there are. */
async function wav(path: string) {
  const file = await readFile(path);
  // The stated data size has to match the file, which shows that the empty header was replaced
  // once the length was known.
  assert.equal(file.readUInt32LE(40), file.length - 44);
  const channels = file.readUInt16LE(22);
  // The copy gives the samples a buffer of their own that starts at 0; `file.buffer` itself would
  // still have the header in front.
  const samples = new Int16Array(new Uint8Array(file.subarray(44)).buffer);
  return { channels, samples: samples.filter((_, at) => at % channels === 0) };
}

/** The pitch between two places, in Hz. */
function pitch(samples: Int16Array, from: number, to: number): number {
  // A tone crosses zero upwards once a period: 900 rises in 86,400 samples are 900 * 48,000 /
  // 86,400 = 500 Hz. One rise more or less shifts that by about 0.6 Hz, well within the tolerance
  // of 3 used below.
  let rises = 0;
  for (let at = from; at < to; at++) {
    if ((samples[at - 1] ?? 0) < 0 && (samples[at] ?? 0) >= 0) rises++;
  }
  return (rises * 48_000) / (to - from);
}

for (const [speed, seconds, channels, hz] of [
  [1.5, 3, 2, 500],
  [0.5, 1, 1, 500],
  // Where its pieces meet, this tone runs against itself.
  [1.25, 91, 1, 508],
] as const) {
  test(`${seconds} s at speed ${speed} keep their pitch, and are as long as they should be`, async () => {
    const path = await media.make(
      `tone-${seconds}.flac`,
      ...sine(seconds, hz),
      "-ac",
      `${channels}`,
    );
    const out = media.path(`${speed}.wav`);
    const told: number[] = [];
    const job = { path, from: 0, speed, out };
    const made = await lane.stretchFile(job, (fraction) => told.push(fraction));
    const { samples, ...file } = await wav(out);
    assert.deepEqual(file, { channels });
    // 3 s at speed 1.5 should give 96,000 frames; two frames are left for rounding.
    assert.ok(Math.abs(samples.length - (seconds / speed) * 48_000) <= 2);
    assert.deepEqual(made, {
      sourceSec: seconds,
      durationSec: samples.length / 48_000,
      channels,
      sampleRate: 48_000,
    });
    assert.equal(told.at(-1), 1);
    assert.ok(Math.abs(pitch(samples, 4800, samples.length - 4800) - hz) < 3);
    // Windows of 10 ms hold about five periods, so each has a full crest. A gap would fall below
    // the lower bound, and tones that add up would exceed the upper one.
    for (let at = 0; at < samples.length - 9600; at += 480) {
      const peak = samples.subarray(at, at + 480).reduce((max, value) => Math.max(max, value), 0);
      assert.ok(peak > 2500 && peak < 5500, `${peak} at ${at}`); // no hole at a seam, and none where it begins
    }
  });
}

test("nearly the same speed changes no sample, and a sound that begins late stays so", async () => {
  const film = await media.make(
    "late.mp4",
    ...["-f", "lavfi", "-i", "color=s=32x32:d=3", "-itsoffset", "1.2", ...sine(1.8)],
    ...["-c:a", "flac", "-strict", "-2"],
  );
  const job = { path: film, from: 1, speed: 1.0005, out: media.path("late.wav") };
  const made = await lane.stretchFile(job);
  // The sound ends at 1.2 + 1.8 = 3 s in the film, so 2 s remain from 1 on. Really stretched, they
  // would last 1.999 s.
  assert.deepEqual([made?.sourceSec, made?.durationSec], [2, 2]);
  const { samples } = await wav(job.out);
  const first = samples.findIndex((sample) => sample !== 0);
  assert.ok(Math.abs(first - 0.2 * 48_000) <= 1, `the sound begins at ${first}`);
  // 23 samples after the first audible one the tone is at its crest. FLAC loses nothing and the
  // samples pass through unchanged, so they can be compared exactly.
  assert.equal(samples[first + 23], samples[first + 23 + 96]); // a period of the tone is 96 samples
});

test("a stretch program of its own does the work, and is ended with it", async () => {
  const path = await media.make("own.wav", ...sine(2));
  const folder = dirname(path);
  const out = media.path("own out.wav");
  await using well = startLane({ stretch: installStretchProgram(folder) });
  assert.equal((await well.stretchFile({ path, from: 0, speed: 2, out }))?.durationSec, 1);
  // This program lets the pitch rise with the speed, from 500 to 1000 Hz. The built-in stretcher
  // would have kept 500, so the result tells which of them ran.
  assert.equal(Math.round(pitch((await wav(out)).samples, 1, 48_000) / 10), 100);

  await using stuck = startLane({ stretch: installStretchProgram(folder, "hang") });
  const stop = new AbortController();
  const speed = 1.5 + process.pid / 1e8; // tells this program from those of other tests
  const stretching = stuck.stretchFile({ path, from: 0, speed, out }, () => {}, stop.signal);
  const isAtWork = () => programsFor(`hang 1 48000 ${speed}`).length > 0;
  await until(isAtWork);
  stop.abort();
  await assert.rejects(stretching, /aborted/);
  // The first run left a file at the same path, and that has to be gone too, along with the
  // process.
  await until(() => !isAtWork() && !existsSync(out));
});

for (const [way, message] of [
  ["a byte too many", "the stretch did not finish (0): 193 of 192 bytes"],
  ["fail", "the stretch did not finish (3): no sound can be made of 384 bytes"],
] as const) {
  test(`a stretch program may go wrong: ${way}`, async () => {
    const engine = nativeStretch(installStretchProgram(dirname(media.path("")), way));
    // 96 mono frames are 384 bytes of 32-bit floats; at rate 2, 48 frames or 192 bytes are due
    // back, which are the numbers in the messages.
    const input = { channels: [new Float32Array(96)], sampleRate: 48_000, rate: 2 };
    await assert.rejects(engine(input), { message });
  });
}

test("what can't be stretched", async () => {
  const path = await media.make("refused.wav", ...sine(1));
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  const out = media.path("refused out.wav");
  const stretch = (job: object) => lane.stretchFile({ path, from: 0, speed: 1.2, out, ...job });
  assert.equal(await stretch({ path: mute }), null);
  // The range 5 to 6 isn't empty in itself, so it is refused only after decoding gives no frame.
  // The last job would need 60,000 / 0.5 * 48,000 = 5.76 billion frames, where a mono WAV file
  // holds about 2.1 billion.
  for (const [job, message] of [
    [{ speed: 2.01 }, "the speed must be between 0.5 and 2"],
    [{ speed: Number.NaN }, "the speed must be between 0.5 and 2"],
    [{ from: 1 }, "the range to stretch is empty"],
    [{ from: 5, to: 6 }, "no sound in the range to stretch"],
    [
      { to: 60_000, speed: 0.5 },
      "the stretched audio exceeds the 4 GB WAV file format limit; pass a shorter range",
    ],
  ] as const) {
    await assert.rejects(stretch(job), { message });
  }
  assert.ok(!existsSync(out));
});

test("tiles join to what one piece would be", async () => {
  const ramp = Float32Array.from({ length: 10_000 }, (_, at) => at / 16_384);
  const input = { channels: [ramp, ramp.toReversed()], sampleRate: 1000, rate: 1.25 };
  const [whole, tiled] = await Promise.all(
    [resampleLinear, tiledStretch(resampleLinear, 2, 0.5)].map((engine) => engine(input)),
  );
  for (const [channel, plane] of (whole ?? []).entries()) {
    const joined = tiled?.[channel];
    assert.equal(joined?.length, 8000);
    // Neighbouring results differ by 1.25 / 16,384, about 0.00008, so a join that is three frames
    // off fails. A missing sample counts as 9, far from anything on the ramp.
    assert.ok(plane.every((sample, at) => Math.abs(sample - (joined[at] ?? 9)) < 2e-4));
  }
});
