/*
 * Checks gesture finding and smoothing on made-up hands and poses at 30 frames a second. framesOf
 * builds ready-smoothed frames for findGestures, while the last two tests feed raw readings to
 * smoothFrames. Expected times follow from the frame numbers, so a change to STEP or to the hold
 * and gap limits shifts them.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { hand, pose, type Way } from "../../../tests/posed-hands.ts";
import { pointOf } from "./body-points.ts";
import { findGestures } from "./gestures.ts";
import { type SmoothFrame, smoothFrames } from "./smooth-bodies.ts";

const STEP = 1 / 30;
const size = { width: 1000, height: 1000 };

/**
 * Rounded to milliseconds, so frame 14 lies at 0.467.
 */
const timeOf = (frame: number) => Math.round(frame * STEP * 1000) / 1000;
const framesOf = (count: number, about: (frame: number) => Partial<SmoothFrame>): SmoothFrame[] =>
  Array.from({ length: count }, (_, frame) => ({
    t: timeOf(frame),
    pose: null,
    hands: [],
    ...about(frame),
  }));
const showing = (points: Float32Array | null): Partial<SmoothFrame> => ({
  hands: points ? [{ slot: 0, side: "left", points }] : [],
});
/**
 * Joins the count or direction to the gesture's name, as in "fingers 5" or "pointing up", and
 * drops hand and place.
 */
const gesturesIn = async (frames: SmoothFrame[]) =>
  (await findGestures({ frames, step: STEP, ...size })).map(({ gesture, from, to, ...more }) => ({
    name: [gesture, more.count ?? more.direction].filter(Boolean).join(" "),
    span: [from, to],
  }));

const open = "thumb index middle ring pinky";
const shown: [what: string, hand: Float32Array, gestures: string[]][] = [
  ["all fingers", hand(open), ["fingers 5", "open_palm"]],
  ["the index finger", hand("index"), ["fingers 1", "pointing up"]],
  ["the index finger, turned", hand("index", { turn: -45 }), ["fingers 1", "pointing up-left"]],
  ["the index finger and the thumb", hand("index thumb"), ["fingers 2", "pointing up"]],
  ["two fingers", hand("index middle"), ["fingers 2", "victory"]],
  ["three fingers", hand("index middle ring"), ["fingers 3"]],
  ["a fist", hand(""), []],
];
for (const [what, points, gestures] of shown) {
  test(`a hand that shows ${what}`, async () => {
    const found = await gesturesIn(framesOf(15, () => showing(points)));
    assert.deepEqual(
      found.map(({ name }) => name),
      gestures,
    );
    // The last of 15 frames is at 0.467, and its own step of 0.033 brings the end to 0.5.
    for (const { span } of found) assert.deepEqual(span, [0, 0.5]);
  });
}

test("a gesture has to be held, and may be covered for a moment", async () => {
  const [palm, fist] = [hand(open), hand("")];
  const spans = async (
    isShown: (frame: number) => boolean,
    count: number,
    other = null as typeof fist | null,
  ) =>
    (await gesturesIn(framesOf(count, (frame) => showing(isShown(frame) ? palm : other))))
      .filter(({ name }) => name === "open_palm")
      .map(({ span }) => span);
  // Ten frames last 0.3 + 0.033 seconds, short of the 0.4 that a gesture must hold.
  assert.deepEqual(await spans(() => true, 10), []);
  // From frame 14 to frame 20 is 0.2 seconds, which still joins. The end is frame 34 at 1.133,
  // plus a step.
  assert.deepEqual(await spans((frame) => frame < 15 || frame >= 20, 35), [[0, 1.166]]);
  // One more missing frame makes the gap 0.233, beyond the limit with its half step of tolerance.
  // The second span has just ten frames and is dropped.
  assert.deepEqual(await spans((frame) => frame < 15 || frame >= 21, 31, fist), [[0, 0.5]]);
});

