/*
 * Checks sound scans from end to end on media made by ffmpeg, and the choice of gain by itself.
 * The scans go through one shared lane and the files into one shared folder, both of which last
 * for all tests. Expected values come from ffmpeg's own meter, from known delays and lengths, or
 * from a second scan of the same voice.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { after, before, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import type { SpeechFrame } from "../../../core/answers/scans.ts";
import { loudnessGainDb } from "./loudness-meter.ts";

const lane = startLane();
let media: Awaited<ReturnType<typeof mediaFolder>>;
before(async () => {
  media = await mediaFolder();
});
// The lane is shut down before the folder with the files it reads is disposed of.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

const speech = ["-f", "lavfi", "-i", "flite=text='good morning everybody'"];
const scan = (path: string, ...want: string[]) => lane.scanSound(path, want);

/** Where somebody speaks, in seconds. */
function spoken(frames: SpeechFrame[]): [number, number] {
  const voices = frames.filter(({ voiceProbability }) => voiceProbability > 0.5);
  // Without a voice both ends are NaN, which fails the comparisons in the tests.
  return [voices[0]?.fromSec ?? Number.NaN, voices.at(-1)?.toSec ?? Number.NaN];
}

// The film drops by 20 dB after 3 s. The mean of both halves lies about 3 dB below the loud one
// and the relative gate 10 below that, so the quiet blocks must be left out to match ffmpeg.
for (const [name, filter, args] of [
  ["a film at 44.1 kHz", "volume='if(lt(t,3),1,0.1)':eval=frame", ["-ar", "44100", "-ac", "2"]],
  ["a quiet mono sound", "volume=-20dB", ["-ar", "48000", "-ac", "1"]],
] as const) {
  test(`${name} is as loud as ffmpeg finds it`, async () => {
    const noise = ["-f", "lavfi", "-i", "anoisesrc=d=6:c=pink:a=0.5:seed=4"];
    const file = await media.make(`${args[3]}-channel.wav`, ...noise, "-af", filter, ...args);
    // The summary comes on stderr. Asking for the threshold right after the value skips the
    // running readings; without a match the number is NaN and the test fails.
    const log = spawnSync("ffmpeg", ["-i", file, "-af", "ebur128", "-f", "null", "-"]).stderr;
    const lufs = Number(/I:\s+(-[\d.]+) LUFS\s+Threshold/.exec(`${log}`)?.[1]);
    const found = await scan(file, "loudness", "level");
    assert.ok(found && Math.abs((found.loudness ?? 0) - lufs) <= 0.1, `${found?.loudness} ${lufs}`);
    // Measures that weren't asked for must not even appear as keys, and the order is the
    // scanner's, not that of the request.
    assert.deepEqual(Object.keys(found), ["durationSec", "level", "loudness"]);
  });
}

test("speech, level and waveform lie where the film has them", async () => {
  const voice = await media.make("voice.wav", ...speech, "-ar", "48000");
  const plain = await scan(voice, "speech", "peaks");
  assert.ok(plain?.speech && plain.peaks);
  const [from, to] = spoken(plain.speech.frames);
  assert.ok(from < 0.4 && to > 1 && to <= plain.durationSec);

  // The voice starts 1.2 s into the film, so everything that was found in the plain file has to
  // move by just that much.
  const film = await media.make(
    "late.mp4",
    ...["-f", "lavfi", "-i", "color=s=32x32:d=4", "-itsoffset", "1.2", "-i", voice],
    ...["-c:a", "flac", "-strict", "-2"],
  );
  const late = await scan(film, "speech", "peaks", "level");
  assert.ok(late?.speech && late.peaks);
  const near = (value: number, wanted: number) =>
    assert.ok(Math.abs(value - wanted) < 0.03, `${value} is not ${wanted}`);
  near(late.durationSec, plain.durationSec + 1.2);
  near(spoken(late.speech.frames)[0], from + 1.2);
  near(spoken(late.speech.frames)[1], to + 1.2);
  // The number of bins depends on the length of the sound, so positions are compared in seconds
  // and not as indexes.
  const firstPeak = (peaks: Float32Array, seconds: number) =>
    (peaks.findIndex((peak) => peak > 0.05) / peaks.length) * seconds;
  near(firstPeak(late.peaks, late.durationSec), firstPeak(plain.peaks, plain.durationSec) + 1.2);

  const noise = ["-f", "lavfi", "-i", "anoisesrc=d=3:a=0.3:seed=1"];
  const hiss = await scan(await media.make("hiss.wav", ...noise), "speech");
  const heard = hiss?.speech?.frames.filter((frame) => frame.voiceProbability > 0.5) ?? [];
  // Of the 300 frames in 3 s, fewer than 5 percent may pass for speech.
  assert.ok(heard.length < 15, `${heard.length} frames of noise are taken for a voice`);
});

