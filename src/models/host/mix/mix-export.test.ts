/*
 * These tests have plans mixed to raw sound and hold the result against samples that can be worked
 * out beforehand, or against limits for steps, peaks, pitch and loudness. ffmpeg makes the sources
 * in one temporary folder, which must be there before a test begins and go after the lane has shut
 * down. Where the samples are judged, a plan mostly goes through a helper that writes a numbered
 * file, checks its length and reads it back. Tests that stop a mix, spoil its files or expect a
 * refusal call the mixer themselves, as they need its promise, its progress or its signal.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, renameSync } from "node:fs";
import { readFile, rm, stat, truncate, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { programsFor, until } from "../../../../tests/processes.ts";
import { smallDisk } from "../../../../tests/small-disk.ts";
import { installStretchProgram } from "../../../../tests/stretch-program.ts";
import { mixExport } from "./mix-export.ts";
import type { MixPlan, PlanSegment } from "./mix-plan.ts";

/**
 * Mixes and most sources have this rate, so a time turns into a frame by one multiplication, and
 * untouched sound can be compared sample by sample.
 */
const RATE = 48_000;
/**
 * One lane serves the tests of this file; the last test starts another one, because it needs a
 * stretch program that fails.
 */
const lane = startLane();
let media: Awaited<ReturnType<typeof mediaFolder>>;
/** Numbers that tell every frame from its neighbours, 20 s of them. */
let saw: string;
let speech: string;
before(async () => {
  media = await mediaFolder();
  // Frame n holds (7n mod 65521) / 65536 - 0.5. As 65521 is prime, a value comes back only after
  // 65521 frames, about 1.37 s, so a shift by one frame shows. The backslashes keep ffmpeg from
  // taking the commas for the end of a filter.
  const steps = "aevalsrc=mod(n*7\\,65521)/65536-0.5:s=48000:d=20";
  saw = await media.make("saw.wav", "-f", "lavfi", "-i", steps, "-c:a", "pcm_f32le");
  const words = "flite=text='the quick brown fox jumps over the lazy dog every single morning'";
  speech = await media.make("speech.wav", "-f", "lavfi", "-i", words, "-ar", "48000");
});
// The lane goes first, since it may still have files of the folder open.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/**
 * The same formula as in the source file. Its values are multiples of 1/65536, which 32-bit floats
 * hold exactly, so tests can ask for equality instead of closeness. Frame 48000 gives 336000 mod
 * 65521 = 8395, and so about -0.372.
 */
const sawAt = (frame: number) => Math.fround(((frame * 7) % 65521) / 65536 - 0.5);

let count = 0;
/** Mixes a plan whose sources and clips are named by their files. */
async function mixed(plan: Partial<MixPlan>) {
  const out = media.path(`mixed-${++count}.f32`);
  // What the plan has replaces these defaults, so a test names just the parts it is about. Without
  // a totalSec the mix lasts one second.
  const whole: MixPlan = { totalSec: 1, segs: [], sources: {}, clips: [], tones: [], ...plan };
  const files = [...Object.values(whole.sources), ...whole.clips.map(({ source }) => source)];
  const paths = Object.fromEntries(files.map((file) => [file, file]));
  const { frames } = await lane.mixExport(whole, paths, out);
  // The copy gets a buffer of its own. That of a Node Buffer may be a larger shared one, and then
  // bytes.buffer would hold more than the file.
  const bytes = new Uint8Array(await readFile(out));
  // A frame is two channels of four bytes each: one second gives 48000 frames and 384000 bytes.
  assert.equal(bytes.length, frames * 8);
  assert.equal(frames, Math.ceil(whole.totalSec * RATE));
  const samples = new Float32Array(bytes.buffer);
  return { out, left: samples.filter((_, at) => at % 2 === 0), samples };
}

/** A piece of the source "take" at its own speed. */
function piece(timelineStart: number, srcStart: number, length: number, more = {}): PlanSegment {
  // The fields in more come last and may replace those worked out here. A later timelineEnd or
  // srcEnd, set by the caller, is what gives a piece another speed: 1.25 s of source within 1 s of
  // timeline is 1.25 times as fast.
  const [timelineEnd, srcEnd] = [timelineStart + length, srcStart + length];
  return { key: "take", srcStart, srcEnd, timelineStart, timelineEnd, gain: 1, ...more };
}

