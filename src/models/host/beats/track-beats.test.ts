/*
 * Checks beat tracking at two levels. The first test sends made media through a lane, with a graph
 * written for the purpose as its model. The others call the single stages directly, from mel
 * frames over chunked model runs to peaks, bars and tempo, on inputs whose results can be worked
 * out by hand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { writeBeatGraph } from "../../../../tests/sound-graphs.ts";
import { chunkStarts, frameLogits } from "./frame-logits.ts";
import { BEAT_MELS, LogMel } from "./log-mel.ts";
import { barLength, pickPeaks, snapDownbeats, steady, tempoSpans } from "./summarize.ts";

/**
 * Multiplies instead of adding step by step, so that rounding errors don't pile up along the row.
 */
const evenly = (count: number, step: number, from = 0) =>
  Array.from({ length: count }, (_, at) => from + at * step);

test("clicks of a late sound are beats, at 100 and then at 120 a minute", async () => {
  // Both resources are released in reverse order, so the lane ends before the folder with its
  // model is removed.
  await using media = await mediaFolder();
  const beatModel = media.path("beats.onnx");
  await writeBeatGraph(beatModel);
  await using lane = startLane({ beatModel });
  // Every fourth click is louder.
  const since = "if(lt(t,24),mod(t,0.6),mod(t-24,0.5))";
  // Gives 24 / 0.6 = 40 clicks and then 20 / 0.5 = 40 more. The number restarts at 0, and as 40
  // divides by 4, the loud clicks keep their rhythm across the change.
  const nth = "if(lt(t,24),floor(t/0.6),floor((t-24)/0.5))";
  const click = `if(lt(${since},0.01),if(mod(${nth},4),0.01,0.9),0)*sin(2*PI*1000*t)`;
  // The offset applies to the input after it, the sound, which thus runs from 1 to 45 seconds. The
  // expected times count from the start of the film.
  const film = await media.make(
    "clicks.mkv",
    ...["-f", "lavfi", "-i", "color=s=32x32:d=5", "-itsoffset", "1"],
    ...["-f", "lavfi", "-i", `aevalsrc='${click}':s=44100:d=44`, "-c:a", "pcm_s16le"],
  );
  const heard: number[] = [];
  const found = await lane.trackBeats(film, (fraction) => heard.push(fraction));
  assert.ok(found);
  assert.deepEqual(
    found.tempo.map(({ fromSec, toSec, bpm }) => [Math.round(fromSec), Math.round(toSec), bpm]),
    [
      [1, 25, 100],
      [25, 45, 120],
    ],
  );
  assert.deepEqual([found.durationSec, found.analysedSec, found.beatsPerBar], [45, 45, 4]);
  assert.equal(found.beats.length, 80);
  // There are 80 / 4 = 20 loud clicks, and one may be missed. Comparing by includes demands the
  // very same numbers, not merely close ones.
  assert.ok(found.downbeats.length > 18 && found.downbeats.every((at) => found.beats.includes(at)));
  assert.equal(heard.at(-1), 1);

  // These 4410 samples make 1 + 4410 / 441 = 11 frames, fewer than the 16 from which the model is
  // asked.
  const short = await media.make("short.wav", "-f", "lavfi", "-i", "sine=d=0.2:r=22050");
  const none = { bpm: null, beatsPerBar: null, beats: [], downbeats: [], tempo: [] };
  assert.deepEqual(await lane.trackBeats(short), { durationSec: 0.2, analysedSec: 0.2, ...none });
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  assert.equal(await lane.trackBeats(mute), null);
});