test("hands that meet clap, also when they are a blur; a raised one has to be seen", async () => {
  const meeting = (visible: number) =>
    framesOf(40, (frame) => {
      // Each wrist moves 0.02 a frame, so they meet at frame 20, which is 0.667 seconds, and stay
      // at most 0.3 apart.
      const apart = Math.min(0.15, 0.02 * Math.abs(frame - 20));
      return { pose: pose([0.5 + apart, 0.1], [0.5 - apart, 0.1], visible) };
    });
  // A visibility of 0.4 is enough for the clap's own threshold of 0.3, but not for a raised hand,
  // which keeps the default of posePoint.
  const blurred = await findGestures({ frames: meeting(0.4), step: STEP, ...size });
  assert.deepEqual(blurred, [{ gesture: "clap", from: 0.667, to: 0.7, at: { x: 0.5, y: 0.1 } }]);
  const clear = await gesturesIn(meeting(1));
  assert.deepEqual(
    clear.map(({ name }) => name),
    ["hand_raised", "hand_raised", "clap"],
  );
});

test("a still hand stands still, a moving one isn't late, and neither is smoothed across a gap", async () => {
  const noise = (frame: number) => 0.001 * Math.sin(frame * 2.6);
  // Rests at 0.3 for 30 frames, then moves 0.02 a frame until it stops at 0.7 in frame 50.
  const placeOf = (frame: number) => (frame < 30 ? 0.3 : Math.min(0.7, 0.3 + 0.02 * (frame - 30)));
  // Without a pose the side comes from `right`, and 0.2 makes it a left hand; that is why
  // left_wrist is looked up below.
  const read = (frame: number, x: number) => ({
    t: timeOf(frame),
    pose: null,
    hands: [{ slot: 2, points: hand(open, { at: [x, 0.5] }), right: 0.2, presence: 1 }],
  });
  const moving = Array.from({ length: 90 }, (_, frame) =>
    read(frame, placeOf(frame) + noise(frame)),
  );
  const about = { step: STEP, ...size };
  const wrists = (await smoothFrames({ frames: moving, ...about })).map(
    (frame) => pointOf(frame, "left_wrist")?.x ?? 0,
  );
  // The noise alone swings by about 0.002, so the limit asks for roughly a third of that.
  const jitter = Math.max(...wrists.slice(5, 20)) - Math.min(...wrists.slice(5, 20));
  assert.ok(jitter < 0.0007, `${jitter}`);
  for (const frame of [35, 40, 45]) {
    assert.ok(
      Math.abs((wrists[frame] ?? 0) - placeOf(frame)) < 0.012,
      `${frame}: ${wrists[frame]}`,
    );
  }

  // The gap leaves two runs of two frames, and series shorter than three values come back
  // unsmoothed. Smoothing across it would pull 0.3 and 0.8 together.
  const gap = { t: timeOf(2), pose: null, hands: [] };
  const frames = [read(0, 0.2), read(1, 0.3), gap, read(3, 0.8), read(4, 0.7)];
  const parted = await smoothFrames({ frames, ...about });
  assert.deepEqual(
    parted.map((frame) => frame.hands[0]?.points),
    frames.map((frame) => frame.hands[0]?.points),
  );
});

test("a hand is whose wrist it is near, for as long as it is followed", async () => {
  const frameWith = (frame: number, at: Way, right: number, visible = 1) => ({
    t: timeOf(frame),
    pose: pose([0.7, 0.6], [0.3, 0.6], visible),
    hands: [{ slot: 0, points: hand("", { at }), right, presence: 1 }],
  });
  const sides = async (frames: ReturnType<typeof frameWith>[]) =>
    (await smoothFrames({ frames, step: STEP, ...size })).map(({ hands }) => hands[0]?.side).join();
  const [byLeft, byRight]: Way[] = [
    [0.72, 0.6],
    [0.32, 0.6],
  ];
  assert.equal(await sides([frameWith(0, byRight as Way, 0.1)]), "right");
  assert.equal(await sides([frameWith(0, byRight as Way, 0.1, 0.4)]), "left"); // the body says nothing
  // The looks contradict the wrists on purpose. One vote for each side is a tie, which goes to the
  // right; a third frame near the left wrist makes it two to one, and all three frames change
  // side.
  const mixed = [frameWith(0, byLeft as Way, 1), frameWith(1, byRight as Way, 0)];
  assert.equal(await sides(mixed), "right,right");
  assert.equal(await sides([...mixed, frameWith(2, byLeft as Way, 1)]), "left,left,left");
});
