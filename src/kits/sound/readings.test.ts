/*
 * Checks how sounds are measured and told. The first tests have ffmpeg build real sounds in a
 * folder of their own and run levels over them, so ffmpeg must be installed. The later ones need
 * no media: they feed a written log to parseCutSound, made-up readings to soundNotes, and frames
 * of known loudness to speechFacts by way of packFrames. Expected times are in the time of the
 * file or film, not counted from the start of the measured stretch.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { mediaFolder } from "../../../tests/made-media.ts";
import { parseCutSound, soundNotes, thinCurve } from "./cut-sound.ts";
import { levels } from "./levels.ts";
import { packFrames, speechFacts } from "./speech-facts.ts";

/** A tone with a pause from 2 to 3 s of its own. */
const tone = ["-f", "lavfi", "-i", "sine=d=20,volume='if(between(t,2,3),0,1)':eval=frame"];
const picture = ["-f", "lavfi", "-i", "color=s=32x32:d=22"];

/**
 * The tone pauses from 2 to 3 s of its own time, so an offset of 1.5 s moves the pause to 3.5–4.5
 * s. The time before a late sound begins counts as quiet too, hence 0–1.5.
 */
const stretches: [what: string, args: string[], from: number, to: number, quiet: number[][]][] = [
  ["a whole sound", tone, 0, 20, [[2, 3]]],
  ["a stretch", tone, 1, 2.8, [[2, 2.8]]],
  ["a cheap microphone", [...tone, "-af", "dcshift=0.01"], 0, 20, [[2, 3]]],
  [
    "a sound that begins late",
    [...picture, "-itsoffset", "1.5", ...tone],
    0,
    10,
    [
      [0, 1.5],
      [3.5, 4.5],
    ],
  ],
  ["the late part of one", [...picture, "-itsoffset", "12", ...tone], 13, 16, [[14, 15]]],
];
for (const [what, args, from, to, quiet] of stretches) {
  test(`the pauses of ${what} are told in the file's own time`, async () => {
    await using media = await mediaFolder();
    const path = await media.make("sound.mkv", ...args, "-c:a", "pcm_s16le");
    const found = await levels("ffmpeg", path, from, to, -50, 0.5);
    assert.equal(found.quiet.length, quiet.length, JSON.stringify(found.quiet));
    for (const [at, span] of quiet.entries()) {
      for (const end of [0, 1] as const) {
        // A missing pause becomes NaN, which fails the comparison below instead of passing as
        // zero.
        const told = found.quiet[at]?.[end] ?? Number.NaN;
        assert.ok(Math.abs(told - (span[end] ?? 0)) < 0.05, JSON.stringify(found.quiet));
      }
    }
    // Without a reading the sum is 19, so null fails here as well.
    assert.ok(Math.abs((found.integratedLufs ?? 0) + 19) < 1, String(found.integratedLufs));
  });
}

test("a dubbed line in mono is told to be as loud as it is in a film", async () => {
  await using media = await mediaFolder();
  const line = await media.make("line.wav", "-f", "lavfi", "-i", "sine=d=5");
  // The same mono line on both sides of a stereo file, as a film would play it.
  const film = await media.make("film.wav", "-i", line, "-af", "pan=stereo|c0=c0|c1=c0");
  const [alone, heard] = await Promise.all(
    [line, film].map((path) => levels("ffmpeg", path, 0, 5, -50, 0.5)),
  );
  assert.equal(alone?.integratedLufs, heard?.integratedLufs);
});

/**
 * A side at a thousandth of the other (-60 dB) counts as silent, while one at a tenth (-20 dB) is
 * still heard. Mono and full silence have no side to name.
 */
const sides: [what: string, pan: string, told: RegExp][] = [
  ["a microphone on the left", "stereo|c0=c0|c1=0.001*c0", /^Only its left side/],
  ["one on the right", "stereo|c1=c0", /^Only its right side/],
  ["music that leans to the left", "stereo|c0=c0|c1=0.1*c0", /^undefined$/],
  ["a voice in mono", "mono|c0=c0", /^undefined$/],
  ["silence", "stereo|c0=0*c0|c1=0*c0", /^undefined$/],
];
for (const [what, pan, told] of sides) {
  test(`an agent hears which side a film would be silent on: ${what}`, async () => {
    await using media = await mediaFolder();
    const path = await media.make("sound.wav", ...tone, "-af", `pan=${pan}`);
    const { sideNote } = await levels("ffmpeg", path, 0, 3, -50, 0.5);
    // String turns a missing note into "undefined", so one pattern per row covers both outcomes.
    assert.match(String(sideNote), told);
  });
}

const frame = (t: string, s: string) =>
  `[Parsed_ebur128_0 @ 0x1] t: ${t}  TARGET:-23 LUFS    M: -20.0 S:${s}     I: -20.0 LUFS`;