test("pieces of a take lie sample by sample where the plan has them, in whatever order", async () => {
  // The first two meet at 1.5 s on the timeline, but one ends at 5.9 s of the source and the other
  // begins at 6 s. That is more than APART_SEC, so they don't count as going on in each other and
  // no level may be blended between them.
  const pieces = [piece(1.5, 6, 0.4), piece(1.1, 5.5, 0.4), piece(0.1, 0.7, 0.9), piece(2, 2, 1)];
  const { left } = await mixed({
    totalSec: 3.25,
    sources: { take: saw },
    segs: [...pieces, piece(0, 0, 3, { gain: 0 })],
    clips: [{ clip: { id: "a", startSec: 3, inSec: 1, outSec: 9, volumeDb: 0 }, source: saw }],
  });
  const frame = (sec: number) => Math.round(sec * RATE);
  // It starts as zeros, so the gaps between pieces, as from 1 s to 1.1 s and from 1.9 s to 2 s,
  // must be silent to the sample. The piece with gain 0 lies over everything up to 3 s and must
  // add nothing.
  const wanted = new Float32Array(left.length);
  for (const { timelineStart, timelineEnd, srcStart } of pieces) {
    for (let at = frame(timelineStart); at < frame(timelineEnd); at++) {
      wanted[at] = sawAt(at - frame(timelineStart) + frame(srcStart));
    }
  }
  // The clip begins at 3 s with second 1 of its source, hence the shift by 2 s. It could go on for
  // 8 s, but the mix ends after 0.25 s of it.
  for (let at = frame(3); at < left.length; at++) wanted[at] = sawAt(at - frame(2));
  assert.equal(
    left.findIndex((sample, at) => sample !== wanted[at]),
    -1,
  );
});

test("the answers that are left of a talk are read in one go", async () => {
  // One more loop makes 40 s out of the saw's 20 s, so second 25 sounds like second 5, and second
  // 35 like second 15.
  const talk = await media.make("talk.wav", "-stream_loop", "1", "-i", saw, "-c", "copy");
  const [starts, ffmpeg] = [media.path("starts"), media.path("counted-ffmpeg")];
  // Each start adds a line to the file, then exec puts the real ffmpeg in the place of the shell,
  // with the same arguments and the same process to stop.
  const counted = `#!/bin/sh\necho started >>"${starts}"\nexec ffmpeg "$@"\n`;
  await writeFile(ffmpeg, counted, { mode: 0o755 });
  const tools = { ffmpeg, ffprobe: "ffprobe", stretch: null };
  const out = media.path("answers.f32");
  const segs = [0, 1, 2, 3].map((at) => piece(at, 5 + at * 10, 1));
  const clips = segs.map(({ timelineStart: startSec, srcStart: inSec, srcEnd: outSec }, at) => {
    return { clip: { id: `${at}`, startSec, inSec, outSec, volumeDb: 0 }, source: talk };
  });
  // The same four answers once as pieces of a take and once as clips. The file of starts is
  // emptied before each mix, so that its one line belongs to that mix.
  for (const cut of [{ sources: { take: talk }, segs }, { clips }]) {
    await writeFile(starts, "");
    const plan = { totalSec: 4, segs: [], sources: {}, clips: [], tones: [], ...cut } as MixPlan;
    await mixExport(tools, plan, { [talk]: talk }, out, () => {}, new AbortController().signal);
    assert.equal(await readFile(starts, "utf8"), "started\n");
    const samples = new Float32Array(new Uint8Array(await readFile(out)).buffer);
    for (const [at, sec] of [5, 15, 5, 15].entries()) {
      // The middle of each second is looked at. For the second answer that is frame 72000 of the
      // mix, the left sample at index 144000, and frame 744000 of the source.
      assert.equal(samples[(at + 0.5) * RATE * 2], sawAt((sec + 0.5) * RATE));
    }
  }
});

