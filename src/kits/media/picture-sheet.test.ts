import assert from "node:assert/strict";
import { appendFile, readFile, rename } from "node:fs/promises";
import { dirname } from "node:path";
import test from "node:test";
import sharp from "sharp";
import { countingFilm, mediaFolder } from "../../../tests/made-media.ts";
import { cellFilter, drawSheet, drawShots, sheetGrid, sheetTimes } from "./picture-sheet.ts";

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

test("a sheet shows films and photos of all kinds beside each other", async () => {
  await using media = await mediaFolder();
  const colour = (name: string, source: string, ...more: string[]) =>
    media.make(name, "-f", "lavfi", "-i", `color=${source}`, ...more);
  const [film, resized] = [await colour("red.mp4", "red:s=64x36:d=1"), media.path("screen.mts")];
  await colour("screen.mts", "red:s=64x36:d=1");
  const upright = await colour("upright.mts", "blue:s=36x64:d=1", "-output_ts_offset", "1");
  await appendFile(resized, await readFile(upright));
  const photo = media.path("50%3d.png");
  await rename(await colour("a.png", "lime:s=64x36", "-frames:v", "1"), photo);
  const seeThrough = ["-vf", "format=rgba,colorchannelmixer=aa=0", "-frames:v", "1"];
  const logo = await colour("logo.png", "black:s=64x36", ...seeThrough);

  const shots = [
    { path: film, at: 0 },
    { path: photo },
    { path: logo },
    { path: resized, at: 1.5 },
  ];
  const drawn = { folder: dirname(film), filter: cellFilter(64, 36), columns: 4 };
  const sheet = sharp(await drawSheet(tools, shots, drawn)).raw();
  const { data, info } = await sheet.toBuffer({ resolveWithObject: true });
  assert.deepEqual([info.width, info.height], [4 * 64 + 3 * 4, 36]);
  const shown = shots.map((_, cell) => {
    const middle = 3 * (18 * info.width + 68 * cell + 32);
    return Array.from(data.subarray(middle, middle + 3), (value) => Math.round(value / 127.5));
  });
  assert.deepEqual(shown, [
    [2, 0, 0],
    [0, 2, 0],
    [1, 1, 1],
    [0, 0, 2],
  ]);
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
