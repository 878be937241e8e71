/*
 * Checks in a real studio that a clicked thing is outlined in the right place, even before it has
 * been followed to the end. The film is made by the test, which knows where the thing is at each
 * time, so the outline can be measured in the canvas's pixels. Small graphs written by the test
 * stand for the model.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { test } from "node:test";
import { hands } from "../tests/hands.ts";
import { filmHidingThing, placeOfThing, pointOnThing } from "../tests/hiding-thing.ts";
import { writeObjectGraphs } from "../tests/object-graphs.ts";
import { home } from "../tests/own-home.ts";
import { siteWithModels } from "../tests/site/model-site.ts";
import { Studio } from "../tests/studio.ts";

/** The film is shown with 24 frames a second, and masks are made of 30. */
const SLOWER = 30 / 24;

/** Whether the outline in the page goes around the thing as it is at a time. */
function isOutlined(t: number): string {
  // The film was slowed by 1.25, so a time on the page is divided by that to find the place: 0.51
  // s shows what was at 0.408 s.
  const { x, w } = placeOfThing(t / SLOWER) ?? { x: 0, w: 0 };
  return `(() => {
    const canvas = document.querySelector(".objects canvas");
    const { width, height } = canvas;
    const { data } = canvas.getContext("2d").getImageData(0, 0, width, height);
    const isLine = (at) => data[at] < 160 && data[at + 1] > 120 && data[at + 2] > 200;
    const columns = [];
    for (let at = 0; at < data.length; at += 4) if (isLine(at)) columns.push((at / 4) % width);
    const sides = [Math.min(...columns) / width, Math.max(...columns) / width];
    return Math.abs(sides[0] - ${x}) < 0.02 && Math.abs(sides[1] - ${x + w}) < 0.02;
  })()`;
}

test("a creator clicks a thing and sees it outlined while it is still followed", async () => {
  const edgetam = await writeObjectGraphs(join(home, "graphs"));
  await using site = await siteWithModels({ edgetam });
  await using studio = new Studio(home, site.env);
  const quick = filmHidingThing(join(home, "quick.mp4"), { frames: 40 });
  const film = join(home, "film.mp4");
  // The timestamps are stretched and the frames copied as they are. Its 40 frames take 40 / 24, or
  // about 1.7 s, which the studio later names as the whole length.
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-itsscale",
    `${SLOWER}`,
    "-i",
    quick,
    "-c",
    "copy",
    film,
  ]);
  studio.choose(film);
  const { click, shows } = hands(studio, ".objects");
  const said = `document.querySelector(".objects output").textContent`;
  const goTo = (t: number) =>
    studio.run(`{
      const slider = document.querySelector(".objects input");
      slider.value = ${t};
      slider.dispatchEvent(new Event("input"));
    }`);

  await click("[value=pick]");
  await studio.until(`document.querySelector(".objects canvas").width === 320`);
  await goTo(0.51);
  const { x, y } = pointOnThing(0.51 / SLOWER);
  // A click marks the frame that the canvas shows, so the test first waits until the thing's
  // bright red is drawn at that place.
  await studio.until(`(() => {
    const canvas = document.querySelector(".objects canvas");
    const place = [${x} * canvas.width, ${y} * canvas.height];
    return canvas.getContext("2d").getImageData(...place, 1, 1).data[0] > 200;
  })()`);
  const clickThing = (times = 1) =>
    studio.run(`{
      const canvas = document.querySelector(".objects canvas");
      const { left, top, width, height } = canvas.getBoundingClientRect();
      const at = { clientX: left + ${x} * width, clientY: top + ${y} * height };
      for (let clicks = 0; clicks < ${times}; clicks++) canvas.dispatchEvent(new MouseEvent("click", at));
    }`);
  await clickThing();
  // Both must hold at once: the message still says that it is following while the outline is
  // already there.
  await studio.until(`${said}.startsWith("Following") && ${isOutlined(0.51)}`);

  await shows("output", "of 1.7 s.");
  await goTo(0.13);
  // This is earlier than the clicked frame, so the thing must have been followed backwards too.
  await studio.until(isOutlined(0.13));

  // One mark was made before, so 31 of these 40 clicks are taken and the other nine are refused.
  await clickThing(40);
  await shows("output", "32 marks, and takes no more");
  // The refusals don't end the work on the 32 marks: its result still comes.
  await shows("output", "It is seen for");
});