test("a take that is cut at odd moments sounds as if it were whole", async () => {
  const cuts = [0, 0.35790123, 0.7654321, 1.1111177, 1.52345, 2.0202031, 2.5];
  const pieces = cuts
    .slice(1)
    .map((end, at) => [cuts[at] as number, end] as const)
    .map(([from, end]) => piece(0.1234567 + from, 3.000007 + from, end - from));
  const clips = pieces.map(({ timelineStart: startSec, srcStart: inSec, srcEnd: outSec }, at) => {
    return { clip: { id: `${at}`, startSec, inSec, outSec, volumeDb: 0 }, source: saw };
  });
  // One shift has to hold for the whole take. The second piece begins at frame 23105.18 of the mix
  // and 161179.6 of the source; rounded each for itself these are 138075 frames apart, while the
  // take as a whole is shifted by 138074. A piece placed that way would be one frame off.
  const shift = Math.round((3.000007 - 0.1234567) * RATE);
  for (const cut of [{ sources: { take: saw }, segs: pieces }, { clips }]) {
    const { left } = await mixed({ totalSec: 3, ...cut });
    for (let at = Math.round(0.1234567 * RATE); at < Math.round(2.6234567 * RATE); at++) {
      assert.equal(left[at], sawAt(at + shift), `at ${at / RATE}`);
    }
  }
});

test("a loud take doesn't pop where it is cut, whatever its effects", async () => {
  const tone = "aevalsrc=0.5*sin(2*PI*440*t):s=48000:d=8";
  const take = await media.make("loud.wav", "-f", "lavfi", "-i", tone);
  const more = { audioFx: { eqPreset: "voice", compressor: "voice" } } as const;
  // The one at 3 s reads 3.75 s to 5 s and the one at 4 s reads 5 s to 6.25 s, so the second goes
  // on where the first ended.
  const sped = (start: number) => ({
    ...piece(start, 1.25 * start, 1.25, more),
    timelineEnd: start + 1,
  });
  const short = 0.0855; // a little more than is read at a time
  const many = Array.from({ length: 90 }, (_, at) => at * short).map((from) =>
    piece(5 + from, 0.1 + from, short, more),
  );
  const segs = [piece(1, 1, 1, more), piece(2, 2, 1, more), sped(3), sped(4), ...many];
  const { left } = await mixed({ totalSec: 13, sources: { take }, segs });
  // 20 ms hold more than eight waves of 440 Hz, so the window has a full crest wherever it starts.
  const peakAt = (sec: number) =>
    left.subarray(sec * RATE, (sec + 0.02) * RATE).reduce((most, one) => Math.max(most, one), 0);
  // Half a second into the first piece the compressor has found its level. One that began anew at
  // a cut would let the first moment through louder than this.
  const settled = peakAt(1.5);
  for (const { timelineStart: cut } of segs) {
    assert.ok(peakAt(cut) < 1.2 * settled, `${peakAt(cut)} at ${cut}, then ${settled}`);
  }
});

test("a mix reaches its loudness and stays below its ceiling", async () => {
  const music = ["-f", "lavfi", "-i", "anoisesrc=d=12:c=brown:a=0.9:seed=2", "-ac", "2"];
  const source = await media.make("music.m4a", ...music, "-ar", "44100");
  const words = [{ start: 1, end: 1.5, audio: "mute" }];
  const { out, samples } = await mixed({
    totalSec: 11.7,
    sources: { take: speech },
    segs: [
      piece(0, 0, 3, { audioFx: { eqPreset: "voice", compressor: "voice" } }),
      { ...piece(4, 0.5, 3), timelineEnd: 6 },
    ],
    clips: [
      { clip: { id: "a", speed: 1.25, volumeDb: -9, fadeInSec: 1 }, source, masks: words },
      { clip: { id: "b", startSec: 7, speed: 0.8, preservePitch: false, volumeDb: 6 }, source },
    ],
    loudness: { targetLufs: -14, gainDb: 0 },
  });
  const raw = ["-f", "f32le", "-ar", "48000", "-ac", "2", "-i", out];
  const log = spawnSync("ffmpeg", [...raw, "-af", "ebur128", "-f", "null", "-"]).stderr;
  // Only the summary at the end of the log has a threshold right after the loudness; the running
  // lines don't. If nothing matches, the number is NaN and the next check fails.
  const lufs = Number(/I:\s+(-[\d.]+) LUFS\s+Threshold/.exec(`${log}`)?.[1]);
  assert.ok(Math.abs(lufs + 14) <= 0.3, `${lufs} LUFS`);
  const peak = samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
  // The limiter cuts at a 64-bit ceiling but stores 32-bit samples, which may round to just above
  // it. So the ceiling is rounded the same way before they are compared.
  assert.ok(peak <= Math.fround(10 ** (-1.5 / 20)), `${peak}`);
});

