/*
 * Checks that one tone keeps its loudness and its beginning on each way sound takes: film export,
 * scan, the levels agents read, the mono sound for recognition, and voice cleaning. A table gives
 * recordings in different channel layouts and formats with the levels expected of them, and each
 * row becomes a test. The rows share one media folder and one lane, which are set up before the
 * tests and closed after them.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { after, test } from "node:test";
import { levels } from "../src/kits/sound/levels.ts";
import { mixExport } from "../src/models/host/mix/mix-export.ts";
import { monoInPlace } from "../src/models/runtime/sound/mono-sound.ts";
import { channelsOf } from "../src/models/runtime/sound/sound-channels.ts";
import { startLane } from "./lanes.ts";
import { beginOf, levelAt, soundOf } from "./levels.ts";
import { mediaFolder } from "./made-media.ts";
import { writeDenoiseGraphs } from "./sound-graphs.ts";

const RATE = 48_000;
const LENGTH_SEC = 5;
const BEGIN_SEC = 1.25;
const LATE_SEC = 0.5;
/**
 * The level of a silent channel, in dB.
 */
const NONE = Number.NEGATIVE_INFINITY;

const media = await mediaFolder();
const lane = startLane({ denoiseDir: await writeDenoiseGraphs(media.path("dfn3")) });
after(async () => {
  // The lane is shut down first, as its models lie in the media folder.
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/** A tone of -20 dB. Before it there is a faint one, as no recording is quite silent. */
const toneFrom = (sec: number) => `0.1*sqrt(2)*sin(2*PI*1000*t)*if(gte(t,${sec}),1,0.03)`;
/**
 * A sine with a peak of 0.1*sqrt(2) has an RMS of 0.1, which is -20 dB. The faint part is 0.03 of
 * that, about -50 dB.
 */
const TONE = toneFrom(BEGIN_SEC);
const PICTURE = ["-f", "lavfi", "-i", `color=s=32x32:d=${LENGTH_SEC}`];

/** In dB: the two sides of a film, how loud that is, and the sound as one channel. */
type Heard = [left: number, right: number, lufs: number, mono: number];
/**
 * Loudness adds the power of both sides, so two at -20 give -17.
 */
const BOTH_SIDES: Heard = [-20, -20, -17, -20];
/**
 * With the tone on the left only, the mono mean halves it: -20 becomes -26. A middle channel goes
 * to both sides 3 dB lower, at -23 each, which together are -20 again. The upside-down sides would
 * cancel in a plain mean, yet -20 is expected of them as well.
 */
const recorded: [name: string, channels: string[], how: string[], Heard][] = [
  ["mono.wav", [TONE], ["-ar", "22050", "-c:a", "pcm_u8"], BOTH_SIDES],
  ["stereo.wav", [TONE, TONE], ["-ar", "96000", "-c:a", "pcm_f32le"], BOTH_SIDES],
  ["upside-down.m4a", [TONE, `-${TONE}`], ["-b:a", "256k"], BOTH_SIDES],
  ["left.flac", [TONE, "0"], [], [-20, NONE, -20, -26]],
  ["middle.wav", ["0", "0", TONE, "0", "0", "0"], [], [-23, -23, -20, -23]],
  ["microphones.wav", ["0", "0", TONE], [], [-23, -23, -20, -23]],
  ["late.mp4", [toneFrom(BEGIN_SEC - LATE_SEC)], ["-b:a", "256k"], BOTH_SIDES],
];
for (const [name, channels, how, [left, right, lufs, mono]] of recorded) {
  test(`${name} is as loud, and begins when it does, wherever its sound goes`, async () => {
    // The picture starts at 0 and the sound 0.5 s later. Its tone comes at 0.75 s of its own time,
    // so it is heard at 1.25 s like the others.
    const late = name.startsWith("late") ? [...PICTURE, "-itsoffset", String(LATE_SEC)] : [];
    const sound = `aevalsrc='${channels.join("|")}':s=${RATE}:d=${LENGTH_SEC}`;
    const path = await media.make(name, ...late, "-f", "lavfi", "-i", sound, ...how);
    // Equality is tried first because minus infinity less itself is NaN, which would fail the
    // comparison. A missing value counts as 0 dB, far from any level in the table.
    const near = (what: string, found: number | null | undefined, wanted: number, byDb = 0.3) =>
      assert.ok(found === wanted || Math.abs((found ?? 0) - wanted) < byDb, `${what}: ${found}`);
    const check = (what: string, samples: Float32Array | undefined, wanted: number) => {
      assert.ok(samples);
      near(what, levelAt(samples, RATE, 2, 4), wanted, 0.1);
      // Silence has no beginning to look for.
      if (wanted === NONE) return;
      const begin = beginOf(samples, RATE, 0.02);
      assert.ok(Math.abs(begin - BEGIN_SEC) < 0.002, `${what} begins at ${begin} s`);
    };

    const film = media.path(`${name}.f32`);
    const clip = { id: "c", volumeDb: 0 };
    const plan = { totalSec: LENGTH_SEC, segs: [], sources: {}, tones: [] };
    const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", stretch: null };
    const { signal } = new AbortController();
    const clips = [{ clip, source: "sig" }];
    await mixExport(tools, { ...plan, clips }, { sig: path }, film, () => {}, signal);
    const mixed = channelsOf(new Float32Array((await readFile(film)).buffer), 2);
    check("a film's left", mixed[0], left);
    check("a film's right", mixed[1], right);

    const scan = await lane.scanSound(path, ["level", "loudness"]);
    // A scan measures the file itself, whose one channel a film plays on both sides.
    near("the scan's loudness", scan?.loudness, channels.length === 1 ? lufs - 3 : lufs);
    // The scan's level is that of the single mixed channel, so `left.flac` has to give -26 here,
    // not -20.
    near("the scan's level", scan?.level, mono);
    const told = await levels("ffmpeg", path, 0, LENGTH_SEC, -50, 0.5);
    near("what agents read", told.integratedLufs, lufs);

    const { input, mono: asOne } = await monoInPlace("ffmpeg", path, 0, LENGTH_SEC);
    const plain = ["-ar", String(RATE), "-bitexact"];
    const spoken = await media.make(`${name}-spoken.wav`, ...input, ...asOne, ...plain);
    check("what is recognised or cloned", (await soundOf(spoken))[0], mono);
    const cleaned = media.path(`${name}-cleaned.wav`);
    // Even at strength 0 the sound has to come out as one channel with its level and timing kept.
    await lane.cleanVoice({ path, strength: 0, wet: null, wetOut: null, mixOut: cleaned });
    check("a cleaned voice", (await soundOf(cleaned))[0], mono);
  });
}
