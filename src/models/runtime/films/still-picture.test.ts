/*
 * Checks how still pictures are read, from making a picture in a temporary folder to comparing the
 * size and colours that come back. Rotation, awkward file names and formats that need converting
 * first each have their case. The last tests turn to failures: what a caller gets for a file that
 * is no picture, and which message a failed program leaves behind.
 */
import assert from "node:assert/strict";
import { mkdir, rename, writeFile } from "node:fs/promises";
import test from "node:test";
import sharp from "sharp";
import { mediaFolder } from "../../../../tests/made-media.ts";
import { noteTurned } from "../../../../tests/turned-photo.ts";
import { vips } from "../../../platform/vips.ts";
import { capture, readRaw, readStill } from "./still-picture.ts";

/**
 * Arguments for a single red frame. The filter "null" passes it on unchanged, so a caller can put
 * a drawing filter in its place.
 */
const picture = (width: number, height: number, filter = "null") => {
  const source = `color=red:s=${width}x${height},${filter}`;
  return ["-f", "lavfi", "-i", source, "-frames:v", "1"];
};

/**
 * 4000 × 1280 / 6000 is 853.3, hence 853. The small picture isn't enlarged. The thin one would
 * come to 3.2 rows, but is expected to have 8.
 */
const sizes: [stored: [number, number], longEdge: number, read: [number, number]][] = [
  [[6000, 4000], 1280, [1280, 853]],
  [[300, 200], 1280, [300, 200]],
  [[4000, 10], 1280, [1280, 8]],
];
for (const [stored, longEdge, read] of sizes) {
  test(`a picture of ${stored.join(" × ")} is read as ${read.join(" × ")}`, async () => {
    await using media = await mediaFolder();
    const path = await media.make("picture.png", ...picture(...stored));
    const still = await readStill("ffmpeg", "ffprobe", path, longEdge);
    assert.ok(still);
    assert.deepEqual([still.width, still.height], read);
    assert.equal(still.data.length, still.width * still.height * 4);
  });
}

test("a phone's photo is read as it is shown, and never squeezed", async () => {
  await using media = await mediaFolder();
  // Stored lying, the photo is red on the left and blue on the right. Turned upright, red has to
  // be on top, which shows that the pixels are turned and not only the two sides swapped.
  const rightHalf = "drawbox=x=iw/2:w=iw/2:h=ih:color=blue:t=fill";
  await mkdir(media.path("100%done")); // no pattern for many files
  const drawn = await media.make("photo.jpg", ...picture(160, 80, rightHalf));
  await noteTurned(drawn);
  const path = media.path("100%done/photo.jpg");
  await rename(drawn, path);
  const still = await readStill("ffmpeg", "ffprobe", path, 1280);
  assert.deepEqual([still?.width, still?.height], [80, 160]);
  const other = media.path("50%[new].jpg"); // neither
  await rename(path, other);
  const small = await readStill("ffmpeg", "ffprobe", other, 100);
  assert.deepEqual([small?.width, small?.height], [50, 100]);
  // The colours meet at row 50 of 100, so rows 20 and 80 lie well away from the blurred edge.
  const halves: [y: number, red: boolean][] = [
    [20, true],
    [80, false],
  ];
  for (const [y, isRed] of halves) {
    for (const x of [10, 40]) {
      // Four bytes a pixel in rows of 50: x 10 in row 20 begins at byte 4040. Without a picture
      // the defaults of 0 fail both checks.
      const [red = 0, , blue = 0] = small?.data.subarray((y * 50 + x) * 4) ?? [];
      assert.ok(isRed ? red > 200 && blue < 60 : blue > 200 && red < 60, `${red},${blue} at ${y}`);
    }
  }
});

for (const name of ["sticker.webp", "site.avif", "phone.heic"]) {
  test(`a ${name} is read, though ffmpeg can't`, async () => {
    await using media = await mediaFolder();
    const film = await media.make("moving.gif", "-f", "lavfi", "-i", "color=red:s=60x40:d=1");
    const path = media.path(name);
    if (name === "phone.heic") await vips(["copy", film, path]);
    else await sharp(film, { animated: name.endsWith("webp") }).toFile(path);
    const still = await readStill("ffmpeg", "ffprobe", path, 30);
    assert.deepEqual([still?.width, still?.height], [30, 20]);
    const [red = 0, green = 255] = still?.data ?? [];
    assert.ok(red > 240 && green < 15, `${red} ${green}`);
  });
}

test("what is no picture is null, and what can't be decoded says why", async () => {
  await using media = await mediaFolder();
  const text = media.path("notes.png");
  await writeFile(text, "not a picture");
  // A failed probe counts as no size, so `readStill` ends in null before it decodes anything. The
  // message can only be heard by calling `readRaw` directly.
  assert.equal(await readStill("ffmpeg", "ffprobe", text, 1280), null);

  const reading = readRaw("ffmpeg", ["-v", "error", "-i", text, "-f", "rawvideo", "pipe:1"]);
  await assert.rejects(reading, /^Error: the picture could not be read: ./);
});

test("a program that ends before it has read its input says how it ended", async () => {
  // 8 MiB is far more than a pipe holds, so these programs end while their input is still being
  // written. That broken write mustn't hide the program's own result.
  const input = new Uint8Array(8 << 20);
  assert.equal(await capture("sh", ["-c", "head -c 3 | wc -c; exec <&-"], input), "3\n");
  // With nothing on stderr, the exit code itself is the message.
  await assert.rejects(capture("sh", ["-c", "exit 7"], input), { message: "7" });
  await assert.rejects(capture("sh", ["-c", "echo first >&2; echo last >&2; exit 1"], input), {
    message: "last",
  });
  assert.equal(await capture("cat", [], Buffer.from("grün")), "grün");
});