test("a beeped word holds nothing but its tone, also where two people speak at once", async () => {
  // Out of order on purpose, and the one without audio lies over the beep: it must neither hide
  // the beep nor silence anything. The clip starts at 0.25 s, so the beep from 1 s to 1.5 s is
  // heard from 1.25 s to 1.75 s.
  const masks = [
    { start: 1.8, end: 1.9, audio: "mute" },
    { start: 0.9, end: 1.7 },
    { start: 1, end: 1.5, audio: "beep" },
  ];
  const clip = { id: "a", startSec: 0.25, volumeDb: 0 };
  const { left } = await mixed({ totalSec: 3, clips: [{ clip, source: saw, masks }] });
  for (let at = 1.26 * RATE; at < 1.74 * RATE; at++) {
    const tone = 0.22 * Math.sin((2 * Math.PI * 1000 * at) / RATE);
    assert.ok(Math.abs((left[at] as number) - tone) < 1e-6, `${left[at]} at ${at}`);
  }
  // This and the next frame lie within the range that has no audio, 50 ms away from the beep,
  // where the voice must be untouched. The third lies within the muted word, at 1.85 s of the
  // source.
  assert.equal(left[1.2 * RATE], sawAt(0.95 * RATE));
  assert.equal(left[1.8 * RATE], sawAt(1.55 * RATE));
  assert.equal(left[2.1 * RATE], 0);
});

test("music that is turned down under a voice, and up again, doesn't click", async () => {
  const song = "aevalsrc=0.5*cos(2*PI*100*t):s=48000:d=3"; // loudest at the cuts
  const source = await media.make("song.wav", "-f", "lavfi", "-i", song, "-c:a", "pcm_f32le");
  // The same levels told twice, as clips take decibels and pieces a factor: -20 dB is 0.1.
  const levels: [volumeDb: number, gain: number][] = [
    [0, 1],
    [-20, 0.1],
    [0, 1],
  ];
  const segs = levels.map(([, gain], at) => piece(at, at, 1, { gain }));
  const clips = levels.map(([volumeDb], at) => {
    const clip = { id: `${at}`, role: "music", startSec: at, inSec: at, outSec: at + 1, volumeDb };
    return { clip, source };
  });
  for (const plan of [{ segs, sources: { take: source } }, { clips }]) {
    const { left } = await mixed({ totalSec: 3, ...plan });
    const steps = left.subarray(1).map((sample, at) => Math.abs(sample - (left[at] as number)));
    const highest = steps.reduce((most, step) => Math.max(most, step));
    // The tone itself moves by up to 0.5 · 2π · 100 / 48000, about 0.0065, from frame to frame. A
    // bare change from 1 to 0.1 at its crest would be a step of 0.45.
    assert.ok(highest < 0.01, `a step of ${highest}`);
    // These moments are whole waves of 100 Hz, so each sample is a crest and shows the level
    // itself: 0.5 or 0.05. 50 ms after a cut the new level must be reached.
    const heard = [0.99, 1.05, 1.99, 2.05].map((sec) => left[Math.round(sec * RATE)] as number);
    assert.deepEqual(
      heard.map((sample) => Math.round(100 * sample)),
      [50, 5, 5, 50],
    );
  }
});

