/*
 * Sends one generated film through every mode of the quality panel and compares the page's words
 * with the files in the project's folder. Three runs finish first; later ones are stopped, killed,
 * renamed under way or cut off by quitting. The variables `films` and `title` hold what the disk
 * should show at each point, so the steps depend on their order.
 */
import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { processesFor, until } from "../tests/processes.ts";
import { writeQualityGraphs } from "../tests/quality-graphs.ts";
import { siteWithModels } from "../tests/site/model-site.ts";
import { Studio } from "../tests/studio.ts";

test("a creator slows, enlarges and cleans a film, plays the results, and loses none", async () => {
  await using media = await mediaFolder();
  const models = await writeQualityGraphs(media.path("models"));
  await using site = await siteWithModels({
    fastdvdnet: models.videoDenoiseDir,
    realesrgan: dirname(models.upscaleModel),
    rife: dirname(models.framesModel),
  });
  await using studio = new Studio(home, site.env);
  const { type, click, shows } = hands(studio, ".quality");
  await makeProject(studio, "Beach");
  const projects = join(home, "Videos", "Tavren");
  let title = "Beach";
  // The expected texts follow from this source: its 90 lines become 180 when enlarged, and its 25
  // frames a second are the rate that frame_rate has to exceed.
  const moving = ["-f", "lavfi", "-i", "testsrc2=s=160x90:r=25:d=4"];
  const film = await media.make("Beach Day.mp4", ...moving, "-f", "lavfi", "-i", "sine=d=4");
  // Counts from 0: the film as it was comes first, so 3 is the last of three results. A video that
  // isn't there yet gives undefined, which is never above 0, and the wait goes on.
  const played = (at: number) =>
    studio.until(`(() => {
      const { duration, videoHeight } = document.querySelectorAll(".quality video")[${at}] ?? {};
      return duration > 0 && videoHeight > 0;
    })()`);

  studio.choose(film);
  await click("[value=pick]");
  await shows("output", "Beach Day.mp4 is here.");
  await played(0);
  // Only the first second is worked on, which is why slowing it twice gives 2 s while the other
  // modes give 1 s.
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
  // Kept in sorted order, because nothingIsLeft() compares it with a sorted listing. The 120fps
  // film goes in front later for the same reason.
  const films = ["180p", "denoised", "slow 2x"].map((how) => `Beach Day-${how}.mp4`);
  const begin = async () => {
    await click("[value=improve]");
    await shows("output", "Working, ");
    // The one file too many is the unfinished film, which lies beside the finished ones while the
    // work runs.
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
  // Waits for a listing before looking at the disk, where Sea must by then be the only folder.
  await studio.run("tavrenDesktop.projects.list()");
  await nothingIsLeft();

  await begin();
  await studio[Symbol.asyncDispose]();
  const generated = join(projects, title, "generated");
  // Quitting leaves the unfinished film behind; the next studio on the same home has to clear it
  // away.
  assert.equal((await readdir(generated)).length, films.length + 1);
  await using again = new Studio(home, site.env);
  await again.until("document.querySelectorAll('section').length > 0");
  await until(async () => (await readdir(generated)).length === films.length);
});