test("who speaks just then is heard alike where a long talk is taken in parts", async () => {
  const late = ["-af", "adelay=11000,apad=whole_dur=15", "-ar", "48000"];
  const end = await media.make("end.wav", ...speech, ...late);
  // 48 s of delay before 15 s make 63 s, which is past the limit of 60 s and is read in two parts.
  // The voice from about 11 to 12 s now lies across the border between them.
  const whole = await media.make("long.wav", "-i", end, "-af", "adelay=48000");
  const [alone, long] = [await scan(end, "speech"), await scan(whole, "speech")];
  const { frames = [] } = long?.speech ?? {};
  assert.deepEqual([frames.length, frames.at(-1)?.toSec], [6300, 63]);
  // Exact equality holds because times are divided from sample positions rather than added up, and
  // each part's frames begin at a multiple of 480.
  assert.ok(frames.every(({ fromSec }, at) => fromSec === (at * 480) / 48_000));
  const [from, to] = spoken(alone?.speech?.frames ?? []);
  assert.ok(from < 11.5 && to > 12.2, `${from} ${to}`); // the second part begins after a minute
  for (const [at, sec] of spoken(frames).entries()) {
    assert.ok(Math.abs(sec - 48 - ([from, to][at] ?? 0)) < 0.05, `${sec}`);
  }
});

test("short sounds, silence and no sound at all", async () => {
  const sine = (seconds: number, ...more: string[]) =>
    media.make(`sine-${seconds}.wav`, "-f", "lavfi", "-i", `sine=r=48000:d=${seconds}`, ...more);
  const short = await scan(await sine(0.3), "peaks", "level", "loudness", "speech");
  // By length it would be 30 bins, which is raised to the minimum.
  assert.equal(short?.peaks?.length, 200);
  // 0.3 s fills three sub-blocks, and a loudness block needs four.
  assert.equal(short.loudness, null);
  // The sine's effective value is 0.125 / √2, about 0.088, or -21.1 dB.
  assert.equal(short.level, -21.1); // an eighth of full scale
  const { frames = [] } = (await scan(await sine(1.005), "speech"))?.speech ?? {};
  // 1.005 s are 48240 samples: 100 full frames and one of 240 samples, which ends where the sound
  // does.
  assert.deepEqual([frames.length, frames.at(-1)?.toSec], [101, 1.005]);
  // The last frame's rms is taken over its 240 real samples; over all 480 it would come out near
  // 0.063.
  assert.ok(Math.abs((frames.at(-1)?.rms ?? 0) - 0.088) < 0.005);
  const silence = await scan(await sine(2, "-af", "volume=0"), "loudness", "level");
  assert.deepEqual(silence, { durationSec: 2, level: null, loudness: null });
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  assert.equal(await scan(mute, "peaks"), null);
});

test("a long scan stops when nobody wants it any more", async () => {
  const hours = ["-f", "lavfi", "-i", "anullsrc=r=8000:cl=mono", "-t", "20000"];
  const file = await media.make("hours.wav", ...hours, "-c:a", "pcm_u8");
  const stop = new AbortController();
  const scanning = lane.scanSound(file, ["speech"], stop.signal);
  // The short scan has to finish while the long one is still running, or there would be nothing
  // left to abort and no rejection.
  await scan(await media.make("other.wav", ...speech), "level"); // the worker goes on beside it
  stop.abort();
  await assert.rejects(scanning, { name: "AbortError" });
});

/**
 * From -30 to the target of -16 it takes 14 dB. The next two would need -14 and 34 and stop at the
 * limits.
 */
const gains: [lufs: number, db: number | null][] = [
  [-30, 14],
  [-2, -12],
  [-50, 24],
  [-Infinity, null],
];
for (const [lufs, db] of gains) {
  test(`${lufs} LUFS needs ${db} dB`, () => assert.equal(loudnessGainDb(lufs), db));
}