test("music that goes on after a fade, or fades in anew, is no louder than told", async () => {
  const cutSec = 31 / 30;
  const clip = { id: "a", role: "music", volumeDb: -6 };
  const next = { ...clip, id: "b", startSec: cutSec, inSec: cutSec, outSec: 2 };
  const former = { ...clip, outSec: cutSec };
  for (const [one, two] of [
    [former, { ...next, fadeInSec: 0.5 }],
    [
      { ...former, fadeOutSec: 0.5 },
      { ...next, volumeDb: -20 },
    ],
  ]) {
    const clips = [one, two].map((own) => ({ clip: own as typeof clip, source: saw }));
    const { left } = await mixed({ totalSec: 2, clips });
    const after = left.subarray(Math.ceil(cutSec * RATE), (cutSec + 0.04) * RATE);
    // The saw reaches 0.5, so at -20 dB it stays within 0.05. Had the second clip begun at the
    // first one's level before its fade, or the first clip's lost level been made up for, it would
    // be louder.
    assert.ok(after.every((sample) => Math.abs(sample) < 0.06));
  }
});

test("a silenced word of a talk doesn't click where the voice goes on", async () => {
  const voice = "aevalsrc=0.5*cos(2*PI*100*t):s=48000:d=3"; // loudest where the word begins and ends
  const take = await media.make("voice.wav", "-f", "lavfi", "-i", voice, "-c:a", "pcm_f32le");
  const fade = { lenSec: 2, headSpliced: false, tailSpliced: false };
  const ranges = [{ start: 1, end: 1.5, audio: "mute" }];
  // The piece starts at 0.5 s of its source, so the word from 1 s to 1.5 s lies at 0.5 s to 1 s of
  // the mix.
  const envelope = { fade, masks: { ranges, srcStart: 0.5, srcEnd: 2.5, timelineLen: 2 } };
  const segs = [piece(0, 0.5, 2, { envelope })];
  const { left } = await mixed({ totalSec: 2, sources: { take }, segs });
  assert.ok(left.subarray(0.5 * RATE, RATE).every((sample) => sample === 0));
  const steps = left.subarray(1).map((sample, at) => Math.abs(sample - (left[at] as number)));
  const highest = steps.reduce((most, step) => Math.max(most, step));
  assert.ok(highest < 0.01, `a step of ${highest}`);
  // 10 ms before the word, on a crest: whatever softens the edge must be shorter than that.
  assert.ok(Math.abs((left[0.49 * RATE] as number) - 0.5) < 1e-3, "the word before it is whole");
});

test("samples that are no numbers are silent, and no encoder stumbles over them", async () => {
  const broken = "aevalsrc=if(eq(mod(n\\,1000)\\,7)\\,0/0\\,0.25):s=48000:d=1";
  const source = await media.make("broken.wav", "-f", "lavfi", "-i", broken, "-c:a", "pcm_f32le");
  const clips = [{ clip: { id: "a", volumeDb: 0 }, source }];
  for (const loudness of [undefined, { targetLufs: -16, gainDb: 0 }]) {
    const { left, samples } = await mixed({ clips, ...(loudness && { loudness }) });
    // The limiter alone wouldn't stop them, as Math.min and Math.max give NaN for NaN. Frame 24007
    // is one of those samples, and its neighbour must still be heard.
    assert.ok(samples.every(Number.isFinite));
    assert.equal(left[24_007], 0);
    assert.ok((left[24_006] as number) > 0.05);
  }
});

test("a film whose sound begins late ends with its last word", async () => {
  const video = ["-f", "lavfi", "-i", "color=s=32x32:d=4", "-itsoffset", "1.2", "-i", saw];
  const film = await media.make("late.mkv", ...[...video, "-t", "3.2", "-c:a", "pcm_f32le"]);
  const { left } = await mixed({
    totalSec: 5,
    clips: [{ clip: { id: "a", volumeDb: 0, startSec: 1 }, source: film }],
  });
  const isHeard = (sample: number) => sample !== 0;
  // The sound lies from 1.2 s to 3.2 s in the film, and the clip starts at 1 s. Its beginning may
  // be off by 1 ms, its end by 10 ms.
  assert.ok(Math.abs(left.findIndex(isHeard) - 2.2 * RATE) <= 48);
  assert.ok(Math.abs(left.findLastIndex(isHeard) - 4.2 * RATE) <= 480);
});

/**
 * A burst of 0.1 s at each whole second shows where a moment of the source has landed.
 */