// The log starts 10 s into the film. An end without a start is dropped, a start just below zero
// becomes 10, and the pause still open at 3.5 is closed by the last frame at 4.5, giving
// 13.5–14.5. Readings of nan and -70 leave no point in the curve, and without a summary the totals
// stay null.
test("a sound's log is read as far as it goes", () => {
  const log = [
    "silence_end: 0.5 | silence_duration: 0.5",
    "silence_start: -0.01",
    frame("0.999977", " -20.0"),
    frame("1.09998", " -20.04"),
    frame("1.19998", " -20.0"),
    "silence_end: 1.25 | silence_duration: 1.25",
    frame("2.09998", "  nan"),
    frame("3.09998", "-70.0"),
    frame("4.09998", " -31.0"),
    "silence_start: 3.5",
    frame("4.5", " -31.0"),
  ];
  const read = parseCutSound(log.join("\n"), 10);
  assert.deepEqual(read, {
    integratedLufs: null,
    rangeLu: null,
    truePeakDb: null,
    silences: [
      { from: 10, to: 11.25 },
      { from: 13.5, to: 14.5 },
    ],
    shortTerm: [
      [11.1, -20],
      [14.1, -31],
    ],
  });
  const summary = (lufs: string) =>
    `Summary:\n\n  Integrated loudness:\n    I:         ${lufs} LUFS\n    Threshold: -33 LUFS\n
  Loudness range:\n    LRA:         3.5 LU\n\n  True peak:\n    Peak:        -inf dBFS\n`;
  // With two summaries the last one counts, and a peak of -inf gives null.
  const { integratedLufs, rangeLu, truePeakDb } = parseCutSound(summary("-9.0") + summary("-23.5"));
  assert.deepEqual([integratedLufs, rangeLu, truePeakDb], [-23.5, 3.5, null]);
  assert.equal(parseCutSound(summary("-70.0")).integratedLufs, null);
});

test("a cut's sound is told in words", () => {
  // Readings at 1.1, 2.1, 3.1 and 4.1 s: the step from -30 to -21 is the jump of 9 LU told below.
  // Of the two silences only the one of 1.5 s is long enough to be named.
  const shortTerm = [-30, -30, -30, -21].map((lufs, at): [number, number] => [at + 1.1, lufs]);
  const silences = [
    { from: 1, to: 2.5 },
    { from: 5, to: 6 },
  ];
  const sound = { integratedLufs: -20.5, truePeakDb: -0.4, silences, shortTerm };
  assert.deepEqual(soundNotes(sound), [
    "Quiet overall (-20.5 LUFS; about -14 is usual for social video).",
    "Peaks reach -0.4 dBFS: likely to distort after a platform re-encode (keep under -1).",
    "Sudden jump in loudness at 4.1 s (+9 LU against the seconds before).",
    "Long silences: 1–2.5 s.",
  ]);
  assert.deepEqual(thinCurve([1, 2, 3, 4, 5], 2), [1, 3]);
});

/** Frames of 10 ms: how many, how likely a voice, and how loud. */
const heard = (...parts: [count: number, voiceProbability: number, rms: number][]) => {
  const frames = parts.flatMap(([count, voiceProbability, rms]) =>
    Array.from({ length: count }, () => ({ voiceProbability, rms })),
  );
  // Lays the frames end to end: frame 50 runs from 0.5 to 0.51 s.
  return packFrames(
    frames.map((one, at) => ({ ...one, fromSec: at / 100, toSec: (at + 1) / 100 })),
  );
};
type Part = Parameters<typeof heard>[number];
const word: Part = [50, 0.9, 0.1];
const breath: Part = [30, 0.1, 0.001];
/**
 * At 0.4 s this is just too long to be bridged, while the breath of 0.3 s is just short enough.
 */
const hiss: Part = [40, 0.1, 0.001];

test("speech goes on over a breath, and short sounds are none", async () => {
  // The two words and the breath make one span from 0 to 1.3 s. The 0.15 s sound is too short to
  // be speech, and the last part is voiced but, at -60 dB, too quiet.
  const talk = heard(word, breath, word, hiss, [15, 0.9, 0.1], hiss, [50, 0.9, 0.001]);
  const facts = { spans: [[0, 1.3]], speechSec: 1.3, voiceDb: -20, gapsDb: -60 };
  assert.deepEqual(await speechFacts(await talk, 0, 10), facts);
  assert.deepEqual((await speechFacts(await talk, 0.2, 1)).spans, [[0.2, 1]]);
  assert.deepEqual(await speechFacts(await heard(hiss), 0, 10), {
    spans: [],
    speechSec: 0,
    voiceDb: null,
    gapsDb: null,
  });
});
