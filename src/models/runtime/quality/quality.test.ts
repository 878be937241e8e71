/*
 * Checks how an enlargement is planned, how grain is measured and turned into a noise level, and
 * what a probe learns of a film. The first two work on plain numbers, with pictures built from
 * formulas. The last makes short films in a temporary media folder and has ffprobe read them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { estimateNoise, noiseFor } from "./noise.ts";
import { probeQuality } from "./probe-quality.ts";
import { upscalePlan } from "./upscale-plan.ts";

/**
 * 1280x720 equals the halving limit without passing it, so it is read whole. 1920x1080 passes it
 * and is halved at a growth of exactly 2, but not at 2400 / 1080 = 2.22.
 */
const plans: [from: string, size: number, input: string, output: string][] = [
  ["1280x720", 1440, "1280x720", "2560x1440"],
  ["1920x1080", 2160, "960x540", "3840x2160"],
  ["1920x1080", 2400, "1920x1080", "4266x2400"],
  ["721x405", 1080, "722x406", "1922x1080"],
];
for (const [from, size, input, output] of plans) {
  test(`${from} grows to a shorter side of ${size}`, () => {
    const [width = 0, height = 0] = from.split("x").map(Number);
    const plan = upscalePlan({ width, height }, size);
    const text = ({ width, height }: { width: number; height: number }) => `${width}x${height}`;
    assert.deepEqual([text(plan.input), text(plan.output)], [input, output]);
  });
}

test("grain is measured, and a smooth or sharp picture has little of it", () => {
  const [width, height] = [400, 300];
  const cells = width * height;
  // The three channels lie one after another as whole planes. Place 120401 is in the second:
  // 120401 % 400 gives x = 1, and 401 / 400 rounds down to y = 1.
  const picture = (shade: (x: number, y: number) => number) =>
    Float32Array.from({ length: 3 * cells }, (_, at) =>
      shade(at % width, Math.floor((at % cells) / width)),
    );
  let seed = 1;
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647 - 0.5;
  };
  // Evenly spread values one unit wide deviate by 1 / sqrt(12), so this factor brings the
  // deviation to 10 of 255, which the estimate must find.
  const grain = Float32Array.from({ length: cells }, () => (10 / 255) * random() * Math.sqrt(12));
  const grainy = picture((x, y) => 0.5 + (grain[y * width + x] as number));
  assert.ok(Math.abs(estimateNoise(grainy, width, height) - 10) < 0.5);
  assert.ok(
    estimateNoise(
      picture((x, y) => (x + y) / 700),
      width,
      height,
    ) < 0.01,
  );
  assert.ok(
    estimateNoise(
      picture((x) => (x < 200 ? 0.2 : 0.8)),
      width,
      height,
    ) < 1,
  );
  assert.equal(
    estimateNoise(
      picture(() => 1),
      2,
      300,
    ),
    0,
  );
  assert.deepEqual([noiseFor(10), noiseFor(0), noiseFor(90), noiseFor(Number.NaN)], [18, 5, 55, 5]);
});

test("a film's rate, colours and sound are known", async () => {
  await using media = await mediaFolder();
  // The size is also the file name, so no two films here may share one.
  const film = (size: string, ...more: string[]) =>
    media.make(`${size}.mkv`, "-f", "lavfi", "-i", `color=s=${size}:r=30000/1001:d=0.2`, ...more);
  const tagged = (primaries: string, transfer: string, space: string) => ({
    tag: { primaries, transfer, space },
  });
  const x265 = "colorprim=bt2020:transfer=arib-std-b67:log-level=none";
  const films = [
    [
      film("640x360", "-f", "lavfi", "-i", "sine=d=0.2"),
      { matrix: "bt601", ...tagged("smpte170m", "smpte170m", "smpte170m"), sound: true },
    ],
    // As pages show them.
    [film("406x720"), { matrix: "bt709" }],
    [film("1280x722", "-c:v", "libvpx-vp9", "-cpu-used", "8"), { matrix: "bt601" }],
    [film("1280x720"), { matrix: "bt709", ...tagged("bt709", "bt709", "bt709"), sound: false }],
    [
      film("320x240", "-c:v", "libx265", "-x265-params", x265, "-color_range", "pc"),
      { matrix: "bt2020", ...tagged("bt2020", "arib-std-b67", "bt2020nc"), hdr: true, range: "pc" },
    ],
  ] as const;
  for (const [path, facts] of films) {
    const probed = await probeQuality("ffprobe", await path);
    // Laying the facts over the result changes nothing only if each of them already holds; other
    // fields stay unchecked, and null fails.
    assert.deepEqual({ ...probed, ...facts }, probed);
    assert.equal(probed?.fps, 29.97);
  }
  assert.equal(await probeQuality("ffprobe", media.path("missing.mp4")), null);
});
