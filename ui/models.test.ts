/*
 * Checks that a model's download survives the end of the studio that began it. A host of the
 * test's own stalls the first download, a second studio with the same home finishes it, and the
 * model is then run, deleted, and the studio asked to quit. The pins and the secret in env make
 * the studio fetch from this host.
 */
import assert from "node:assert/strict";
import { statSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { writePersonGraph } from "../tests/person-graph.ts";
import { programsFor, until } from "../tests/processes.ts";
import { ModelHost } from "../tests/site/model-host.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

const SECRET = "0123456789abcdef".repeat(4);

/** A picture whose left half is red, which the made model takes for a person. */
const CUT_OUT = `(async () => {
  const [width, height] = [320, 180];
  const rgba = new Uint8Array(width * height * 4);
  for (let at = 0; at < rgba.length; at += 4) rgba[at] = (at / 4) % width < width / 2 ? 255 : 0;
  const matte = await tavrenDesktop.personMatte(rgba, width, height);
  return matte && [matte.length, matte[10], matte[width - 10]];
})()`;

test("a model goes on downloading after the studio was killed, and finds the person", async () => {
  await using site = await startSite();
  const host = new ModelHost(site, SECRET);
  const graph = join(home, "person.onnx");
  await writePersonGraph(graph);
  const files = { "selfie_multiclass.onnx": await readFile(graph) };
  const portrait = host.offer("portrait", "1", files);
  const pins = join(home, "pins.json");
  await writeFile(pins, JSON.stringify({ portrait }));
  const env = {
    TAVREN_SITE_URL: site.origin,
    TAVREN_MODEL_PINS: pins,
    TAVREN_MODEL_SECRET: SECRET,
  };
  const line = '[data-id="portrait"]';

  // The first answer stops after 100 bytes without ending, so the download hangs at a size that
  // the test can wait for.
  host.faults.push({ after: 100, comes: "silence" });
  // The end of this block disposes of the first studio while its download still hangs.
  {
    await using studio = new Studio(home, env);
    const { click } = hands(studio, ".models");
    await click("summary");
    await click(`${line} button`);
    const part = "Tavren/models/portrait/1.partial/selfie_multiclass.onnx.part";
    await until(() => statSync(join(home, part), { throwIfNoEntry: false })?.size === 100);
  }

  await using studio = new Studio(home, env);
  const { click, shows } = hands(studio, ".models");
  await click("summary");
  await click(`${line} button`);
  await shows(line, "installed");
  // The first download began at byte 0 and the second at byte 100, so the part on the disk was
  // used and not fetched again.
  assert.deepEqual(host.begun, [0, 100]);
  // The matte has a value for each pixel: 320 × 180 = 57600. Pixel 10 lies in the red half and
  // gives 255, pixel 310 in the other and gives 0.
  await studio.until(`(${CUT_OUT}).then((found) => found?.join() === "57600,255,0")`);
  await click(`${line} button`);
  await shows(line, "missing");
  studio.process.kill("SIGINT");
  assert.deepEqual(await studio.ended, [0, null]);
  await until(() => programsFor(home).length === 0);
});
