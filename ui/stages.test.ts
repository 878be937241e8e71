/*
 * Tests the corner that draws web pages, and the film export that uses such pages, by pixels of
 * the canvas and by the painter processes that are running. The tests share one studio and must
 * run in order: the first makes the project and its page, later ones write into the same edit
 * folder, and the last kills the studio. Waiting for painters to appear and then to be gone shows
 * that drawing had begun and that nothing of it was left.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { ProjectWorkspaces } from "../src/agents/runtimes/workspaces.ts";
import { sweepScratch } from "../src/platform/files/scratch-folder.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { Studio } from "../tests/studio.ts";

const studio = new Studio(home);
after(() => studio[Symbol.asyncDispose]());
const { type, press, shows } = hands(studio, ".stages");

/**
 * Looks at the same root as the running studio, so that dirFor gives the folder where the studio
 * looks for a project's pages.
 */
const workspaces = new ProjectWorkspaces({
  root: join(home, "Tavren", "agents", "workspaces"),
  account: async () => null,
});
const painters = () => programsFor(join(home, "Tavren", "painters"));

/** A page that is all of one colour, and says which it was given to draw. */
const page = (colour: string) => `<!doctype html><body style="margin: 0">
  <div id="stage" style="width: 960px; height: 540px"></div><script>
    window.frameAt = (t) => {
      stage.style.background = "${colour}";
      if (parent !== window) parent.postMessage({ type: "tavren-code-stage:error", message: "${colour} is drawn" }, "*");
    };
    window.__ready = true;
  </script>`;

/**
 * Gives red, green, blue and alpha of one point, each from 0 to 255.
 */
const pixel = (x: number, y: number) =>
  studio.run(
    `[...document.querySelector(".stages canvas").getContext("2d").getImageData(${x}, ${y}, 1, 1).data]`,
  );

test("a creator sees titles and live pages in the picture, and the page again when it changes", async () => {
  await makeProject(studio, "Sea");
  await studio.until("window.tavrenDesktop.projects.list().then((all) => all.length === 1)");
  const [{ id }] = (await studio.run("window.tavrenDesktop.projects.list()")) as [{ id: string }];
  await press("Draw this frame");
  await shows("output", "without a page: the project has no “edit/page.html”");
  // The title's box starts 60 from the left and ends 50 above the bottom, at 490. So (70, 485)
  // lies in its padding, clear of letters: half-black over nothing, alpha 128. The time is 1, when
  // the title has finished moving in.
  assert.deepEqual(await pixel(70, 485), [0, 0, 0, 128]);
  // Far from the title and with no page, the canvas stays fully transparent.
  assert.deepEqual(await pixel(900, 50), [0, 0, 0, 0]);

  const edit = join(await workspaces.dirFor(id), "edit");
  mkdirSync(edit, { recursive: true });
  writeFileSync(join(edit, "page.html"), page("lime"));
  await press("Draw this frame");
  await shows("output", "The frame is drawn.");
  assert.deepEqual(await pixel(900, 50), [0, 255, 0, 255]);
  // Half-black over lime halves the green from 255 to 127, which shows that the title lies over
  // the page.
  assert.deepEqual(await pixel(70, 485), [0, 127, 0, 255]);

  await press("Play the page live");
  await shows("output", "The page says: lime is drawn");
  // Nothing is pressed this time: the watcher has to notice the new file and load the page again.
  writeFileSync(join(edit, "page.html"), page("red"));
  await shows("output", "The page says: red is drawn");

  await type("time", "0");
  await press("Draw every frame");
  await until(() => painters().length > 0);
  // The timer lets this call return before the reload takes its page away. The painters have to
  // end although the page that opened them is gone.
  await studio.run("void setTimeout(() => location.reload())");
  await until(() => painters().length === 0);
});

