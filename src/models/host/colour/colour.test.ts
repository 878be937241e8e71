/*
 * Checks the colour measurements and the scopes on frames made in memory, then the whole path
 * through a lane on media made for the test. The frames have flat colours, so that each expected
 * number can be worked out by hand. The lane test covers a film, a photo and a file that is
 * neither.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { test } from "node:test";
import { startLane } from "../../../../tests/lanes.ts";
import { mediaFolder } from "../../../../tests/made-media.ts";
import type { Rgb } from "./dominant-colours.ts";
import { measureFrame } from "./measure-frame.ts";
import { renderScope, type ScopeKind } from "./render-scope.ts";

/** A frame whose points have the colour that `at` says. */
function frame(width: number, height: number, at: (x: number, y: number) => Rgb): Uint8Array {
  const points = Array.from({ length: width * height }, (_, place) => [
    ...at(place % width, Math.floor(place / width)),
    255,
  ]);
  return Uint8Array.from(points.flat());
}

test("a grey frame is grey through and through, a white one too bright", () => {
  const grey = measureFrame(
    frame(64, 64, () => [128, 128, 128]),
    64,
    64,
  );
  // With one level everywhere, the mean and all percentiles coincide.
  const level = { mean: 128, p5: 128, p50: 128, p95: 128 };
  assert.deepEqual(grey, {
    r: level,
    g: level,
    b: level,
    luma: level,
    lumaRange: [128, 128],
    clipped: { highlights: 0, shadows: 0, r: 0, g: 0, b: 0 },
    saturation: 0,
    neutralCast: { r: 0, b: 0, share: 1 },
    luminance: 0.216,
    palette: [{ hex: "#808080", share: 1 }],
  });
  const white = measureFrame(
    frame(8, 8, () => [255, 255, 255]),
    8,
    8,
  );
  // White reaches every upper limit, and it is too bright to count as a neutral point, so there is
  // no cast to report.
  assert.deepEqual(white.clipped, { highlights: 1, shadows: 0, r: 1, g: 1, b: 1 });
  assert.equal(white.neutralCast, null);
});

test("a picture's main colours, and those of its regions", () => {
  // Three quarters orange in two shades that look alike, and a quarter blue.
  const picture = frame(80, 40, (x) => {
    // The two oranges are 20 apart in green, less than the distance at which clusters merge.
    // Weighted by 20 and 40 columns, green becomes (120 * 20 + 140 * 40) / 60 = 133, which is 85
    // in hex.
    if (x >= 60) return [0, 0, 200];
    return x < 20 ? [240, 120, 0] : [240, 140, 0];
  });
  // The second region has no size and no label. It still covers the one point at 8, 20, which has
  // the first orange.
  const regions = [
    { x: 0.75, y: 0, w: 0.25, h: 1, label: "sea" },
    { x: 0.1, y: 0.5, w: 0, h: 0 },
  ];
  const found = measureFrame(picture, 80, 40, regions);
  assert.deepEqual(found.palette, [
    { hex: "#f08500", share: 0.75 },
    { hex: "#0000c8", share: 0.25 },
  ]);
  // A second run must give the same palette, although the first centres are drawn by dice.
  assert.deepEqual(measureFrame(picture, 80, 40, regions), found);
  const [sea, point] = found.regions ?? [];
  assert.deepEqual(sea, {
    label: "sea",
    box: { x: 0.75, y: 0, w: 0.25, h: 1 },
    mean: [0, 0, 200],
    hex: "#0000c8",
    luma: 14.4,
    luminance: 0.042,
    palette: [{ hex: "#0000c8", share: 1 }],
  });
  assert.deepEqual([point?.hex, point && "label" in point], ["#f07800", false]);
});

const RED: Rgb = [255, 0, 0];
const GREY: Rgb = [128, 128, 128];
/**
 * Places are x, y from the top left. Grey 128 lies on row 255 - 128 = 127 of a waveform, and the
 * parade is 3 * 100 + 2 * 4 = 308 wide. A colourless frame lands in the middle of the vectorscope.
 */
const scopes: [
  kind: ScopeKind,
  colour: Rgb,
  size: [number, number],
  bright: [number, number],
  dark: [number, number],
][] = [
  ["waveform", GREY, [100, 256], [50, 127], [50, 100]],
  ["parade", RED, [308, 256], [50, 0], [50, 100]],
  ["vectorscope", RED, [256, 256], [100, 4], [100, 20]],
  ["vectorscope", GREY, [256, 256], [128, 128], [100, 4]],
  ["histogram", GREY, [256, 160], [128, 1], [100, 150]],
];
for (const [kind, colour, size, bright, dark] of scopes) {
  test(`a ${kind} of the colour ${colour}`, () => {
    const { width, height, data } = renderScope(
      kind,
      frame(100, 60, () => colour),
      100,
      60,
    );
    assert.deepEqual([width, height], size);
    const lightAt = ([x, y]: [number, number]) =>
      Math.max(...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 3));
    assert.ok(lightAt(bright) > 200, `${lightAt(bright)} where it should be bright`);
    // 14 is the highest channel of the scopes' background, so nothing was drawn at this point.
    assert.equal(lightAt(dark), 14);
  });
}

test("a lane measures a film at some times, and a photo", async () => {
  await using media = await mediaFolder();
  // Two seconds of red, then two of blue, so second 1 is red and second 3 is blue.
  const source = "color=red:s=64x36:r=10:d=2[a];color=blue:s=64x36:r=10:d=2[b];[a][b]concat";
  const film = await media.make("film.mp4", "-filter_complex", source);
  const photo = await media.make("photo.png", "-f", "lavfi", "-i", "color=lime:s=90x30:d=0.04");
  const text = media.path("notes.txt");
  await writeFile(text, "red");
  await using lane = startLane();

  // Out of order, with a negative time, a near duplicate and one far past the end.
  const times = [3, -1, 3.0004, 1, 90];
  const job = { times, regions: [], scopes: [], still: false };
  const found = await lane.measureColor(film, job);
  const told = found?.frames.map(({ t, stats }) => [t, stats.r.mean > 200, stats.b.mean > 200]);
  // Only the first two are compared: they come in order of time, with nothing for -1 before them.
  assert.deepEqual(told?.slice(0, 2), [
    [1, true, false],
    [3, false, true],
  ]);
  assert.ok(found?.frames.every((one) => !("scopes" in one)));

  const strip = await lane.measureColor(photo, {
    ...job,
    still: true,
    scopes: ["histogram", "vectorscope"],
  });
  assert.deepEqual([strip?.width, strip?.height, strip?.frames.length], [90, 30, 1]);
  const png = Buffer.from(strip?.frames[0]?.scopes ?? []);
  // A PNG holds its width at byte 16 and its height at byte 20. Two scopes of 256 have three gaps
  // of 8 around them, and the taller one sets the height.
  assert.deepEqual([png.readUInt32BE(16), png.readUInt32BE(20)], [256 + 256 + 24, 256 + 16]);
  // Text gives null both as a film and as a picture, not an error.
  assert.equal(await lane.measureColor(text, job), null);
  assert.equal(await lane.measureColor(text, { ...job, still: true }), null);
});
