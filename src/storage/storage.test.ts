/*
 * Drives the app through its pages, with real files in a test home, and checks both what the page
 * shows and what lies on disk. The first test ends the app and opens it again on the same home;
 * the second calls the page's `tavrenDesktop` functions directly. Some work ends later than the
 * call that began it, so the tests wait for a visible result before they go on.
 */
import assert from "node:assert/strict";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { home } from "../../tests/own-home.ts";
import { Studio } from "../../tests/studio.ts";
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
  // The output is emptied before the click, so the wait that follows can't be met by text from an
  // earlier use.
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
  // Two seconds at 10 frames each make 20 frames. The first test relies on this length when it
  // waits for 0.5 s of playback and for a duration of 2.
  const source = ["-f", "lavfi", "-i", `${picture}=duration=2:size=320x180:rate=10`];
  const small = ["-c:v", "libvpx", "-threads", "1"]; // more would spin, and wait for each other
  await run("ffmpeg", [...source, ...small, path], AbortSignal.timeout(60_000));
  return path;
}

test("projects and the film of a creator are there again after a restart", async () => {
  const film = await makeFilm("harbour.webm", "testsrc");
  // `await using` disposes of the first studio at the end of this block, before the second one
  // opens.
  {
    await using studio = await open();
    await use(studio, "Projects", "Create", /folder of its own/, { title: "Draft" });
    await use(studio, "Projects", "Create", /folder of its own/, { title: "Harbour" });
    const notes = "The boats come in\nat nine";
    // The project created last gets a new title, and its folder has to follow: `Harbour` is gone
    // from the listing below.
    await use(studio, "Open project", "", /Saved/, { title: "Harbour at night", notes });
    assert.deepEqual(readdirSync(videos).sort(), ["Draft", "Harbour at night"]);

    studio.choose(film);
    await use(studio, "Film", "Pick a film", /harbour\.webm/);
    await studio.until("document.querySelector('video').currentTime > 0.5");
    await use(studio, "Film", "Keep a copy", /Kept/);
    studio.process.kill("SIGINT");
    // The process must have ended before the film is deleted and the same home is opened again.
    await studio.ended;
  }
  rmSync(film); // what the page streamed into the keep is all that is left of it

  await using studio = await open();
  await studio.until("document.querySelectorAll('section:first-child li button').length === 2");
  await studio.run("document.querySelector('section:first-child li button').click()"); // the one saved last
  await studio.until("document.querySelector('textarea').value === 'The boats come in\\nat nine'");
  await studio.until("document.querySelector('video').duration === 2");

  await studio.run("document.querySelector('[value=trash]').click()");
  await studio.until("document.querySelector('dialog') !== null");
  await studio.run("document.querySelector('dialog [value=yes]').click()");
  await studio.until("document.querySelectorAll('section:first-child li button').length === 1");
  assert.deepEqual(readdirSync(videos), ["Draft"]);
  assert.deepEqual(readdirSync(join(home, "data/Trash/files")), ["Harbour at night"]);
});

test("pages and this computer exchange files", async () => {
  await using studio = await open();
  studio.choose(await makeFilm("bars.webm", "smptebars"), await makeFilm("test.webm", "testsrc"));
  // Awkward cases go in beside the plain ones: a file made in the page has no path and must drop
  // out of `known`, and `__proto__` must come back as an own property, which is why it is read
  // through its descriptor.
  const answer = await studio.run(`(async () => {
    const { pickLocalMedia, localFile, registerLocalFiles, keptMedia } = tavrenDesktop;
    const sigs = (await pickLocalMedia({ multiple: true })).map((film) => film.contentSig);
    const files = (await Promise.all(sigs.map(localFile))).map(({ file }) => file);
    const found = await tavrenDesktop.resolveLocalMediaBySig([...sigs, "__proto__"]);
    return {
      given: files.map(({ name }) => name),
      known: (await registerLocalFiles([new File(["no path"], "a.mp4"), ...files])).map(({ name }) => name),
      linked: [await keptMedia.link(files[0], sigs[0]), await keptMedia.link(files[0], sigs[1])],
      nowhere: [await localFile("gen:none"), Object.getOwnPropertyDescriptor(found, "__proto__").value],
      inputsLeft: document.querySelectorAll("[data-tavren-file]").length,
    };
  })()`);
  // `linked` offers the first film with its own signature and then with the second film's, which
  // gives true and false.
  assert.deepEqual(answer, {
    given: ["bars.webm", "test.webm"],
    known: ["bars.webm", "test.webm"],
    linked: [true, false],
    nowhere: [null, null],
    inputsLeft: 0,
  });

  // A page that goes leaves no half a film in the keep.
  const kept = () => readdirSync(join(home, "Tavren", "media")).length;
  const before = kept();
  // Opens a film and writes 1000 bytes, but neither finishes nor aborts it, so clearing up is left
  // to the reload.
  await studio.run(`(async () => {
    const meta = { sig: "gen:1", name: "", type: "", lastModified: 0, expectedSize: null };
    const id = await tavrenDesktop.keptMedia.open(meta);
    await tavrenDesktop.keptMedia.write(id, new Uint8Array(1000));
  })()`);
  assert.equal(kept(), before + 1);
  await studio.run("location.reload()");
  // The clearing up isn't awaited by the reload, so the folder is looked at every 20 ms for up to
  // 30 seconds.
  for (const end = Date.now() + 30_000; kept() > before; await wait(20)) {
    assert.ok(Date.now() < end, "the half film is still there");
  }
});
