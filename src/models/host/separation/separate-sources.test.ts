/*
 * Tests the separation of sounds from end to end, through a lane with two small made models, and
 * the cutting into segments on its own. One media folder and one lane serve the tests together and
 * are closed after the last. The inputs are mostly tones and noise made from formulas, so that
 * levels, beginnings and lengths can be worked out beforehand. The last test puts a plain division
 * in the model's place, which leaves just the cutting, blending and releasing to be judged.
 */
import assert from "node:assert/strict";
import { readFile, truncate, writeFile } from "node:fs/promises";
import { after, before, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { beginOf, levelAt, soundOf } from "../../../../tests/levels.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeSeparationGraph } from "../../../../tests/sound-graphs.ts";
import { wavHeader } from "../../runtime/sound/wav.ts";
import { pcm16ToFloat } from "../../runtime/sound/wav-writer.ts";
import { SEGMENT } from "./demucs-spectra.ts";
import type { Stereo } from "./separation-model.ts";
import { SourcesSplit } from "./sources-split.ts";

const RATE = 44_100;
/**
 * The transform takes 4096 samples, so its bins lie 44,100 / 4096 = 10.77 Hz apart, and 500 Hz
 * falls to bin 46.
 */
const HZ_500 = Math.round((500 * 4096) / RATE);

let media: Awaited<ReturnType<typeof mediaFolder>>;
let lane: ReturnType<typeof startLane>;
before(async () => {
  media = await mediaFolder();
  const separationModel = media.path("voice.onnx");
  const stemsModel = media.path("stems.onnx");
  await writeSeparationGraph(separationModel, [HZ_500]);
  // Six numbers for six stems: the split throws when the model gives another number of sources
  // than there are files to write.
  await writeSeparationGraph(stemsModel, [20, 40, 60, 80, 200, 2048]);
  lane = startLane({ separationModel, stemsModel });
});
after(async () => {
  // The lane goes first, as its models are files in the folder that is removed next.
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/** Both channels of a mono sound, which are the same. */
async function monoOf(path: string): Promise<Float32Array> {
  const [left, right] = await soundOf(path);
  assert.ok(left && right);
  assert.ok(left.every((sample, at) => sample === right[at]));
  return left;
}

function near(value: number, wanted: number, by: number) {
  assert.ok(Math.abs(value - wanted) < by, `${value} is not ${wanted}`);
}

/**
 * One tone lies well below 500 Hz and the other well above, so the voice model should put 220 Hz
 * into the voice and leave 3000 Hz to the background.
 */
const tones = "aevalsrc='0.5*sin(2*PI*220*t)+0.25*sin(2*PI*3000*t)':s=44100";

test("a late mono sound is parted into voice and background, in time and as loud as it was", async () => {
  // The sound starts 1.5 seconds into the film and lasts 8.5, so the outputs must be 10 seconds
  // long, with the silence at the start kept.
  const film = await media.make(
    "late.mkv",
    ...["-f", "lavfi", "-i", "color=s=32x32:d=10", "-itsoffset", "1.5"],
    ...["-f", "lavfi", "-i", `${tones}:d=8.5`, "-c:a", "pcm_s16le"],
  );
  const job = {
    path: film,
    voiceOut: media.path("voice.wav"),
    backgroundOut: media.path("background.wav"),
  };
  const heard: number[] = [];
  const made = await lane.separateVoice(job, (fraction) => heard.push(fraction));
  assert.deepEqual(made, { frames: 10 * RATE, sampleRate: RATE, durationSec: 10 });
  const [voice, background] = [await monoOf(job.voiceOut), await monoOf(job.backgroundOut)];
  assert.deepEqual([voice.length, background.length], [10 * RATE, 10 * RATE]);
  assert.ok(levelAt(voice, RATE, 0, 1.4) < -50);
  for (const [from, to] of [
    [1.6, 4],
    [5, 7],
    [8, 9.9],
  ] as const) {
    // A sine's effective level is its peak divided by the root of two: -9.03 dB for the 0.5 tone
    // and -15.05 dB for the 0.25 one.
    near(levelAt(voice, RATE, from, to), 20 * Math.log10(0.5 / Math.SQRT2), 0.1);
    near(levelAt(background, RATE, from, to), 20 * Math.log10(0.25 / Math.SQRT2), 0.1);
  }
  // The background is what the voice leaves over, so both together must begin where the film's
  // sound does, to within a millisecond or 44 samples.
  const sum = voice.map((sample, at) => sample + (background[at] as number));
  near(beginOf(sum, RATE), 1.5, 0.001);
  // Progress is held at 0.99 while segments are written; 1 comes only once the files are closed.
  assert.equal(heard.at(-1), 1);
});

test("the stems of a stereo song add up to it", async () => {
  const song = await media.make(
    "song.wav",
    ...["-f", "lavfi", "-i", "anoisesrc=r=44100:d=3:a=0.4:c=pink:seed=2"],
    ...["-f", "lavfi", "-i", `${tones}:d=3`, "-filter_complex", "amerge", "-c:a", "pcm_s16le"],
  );
  const outs = Array.from({ length: 6 }, (_, stem) => media.path(`stem-${stem}.wav`));
  assert.equal((await lane.separateStems({ path: song, outs }))?.frames, 3 * RATE);
  // A frame takes four bytes, two channels of 16 bits, so counting 3 * RATE * 4 bytes from the end
  // skips the header, however long it is.
  const [whole, ...stems] = await Promise.all(
    [song, ...outs].map(async (file) =>
      pcm16ToFloat((await readFile(file)).subarray(-3 * RATE * 4)),
    ),
  );
  for (const [at, sample] of (whole as Float32Array).entries()) {
    const sum = stems.reduce((all, stem) => all + (stem[at] as number), 0);
    // No file takes the rest here, so the stems alone must make up the whole. The tolerance leaves
    // room for six roundings to 16 bits, whose step is about 0.00003.
    assert.ok(Math.abs(sum - sample) < 0.002, `${at}: ${sum}, ${sample}`);
  }
});

test("without sound there is nothing to separate, and a model for stems must be there", async () => {
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  const outs = { voiceOut: media.path("a.wav"), backgroundOut: media.path("b.wav") };
  assert.equal(await lane.separateVoice({ path: mute, ...outs }), null);
  await using bare = startLane();
  // The file has no sound and would otherwise give null, so the rejection shows that the missing
  // model is noticed first.
  await assert.rejects(bare.separateStems({ path: mute, outs: [] }), {
    message: "the stem separation model is not installed",
  });
});

test("a sound of seven hours is refused at once", async () => {
  const path = media.path("day.wav");
  // The input is only about 403 MB, but seven hours at 44,100 Hz in 16-bit stereo come to 4.45 GB,
  // more than the 32-bit sizes of a WAV header can tell.
  const frames = 7 * 3600 * 8000;
  await writeFile(path, wavHeader(frames, 1, 8000));
  await truncate(path, 44 + 2 * frames); // takes no room on the disk
  const job = { path, voiceOut: media.path("v.wav"), backgroundOut: media.path("b.wav") };
  const heard: number[] = [];
  await assert.rejects(
    lane.separateVoice(job, (fraction) => heard.push(fraction)),
    /the sound is too long for one WAV file/,
  );
  // No progress was told, because the length is checked when the outputs are opened, before
  // anything is separated.
  assert.deepEqual(heard, []);
});

test("each sample of a sound comes once, however it is cut", async () => {
  // The strides are 257,985 samples. One sample makes a single padded cut; a whole segment is cut
  // once in push and once more in finish for its last 85,995 samples; the longest makes two cuts
  // in push and a third in finish.
  for (const total of [1, SEGMENT, 2 * SEGMENT + 7]) {
    const input = Float32Array.from({ length: total }, (_, at) => Math.sin(at * at));
    const cuts: number[] = [];
    const out: Stereo[] = [];
    const split = new SourcesSplit(
      1,
      async (left, right) => {
        cuts.push(left.length);
        // The source is a quarter of the left channel, which leaves three quarters of it as the
        // rest.
        return [[left.map((sample) => sample / 4), right]];
      },
      async ([source], rest) => {
        out.push([(source as Stereo)[0], rest[0]]);
      },
    );
    // Blocks of 100,000 fit neither segment nor stride, so cuts fall inside blocks.
    for (let at = 0; at < total; at += 100_000)
      await split.push([input.subarray(at, at + 100_000)]);
    assert.equal(await split.finish(), total);
    // Short pieces, too, must reach the model at full length, as its input has a fixed shape.
    assert.ok(cuts.every((length) => length === SEGMENT));
    // Three times x / 4 less the remaining 3x / 4 is zero wherever source and rest belong to the
    // same sample.
    const joined = out.map(([source, rest]) => source.map((x, at) => x * 3 - (rest[at] as number)));
    assert.equal(
      joined.reduce((sum, part) => sum + part.length, 0),
      total,
    );
    assert.ok(joined.every((part) => part.every((x) => Math.abs(x) < 1e-5)));
    const [first] = out;
    near(first?.[0][0] as number, (input[0] as number) / 4, 1e-6);
    await assert.rejects(split.push([input]), { message: "the separation already finished" });
  }
});
