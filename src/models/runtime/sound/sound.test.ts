/*
 * Runs real ffmpeg and ffprobe on small media files made for each case, and checks what is read
 * from them sample by sample or by the time at which something is heard. Most cases go one way:
 * make a file with a known quirk, probe it or build arguments for it, decode it to floats, and
 * compare places in seconds. Position divided by sample rate is the time, so a gap left out or
 * silence added shows as a shift. All tests share one media folder, so their file names must
 * differ.
 */
import assert from "node:assert/strict";
import { appendFile, readFile, rm, truncate, writeFile } from "node:fs/promises";
import { after, before, test } from "node:test";
import { countingFilm, mediaFolder } from "../../../../tests/made-media.ts";
import { run } from "../../../platform/run.ts";
import { monoInPlace } from "./mono-sound.ts";
import { durationInPlace, probeSound, readSound, readSoundInPlace } from "./sound.ts";
import { soundRangeArgs } from "./sound-range.ts";

let media: Awaited<ReturnType<typeof mediaFolder>>;

// Test bodies may use `media`, but code at the top level may not: it is still unset while the
// tests are being declared.
before(async () => {
  media = await mediaFolder();
});
after(() => media[Symbol.asyncDispose]());

/** Collects the samples of each channel. */
async function samples(read: (take: (block: Float32Array[]) => void) => Promise<number>) {
  // Channels get their list when their first block comes. Samples are pushed one at a time, as
  // spreading a large block into one call could exceed the engine's limit on arguments.
  const channels: number[][] = [];
  const count = await read((block) => {
    block.forEach((plane, channel) => {
      channels[channel] ??= [];
      for (const sample of plane) channels[channel].push(sample);
    });
  });
  // The number that the reader returns counts samples per channel, not those of all channels
  // together.
  assert.deepEqual(
    channels.map(({ length }) => length),
    channels.map(() => count),
  );
  return channels;
}

test("every sample of each channel arrives at its place", async () => {
  // The value tells the place within each 1000 samples, and right is left negated. A lost sample
  // or swapped channels can't go unnoticed.
  const saw = "aevalsrc=mod(n\\,1000)/1000|-mod(n\\,1000)/1000:s=48000:d=1.5";
  const file = await media.make("saw.wav", "-f", "lavfi", "-i", saw, "-c:a", "pcm_f32le");
  const facts = { sampleRate: 48000, channels: 2, duration: 1.5, start: 0 };
  assert.deepEqual(await probeSound("ffprobe", file), facts);
  const [left = [], right = []] = await samples((take) => readSound("ffmpeg", file, 2, take));
  assert.equal(left.length, 72_000);
  assert.ok(left.every((sample, at) => Math.abs(sample - (at % 1000) / 1000) < 1e-6));
  assert.ok(right.every((sample, at) => Math.abs(sample + (left[at] ?? 0)) < 1e-6));
  // Left and right cancel out in one channel, so 1.5 s at 8000 Hz must be 12,000 samples of
  // silence.
  const [mono] = await samples((take) => readSound("ffmpeg", file, 1, take, 8000));
  assert.ok(mono?.length === 12_000 && mono.every((sample) => Math.abs(sample) < 1e-6));
});

test("sound that comes in odd pieces is whole", async () => {
  const sound = Float32Array.from({ length: 20_000 }, (_, at) => at);
  await writeFile(media.path("odd.f32"), new Uint8Array(sound.buffer));
  const file = `"${media.path("odd.f32")}"`;
  // The cuts fall after 13 and 30,013 bytes, each one byte into a 4-byte float. The reader must
  // carry the odd bytes over to the next piece.
  const pieces = [
    `head -c 13 ${file}`,
    `tail -c +14 ${file} | head -c 30000`,
    `tail -c +30014 ${file}`,
  ];
  // This stands in for ffmpeg and ignores its arguments. The pauses let the pieces arrive apart
  // instead of being joined in the pipe.
  const script = `#!/bin/sh\n${pieces.join("\nsleep 0.1\n")}`;
  await writeFile(media.path("decoder"), script, { mode: 0o755 });
  const [left, right] = await samples((take) => readSound(media.path("decoder"), "", 2, take));
  assert.deepEqual([left?.length, right?.length], [10_000, 10_000]);
  assert.ok(left?.every((sample, at) => sample === 2 * at));
  assert.ok(right?.every((sample, at) => sample === 2 * at + 1));
});

