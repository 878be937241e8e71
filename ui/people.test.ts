/*
 * Plays through the People corner in a running studio, with face models that come from a test
 * site. A drawn film is added, a first look is stopped while a model is being fetched, and a
 * second one has to find two people at known times. One of them gets a name, and a second studio
 * on the same home folder must still know it.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { FACE_FILES, FACE_ID_FILE } from "../src/models/runtime/model-files.ts";
import { meeting, writeDrawnFilm } from "../tests/drawn-people.ts";
import { writeFaceGraphs } from "../tests/face-graphs.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { until } from "../tests/processes.ts";
import { ModelHost } from "../tests/site/model-host.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

const SECRET = "0123456789abcdef".repeat(4);

/** A site that has the models, and what a studio has to know of it. */
async function siteWithFaceModels() {
  const site = await startSite();
  const host = new ModelHost(site, SECRET);
  const { faceDir } = await writeFaceGraphs(join(home, "graphs"));
  // Reads the named graph files and offers them as one model, keyed by file name. What comes back
  // goes into the pins.
  const offer = async (id: string, names: string[]) => {
    const read = async (name: string) => [name, await readFile(join(faceDir, name))] as const;
    return host.offer(id, "1", Object.fromEntries(await Promise.all(names.map(read))));
  };
  const pins = join(home, "pins.json");
  const known = {
    mediapipe: await offer("mediapipe", Object.values(FACE_FILES)),
    faceid: await offer("faceid", [FACE_ID_FILE]),
  };
  // The studio gets only the path of this file, so it has to be written before one starts.
  await writeFile(pins, JSON.stringify(known));
  const env = {
    TAVREN_SITE_URL: site.origin,
    TAVREN_MODEL_PINS: pins,
    TAVREN_MODEL_SECRET: SECRET,
  };
  return { host, env, [Symbol.asyncDispose]: () => site[Symbol.asyncDispose]() };
}

test("a creator finds the people of a film, names one and finds her again after a restart", async () => {
  await using site = await siteWithFaceModels();
  const film = await writeDrawnFilm(join(home, "meeting.webm"), meeting(), 2);
  // The block ends the first studio before the second one opens the same home folder.
  {
    await using studio = new Studio(home, site.env);
    await makeProject(studio, "Harbour");
    studio.choose(film);
    await hands(studio, ".media-panel").click("[name=add]");
    await studio.until(`Boolean(document.querySelector('li[title="media/meeting.webm"]'))`);
    const { click, press, shows } = hands(studio, ".people");
    // The fault keeps the first fetch from finishing, and the wait below makes sure that Stop
    // comes after it has begun.
    site.host.faults.push({ after: 10, comes: "silence" });
    await press("Look for people");
    await until(() => site.host.begun.length > 0);
    await click("[value=stop]");
    await shows("output", "Stopped.");
    // Stop cancels the scan by its ticket; the fetch of the model is cancelled separately, before
    // the next look.
    await studio.run("tavrenDesktop.modelStore.cancel('mediapipe')");
    await press("Look for people");
    await shows("output", "2 people. 1 of 1 files could be looked at.");
    // A picture that hasn't loaded has a natural width of 0, so this also proves that both faces
    // can be shown.
    await studio.until(`[...document.querySelectorAll(".people img")]
      .map((face) => face.naturalWidth).join() === "112,112"`);
    // The total is the sum of the ranges: 3.0 and 1.5 make 4.5 seconds.
    await shows("li", "4.5 s: 0.0–3.0, 4.5–6.0");
    assert.deepEqual(
      await studio.run(`(async () => {
      const [{ id }] = await tavrenDesktop.projects.list();
      const { files } = await tavrenDesktop.projects.panel(id);
      const { sig } = files.find(({ kind }) => kind === "video");
      const frames = await tavrenDesktop.frameScans.people(sig, [0.2, 1.7]);
      return frames.map(({ faces }) => faces.length);
    })()`),
      [2, 1],
    );
    // Setting a value by script fires no event, so the change that saves the name is sent by hand.
    await studio.run(`{
      const field = document.querySelectorAll(".people li input")[1];
      field.value = "Ada";
      field.dispatchEvent(new Event("change"));
    }`);
    // The name was entered in the second row and is awaited in the first: the redrawn list puts
    // her on top.
    await studio.until(`document.querySelector(".people li input")?.value === "Ada"`);
  }
  await using studio = new Studio(home, site.env);
  await hands(studio, "main").press("Harbour");
  await studio.until(`document.querySelector(".people li input")?.value === "Ada"`);
  assert.equal(await studio.run("document.querySelectorAll('.people li').length"), 2);
});
