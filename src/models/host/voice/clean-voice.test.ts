import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { after, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { beginOf, levelAt, soundOf } from "../../../../tests/levels.ts";
import { lateVoice, mediaFolder } from "../../../../tests/made-media.ts";
import { writeDenoiseGraphs } from "../../../../tests/sound-graphs.ts";
import { wavHeader } from "../../runtime/sound/wav.ts";
import { erbWidths } from "./erb-bands.ts";
import { ThreadedEnhancer } from "./threaded-enhancer.ts";
import { VoiceEnhancer } from "./voice-enhancer.ts";
import { chunksOf, cleanVoicePass } from "./voice-pass.ts";

const RATE = 48_000;

const media = await mediaFolder();
const lane = startLane({ denoiseDir: await writeDenoiseGraphs(media.path("dfn3")) });
// The lane goes first, because its graphs lie in the folder that is then removed.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

const near = (value: number, wanted: number, by: number) =>
  assert.ok(Math.abs(value - wanted) < by, `${value} is not ${wanted}`);

test("pauses of a late mono voice become quiet, and a new strength only mixes", async () => {
  const film = await media.make("late.mkv", ...lateVoice());
  const files = { wetOut: media.path("wet.wav"), mixOut: media.path("mix.wav") };
  const job = { path: film, strength: 1, wet: null, ...files };
  const heard: number[] = [];
  const cleaned = await lane.cleanVoice(job, (fraction) => heard.push(fraction));
  assert.deepEqual(cleaned, { samples: 6.75 * RATE, wetMade: true });
  assert.equal(heard.at(-1), 1);
  // A strength of -1 is clamped to 0 and gives the voice as it was. wetOut still names the file
  // that wet is read from, but with a kept voice of the right length it isn't opened for writing.
  await lane.cleanVoice({ ...job, strength: -1, wet: files.wetOut, mixOut: media.path("dry.wav") });
  const outs = [files.wetOut, files.mixOut, media.path("dry.wav")];
  const [wet, mix, dry] = (await Promise.all(outs.map(soundOf))).flat();
  assert.ok(wet && mix && dry);
  assert.deepEqual([wet.length, mix.length, dry.length], Array(3).fill(6.75 * RATE));
  // 0.4 / sqrt(3) is the RMS of samples spread evenly between -0.4 and 0.4, about -12.7 dB.
  near(levelAt(dry, RATE, 3.3, 3.7), 20 * Math.log10(0.4 / Math.sqrt(3)), 0.3);
  near(levelAt(mix, RATE, 3.3, 3.7), levelAt(dry, RATE, 3.3, 3.7), 0.1);
  // In a pause the cleaned voice has a tenth of the amplitude, which is 20 dB less.
  near(levelAt(wet, RATE, 4, 4.6), levelAt(dry, RATE, 4, 4.6) - 20, 1);
  near(beginOf(wet, RATE), 1.75, 0.02);

  // One mix is made with the model and one from the kept file. They must agree byte for byte,
  // which holds because a fresh voice is rounded to 16 bits before it is mixed.
  const half = { path: film, strength: 0.5, wetOut: null };
  await lane.cleanVoice({ ...half, wet: null, mixOut: media.path("anew.wav") });
  const again = { ...half, wet: files.wetOut, mixOut: media.path("again.wav") };
  assert.deepEqual(await lane.cleanVoice(again), { samples: 6.75 * RATE, wetMade: false });
  const anew = await readFile(media.path("anew.wav"));
  assert.ok(anew.equals(await readFile(again.mixOut)));

  // Only the kept voice tells what is mixed, as long as it has the right length.
  const silence = (samples: number) =>
    Buffer.concat([wavHeader(samples, 1, RATE), Buffer.alloc(2 * samples)]);
  await writeFile(files.wetOut, silence(6.75 * RATE));
  await lane.cleanVoice(again);
  const [quiet] = await soundOf(again.mixOut);
  // Half of the dry voice plus half of silence is half the amplitude, 6 dB less. A mix that
  // ignored the kept file would be louder.
  near(levelAt(quiet as Float32Array, RATE, 3.3, 3.7), levelAt(dry, RATE, 3.3, 3.7) - 6, 0.1);
  // One sample too few makes the kept voice useless, so it is cleaned anew and the first mix comes
  // back.
  await writeFile(files.wetOut, silence(6.75 * RATE - 1));
  await lane.cleanVoice(again);
  assert.ok(anew.equals(await readFile(again.mixOut)));
});

test("a voice is cleaned, and not lost, whose right channel is its left one upside down", async () => {
  // Averaging the two channels would cancel them to silence.
  const voice = [
    "-f",
    "lavfi",
    "-i",
    "aevalsrc=0.3*sin(2*PI*300*t)|-0.3*sin(2*PI*300*t):d=3:s=44100",
  ];
  const job = {
    path: await media.make("turned.wav", ...voice),
    strength: 0,
    wet: null,
    wetOut: null,
  };
  await lane.cleanVoice({ ...job, mixOut: media.path("turned mix.wav") });
  const [mix] = await soundOf(media.path("turned mix.wav"));
  // The RMS of a sine of 0.3 is 0.3 / sqrt(2), about -13.5 dB. Strength 0 shows the mono sound
  // before any cleaning.
  near(levelAt(mix as Float32Array, RATE, 0.5, 2.5), 20 * Math.log10(0.3 / Math.sqrt(2)), 0.3);
});

test("without sound or without the model no voice is cleaned", async () => {
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  const job = { path: mute, strength: 1, wet: null, wetOut: null, mixOut: media.path("none.wav") };
  assert.equal(await lane.cleanVoice(job), null);
  // The file has no sound either, but the model is looked for before the file is probed, so this
  // rejects instead of giving null.
  await using bare = startLane();
  const message = "the denoise model is not on this computer";
  await assert.rejects(bare.cleanVoice(job), { message });
});

test("spectra that nothing changes give the sound again, frame for frame", async () => {
  const frames: number[] = [];
  // Each frame has 96 low bins of two numbers, and 96 * 5 * 2 = 960 coefficients. Place 4 of every
  // 10 is the real part of the middle tap, the frame itself, so a 1 there changes nothing.
  const enhancer = new VoiceEnhancer(async (erb, spec, count) => {
    assert.deepEqual([erb.length, spec.length], [count * 32, count * 192]);
    frames.push(count);
    const coefs = new Float32Array(count * 960).map((_, at) => (at % 10 === 4 ? 1 : 0));
    return { mask: new Float32Array(count * 32).fill(1), coefs };
  });
  for (const length of [1, 479, 480, 10_001]) {
    const sound = Float32Array.from({ length }, (_, at) => Math.sin(at * at));
    // The enhancer gets a copy, so that the original is still there to compare with.
    const same = await enhancer.enhanceCore(sound.slice());
    assert.equal(same.length, length);
    for (const [at, sample] of same.entries()) near(sample, sound[at] as number, 1e-5);
  }
  // The counts follow floor(length / 480) + 2: 479 samples give 2 frames, 480 give 3, and 10,001
  // give 20 + 2.
  assert.deepEqual(frames, [2, 2, 3, 22]);
  // The 32 widths add up to 481, the bins of a spectrum of 960 samples.
  assert.equal(
    erbWidths().join(" "),
    `${"2 ".repeat(13)}5 5 7 7 8 10 12 13 15 18 20 24 28 31 37 42 50 56 67`,
  );
});

test("a thread that has ended keeps nobody waiting", { timeout: 60_000 }, async () => {
  const enhancer = new ThreadedEnhancer(() => Promise.reject(new Error("never asked")));
  await enhancer[Symbol.asyncDispose]();
  await assert.rejects(enhancer.enhance(new Float32Array(1)), /the voice's thread has ended/);
});

/**
 * Parts are of equal size and share 24,000 samples with the next. For 100 seconds, (4,800,000 + 2
 * * 24,000) / 3 = 1,616,000. One sample more than 45 seconds already takes two parts.
 */
const plans: [seconds: number, size: number, hop: number, count: number][] = [
  [45, 2_160_000, 2_160_000, 1],
  [45 + 1 / RATE, 1_092_001, 1_068_001, 2],
  [100, 1_616_000, 1_592_000, 3],
  [3600, 2_157_038, 2_133_038, 81],
];
for (const [length, size, hop, count] of plans) {
  test(`${length} seconds are cleaned in ${count} part(s)`, () => {
    const parts = chunksOf(Math.round(length * RATE), 45 * RATE, RATE / 2);
    assert.deepEqual(parts, { size, hop, count });
  });
}

test("parts join without a trace, also where the sound ends early", async () => {
  const [total, length] = [1000, 900];
  // The last 100 samples are never pushed, so finish has to fill them with silence to reach the
  // total.
  const sound = Float32Array.from({ length: total }, (_, at) => (at < length ? Math.sin(at) : 0));
  const out: number[] = [];
  const pass = cleanVoicePass({
    total,
    limit: 300,
    overlap: 20,
    wetOf: async (dry) => dry,
    async emit(wet, dry) {
      for (const [at, sample] of wet.entries()) near(sample, dry[at] as number, 1e-6);
      out.push(...wet);
    },
    progress() {},
  });
  // Blocks of 70 don't line up with the parts. At least four parts are needed, as three of 300
  // that overlap by 20 reach only 860.
  for (let at = 0; at < length; at += 70)
    await pass.push(sound.slice(at, Math.min(length, at + 70)));
  await pass.finish();
  assert.equal(out.length, total);
  for (const [at, sample] of out.entries()) near(sample, sound[at] as number, 1e-6);
});