test("music from an Ogg file keeps its time, though that is told roughly", async () => {
  // Its beats make the encoder change the length of its blocks.
  const beats = "aevalsrc='0.4*sin(2*PI*220*t)+random(0)*exp(-40*mod(t,0.25))':s=44100:d=20";
  const file = await media.make("beats.ogg", "-f", "lavfi", "-i", beats, "-c:a", "libvorbis");
  // Decoded without any filter, this is the measure. Samples must be exactly equal, so even a
  // slight correction of the timing would fail.
  const plain = await media.make("beats.f32", "-i", file, "-f", "f32le");
  const wanted = new Float32Array(new Uint8Array(await readFile(plain)).buffer);
  const [heard = []] = await samples((take) => readSound("ffmpeg", file, 1, take));
  assert.equal(
    heard.findIndex((sample, at) => sample !== wanted[at]),
    -1,
  );
});

test("what follows a pause in a film's sound lies where it is heard", async () => {
  // Frames from 1.5 to 3.5 s are dropped, and the tone is silent until 4 s. Were the pause closed
  // up, the tone would be heard at about 2 s and some 16,000 samples would be missing.
  const tone = "sine=r=8000:d=5,volume=0:enable='lt(t,4)',aselect='not(between(t,1.5,3.5))'";
  const file = await media.make("pause.mkv", "-f", "lavfi", "-i", tone, "-c:a", "pcm_s16le");
  const [sound = []] = await samples((take) => readSound("ffmpeg", file, 1, take));
  assert.ok(Math.abs(sound.length - 40_000) < 800, `${sound.length}`);
  const heardAt = sound.findIndex((sample) => sample !== 0) / 8000;
  assert.ok(Math.abs(heardAt - 4) < 0.1, `${heardAt}`);
});

for (const name of ["late.mp4", "late.mkv", "live.mkv"]) {
  test(`a sound that begins late lies in ${name} where it is heard`, async () => {
    const tone = ["-itsoffset", "1.2", "-f", "lavfi", "-i", "sine=d=2:r=48000"];
    const film = ["-f", "lavfi", "-i", "color=s=32x32:d=3.2", ...tone, "-c:a", "flac"];
    const live = name.startsWith("live") ? ["-live", "1"] : []; // it states no durations
    const file = await media.make(name, ...film, ...live, "-strict", "-2");
    const sound = await probeSound("ffprobe", file);
    assert.ok(sound);
    // The sound's own length is 2 s, but in place it ends at 1.2 + 2 = 3.2 s, as the silence
    // before it counts.
    assert.deepEqual(
      [sound.start, sound.duration, durationInPlace(sound)].map(tenth),
      [1.2, 2, 3.2],
    );
    const [heard = []] = await samples((take) => readSoundInPlace("ffmpeg", file, sound, 1, take));
    assert.equal(tenth(heard.length / 48000), 3.2);
    assert.equal(tenth(heard.findIndex((sample) => sample !== 0) / 48000), 1.2);
  });
}

test("a recording whose sound begins after its picture, and pauses for long, keeps in step", async () => {
  const tone = ["-itsoffset", "4", "-f", "lavfi", "-i", "sine=d=20:r=48000"];
  // An AAC packet holds 1024 samples, so packet 95 begins at 95 × 1024 / 48,000 ≈ 2 s and packet
  // 700 at about 15 s. With the offset of 4 s, the tone is heard from 4 to 6 s and again from 19
  // s.
  const pause = ["-c:a", "aac", "-bsf:a", "noise=drop='between(n,95,700)'"]; // from 2 s on, for 13 s
  const picture = ["-f", "lavfi", "-i", "color=s=32x32:d=24"];
  const file = await media.make("late.ts", ...picture, ...tone, ...pause);
  const sound = await probeSound("ffprobe", file);
  assert.ok(sound);
  assert.deepEqual([sound.sampleRate, sound.channels, tenth(sound.start)], [48000, 1, 4]);
  const [all = []] = await samples((take) => readSoundInPlace("ffmpeg", file, sound, 1, take));
  const args = await soundRangeArgs(file, 2, 22, 1, 48000);
  const span = await run("ffmpeg", args, AbortSignal.timeout(60_000));
  const part = Array.from(new Float32Array(new Uint8Array(span).buffer));
  const isHeard = (sample: number) => Math.abs(sample) > 0.05;
  const heardAt = [all, part].map((heard, at) => {
    // The second reading begins 2 s into the film, so that is added back to its places. Looking
    // again only after 12 s skips the first stretch of tone.
    const from = at * 2;
    const again = heard.findIndex((sample, place) => place / 48000 > 12 - from && isHeard(sample));
    return [heard.findIndex(isHeard), again].map((place) => Math.round(from + place / 48000));
  });
  assert.deepEqual(heardAt, [
    [4, 19],
    [4, 19],
  ]);
});