test("a film that waits for a page which never gets ready stops at once", async () => {
  const [{ id }] = (await studio.run("window.tavrenDesktop.projects.list()")) as [{ id: string }];
  // This page never sets __ready, so a painter that opens it goes on waiting.
  writeFileSync(join(await workspaces.dirFor(id), "edit", "never.html"), "<p>");
  const times = { startFrame: 0, durationFrames: 9, source: [0, 0], speed: 1 };
  const clip = { id: "c", kind: "codeStage", label: "Sea", entry: "edit/never.html", ...times };
  const timeline = JSON.stringify({ title: "Sea", comp: { clips: [clip] } });
  // Stringified a second time, the timeline becomes a quoted literal within the code that is run.
  await studio.run(
    `window.tavrenDesktop.projects.write("${id}", "project", ${JSON.stringify(timeline)})`,
  );
  await press("Sea");
  // The export works on the open project, so it must be open before the export is pressed.
  await studio.until("document.body.dataset.project");
  const exporting = hands(studio, ".export");
  studio.choose(join(home, "sea.mp4"));
  await exporting.press("Export the project");
  // Cancelling has to wait for a painter, or it would not meet one that hangs on the page.
  await until(() => painters().length > 0);
  await exporting.press("Cancel");
  await until(() => painters().length === 0);
  await exporting.shows("output", "Cancelled.");

  // Runs the actions one after another within a single call, so a start follows a cancel without a
  // trip back to the test. The status is that of the last action.
  const render = (...actions: string[]) =>
    studio.run(`(async () => {
      let answer;
      for (const action of ${JSON.stringify(actions)}) answer = await window.cut.render("${id}", { action });
      return answer.status;
    })()`);
  assert.equal(await render("start"), "running");
  await until(() => painters().length > 0);
  // Remembered so that the painters of the second start can be told from these, which may still be
  // ending.
  const first = painters();
  assert.equal(await render("cancel", "start"), "running"); // while the first one still stops
  await until(() => painters().some((painter) => !first.includes(painter)));
  await render("cancel");
  await until(() => painters().length === 0);
});

test("a creator is told when a page changed while it was drawn into a film", async () => {
  const [{ id }] = (await studio.run("window.tavrenDesktop.projects.list()")) as [{ id: string }];
  const entry = join(await workspaces.dirFor(id), "edit", "page.html");
  const times = { startFrame: 0, durationFrames: 60, source: [0, 0], speed: 1 };
  const clip = { id: "c", kind: "codeStage", label: "Sea", entry: "edit/page.html", ...times };
  const timeline = JSON.stringify({ title: "Sea", comp: { clips: [clip] } });
  await studio.run(
    `window.tavrenDesktop.projects.write("${id}", "project", ${JSON.stringify(timeline)})`,
  );
  const exporting = hands(studio, ".export");
  studio.choose(join(home, "sea.mp4"));
  await exporting.type("size", "320x180");
  await exporting.type("drawnBy", "windows");
  await exporting.press("Export the project");
  // Progress above 0 means that drawing has begun. A page changed earlier would simply be drawn in
  // its new form, with nothing to report.
  await studio.until("document.querySelector('.export progress').value > 0");
  writeFileSync(entry, page("blue"));
  // The change does not stop the export: the film gets finished, and the warning comes with it.
  await exporting.shows("output", "sea.mp4 is there");
  await exporting.shows("output", "“edit/page.html” changed meanwhile");
});

test("letters in films have the forms of a language that is chosen while the studio runs", async () => {
  // Draws one letter whose form depends on the language, and gives all its pixels as one text. An
  // empty lang names no language, so the studio's own has to decide.
  const drawn = (lang: string) =>
    studio.run(`(async () => {
      const { overlayCapture } = window.tavrenDesktop;
      const html = \`<!doctype html><html><head><style>p { font: 80px sans-serif }</style></head><body>
        <div id="root"><div data-composition-id="letter"><p lang="${lang}">直</p></div></div>
        <script>window.__hfPreview = { seekTimelines() {} }</script></body></html>\`;
      const film = await overlayCapture.open({ width: 200, height: 200, html });
      const rgba = await overlayCapture.frame(film, 0);
      await overlayCapture.close(film);
      return rgba.join("");
    })()`);
  for (const language of ["ja", "zh"]) {
    await studio.run(`window.tavrenDesktop.setLanguage("${language}")`);
    // Comparing first and asserting true keeps a failure short; each text is made of 200 × 200 × 4
    // = 160000 numbers.
    assert.equal((await drawn("")) === (await drawn(language)), true, language);
  }
});

test("a killed studio leaves nobody drawing", async () => {
  await press("Draw every frame");
  await until(() => painters().length > 0);
  // SIGKILL leaves the studio no moment to tidy up, so the painters have to end without being told
  // by it.
  studio.process.kill("SIGKILL");
  await until(() => painters().length === 0);
  // The sweep must come after the process has ended, since it clears what the dead studio left
  // behind.
  await studio.ended;
  await sweepScratch("tavren-overlay"); // as the next start does
});
