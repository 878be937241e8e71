import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { framesIn, videoRate } from "./video-rate.ts";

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
  await writeFile(ffprobe, "#!/bin/sh\necho gone >&2; exit 1\n");
  await assert.rejects(videoRate(ffprobe, "film.mp4"), { message: "gone" });
});

const stretches: [seconds: number, fps: number, frames: number][] = [
  [1.333333, 30, 40],
  [10_800.022567, 29.97, 323_677],
  [3600, 25, 90_000],
  [0.4, 29.97, 11],
  [0.01, 25, 1],
];
test("a film's last frame counts, however its length and rate are rounded", () => {
  const counted = stretches.map(([seconds, fps]) => framesIn(seconds, fps));
  assert.deepEqual(
    counted,
    stretches.map(([, , frames]) => frames),
  );
});
