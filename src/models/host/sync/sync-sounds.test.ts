/*
 * Checks how recordings of one event are placed on the clock of the first one. The first two tests
 * make real files with ffmpeg and send them through a lane's syncSound, which answers in the order
 * of the paths. The last one skips files and hands made-up envelopes straight to alignEnvelopes,
 * since an hour of sound would be slow to make. The generators have fixed seeds, so each run sees
 * the same sounds.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { alignEnvelopes } from "./align-envelopes.ts";
import { ENVELOPE_RATE, standardize } from "./onset-envelope.ts";

const RATE = 8000;
const TALK_SEC = 240;

/** Syllables of noise with pauses between them, always the same. */
function talk(seconds: number): Float32Array {
  const samples = new Float32Array(seconds * RATE);
  let state = 7;
  const random = () => {
    // Math.imul keeps the low 32 bits of the product, and the unsigned shift brings the sum back
    // into 0 to 2 ** 32 - 1, so the result stays below 1.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
  // The inner loop has already moved at to the syllable's end, so this step adds just the pause,
  // of 0.05 to 0.45 seconds.
  for (let at = 0; at < samples.length; at += (0.05 + random() * 0.4) * RATE) {
    const end = at + (0.05 + random() * 0.2) * RATE;
    const loudness = 0.1 + random() * 0.4;
    // at is a fraction, hence the floor. A last syllable may run past the end, where a typed array
    // ignores writes.
    for (; at < end; at++) samples[Math.floor(at)] = (random() - 0.5) * loudness;
  }
  return samples;
}

test("recordings of one talk are laid on a common clock", async () => {
  await using media = await mediaFolder();
  const raw = media.path("talk.raw");
  await writeFile(raw, talk(TALK_SEC));
  const input = ["-f", "f32le", "-ar", String(RATE), "-ac", "1", "-i", raw];
  const record = (name: string, filter = "anull") => media.make(name, ...input, "-af", filter);
  const picture = ["-f", "lavfi", "-i", `color=s=32x32:r=1:d=${TALK_SEC}`];
  // The offset holds for the input right after it, the sound, which thus begins 1.2 seconds after
  // the picture.
  const film = ["-itsoffset", "1.2", ...input, ...picture, "-c:a", "pcm_s16le"];
  const paths = await Promise.all([
    record("clock.wav"),
    record("later.wav", "atrim=2.5"),
    record("earlier.wav", "adelay=1500"),
    record("dull.wav", "lowpass=f=700,volume=0.02"),
    record("slow.wav", "aresample=50000,asetrate=50010,aresample=8000"),
    media.make("late.mkv", ...film),
    media.make("silent.mp4", ...picture),
  ]);
  await using lane = startLane();
  const [clock, later, earlier, dull, slow, late, silent] = await lane.syncSound(paths);

  const reference = { startsAtSec: 0, match: "clear", score: 0, ratio: 0, correlation: 1 };
  assert.deepEqual(clock, { ...reference, overlapSec: TALK_SEC });
  // Cutting 2.5 seconds makes a file begin at 2.5 on the first clock. Silence put before the talk
  // makes it begin earlier, hence the minus signs.
  const starts = { later: 2.5, earlier: -1.5, dull: 0, late: -1.2 };
  for (const [name, found] of Object.entries({ later, earlier, dull, late })) {
    assert.equal(found?.match, "clear", name);
    const wanted = starts[name as keyof typeof starts];
    assert.ok(Math.abs(found.startsAtSec - wanted) < 0.003, `${name}: ${found.startsAtSec}`);
    // A missing drift counts as 1 second and so fails.
    assert.ok(Math.abs(found.drift?.changeSec ?? 1) < 0.003, `${name}: ${found.drift?.changeSec}`);
  }
  // Its clock counts too few seconds: what it hears lies later and later on the other one.
  assert.deepEqual([slow?.match, slow?.drift?.fromSec], ["clear", 30]);
  const { fromSec = 0, toSec = 0, changeSec } = slow?.drift ?? {};
  // Samples made for 50000 a second are played at 50010, so the clocks part by 10 / 50000, or 1 /
  // 5000. Over 180 seconds that is 0.036.
  const change = (toSec - fromSec) / 5000;
  assert.ok(Math.abs((changeSec ?? 0) - change) < 0.003, `${changeSec} instead of ${change}`);
  assert.equal(silent, null);

  // The silent file comes first here, so there is no clock to lay the other one on, and both are
  // null.
  assert.deepEqual(await lane.syncSound(paths.slice(-1).concat(paths[0] ?? "")), [null, null]);
  assert.deepEqual(await lane.syncSound([]), []);
});

test("other sounds don't match, and sounds of a moment neither", async () => {
  await using media = await mediaFolder();
  // a.wav and c.wav share a seed, so only the 0.012 seconds of c.wav keep it from matching.
  const noise = (name: string, seed: number, seconds: number) =>
    media.make(name, "-f", "lavfi", "-i", `anoisesrc=r=8000:seed=${seed}:d=${seconds}`);
  const paths = await Promise.all([
    noise("a.wav", 1, 20),
    noise("b.wav", 2, 20),
    noise("c.wav", 1, 0.012),
  ]);
  await using lane = startLane();
  const [, other, moment] = await lane.syncSound(paths);
  assert.equal(other?.match, "none");
  assert.deepEqual([moment?.match, moment?.overlapSec], ["none", 0]);
});

test("an hour's talk is lined up where it begins, though silence comes first and the clocks part by a second", () => {
  const hops = 3600 * ENVELOPE_RATE;
  let state = 7;
  const random = () => {
    // The product stays below 2 ** 53, so it is exact.
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
  const room = () => Float32Array.from({ length: hops }, () => 0.2 * random());
  const [clock, other] = [room(), room()];
  for (let at = 100 * ENVELOPE_RATE; at < hops - 100 * ENVELOPE_RATE; at += 10 + random() * 60) {
    clock[Math.round(at)] = 1;
    // The onset at 100 seconds lands at 90 * (1 - 1 / 3800), about 89.976. Near 3500 seconds the
    // clocks have parted by about 0.92.
    other[Math.round((at - 10 * ENVELOPE_RATE) * (1 - 1 / 3800))] = 1;
  }
  const found = alignEnvelopes(standardize(clock), standardize(other));
  assert.equal(found.match, "clear");
  assert.ok(Math.abs(found.startsAtSec - 10) < 0.05, `${found.startsAtSec}`);
  const { fromSec = 0, toSec = 0, changeSec = 0 } = found.drift ?? {};
  const change = (toSec - fromSec) / 3800;
  assert.ok(Math.abs(changeSec - change) < 0.02, `${changeSec} instead of ${change}`);
});
