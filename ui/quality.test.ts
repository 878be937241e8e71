import assert from "node:assert/strict";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { processesFor, until } from "../tests/processes.ts";
import { writeQualityGraphs } from "../tests/quality-graphs.ts";
import { ModelHost } from "../tests/site/model-host.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

const SECRET = "0123456789abcdef".repeat(4);

test("a creator slows, enlarges and cleans a film, plays the results, and loses none", async () => {
  await using media = await mediaFolder();
  await using site = await startSite();
  const host = new ModelHost(site, SECRET);
  const models = await writeQualityGraphs(media.path("models"));
  const packages = [
    ["fastdvdnet", "2", models.videoDenoiseDir],
    ["realesrgan", "1", dirname(models.upscaleModel)],
    ["rife", "2", dirname(models.framesModel)],
  ] as const;
  const offers = packages.map(async ([id, rev, folder]) => {
    const read = async (name: string) => [name, await readFile(join(folder, name))];
    const files = await Promise.all((await readdir(folder)).map(read));
    return [id, host.offer(id, rev, Object.fromEntries(files))];
  });
  const pins = join(home, "pins.json");
  await writeFile(pins, JSON.stringify(Object.fromEntries(await Promise.all(offers))));
  const env = {
    TAVREN_SITE_URL: site.origin,
    TAVREN_MODEL_PINS: pins,
    TAVREN_MODEL_SECRET: SECRET,
  };
  await using studio = new Studio(home, env);
  const { type, click, shows } = hands(studio, ".quality");
  await makeProject(studio, "Beach");
  const projects = join(home, "Videos", "Tavren");
  let title = "Beach";
  const moving = ["-f", "lavfi", "-i", "testsrc2=s=160x90:r=25:d=4"];
  const film = await media.make("Beach Day.mp4", ...moving, "-f", "lavfi", "-i", "sine=d=4");
  const played = (at: number) =>
    studio.until(`(() => {
      const { duration, videoHeight } = document.querySelectorAll(".quality video")[${at}] ?? {};
      return duration > 0 && videoHeight > 0;
    })()`);

  studio.choose(film);
  await click("[value=pick]");
  await shows("output", "Beach Day.mp4 is here.");
  await played(0);
  await type("to", "1");
  for (const [mode, said] of [
    ["slow_motion", "Beach Day-slow 2x.mp4 is there: 2 s, without sound."],
    ["upscale", "Beach Day-180p.mp4 is there: 1 s, with its sound."],
    ["denoise", "Beach Day-denoised.mp4 is there: 1 s, with its sound."],
  ] as const) {
    await type("mode", mode);
    await click("[value=improve]");
    await shows("output", said);
  }
  await played(3);

  await type("mode", "frame_rate");
  await type("fps", "25");
  await click("[value=improve]");
  await shows("output", "not_faster: the video already has 25 frames a second");
  await type("fps", "120");
  await type("to", "4");
  const films = ["180p", "denoised", "slow 2x"].map((how) => `Beach Day-${how}.mp4`);
  const begin = async () => {
    await click("[value=improve]");
    await shows("output", "Working, ");
    assert.equal((await readdir(join(projects, title, "generated"))).length, films.length + 1);
  };
  const nothingIsLeft = async () => {
    assert.deepEqual(await readdir(projects), [title]);
    assert.deepEqual((await readdir(join(projects, title, "generated"))).sort(), films);
  };
  await begin();
  await click("[value=stop]");
  await shows("output", "Stopped.");
  await nothingIsLeft();

  await begin();
  for (const [pid, command] of processesFor(home)) {
    if (command.startsWith("tavren-video")) process.kill(pid, "SIGKILL");
  }
  await shows("output", "That failed: the model process ended");
  await nothingIsLeft();

  // The project gets another name meanwhile, and its folder afterwards.
  await begin();
  const project = hands(studio, "section:nth-child(2)");
  await project.type("title", "Sea");
  await project.shows("output", "Saved.");
  await shows("output", "Beach Day-120fps.mp4 is there");
  films.unshift("Beach Day-120fps.mp4");
  title = "Sea";
  await studio.run("tavrenDesktop.projects.list()");
  await nothingIsLeft();

  await begin();
  await studio[Symbol.asyncDispose]();
  const generated = join(projects, title, "generated");
  assert.equal((await readdir(generated)).length, films.length + 1);
  await using again = new Studio(home, env);
  await again.until("document.querySelectorAll('section').length > 0");
  await until(async () => (await readdir(generated)).length === films.length);
});
