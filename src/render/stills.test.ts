/*
 * Runs createStills on small pictures that ffmpeg makes in a temporary folder, and looks at the
 * files and answers that come out. The first test keeps one registry and one vision helper
 * throughout, since its later steps rely on the still that the first calls left on disk. The
 * second does without the helper's program, so that the conversion goes through vips, and measures
 * the colour that arrives.
 */
import assert from "node:assert/strict";
import { copyFile, mkdtempDisposable, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { otherSystem } from "../../tests/other-system.ts";
import { installVisionProgram } from "../../tests/vision-program.ts";
import { VisionHelper } from "../models/vision-helper.ts";
import { run } from "../platform/run.ts";
import { LocalMediaRegistry } from "../storage/media/media-registry.ts";
import { createStills } from "./stills.ts";

test("a photo becomes one JPEG, however many ask for it at once", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-stills-"));
  const vision = new VisionHelper(installVisionProgram(temp.path));
  t.after(() => vision.close());
  const registry = new LocalMediaRegistry(join(temp.path, "media.json"));
  const folder = join(temp.path, "of", "photos");
  const at = (name: string) => join(temp.path, name);
  const picture = ["-f", "lavfi", "-i", "testsrc=s=8x6", "-frames:v", "1", "-v", "error"];
  await run("ffmpeg", [...picture, at("a.png")], AbortSignal.timeout(60_000));
  // Only the extension differs between the copies: .HEIC and .heif are taken, while a.png itself
  // is answered with null further down.
  await copyFile(at("a.png"), at("a.HEIC"));
  await copyFile(at("a.png"), at("b.heif"));
  await writeFile(at("broken.heic"), "no photo");

  const stillOf = createStills({ folder, registry, vision });
  // All three calls start before a still exists. Equal content leads to an equal file name, so the
  // later calls wait for the conversion that the first one began.
  const made = await Promise.all([at("a.HEIC"), at("a.HEIC"), at("b.heif")].map(stillOf));
  const [still] = made;
  assert.ok(still);
  assert.deepEqual(new Set(made.map((entry) => entry?.path)), new Set([still.path]));
  assert.deepEqual((await readFile(still.path)).subarray(0, 3), Buffer.from([0xff, 0xd8, 0xff]));
  assert.equal(still.mime, "image/jpeg");

  assert.equal(await stillOf(at("a.png")), null);
  assert.equal(await stillOf(at("gone.heic")), null);
  await assert.rejects(stillOf(at("broken.heic")), /^Error: vision: .*Invalid data/);
  // One file proves two things: equal photos share a still, and the failed conversion of
  // broken.heic left nothing behind.
  assert.equal((await readdir(folder)).length, 1);
  vision.close();
  // The still is on disk by now, so the closed helper isn't asked to convert again.
  assert.equal((await stillOf(at("b.heif")))?.path, still.path);
  await registry.flush(); // or it writes into a folder that has gone
});

test("a phone's photo has its colours also where the system itself can't read it", async (t) => {
  if (process.platform !== "linux") return t.skip("its photo is made by programs of Linux");
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-stills-"));
  const at = (name: string) => join(temp.path, name);
  const signal = AbortSignal.timeout(60_000);
  const colour = ["-v", "error", "-f", "lavfi", "-i", "color=0xe04020:s=64x48"];
  await run("ffmpeg", [...colour, "-frames:v", "1", at("page.png")], signal);
  // The same colour gets other numbers in P3, so a conversion that ignored the profile would miss
  // the expected values.
  await run("vips", ["icc_transform", at("page.png"), at("phone.png"), "p3"], signal);
  const registry = new LocalMediaRegistry(at("media.json"));
  const vision = new VisionHelper(null);
  // A Mac without the application's own program for it.
  using _ = otherSystem("darwin");
  const stillOf = createStills({ folder: at("stills"), registry, vision });
  // Shrinks the still to a single pixel and writes it as three raw bytes: red, green, blue.
  const seen = ["-vf", "scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  // One names the colours that it has, the other names none.
  for (const name of ["phone", "page"]) {
    await run("vips", ["copy", at(`${name}.png`), `${at(`${name}.heic`)}[Q=90]`], signal);
    const still = await stillOf(at(`${name}.heic`));
    const found = await run("ffmpeg", ["-v", "error", "-i", still?.path ?? "", ...seen], signal);
    // HEIC and JPEG both lose a little, so each byte may be off by up to 5. A missing byte counts
    // as 0, which is too far from even the smallest part, 0x20.
    const isNear = [0xe0, 0x40, 0x20].every((part, i) => Math.abs((found[i] ?? 0) - part) < 6);
    assert.ok(isNear, `${name}: ${found.toString("hex")}`);
  }
  await registry.flush();
});
