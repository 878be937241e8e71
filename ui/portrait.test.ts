/*
 * Checks the Portrait corner on a drawn film of somebody walking, with models from a test site.
 * The tests of the canvas are source text that the studio evaluates in its page until it holds.
 * First the blur has to appear and follow its slider, then the reading processes are frozen and
 * killed, and at last an upright film must keep its shape.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { DEPTH_FILE, PERSON_FILE } from "../src/models/runtime/model-files.ts";
import { run } from "../src/platform/run.ts";
import { drawnPicture } from "../tests/drawn-people.ts";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { writeFilm } from "../tests/picture-film.ts";
import { writePortraitGraphs } from "../tests/portrait-graphs.ts";
import { processesFor, until } from "../tests/processes.ts";
import { ModelHost } from "../tests/site/model-host.ts";
import { startSite } from "../tests/site/site.ts";
import { Studio } from "../tests/studio.ts";

const SECRET = "0123456789abcdef".repeat(4);

/** Somebody walks along a chequered wall. */
async function walk(path: string) {
  const [width, height] = [640, 360];
  const scene = async (x: number) => {
    const picture = await drawnPicture(width, height, [{ x, y: 200, size: 140 }]);
    // Goes pixel by pixel, four bytes each. At byte 2568 that is pixel 642, so column 2 of row 1.
    for (let at = 0; at < picture.data.length; at += 4) {
      const [red = 0, , blue = 0] = picture.data.subarray(at);
      // Only what is bluer than red counts as wall and is repainted; the person keeps the drawn
      // colours.
      if (blue <= red) continue;
      const [column, row] = [(at / 4) % width, Math.floor(at / 4 / width)];
      const isLight = (Math.floor(column / 8) + Math.floor(row / 8)) % 2 === 0;
      picture.data.set(isLight ? [110, 130, 170] : [30, 50, 100], at);
    }
    return picture;
  };
  // The person moves 8 pixels a step, from 180 to 412.
  const steps = Array.from({ length: 30 }, (_, step) => scene(180 + step * 8));
  return writeFilm(path, await Promise.all(steps), 10);
}

/** How much the wall's squares differ at the top of the picture, where nobody is. */
const contrast = `(({ width }) => {
  const screen = document.querySelector(".portrait canvas").getContext("2d");
  const { data } = screen.getImageData(0, 4, width, 1);
  const reds = data.filter((_, at) => at % 4 === 0);
  return Math.max(...reds) - Math.min(...reds);
})(document.querySelector(".portrait canvas"))`;
/** Whether the canvas shows the film's frame as it is. */
const showsFrame = `((video, canvas) => {
  const { width, height } = canvas;
  const copy = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  copy.drawImage(video, 0, 0, width, height);
  const [film, shown] = [copy, canvas.getContext("2d")].map(
    (screen) => screen.getImageData(0, 0, width, height).data,
  );
  return !video.seeking && film.every((value, at) => Math.abs(value - shown[at]) < 9);
})(document.querySelector(".portrait video"), document.querySelector(".portrait canvas"))`;
/**
 * Not an element but the text of an expression, put into the larger ones below.
 */
const video = `document.querySelector(".portrait video")`;
const isPlaying = `!${video}.paused`;
const play = `${video}.play().then(() => true)`;

test("a creator softens what lies behind somebody while the film plays", async () => {
  await using site = await startSite();
  const host = new ModelHost(site, SECRET);
  const { depthModel, personModel } = await writePortraitGraphs(join(home, "graphs"));
  const pins = join(home, "pins.json");
  const known = {
    depth: host.offer("depth", "2", { [DEPTH_FILE]: await readFile(depthModel) }),
    portrait: host.offer("portrait", "1", { [PERSON_FILE]: await readFile(personModel) }),
  };
  // Has to be there before the studio starts, which is told only its path.
  await writeFile(pins, JSON.stringify(known));
  const env = { TAVREN_MODEL_PINS: pins, TAVREN_MODEL_SECRET: SECRET };
  await using studio = new Studio(home, { TAVREN_SITE_URL: site.origin, ...env });
  studio.choose(await walk(join(home, "walk.mp4")));
  const { click, type } = hands(studio, ".portrait");
  await click("button");

  // While the models are fetched, the film is shown as it is, and its last frame waits for them.
  await studio.until(`${contrast} > 60`);
  // The reds of the squares are 110 and 30, so a sharp wall differs by about 80: over 60 passes as
  // sharp, under 25 as softened. The film has to stand still here, so the look must arrive without
  // a new frame.
  await studio.until(`!(${isPlaying}) && ${contrast} < 25`);
  // No new frame comes while the film stands still, so this shows that a slider redraws the one on
  // the canvas.
  await type("blur", "0");
  await studio.until(`${contrast} > 60`);
  await type("blur", "0.6");
  await studio.until(`${contrast} < 25`);
  // Holds only while the film plays with its look. If it has ended, the text starts it again and
  // answers false, so that the polling goes on.
  const look = `${isPlaying} ? ${contrast} < 25 : (${play}, false)`;
  await studio.until(look);

  const readers = () => [...processesFor(join(home, "Tavren", "portrait")).keys()];
  const before = readers();
  // Without a process to freeze, the steps below would prove nothing.
  assert.ok(before.length > 0);
  // A stopped process neither answers nor fails, so its readings stay pending.
  for (const pid of before) process.kill(pid, "SIGSTOP");
  // While an answer is late, the creator still sees the frame that was gone to.
  for (const second of [0.15, 2.75]) {
    await studio.run(`{ ${video}.pause(); ${video}.currentTime = ${second}; }`);
    await studio.until(showsFrame);
  }
  // SIGKILL also ends processes that are stopped.
  for (const pid of before) process.kill(pid, "SIGKILL");
  const isNew = (pid: number) => !before.includes(pid);
  // Asks for a process that wasn't there before and for the look on a playing film, so readers
  // must have been started anew.
  await until(async () => readers().some(isNew) && (await studio.run(look)));

  const upright = join(home, "upright.mp4");
  // The pictures are copied as they are and only marked as turned: stored as 640 by 360, shown as
  // 360 by 640.
  const turned = ["-i", join(home, "walk.mp4"), "-c", "copy", "-metadata:s:v", "rotate=90"];
  await run("ffmpeg", ["-v", "error", ...turned, upright], AbortSignal.timeout(60_000));
  studio.choose(upright);
  await click("button");
  // Scaled to a long edge of 480, the canvas is 270 by 480, which is exactly 9 to 16.
  await studio.until(`(({ width, height }) => width / height === 9 / 16)
    (document.querySelector(".portrait canvas"))`);
});