const ticks = "aevalsrc=0.5*sin(6000*t)*lt(mod(t\\,1)\\,0.1):s=48000:d=6";
const oddFilms: [what: string, name: string, making: string[], heardSec: number[]][] = [
  ["can't be sought to its beginning", "old.avi", ["-c:a", "libmp3lame"], [0, 1, 2, 3, 4, 5]],
  [
    "pauses",
    "pause.mkv",
    ["-af", "aselect=not(between(t\\,1.5\\,3.5))", "-c:a", "pcm_s16le"],
    [0, 1, 4, 5],
  ],
  ["begins late in a stream", "late.ts", ["-af", "asetpts=PTS+1/TB"], [1, 2, 3, 4, 5]],
  ["begins long before", "early.mp4", ["-vf", "setpts=PTS+4/TB"], [0, 1, 2, 3, 4, 5]],
];
for (const [what, name, making, heardSec] of oddFilms) {
  test(`a film's sound that ${what} stays in step with its picture`, async () => {
    const picture = ["-f", "lavfi", "-i", "testsrc=s=64x64:r=25:d=6", "-c:v", "libx264"];
    const film = await media.make(name, "-f", "lavfi", "-i", ticks, ...picture, ...making);
    for (const start of [0, 1.5]) {
      const segs = [piece(start, start, 6 - start)];
      const { left } = await mixed({ totalSec: 6, sources: { take: film }, segs });
      // A tick begins where a loud sample has 0.1 s of quiet before it. Later crests of the same
      // burst have a loud one shortly before them and don't count.
      const isTick = (at: number) =>
        Math.abs(left[at] as number) > 0.2 &&
        left.subarray(Math.max(0, at - 4800), at).every((sample) => Math.abs(sample) <= 0.2);
      const begins = [...left.keys()].filter(isTick).map((at) => at / RATE);
      assert.deepEqual(
        begins.map(Math.floor),
        heardSec.filter((sec) => sec >= start),
      );
      assert.ok(
        begins.every((sec) => sec % 1 < 0.03),
        `${begins}`,
      );
    }
  });
}

test("clips at other speeds last as long, and keep their pitch unless told otherwise", async () => {
  // Tiles that are stretched each for itself have this tone run against itself where they meet.
  const tone = await media.make("tone.wav", "-f", "lavfi", "-i", "sine=f=501:r=48000:d=40");
  const clip = { id: "a", speed: 2, volumeDb: 0 };
  const { left } = await mixed({
    totalSec: 41,
    clips: [
      { clip, source: tone },
      { clip: { ...clip, id: "b", startSec: 20.5, preservePitch: false }, source: tone },
    ],
  });
  const pitch = (from: number, to: number) => {
    const part = left.subarray(from * RATE, to * RATE);
    // Counts how often the wave rises through zero, which is once a wave, and gives it per second.
    // Silence gives 0.
    return part.filter((s, at) => s >= 0 && (part[at - 1] ?? 0) < 0).length / (to - from);
  };
  assert.deepEqual([pitch(1, 19), pitch(21, 40)].map(Math.round), [501, 1002]);
  assert.deepEqual([pitch(20.1, 20.4), pitch(40.6, 41)], [0, 0]);
  for (let at = 0.1 * RATE; at < 19.9 * RATE; at += 480) {
    const peak = left.subarray(at, at + 480).reduce((max, sample) => Math.max(max, sample), 0);
    assert.ok(peak > 0.09 && peak < 0.16, `${peak} at ${at}`); // no hole where tiles meet
  }
});

test("a take keeps its treble at another speed, wherever it begins", async () => {
  const tone = await media.make("high.wav", "-f", "lavfi", "-i", "sine=f=12000:r=48000:d=4");
  const powers: number[] = [];
  // 1.00001 s is frame 48000.48, between two frames. Plain averaging of neighbours there would
  // leave a tone of 12 kHz about half its power.
  for (const srcStart of [1, 1.00001]) {
    const seg = { ...piece(0, srcStart, 2), timelineEnd: 1.6 };
    const { left } = await mixed({ totalSec: 1.6, sources: { take: tone }, segs: [seg] });
    powers.push(left.reduce((sum, sample) => sum + sample ** 2, 0));
  }
  const [whole, between] = powers as [number, number];
  assert.ok(between > 0.95 * whole, `${between} of ${whole}`);
});