test("the model hears the same however a sound comes", () => {
  const sound = Float32Array.from({ length: 3000 }, (_, at) => Math.sin(at * at) / 3);
  const whole = new LogMel();
  whole.push(sound);
  const expected = whole.finish();
  assert.equal(expected.count, 1 + Math.floor(3000 / 441));
  // Pushing single samples spreads each window over many calls, and still the frames must match
  // exactly.
  const bySample = new LogMel();
  for (const sample of sound) bySample.push(Float32Array.of(sample));
  assert.deepEqual(bySample.finish(), expected);

  // A frame begins every 441 samples, so 440 give one and 441 give two. The last sound would make
  // 227 frames but stops at the limit of 100. Silence is exactly 0 in each band, since log1p(0) is
  // 0.
  const counts = [0, 1, 440, 441, 100_000].map((length) => {
    const heard = new LogMel(100);
    heard.push(new Float32Array(length));
    const { frames, count } = heard.finish();
    assert.ok(frames.length === count * BEAT_MELS && frames.every((value) => value === 0));
    return count;
  });
  assert.deepEqual(counts, [0, 1, 1, 2, 100]);
});

test("every frame is asked about, and where runs overlap the earlier one stands", async () => {
  // Runs are 1488 frames apart. For 3000 frames the third would start at 2970, and is moved back
  // to 3000 + 6 - 1500 = 1506 to end with the sound.
  assert.deepEqual([15, 1000, 3000].map(chunkStarts), [[-6], [-6], [-6, 1482, 1506]]);
  // The middle count, 1488, is the most that fits in a single run.
  for (const count of [1000, 1488, 3000]) {
    // Each frame carries its own number plus one, so a shifted frame or a zero from the padding
    // would show.
    const frames = new Float32Array(count * BEAT_MELS).map(
      (_, at) => 1 + Math.floor(at / BEAT_MELS),
    );
    let run = 0;
    const { beat, downbeat } = await frameLogits(
      frames,
      count,
      async (chunk, length) => {
        run++;
        assert.equal(length, Math.min(1500, count + 12));
        const numbers = Float32Array.from({ length }, (_, at) => chunk[at * BEAT_MELS] as number);
        return { beat: numbers, downbeat: numbers.map(() => run) };
      },
      new AbortController().signal,
    );
    assert.ok(beat.every((number, at) => number === at + 1));
    // Runs go from the last to the first, so run 3 fills frames 0 to 1487 and run 2 fills 1488 to
    // 2975, over part of what run 1 wrote.
    if (count === 3000)
      assert.deepEqual(
        [0, 1488, 2975, 2976].map((at) => downbeat[at]),
        [3, 2, 2, 1],
      );
  }
});

test("beats, bars and tempo", () => {
  const logits = new Float32Array(40).fill(-1000);
  logits.set([2, 2, 2], 10);
  logits.set([1, 3, 2], 30);
  // Frames 10 and 11 join with their middle at 10.5. Frame 12 is more than one past that and
  // starts a group of its own: 10.5 / 50 = 0.21 and 12 / 50 = 0.24.
  assert.deepEqual(pickPeaks(logits), [0.21, 0.24, 0.62]);
  // 1.5 is as far from 1 as from 2 and stays with the earlier beat, which is then kept once.
  assert.deepEqual(snapDownbeats([1, 2, 3], [0.2, 1.5, 2.6, 3.3]), [1, 3]);
  assert.deepEqual(snapDownbeats([], [1]), []);
  assert.equal(steady([0.5, 0.5, 0.7, 0.5]), 0.5);
  assert.equal(steady([0, Number.NaN]), null);

  const beats = evenly(40, 1);
  // The gaps are 4, 4, 3, 3 and 13. The last is too long for a bar, and the tie goes to 4.
  assert.equal(barLength(beats, [0, 4, 8, 11, 14, 27]), 4);
  assert.equal(barLength(beats, [0, 4]), null);

  // Eight beats have only seven intervals, one short of the window; nine are just enough.
  assert.deepEqual(tempoSpans(evenly(8, 0.5)), []);
  assert.deepEqual(tempoSpans(evenly(9, 0.5)), [{ fromSec: 0, toSec: 4, bpm: 120 }]);
  // The second row starts 0.5 after the last beat of the first, so the change falls on beat 39, at
  // 23.4 seconds, which both spans share.
  const changing = [...evenly(40, 0.6), ...evenly(40, 0.5, 39 * 0.6 + 0.5)];
  assert.deepEqual(tempoSpans(changing), [
    { fromSec: 0, toSec: 23.4, bpm: 100 },
    { fromSec: 23.4, toSec: 43.4, bpm: 120 },
  ]);
});
