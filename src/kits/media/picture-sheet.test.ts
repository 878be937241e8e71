import assert from "node:assert/strict";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import test from "node:test";
import sharp from "sharp";
import { countingFilm, mediaFolder } from "../../../tests/made-media.ts";
import { drawSheet, drawShots, sheetGrid, sheetTimes } from "./picture-sheet.ts";

const tools = { ffmpeg: () => "ffmpeg", ffprobe: () => "ffprobe" };
const filter = "scale=32:-2";

const shown: [name: string, args: string[], frames: [atSec: number, frame: number][]][] = [
  [
    "whose sound goes on after it",
    [...countingFilm(2), "-af", "apad=pad_dur=3"],
    [
      [1, 25],
      [1.98, 49],
      [4.5, 49],
    ],
  ],
  [
    "that begins late and has no sound",
    [...countingFilm(2), "-an", "-output_ts_offset", "1.5"],
    [
      [0, 0],
      [2.5, 25],
      [3.2, 42],
    ],
  ],
];
for (const [what, args, frames] of shown) {
  test(`pictures of a film ${what} are those that a page shows`, async () => {
    await using media = await mediaFolder();
    const path = await media.make("film.mp4", ...args);
    const shots = frames.map(([at]) => ({ path, at }));
    const names = await drawShots(tools, shots, { folder: dirname(path), filter });
    for (const [index, [at, frame]] of frames.entries()) {
      const picture = sharp(media.path(names[index] ?? "")).greyscale();
      const [value = 0] = await picture.raw().toBuffer();
      assert.ok(Math.abs(value - frame) < 3, `${at} s shows ${value}, not ${frame}`);
    }
  });
}

test("a sheet also has photos with odd names, and is close to a square", async () => {
  await using media = await mediaFolder();
  const path = media.path("50%3d.png");
  await rename(
    await media.make("a.png", "-f", "lavfi", "-i", "color=red:s=64x36", "-frames:v", "1"),
    path,
  );
  const shots = Array.from({ length: 3 }, () => ({ path }));
  const drawn = { folder: dirname(path), filter, columns: 2 };
  const { width, height } = await sharp(await drawSheet(tools, shots, drawn)).metadata();
  assert.deepEqual([width, height], [68, 40]);
});

const grids: [count: number, width: number, height: number, grid: number[]][] = [
  [16, 1920, 1080, [3, 6, 500]],
  [1, 1920, 1080, [2, 1, 750]],
  [40, 1080, 1920, [8, 5, 186]],
];
for (const [count, width, height, [cols, rows, cellWidth]] of grids) {
  test(`${count} pictures of ${width} × ${height} stand in ${cols} columns`, () =>
    assert.deepEqual(sheetGrid(count, width, height), { cols, rows, cellWidth }));
}

test("a sheet's pictures are spread evenly", () =>
  assert.deepEqual(sheetTimes(10, 20, 3), [11.67, 15, 18.33]));
