import assert from "node:assert/strict";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { home } from "../../test/own-home.ts";
import { Studio } from "../../test/studio.ts";
import { run } from "../platform/run.ts";

const videos = join(home, "Videos", "Tavren");

async function open() {
  const studio = new Studio(home);
  await studio.until("document.querySelector('video')");
  return studio;
}

/** What a creator does in one section of the page, and reads there in the end. */
async function use(studio: Studio, section: string, button: string, says: RegExp, fields = {}) {
  const find = `[...document.querySelectorAll("section")].find((one) => one.querySelector("h2").textContent === "${section}")`;
  await studio.run(`{
    const section = ${find};
    section.querySelector("output").textContent = "";
    for (const [name, text] of Object.entries(${JSON.stringify(fields)})) {
      section.querySelector("[name=" + name + "]").value = text;
    }
    [...section.querySelectorAll("button")].find((one) => one.textContent === "${button}").click();
  }`);
  await studio.until(`${says}.test(${find}.querySelector("output").textContent)`);
}

async function makeFilm(name: string, picture: string): Promise<string> {
  const path = join(home, name);
  const source = ["-f", "lavfi", "-i", `${picture}=duration=2:size=320x180:rate=10`];
  await run("ffmpeg", [...source, "-c:v", "libvpx", path], AbortSignal.timeout(60_000));
  return path;
}

test("projects and the film of a creator are there again after a restart", async () => {
  const film = await makeFilm("harbour.webm", "testsrc");
  {
    await using studio = await open();
    await use(studio, "Projects", "Create", /folder of its own/, { title: "Draft" });
    await use(studio, "Projects", "Create", /folder of its own/, { title: "Harbour" });
    const notes = "The boats come in\nat nine";
    await use(studio, "Open project", "Save", /Saved/, { title: "Harbour at night", notes });
    assert.deepEqual(readdirSync(videos).sort(), ["Draft", "Harbour at night"]);

    studio.choose(film);
    await use(studio, "Film", "Pick a film", /harbour\.webm/);
    await studio.until("document.querySelector('video').currentTime > 0.5");
    await use(studio, "Film", "Keep a copy", /Kept/);
    studio.process.kill("SIGINT");
    await studio.ended;
  }
  rmSync(film); // what the page streamed into the keep is all that is left of it

  await using studio = await open();
  await studio.until("document.querySelectorAll('li button').length === 2");
  await studio.run("document.querySelector('li button').click()"); // the one saved last
  await studio.until("document.querySelector('textarea').value === 'The boats come in\\nat nine'");
  await studio.until("document.querySelector('video').duration === 2");

  await studio.run(
    "[...document.querySelectorAll('button')].find((one) => one.textContent === 'Remove').click()",
  );
  await studio.until("document.querySelectorAll('li button').length === 1");
  assert.deepEqual(readdirSync(videos), ["Draft"]);
  assert.deepEqual(readdirSync(join(home, "data/Trash/files")), ["Harbour at night"]);
});
