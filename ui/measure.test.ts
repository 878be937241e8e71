/*
 * Checks in one shared studio that films are cut into shots, heard, searched by a word and let go
 * of when the page leaves. The films are made by ffmpeg with known colours and lengths, so the
 * expected times follow from how they were made. The tests run in order and lean on each other:
 * the second picks the film that the first has left chosen, and the last one ends the studio.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { TOKENS, writeFrameSearchGraphs } from "../tests/frame-search-graphs.ts";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { siteWithModels } from "../tests/site/model-site.ts";
import { Studio } from "../tests/studio.ts";

const models = join(home, "models");
await writeFrameSearchGraphs(join(models, "b16"));
const site = await siteWithModels({ siglip2: models });
const studio = new Studio(home, site.env);
// The studio goes first, so that it doesn't lose the site while it still runs.
after(async () => {
  await studio[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});
const { press, shows } = hands(studio, ".shots");

/**
 * Two seconds of red and two of blue give one cut at 2.0 s. The sound lasts only three of the four
 * seconds, so its length can't be mistaken for the film's.
 */
const FILM = "color=red:s=64x36:r=10:d=2[a];color=blue:s=64x36:r=10:d=2[b];[a][b]concat;sine=d=3";
const make = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", ...args]);

test("a creator sees a film's shots and hears it", async () => {
  const film = join(home, "film.webm");
  make("-filter_complex", FILM, film);
  await studio.until("Boolean(document.querySelector('.shots'))");
  studio.choose(film);
  await press("Pick a film and see its shots");
  await shows("output", "film.webm cuts at 2.0 s.");
  // Counts the pictures that have loaded at 448 pixels wide: "3,3" means two shots with three
  // pictures each. A picture that is still loading has a natural width of 0.
  await studio.until(`[...document.querySelectorAll(".shots li")]
    .map((shot) => [...shot.querySelectorAll("img")].filter((one) => one.naturalWidth === 448).length)
    .join() === "3,3"`);
  await press("Pick a film and hear its speech");
  await shows("output", "film.webm is heard from 0.0 s on");
  await studio.until("Math.abs(document.querySelector('.shots audio').duration - 3) < 0.1");

  for (const name of ["cut.mp4", "empty.mp4"]) {
    // One file is the first 200 bytes of the film, the other has none at all. Both must give the
    // same plain message.
    writeFileSync(join(home, name), readFileSync(film).subarray(0, name === "cut.mp4" ? 200 : 0));
    studio.choose(join(home, name));
    for (const what of ["see its shots", "hear its speech"]) {
      await press(`Pick a film and ${what}`);
      await shows("output", `${name} can't be read`);
    }
  }
  // The shots of the good film must not stay on the page beneath a message about another one.
  assert.equal(await studio.run("document.querySelectorAll('.shots li').length"), 0);
  // Left for the next test, which picks a film without choosing one itself.
  studio.choose(film);
});

test("a page finds the frames that a word describes", async () => {
  // The vectors lie one after another in a flat array, so frame 2 begins at 2 * dim. Each frame's
  // score is its dot product with the word's vector, and the times come back with the best first.
  const best = await studio.run(`(async () => {
    const { frameSearchIndex, frameSearchText, pickLocalMedia } = tavrenDesktop;
    const [{ contentSig }] = await pickLocalMedia({ kinds: ["video"] });
    const { times, vectors, dim } = await frameSearchIndex(contentSig, 1);
    const word = await frameSearchText(new Int32Array([${TOKENS.blue}]));
    const scoreAt = (at) => word.reduce((sum, value, k) => sum + value * vectors[at * dim + k], 0);
    const places = [...times.keys()].sort((a, b) => scoreAt(b) - scoreAt(a));
    return places.map((at) => times[at]);
  })()`);
  const [first, second, ...others] = best as number[];
  // The blue half holds the frames at 2.5 and 3.5 s. Which of the two scores higher doesn't
  // matter, so they are sorted before comparing.
  assert.deepEqual([first, second].sort(), [2.5, 3.5]);
  assert.deepEqual(others.sort(), [0.5, 1.5]);
});

test("a page that loads again in the middle leaves no program and no file", async () => {
  const [short, film] = [join(home, "short.webm"), join(home, "hours.webm")];
  make("-f", "lavfi", "-i", "sine=d=20", "-b:a", "8k", short);
  // Repeating 20 s another 900 times gives 18,020 s, about five hours, without encoding anew. That
  // is long enough for the work to be still going when the page reloads.
  make("-stream_loop", "900", "-i", short, "-c", "copy", film);
  studio.choose(film);
  await press("Pick a film and hear its speech");
  await until(() => programsFor(film).some((command) => command.includes("tavren-speech-")));
  assert.equal(scratchFiles().length, 1);
  // The reload can cut off the answer to this very call, so its failure means nothing.
  await studio.run("location.reload()").catch(() => {});
  await until(() => programsFor(film).length === 0 && scratchFiles().length === 0);

  await studio.until("Boolean(document.querySelector('.shots'))");
  studio.process.kill("SIGINT");
  // Code 0 and no signal: the studio has ended by itself in good order and was not simply struck
  // down.
  assert.deepEqual(await studio.ended, [0, null]);
});

/** What the jobs of the studio's models keep while they run. */
function scratchFiles(): string[] {
  // The process id in the name leaves out the folders of other studios on the same machine.
  const folders = readdirSync(tmpdir()).filter((name) =>
    name.startsWith(`tavren-models-${studio.process.pid}-`),
  );
  return folders.flatMap((name) => readdirSync(join(tmpdir(), name)));
}
