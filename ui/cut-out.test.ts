/*
 * The test picks media in the desktop page, presses a cut-out button and reads the alpha of two
 * pixels from the canvas. A local site and model host hand out a small made model, and the studio
 * finds it through a pins file named in its environment, so that file is written before the studio
 * starts. The same steps run for a photo and a film, followed by a film that can't be played and
 * one replaced under its old name.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { PERSON_FILE } from "../src/models/runtime/model-files.ts";
import { run } from "../src/platform/run.ts";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { writePersonGraph } from "../tests/person-graph.ts";
import { ModelHost } from "../tests/site/model-host.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

const SECRET = "0123456789abcdef".repeat(4);

/** How opaque the left and the right of the picture are. */
const opacities = `(() => {
  const { width, height } = document.querySelector(".cut-out canvas");
  const screen = document.querySelector(".cut-out canvas").getContext("2d");
  return [0.25, 0.75].map((x) => screen.getImageData(width * x, height / 2, 1, 1).data[3]);
})()`;

test("a creator cuts people out of a photo and of a film's frame", async () => {
  await using site = await startSite();
  const host = new ModelHost(site, SECRET);
  const graph = join(home, "person.onnx");
  await writePersonGraph(graph);
  const pins = join(home, "pins.json");
  const known = { portrait: host.offer("portrait", "1", { [PERSON_FILE]: await readFile(graph) }) };
  await writeFile(pins, JSON.stringify(known));
  const env = { TAVREN_MODEL_PINS: pins, TAVREN_MODEL_SECRET: SECRET };
  await using studio = new Studio(home, { TAVREN_SITE_URL: site.origin, ...env });
  const { click, shows } = hands(studio, ".cut-out");

  // The made model takes red for a person.
  const scene = "color=blue:s=320x180:r=10:d=1,drawbox=w=iw/2:h=ih:color=red:t=fill";
  // What is in `how` comes after the scene's input, so it can hold output options or a second
  // input with its own codec. An existing file is overwritten by `-y`.
  const pick = async (name: string, ...how: string[]) => {
    const path = join(home, name);
    const args = ["-v", "error", "-y", "-f", "lavfi", "-i", scene, ...how, path];
    await run("ffmpeg", args, AbortSignal.timeout(60_000));
    studio.choose(path);
    await click("[value=pick]");
  };
  for (const name of ["photo.png", "film.mp4"]) {
    await pick(name, ...(name === "photo.png" ? ["-frames:v", "1"] : []));
    await shows("output", name);
    assert.deepEqual(await studio.run(opacities), [255, 255]);
    // The first time, the model has to be fetched.
    await studio.until(`(document.querySelector(".cut-out [value=people]").click(),
      new Promise((done) => setTimeout(done, 300)).then(() => ${opacities}[1] === 0))`);
    // Red fills x from 0 to 159 of 320. The pixel at 80 stays opaque and the one at 240 becomes
    // clear.
    assert.deepEqual(await studio.run(opacities), [255, 0]);
  }

  // Only its sound could be played.
  await pick("edited.mov", "-f", "lavfi", "-i", "sine=d=1", "-c:v", "prores_ks");
  await shows("output", "this page can't play it");
  // The film that is there now is shown, and not the one that was there before.
  await pick("film.mp4", "-s", "160x90");
  // The path is the same as before, so only the width, 160 instead of 320, tells the two films
  // apart.
  await studio.until(`document.querySelector(".cut-out canvas").width === 160`);
});
