/*
 * Runs followBoxes with a BoxModel over made films and compares its boxes with placeOfThing, which
 * tells where the thing is at a time. Both halves share the model and the list of frames: first
 * the thing comes back after hiding, then it doesn't.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { writeBoxGraphs } from "../../../../tests/box-graphs.ts";
import { filmHidingThing, placeOfThing } from "../../../../tests/hiding-thing.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { BoxModel } from "../../runtime/objects/box-model.ts";
import { followBoxes } from "./follow-boxes.ts";

test("a box is followed both ways, until what it holds is gone for long", async () => {
  await using media = await mediaFolder();
  const model = new BoxModel(await writeBoxGraphs(media.path("nanotrack")));
  const tools = { ffmpeg: "ffmpeg", ffprobe: "ffprobe", model };
  const follow = (path: string, ...times: number[]) => {
    const objects = times.map((t) => ({ t, box: placeOfThing(t) ?? { x: 0, y: 0, w: 0, h: 0 } }));
    const { signal } = new AbortController();
    return followBoxes(tools, path, { from: 0, to: 60, objects }, () => {}, signal);
  };

  const frames = Array.from({ length: 16 }, (_, frame) => frame);
  const found = await follow(filmHidingThing(media.path("film.mp4")), 0.4, 0.1);
  assert.deepEqual([found.from, found.count, found.lost], [0, 16, null]);
  for (const { boxes } of found.objects) {
    const wrong = frames.filter((frame) => {
      const [x = 0, y = 0, w = 0, h = 0] = boxes.subarray(frame * 4, frame * 4 + 4);
      const place = placeOfThing(frame / 30);
      if (!place) return false;
      const away = [x + w / 2 - place.x - place.w / 2, y + h / 2 - place.y - place.h / 2];
      // Negating `<` makes a box of NaN, on a frame that wasn't followed, count as wrong too.
      return !away.every((share) => Math.abs(share) < 0.03);
    });
    assert.deepEqual(wrong, []);
  }

  const gone = filmHidingThing(media.path("gone.mp4"), { returns: false });
  const { lost, objects } = await follow(gone, 0.1);
  const { boxes = new Float32Array(), scores } = objects[0] ?? {};
  assert.equal(lost, 0);
  // The mark at 0.1 s is frame 3. Frames 6 to 11 are six misses in a row, which makes the thing
  // lost, so 12 to 15 stay NaN. So do 0 to 2, as the way back never begins.
  assert.deepEqual(
    frames.filter((frame) => !Number.isNaN(boxes[frame * 4])),
    [3, 4, 5, 6, 7, 8, 9, 10, 11],
  );
  assert.equal(
    scores?.findIndex((score) => score < 0.3),
    6,
  );
  model.close();
});
