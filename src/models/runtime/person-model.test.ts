/*
 * Sends a half red picture through a lane with a small model written to a temporary folder, and
 * checks both the matte's bytes and the lane's log.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { startLane } from "../../../tests/lanes.ts";
import { writePersonGraph } from "../../../tests/person-graph.ts";

test("a lane finds the person in a picture", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-person-"));
  const personModel = join(temp.path, "person.onnx");
  await writePersonGraph(personModel);
  // Declared after the folder, it is disposed of first, so the model file outlasts the lane.
  await using lane = startLane({ personModel });

  // The made model takes red for a person: here the left half is.
  const [width, height] = [640, 360];
  const rgba = new Uint8Array(width * height * 4);
  // Only reds are written; green, blue and alpha stay 0.
  for (let at = 0; at < rgba.length; at += 4) rgba[at] = (at / 4) % width < width / 2 ? 255 : 0;
  const matte = await lane.personMatte(rgba, width, height);
  assert.equal(matte?.length, width * height);
  // Columns 300 and 340 keep 20 pixels from the edge at 320, where values may be blended.
  assert.deepEqual(
    [0, 100, 300].map((x) => matte?.[50 * width + x]),
    [255, 255, 255],
  );
  assert.deepEqual(
    [340, 500, 639].map((x) => matte?.[50 * width + x]),
    [0, 0, 0],
  );
  assert.deepEqual(lane.lines, ["test: person matte: on cpu"]);
});