test("a take at another speed has no hole where it begins or is cut, nor a click where it goes on", async () => {
  const tone = await media.make("take.wav", "-f", "lavfi", "-i", "sine=f=500:r=48000:d=4");
  // With nothing left out the pieces go on in each other and can be stretched as one. With 0.2 s
  // left out, one ends at 1 s of the source and the next begins at 1.2 s, so each is stretched by
  // itself and must still start without a hole.
  for (const leftOutSec of [0, 0.2]) {
    const segs = [0, 1, 2].map((at) => {
      const own = piece(at * 0.8, at * (1 + leftOutSec), 1);
      return { ...own, timelineEnd: at * 0.8 + 0.8 };
    });
    const { left } = await mixed({ totalSec: 2.4, sources: { take: tone }, segs });
    for (let at = 0; at < 2.39 * RATE; at += 240) {
      const peak = left.subarray(at, at + 240).reduce((max, sample) => Math.max(max, sample), 0);
      assert.ok(peak > 0.09 && peak < 0.16, `${peak} at ${at / RATE}`);
    }
    const whole = left.subarray(0, 2.39 * RATE);
    const isStep = (sample: number, at: number) =>
      Math.abs(sample - (whole[at - 1] ?? sample)) > 0.012;
    if (leftOutSec === 0) assert.equal(whole.findIndex(isStep), -1);
  }
});

test("a faster take doesn't click after a short piece, though its times are rounded", async () => {
  const tone = await media.make("fast.wav", "-f", "lavfi", "-i", "sine=f=500:r=48000:d=4");
  const edges = [0, 3, 40, 42, 72].map((frame) => frame / 30);
  // Source times are 1.25 times the timeline's, rounded to thousandths. The piece from frame 40 to
  // 42 reads 1.667 s to 1.75 s in 0.0667 s, which looks like a speed of 1.245. Times that short
  // length the difference is about 0.0004 s, below ROUNDED, so it still counts as the same speed.
  const inSource = (sec: number) => Math.round(sec * 1250) / 1000;
  const segs = edges.slice(1).map((end, at) => {
    const start = edges[at] as number;
    return { ...piece(start, inSource(start), 0), srcEnd: inSource(end), timelineEnd: end };
  });
  const { left } = await mixed({ totalSec: 2.4, sources: { take: tone }, segs });
  const isStep = (sample: number, at: number) =>
    Math.abs(sample - (left[at - 1] ?? sample)) > 0.012;
  assert.equal(left.subarray(0, 2.39 * RATE).findIndex(isStep), -1);
});

test("a stopped mix leaves no program and no file of its own", async () => {
  const hour = await media.make("hour.wav", "-stream_loop", "59", "-i", saw, "-c", "copy");
  const folder = dirname(hour);
  const programs = () => programsFor(hour).filter((command) => command.startsWith("ffmpeg"));
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", stretch: null };
  const here = mixExport.bind(null, tools);
  // Once as it is mixed, by a worker that has an hour to go when it is told to stop. And once as it is
  // made louder, which is soon done: there the stop comes between two steps.
  for (const [totalSec, stopAt, mix] of [
    [3600, 0.001, lane.mixExport.bind(lane)],
    [60, 0.6, here],
  ] as const) {
    const stop = new AbortController();
    const plan: MixPlan = {
      totalSec,
      segs: [],
      sources: {},
      clips: [{ clip: { id: "a" }, source: hour }],
      tones: [],
      loudness: { targetLufs: -16, gainDb: 0 },
    };
    // The stop comes from within the progress call, so it hits the mix at a known stage and not
    // after some time.
    const tell = (fraction: number) => {
      if (fraction >= stopAt) stop.abort();
    };
    const out = media.path("stopped.f32");
    await assert.rejects(mix(plan, { [hour]: hour }, out, tell, stop.signal));
    // Programs and files may need a moment to go after the promise is rejected, so both are waited
    // for.
    await until(() => programs().length === 0);
    await until(() => !readdirSync(folder).some((name) => name.includes(".raw.")));
  }
});

