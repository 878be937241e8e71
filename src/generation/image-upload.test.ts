/*
 * Runs prepareImageUpload on real files in a temporary folder. The first test has large pictures
 * go out as smaller copies and checks size, direction, format and that the copies vanish; the
 * second has files that must go out untouched.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdtempDisposable, readFile, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { test } from "node:test";
import sharp from "sharp";
import { noteTurned } from "../../tests/turned-photo.ts";
import { scratchFolder } from "../platform/files/scratch-folder.ts";
import { mimeFor } from "../storage/media/media-kinds.ts";
import { prepareImageUpload } from "./image-upload.ts";

/** A picture that no format makes small, red at its top. */
async function noisy(path: string, { width = 2600, height = 1300, alpha = 255 } = {}) {
  // Noise hardly compresses, which keeps the file above the 2 MiB under which a picture would go
  // out as it is.
  const noise = { type: "gaussian", mean: 128, sigma: 40 } as const;
  const grain = await sharp({
    create: { width, height, channels: 3, background: "black", noise },
  })
    .png({ compressionLevel: 0 })
    .toBuffer();
  // Only the upper half is red, so one pixel is enough to tell which way the picture was turned.
  const red = { width, height: height / 2, channels: 3, background: "#f00" } as const;
  const top = await sharp({ create: red }).png().toBuffer();
  const drawn = sharp(grain).composite([{ input: top, top: 0, left: 0 }]);
  await (path.endsWith("png")
    ? drawn
        .removeAlpha()
        .ensureAlpha(alpha / 255)
        .png({ compressionLevel: 0 })
    : drawn.jpeg({ quality: 100 })
  ).toFile(path);
  return path;
}

test("a large picture goes out smaller, upright and as small as it can be seen through", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-upload-test-"));
  const scratch = () => scratchFolder("uploads", "picture", temp.path);
  const photo = await noisy(join(temp.path, "my photo (1).jpg"));
  await noteTurned(photo);
  const copies: string[] = [];
  {
    await using upload = await prepareImageUpload(photo, "image/jpeg", scratch);
    const { width, height, format, orientation } = await sharp(upload.path).metadata();
    // Turned upright, 2600x1300 is 1300x2600. Fitted into 2048 that is a factor of 2048/2600,
    // which makes 1024x2048. No orientation may be left, or viewers would turn it again.
    assert.deepEqual([width, height, format, orientation], [1024, 2048, "jpeg", undefined]);
    const right = { left: 1000, top: 1000, width: 1, height: 1 }; // its top, turned to the right
    // After the turn the red half covers x from 512 to 1023, so x = 1000 lies well inside it.
    const [red = 0, green = 0] = await sharp(upload.path).extract(right).raw().toBuffer();
    assert.ok(red > 200 && green < 60, `${red} ${green}`);
    assert.match(basename(upload.path), /^tavren-upload-my_photo_1_-[0-9a-f]{12}\.jpg$/);
    assert.equal(upload.size, (await stat(upload.path)).size);
    copies.push(upload.path);
  }
  // Linux lists there the files mapped into this process, so a photo that sharp still held by its
  // path would show up.
  if (process.platform === "linux") {
    const isOpen = (await readFile("/proc/self/maps", "utf8")).includes(photo);
    assert.ok(!isOpen, "on Windows the creator couldn't replace their photo");
  }
  // Alpha counts as opaque from 250 on: 255 may become a JPEG, 240 has to stay a PNG.
  const kinds: [alpha: number, type: string][] = [
    [255, "image/jpeg"],
    [240, "image/png"],
  ];
  for (const [alpha, type] of kinds) {
    await using upload = await prepareImageUpload(
      await noisy(join(temp.path, "drawn.png"), { alpha }),
      "image/png",
      scratch,
    );
    assert.equal(upload.contentType, type);
    copies.push(upload.path);
  }
  // Each copy's `using` has ended by now, so none of the paths may still exist.
  assert.deepEqual(copies.filter(existsSync), []);
});

test("what is small, no picture or damaged goes out as it is", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-upload-test-"));
  const large = Buffer.alloc(3 * 1024 * 1024, 7);
  const files: [name: string, bytes: Buffer][] = [
    ["small.png", Buffer.from("x")],
    ["film.mp4", large],
    ["damaged.png", large],
  ];
  for (const [name, bytes] of files) {
    const path = join(temp.path, name);
    await writeFile(path, bytes);
    // assert.fail takes the place of the scratch folder: asking for one at all fails the test. The
    // damaged picture does reach the encoder, whose error has to end in the original being sent.
    await using upload = await prepareImageUpload(path, mimeFor(path), assert.fail);
    assert.deepEqual([upload.path, upload.size], [path, bytes.length]);
  }
});
