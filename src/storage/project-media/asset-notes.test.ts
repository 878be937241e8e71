/*
 * Feeds hand-made transcripts, voice frames and ffprobe reports to the functions that turn them
 * into what a note keeps. Good entries are mixed with broken ones, which must vanish without an
 * error. Results are compared strictly, so a key left as undefined fails too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { factsOf } from "../media/media-facts.ts";
import { soundOf } from "../media/sound-note.ts";
import { transcriptOf } from "./asset-notes.ts";

test("only whole segments and words of a transcript are noted", () => {
  const segments = [
    {
      start: 0.00049,
      end: 1.0005,
      text: "hello",
      speaker: "A",
      words: [{ word: "hello", start: 0, end: 1 }, { text: "x" }],
    },
    { start: 1, text: "no end" },
    { start: 1, end: 2, text: "there", words: [], lang: 3 },
    null,
  ];
  // Times are rounded to thousandths: 0.00049 becomes 0. A word without times, an empty word list
  // and a `lang` that is no string are left out, but their segment stays.
  assert.deepEqual(transcriptOf(segments), [
    {
      start: 0,
      end: 1.001,
      text: "hello",
      speaker: "A",
      words: [{ start: 0, end: 1, text: "hello" }],
    },
    { start: 1, end: 2, text: "there" },
  ]);
});

test("voices close to each other are one speech, and only long gaps are silences", () => {
  const frame = (fromSec: number, toSec: number, voiceProbability = 0.5) => ({
    fromSec,
    toSec,
    voiceProbability,
  });
  // The first two join across 0.04 s despite their order; the gap of 0.22 s parts speeches but is
  // no silence. A probability of 0.49 doesn't interrupt the silence.
  const frames = [
    frame(0.06, 0.08),
    frame(0, 0.02),
    frame(0.3, 0.35),
    frame(0.4, 0.7, 0.49),
    frame(2, 1),
  ];
  assert.deepEqual(soundOf({ durationSec: 1, loudness: null, speech: { frames } }), {
    loudnessLufs: null,
    speech: [
      { from: 0, to: 0.08 },
      { from: 0.3, to: 0.35 },
    ],
    silences: [{ from: 0.35, to: 1 }],
  });
});

/**
 * `yuvj420p` outweighs the range `tv`, a rate of 0/0 gives way to 30000/1001, and rotation in side
 * data goes before the tag.
 */
const streams: [stream: object, facts: object][] = [
  [
    { pix_fmt: "yuvj420p", color_range: "tv", avg_frame_rate: "0/0", r_frame_rate: "30000/1001" },
    { fps: 29.97, pixelFormat: "yuvj420p", colorRange: "full" },
  ],
  [
    {
      codec_name: "vp9",
      width: 64,
      height: 36,
      tags: { ALPHA_MODE: "1", rotate: "90" },
      color_range: "tv",
    },
    { codec: "vp9", width: 64, height: 36, rotation: 90, colorRange: "limited", alpha: true },
  ],
  [{ side_data_list: [{}, { rotation: -90 }], tags: { rotate: "180" } }, { rotation: -90 }],
];
const plain = { codec: "unknown", width: 0, height: 0, fps: null, pixelFormat: null, rotation: 0 };
for (const [stream, facts] of streams) {
  test(`what ffprobe says of a video: ${JSON.stringify(stream)}`, () => {
    const report = {
      streams: [
        { codec_type: "audio", sample_rate: "0" },
        { codec_type: "video", ...stream },
      ],
    };
    assert.deepEqual(factsOf(report, 7), {
      sizeBytes: 7,
      durationSec: null,
      container: null,
      video: { ...plain, ...facts },
      audio: { codec: "unknown", sampleRate: null, channels: null },
    });
  });
}