test("a mix that fills the disk says what to do", async (t) => {
  await using disk = await smallDisk(1024);
  if (!disk) return t.skip("no small disk can be mounted here");
  const plan = { totalSec: 10, segs: [], sources: {}, clips: [], tones: [] };
  for (const loudness of [undefined, { targetLufs: -16, gainDb: 0 }]) {
    const asked = lane.mixExport({ ...plan, loudness }, {}, join(disk.path, "full.f32"));
    await assert.rejects(asked, { message: "the disk is full: free some space, then try again" });
    await rm(join(disk.path, "full.f32"), { force: true });
    // With the unfinished mix removed nothing may be left, or a file in between would keep the
    // disk full.
    assert.deepEqual(readdirSync(disk.path), []);
  }
});

test("a take whose disk is pulled out isn't silent from there on", async () => {
  const take = await media.make("away.wav", "-f", "lavfi", "-i", "anullsrc=r=48000:d=60");
  const plan = { totalSec: 60, segs: [piece(0, 0, 60)], sources: { take }, clips: [], tones: [] };
  // Removing alone would not do: a program that has the file open could read it to its end. It may
  // be called more than once, so a file that is already gone is no error.
  const pullOut = async () => {
    await truncate(take, 5_000_000).catch(() => {});
    await rm(take, { force: true });
  };
  const asked = lane.mixExport(plan, { [take]: take }, media.path("silent.f32"), pullOut);
  await assert.rejects(asked, /away\.wav went away/);
});

test("no film has one half of its sound from a take and one from what took its place", async () => {
  const take = await media.make("replaced.wav", "-f", "lavfi", "-i", "sine=d=60");
  const other = await media.make("other.wav", "-f", "lavfi", "-i", "sine=f=880:d=60");
  // Backwards, each piece is read by itself.
  const segs = [0, 1, 2, 3].map((part) => piece(part * 15, 45 - part * 15, 15));
  const plan = { totalSec: 60, segs, sources: { take }, clips: [], tones: [] };
  // Only the first call finds the other file and moves it into place; later ones do nothing.
  const replace = () => existsSync(other) && renameSync(other, take);
  const mixing = lane.mixExport(plan, { [take]: take }, media.path("half.f32"), replace);
  await assert.rejects(mixing, { message: "replaced.wav changed while it was read: try again" });
});

test("a take that was cut off is mixed as far as it goes, and no silence in place of its rest", async () => {
  // faststart puts the index at the front, so the halved file still opens and claims its 20 s.
  const take = await media.make(
    "cut.m4a",
    "-f",
    "lavfi",
    "-i",
    "sine=d=20",
    "-movflags",
    "+faststart",
  );
  await truncate(take, Math.round((await stat(take)).size / 2));
  const sources = { take };
  // These seconds lie in the half that is left, so the damage further on must not matter.
  await mixed({ totalSec: 5, sources, segs: [piece(0, 2, 5)] });
  const whole = mixed({ totalSec: 20, sources, segs: [piece(0, 0, 20)] });
  await assert.rejects(whole, /cut\.m4a was cut off/);
});

test("what can't be mixed says why", async () => {
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  const clip = { clip: { id: "tune" }, source: "gone" };
  const plan = { totalSec: 1, segs: [], sources: {}, clips: [], tones: [] };
  const out = media.path("refused.f32");
  for (const [parts, message] of [
    [{ sources: { take: "gone" } }, "no file for the sound of take"],
    [{ clips: [clip] }, "no file for the audio clip tune"],
    [{ sources: { take: mute } }, "no sound to read for take"],
  ] as const) {
    const asked = lane.mixExport({ ...plan, ...parts } as MixPlan, { [mute]: mute }, out);
    await assert.rejects(asked, { message });
  }
  // A clip without sound is mixed as silence, while a take without sound is refused above.
  const { left } = await mixed({ clips: [{ clip: { id: "a" }, source: mute }] });
  assert.ok(left.every((sample) => sample === 0));
  const stretch = installStretchProgram(dirname(out), "fail");
  await using other = startLane({ stretch });
  // Only a changed speed calls for the stretch program, whose failure has to reach the caller with
  // its reason.
  const fast = { clip: { id: "a", speed: 2 }, source: saw };
  const asked = other.mixExport({ ...plan, clips: [fast] }, { [saw]: saw }, out);
  await assert.rejects(asked, /^Error: the stretch did not finish \(3\): no sound can be made/);
});