for (const pace of [1.0008, 0.9992]) {
  test(`a recording timed by a clock of ${pace} times the microphone's keeps in step without a gap`, async () => {
    const tone = ["-f", "lavfi", "-i", "aevalsrc=0.5*sin(44*t):s=8000:d=250"];
    // Only the timestamps are stretched, not the samples. A pace of 1.0008 drifts by 0.8 ms a
    // second, within the 1 ms a second that the filter may correct softly, and adds up to 0.2 s by
    // the end.
    const clock = ["-c:a", "flac", "-bsf:a", `setts=ts=TS*${pace}`];
    const file = await media.make(`clock-${pace}.mkv`, ...tone, ...clock);
    // More is asked for than there is, so that the length found is the sound's own and not that of
    // the span.
    const args = await soundRangeArgs(file, 0, 260, 1, 8000);
    const span = await run("ffmpeg", args, AbortSignal.timeout(60_000));
    const heard = new Float32Array(new Uint8Array(span).buffer);
    assert.ok(Math.abs(heard.length / 8000 - 250 * pace) < 0.03, `${heard.length / 8000} s`);
    // The tone changes by at most 0.5 × 44 / 8000 ≈ 0.003 from one sample to the next. A larger
    // step than 0.01 means that something was cut out or filled in.
    const jump = heard.findIndex((sample, at) => Math.abs(sample - (heard[at - 1] ?? 0)) > 0.01);
    assert.equal(jump, -1);
  });
}

for (const kind of ["mp3", "mts"]) {
  test(`a recording (${kind}) goes on in step where its sound turns from mono to stereo`, async () => {
    // Each part is silent for its first second and sounds in its second. Joined, they must be
    // heard from 1 to 2 s and from 3 to 4 s.
    const tone = ["-f", "lavfi", "-i", "sine=d=2,volume='gte(t,1)':eval=frame"];
    const how = kind === "mts" ? ["-c:a", "ac3", "-f", "mpegts"] : [];
    const file = await media.make(`mono.${kind}`, ...tone, "-ac", "1", ...how);
    const later = ["-ac", "2", ...how, "-output_ts_offset", "2"];
    await appendFile(file, await readFile(await media.make(`stereo.${kind}`, ...tone, ...later)));
    const args = await soundRangeArgs(file, 0, 4, 1, 48000);
    const span = await run("ffmpeg", args, AbortSignal.timeout(60_000));
    const heard = new Float32Array(new Uint8Array(span).buffer);
    assert.equal(Math.round(heard.length / 48_000), 4);
    // Looks at 10 ms in the middle of each second, well away from the changes.
    const isHeard = [0.5, 1.5, 2.5, 3.5].map((sec) =>
      heard.subarray(sec * 48_000, sec * 48_000 + 480).some((sample) => Math.abs(sample) > 0.05),
    );
    assert.deepEqual(isHeard, [false, true, false, true]);
  });
}

for (const name of ["part.mp4", "part.webm"]) {
  test(`a later part of a recording is heard in ${name} when pages play it`, async () => {
    const tone = ["-f", "lavfi", "-i", "sine=d=14:r=48000,volume='gte(t,12)':eval=frame"];
    const coder = name.endsWith("mp4") ? ["-c:a", "alac"] : ["-c:a", "libvorbis"];
    // The timestamps begin at 3 s and the tone sounds 12 s into the file, so it is heard at 15 s
    // in the page's time.
    const file = await media.make(name, ...tone, ...coder, "-output_ts_offset", "3");
    const sound = await probeSound("ffprobe", file);
    assert.ok(sound);
    assert.deepEqual([sound.start, durationInPlace(sound)].map(tenth), [3, 17]);
    const [all = []] = await samples((take) => readSoundInPlace("ffmpeg", file, sound, 1, take));
    const heardAt = (sound: ArrayLike<number>) =>
      tenth(Array.from(sound).findIndex((sample) => Math.abs(sample) > 0.05) / 48000);
    assert.equal(heardAt(all), 15);
    // One start lies below `FIRST_SEEK_SEC` and one above it, so both ways are tried: reading from
    // the file's beginning and seeking.
    for (const from of [2, 13]) {
      const args = await soundRangeArgs(file, from, 17 - from, 1, 48000);
      const span = await run("ffmpeg", args, AbortSignal.timeout(60_000));
      assert.equal(from + heardAt(new Float32Array(new Uint8Array(span).buffer)), 15);
    }
  });
}

