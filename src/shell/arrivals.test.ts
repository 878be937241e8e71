/*
 * Starts the real application, then further copies with the same home folder, and watches what the
 * first one does with their arguments. The steps build on each other: the page opened by the first
 * link must survive the links and files that follow. A table then checks how page addresses are
 * classed for opened files.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../tests/own-home.ts";
import { until } from "../../tests/processes.ts";
import { Studio } from "../../tests/studio.ts";
import { classifyPageForOpenFiles } from "./arrivals.ts";

/**
 * Gives the source of an expression that is run inside the page, not here.
 */
const shows = (name: string) =>
  `[...document.querySelectorAll("li")].some((item) => item.textContent === "${name}")`;

test("a second copy hands its link and its files to the studio that runs", async () => {
  const films = join(home, "films");
  await mkdir(films);
  for (const name of ["first.mp4", "second.mp4"]) await writeFile(join(films, name), name);

  await using studio = new Studio(home, {}, [join(films, "first.mp4")]);
  await studio.until(shows("first.mp4"));

  // A further copy has to hand over its arguments and end by itself, with exit code 0 and no
  // signal.
  const bring = async (...args: string[]) => {
    assert.deepEqual(await new Studio(home, {}, args).ended, [0, null]);
  };
  await bring("tavren://en/studio/some-project?secret=1");
  await studio.until(`location.pathname === "/en/studio/some-project"`);
  // Neither this address nor the next is a page of the studio: one is ignored, the other belongs
  // in the system's browser.
  await bring("tavren://api/me");
  await bring("tavren://en/pricing?secret=1");
  // A folder stands for the films in it, so the second one turns up without being named.
  await bring(films);
  await studio.until(shows("second.mp4"));
  assert.equal(await studio.run("location.pathname"), "/en/studio/some-project");

  // Nobody can answer here whether to leave the work, so the page stays and the files are dropped.
  const medium = { sig: "a", name: "a.mp4", type: "video/mp4", lastModified: 1, expectedSize: 9 };
  // An open medium counts as work in progress, which is what makes the studio ask before leaving.
  await studio.run(`tavrenDesktop.keptMedia.open(${JSON.stringify(medium)})`);
  await writeFile(join(films, "third.mp4"), "third.mp4");
  await bring(join(films, "third.mp4"));
  await until(() => studio.output.includes("nobody can answer: Work is still in progress"));
  // Nothing is left in the queue, so the dropped file cannot turn up later.
  assert.equal(await studio.run("tavrenDesktop.openFiles.take().then((files) => files.length)"), 0);
  // Without a link or a file, the copy only brings the studio forward.
  await bring();
  assert.equal(await studio.run("location.pathname"), "/en/studio/some-project");

  assert.match(studio.log, /ignored a link to \/api\/me: not a page/);
  assert.match(studio.log, /would open in the browser: http:\/\/localhost:3005\/en\/pricing/);
  // The query of a link may hold private values, so the log shows paths alone.
  assert.doesNotMatch(studio.log, /secret/);
});

/**
 * The language is optional, and a name must end where the pattern does: `welcome` matches,
 * `welcomes` is taken for a project like `abc`.
 */
const addresses: [url: string, kind: ReturnType<typeof classifyPageForOpenFiles>][] = [
  ["tavren-app://app/en/studio", "home"],
  ["tavren-app://app/zh-TW/studio/?x", "home"],
  ["tavren-app://app/studio", "home"],
  ["tavren-app://app/en/studio/welcome", "auth-or-welcome"],
  ["tavren-app://app/login", "auth-or-welcome"],
  ["tavren-app://app/en/desktop/signed-in", "auth-or-welcome"],
  ["tavren-app://app/en/studio/abc", "other"],
  ["tavren-app://app/en/studio/welcomes", "other"],
  ["https://elsewhere.example/en/studio", "foreign"],
  ["data:text/html,offline", "foreign"],
];
for (const [url, kind] of addresses) {
  test(`opened files find ${url}: ${kind}`, () =>
    assert.equal(classifyPageForOpenFiles(url), kind));
}
