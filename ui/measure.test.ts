import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

const studio = new Studio(home);
after(() => studio[Symbol.asyncDispose]());
const { press, shows } = hands(studio, ".shots");

const FILM = "color=red:s=64x36:r=10:d=2[a];color=blue:s=64x36:r=10:d=2[b];[a][b]concat;sine=d=3";
const make = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", ...args]);

test("a creator sees a film's shots and hears it", async () => {
  const film = join(home, "film.webm");
  make("-filter_complex", FILM, film);
  await studio.until("Boolean(document.querySelector('.shots'))");
  studio.choose(film);
  await press("Pick a film and see its shots");
  await shows("output", "film.webm cuts at 2.0 s.");
  await studio.until(`[...document.querySelectorAll(".shots li")]
    .map((shot) => [...shot.querySelectorAll("img")].filter((one) => one.naturalWidth === 448).length)
    .join() === "3,3"`);
  await press("Pick a film and hear its speech");
  await shows("output", "film.webm is heard from 0.0 s on");
  await studio.until("Math.abs(document.querySelector('.shots audio').duration - 3) < 0.1");
});

test("a page that loads again in the middle leaves no program and no file", async () => {
  const [short, film] = [join(home, "short.webm"), join(home, "hours.webm")];
  make("-f", "lavfi", "-i", "sine=d=20", "-b:a", "8k", short);
  make("-stream_loop", "900", "-i", short, "-c", "copy", film);
  studio.choose(film);
  await press("Pick a film and hear its speech");
  await until(() => programsFor(film).some((command) => command.includes("tavren-speech-")));
  assert.equal(scratchFiles().length, 1);
  await studio.run("location.reload()").catch(() => {});
  await until(() => programsFor(film).length === 0 && scratchFiles().length === 0);

  await studio.until("Boolean(document.querySelector('.shots'))");
  studio.process.kill("SIGINT");
  assert.deepEqual(await studio.ended, [0, null]);
});

/** What the jobs of the studio's models keep while they run. */
function scratchFiles(): string[] {
  const folders = readdirSync(tmpdir()).filter((name) =>
    name.startsWith(`tavren-models-${studio.process.pid}-`),
  );
  return folders.flatMap((name) => readdirSync(join(tmpdir(), name)));
}