// By ffmpeg's usual layouts, the third of three channels and the fourth of six are the one for
// deep sounds. Ten are more than `MOST_CHANNELS`, so there only the first two are kept.
for (const [microphones, heardBy] of [
  [3, 3],
  [6, 4],
  [10, 1],
] as const) {
  test(`a speaker whom only microphone ${heardBy} of ${microphones} hears isn't left out`, async () => {
    const heard = Array.from({ length: microphones }, (_, at) => (at + 1 === heardBy ? 0.5 : 0));
    const talk = `aevalsrc=${heard.join("|")}:s=8000:d=1`;
    const file = await media.make(`${microphones}.wav`, "-f", "lavfi", "-i", talk);
    const recorded = await readFile(file);
    // A chunk of 8 + 5000 bytes goes in after the 12 bytes of the WAV header, which moves `fmt `
    // back. The channel count must still be found there.
    const notes = Buffer.alloc(5008); // many recorders write them first
    notes.write("iXML");
    notes.writeUInt32LE(5000, 4);
    await writeFile(file, Buffer.concat([recorded.subarray(0, 12), notes, recorded.subarray(12)]));
    const { input, mono } = await monoInPlace("ffmpeg", file, 0, 1);
    const spoken = ["-v", "error", ...input, ...mono, "-f", "f32le", "pipe:1"];
    for (const args of [spoken, await soundRangeArgs(file, 0, 1, 2, 8000)]) {
      const sound = await run("ffmpeg", args, AbortSignal.timeout(10_000));
      // Half of the bytes is the moment at 0.5 s. It falls on a whole float, and on the left one
      // where there are two channels.
      assert.ok(sound.readFloatLE(sound.length / 2) > 0.2, args.join(" "));
    }
    const [left = []] = await samples((take) => readSound("ffmpeg", file, 2, take));
    assert.ok((left[4000] ?? 0) > 0.3);
  });
}

test("a recording without a header lasts as long as it is heard", async () => {
  // Silence takes less room than noise, so the size misleads.
  const noise = "aevalsrc='if(lt(t,4),random(0)/2,0)':s=48000:d=20";
  for (const name of ["memo.aac", "memo.mp3"]) {
    // Without the Xing header, an MP3 file doesn't state how many frames it has.
    const coder = name.endsWith("mp3") ? ["-q:a", "4", "-write_xing", "0"] : [];
    const file = await media.make(name, "-f", "lavfi", "-i", noise, ...coder);
    const { duration = 0 } = (await probeSound("ffprobe", file)) ?? {};
    assert.ok(Math.abs(duration - 20) < 0.1, `${name}: ${duration}`);
  }
});

const tenth = (seconds: number) => Math.round(seconds * 10) / 10;

test("a film without sound, and no film at all", async () => {
  const silent = await media.make("silent.mp4", ...countingFilm(1), "-an");
  assert.equal(await probeSound("ffprobe", silent), null);
  // A missing ffprobe gives `null` as well, so `null` alone doesn't prove that a film is silent.
  assert.equal(await probeSound("no-ffprobe", silent), null);
  const reading = readSound("ffmpeg", silent, 1, () => {});
  // Something must follow the colon: an error without ffmpeg's own reason would fail here.
  await assert.rejects(reading, /^Error: ffmpeg could not read the sound: .*[^\s]/);
});

test("a sound whose disk is pulled out isn't taken for a shorter one", async () => {
  const file = await media.make("away.wav", "-f", "lavfi", "-i", "anullsrc=d=60");
  const facts = await probeSound("ffprobe", file);
  assert.ok(facts);
  const pullOut = async () => {
    // Removing the file isn't enough, since a process that has it open can read on; cutting it
    // short ends that. This runs again with each block, when the file may be gone already, so
    // errors are ignored.
    await truncate(file, 5_000_000).catch(() => {});
    await rm(file, { force: true });
  };
  const reading = readSoundInPlace("ffmpeg", file, facts, 2, pullOut);
  await assert.rejects(reading, /away\.wav went away/);
});

const voices: [where: string, codec: string, peak: number][] = [
  ["stereo|c0=c0|c1=c0", "aac", 0.9],
  ["stereo|c0=c0|c1=c0", "pcm_s16le", 0.9],
  ["5.1|FC=c0", "pcm_s16le", 0.64],
];
for (const [where, codec, peak] of voices) {
  test(`a loud voice is as loud in one channel, from ${where} in ${codec}`, async () => {
    const signal = AbortSignal.timeout(20_000);
    const tone = ["-f", "lavfi", "-i", "aevalsrc=0.9*sin(3000*t):s=48000:d=2"];
    const film = await media.make(
      `${codec}-${peak}.mkv`,
      ...tone,
      "-af",
      `pan=${where}`,
      "-c:a",
      codec,
    );
    const { input, mono } = await monoInPlace("ffmpeg", film, 0.5, 1);
    const args = ["-v", "error", ...input, ...mono, "-f", "f32le", "pipe:1"];
    const heard = new Float32Array(new Uint8Array(await run("ffmpeg", args, signal)).buffer);
    const loudest = heard.reduce((most, sample) => Math.max(most, sample), 0);
    assert.ok(Math.abs(loudest - peak) < 0.03, `${loudest}, not ${peak}`);
  });
}
