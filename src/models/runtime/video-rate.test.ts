/*
 * Runs videoRate against a shell script in the place of ffprobe that prints a chosen pair of
 * rates, so no real film is needed.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { mediaFolder } from "../../../tests/made-media.ts";
import { videoRate } from "./video-rate.ts";

const printed: [rates: string, fps: number][] = [
  ["30000/1001,30000/1001", 29.97],
  ["120/1,119/1", 60],
  ["90000/1,25/1", 25], // such a rate is a clock's
  ["0/0,0/0", 30],
];
test("a film's rate is the first one that can be true", async () => {
  await using media = await mediaFolder();
  const ffprobe = media.path("ffprobe");
  for (const [rates, fps] of printed) {
    await writeFile(ffprobe, `#!/bin/sh\necho ${rates}\n`, { mode: 0o755 });
    assert.equal(await videoRate(ffprobe, "film.mp4"), fps);
  }
  // No mode is given here: the file exists already and stays executable, so it runs, and its
  // stderr becomes the error's message.
  await writeFile(ffprobe, "#!/bin/sh\necho gone >&2; exit 1\n");
  await assert.rejects(videoRate(ffprobe, "film.mp4"), { message: "gone" });
});
