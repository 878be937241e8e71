/*
 * Checks how hits are ranked and how strongly they stand out, on made-up scores.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { rankHits } from "./rank-hits.ts";

/** Frames a second apart. */
const film = (source: string, ...scores: number[]) => ({
  source,
  times: Float32Array.from(scores, (_, at) => at + 0.5),
  scores: Float64Array.from(scores),
});
/** Half of the frames are at 0 and half at 2: their mean is 1, and so is their deviation. */
const others = film("others", ...Array.from({ length: 100 }, (_, at) => (at % 2) * 2));

test("a hit is as strong as it stands out from all frames but those around it", () => {
  // All three frames lie within 3 s of the best, so only `others` is compared: (4.25 − 1) / 1 is
  // 3.25 deviations, and (3.25 − 2) / 2.5 gives 0.5.
  const shown = film("shown", 4.25, 4.2, 4.2);
  const [best, next] = rankHits([others, shown], 2);
  assert.deepEqual(best, { source: "shown", t: 0.5, score: 4.25, strength: 0.5 });
  assert.deepEqual([next?.source, next?.strength], ["others", 0]);
});

test("where all is the same nothing stands out, and a photo alone can't be compared", () => {
  // Equal scores keep their order in time, so hits come 3 s apart from the start.
  const same = film("same", ...Array.from({ length: 9 }, () => 0.1));
  assert.deepEqual(
    rankHits([same], 8).map(({ t, strength }) => [t, strength]),
    [
      [0.5, 0],
      [3.5, 0],
      [6.5, 0],
    ],
  );
  // No other frames are left to compare with, so `strength` is missing, not 0.
  assert.deepEqual(rankHits([film("photo", 0.2)], 8), [{ source: "photo", t: 0.5, score: 0.2 }]);
});
