/*
 * Tests the media engine with test modules whose films are JSON files that say how they behave:
 * how long frames take, whether they get lost, when the engine process ends. Each test makes an
 * engine of its own with a browser that collects the textures it is shown. When the test is over,
 * the engine is stopped and the counts of open, held and presented things must all be zero. The
 * last test mixes all of this at random and checks each answer against its own record of pages,
 * videos and crashes.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { after, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { installMediaModules } from "../../../tests/media-modules/install.ts";
import type { MadeFilm } from "../../../tests/media-modules/tavren-media.ts";
import { mediaState } from "../../../tests/media-modules/tavren-present.ts";
import { browserWithTextures } from "../../../tests/media-modules/textures.ts";
import { processesFor, until } from "../../../tests/processes.ts";
import type { Page } from "../../platform/browser/pages.ts";
import { MediaEngine } from "./media-engine.ts";

const temp = await mkdtempDisposable(join(tmpdir(), "tavren-media-"));
after(() => temp[Symbol.asyncDispose]());
const modules = installMediaModules(temp.path);

/**
 * An emitter with these two fields has to do for a page; the tests emit "left" themselves.
 */
const page = (id: number) => Object.assign(new EventEmitter(), { id, isDestroyed: false }) as Page;
const [first, second] = [page(1), page(2)];

/**
 * The given behaviour is spread last, so it can also replace the name or the duration.
 */
async function film(name: string, behaviour: Partial<MadeFilm> = {}): Promise<string> {
  const path = join(temp.path, `${name}.json`);
  await writeFile(path, JSON.stringify({ name, durationSec: 10, ...behaviour }));
  return path;
}

/** An engine with a browser that takes its textures. In the end nothing may be held anywhere. */
function startEngine() {
  const lines: string[] = [];
  const browser = browserWithTextures();
  const engine = new MediaEngine(
    modules,
    (line) => lines.push(line),
    browser.shareTexture,
    "darwin",
  );
  return {
    engine,
    lines,
    shown: browser.shown,
    async open(owner: Page, path: string) {
      const opened = await engine.open(owner.id, path);
      return opened?.source ?? "";
    },
    // Unless a test names a ticket, it is the time as text, by which the test finds the texture
    // again.
    frame: (target: Page, source: string, time: number, ticket = String(time)) =>
      engine.frame(target.id, target, source, time, ticket, false),
    async [Symbol.asyncDispose]() {
      await engine.stop();
      assert.deepEqual(await until(nothingHeld), NOTHING);
    },
  };
}
const NOTHING = { open: 0, held: 0, presented: 0 };
/**
 * Gives false until all counts are zero and then the counts themselves, so that the caller of
 * until can compare them.
 */
const nothingHeld = () => Object.values(mediaState()).every((count) => count === 0) && mediaState();

test("each page gets the frames it asked for, in whatever order they are ready", async () => {
  await using media = startEngine();
  const { engine, shown } = media;
  // The frames of the first film take 200, 100 and 0 ms in the order they are asked for, so they
  // should be shown in reverse.
  const [sea, hills] = await Promise.all([
    media.open(first, await film("sea", { waitsMs: [200, 100, 0] })),
    media.open(second, await film("hills")),
  ]);
  assert.match(sea, /^[0-9a-f]{24}$/);
  const frames = await Promise.all([
    media.frame(first, sea, 1.0000004),
    media.frame(first, sea, 2),
    engine.frame(first.id, first, sea, 3, "t-3", true),
    media.frame(second, hills, 1),
  ]);
  assert.deepEqual(frames[1], { time: 2, duration: 0.04, width: 64, height: 36 });
  const seenBy = (id: number) =>
    shown.filter(({ page }) => page === id).map(({ ticket, picture }) => [ticket, picture]);
  assert.deepEqual(seenBy(first.id), [
    ["t-3", "sea 3 near"],
    ["2", "sea 2"],
    ["1.0000004", "sea 1.0000004"],
  ]);
  assert.deepEqual(seenBy(second.id), [["1", "hills 1"]]);
  // The timestamp is in whole microseconds: 1.0000004 seconds are 1000000.4, which becomes
  // 1000000. The coded height of 48 is more than the visible 36, so the rows below the picture
  // must be cut off.
  assert.deepEqual(shown.find(({ ticket }) => ticket === "1.0000004")?.texture, {
    pixelFormat: "nv12",
    colorSpace: "bt709",
    codedSize: { width: 64, height: 48 },
    visibleRect: { x: 0, y: 0, width: 64, height: 36 },
    timestamp: 1_000_000,
    handle: { ioSurface: Buffer.from("sea 1.0000004") },
  });

  // A frame stays presented until its texture is closed, even though the calls for it have long
  // been answered.
  assert.equal(mediaState().presented, 4);
  for (const texture of shown) texture.close();
  await until(() => mediaState().held === 0);
  assert.deepEqual(mediaState(), { open: 2, held: 0, presented: 0 });
  assert.deepEqual(media.lines, []);
});

test("sound comes as samples, and a silent film has none", async () => {
  await using media = startEngine();
  const { engine } = media;
  assert.equal(await engine.openSound(1, await film("silent")), null);
  const song = await engine.openSound(1, await film("song", { hasSound: true }));
  assert.ok(song);
  const { source, ...facts } = song;
  assert.deepEqual(facts, { sampleRate: 100, channels: 1, startTime: 0, origin: 0, duration: 10 });
  // At 100 samples a second, 0.02 seconds are two samples, here 2 and 2.01. A read that starts at
  // the end, at 10, gives null.
  const read = (time: number) => engine.readSound(1, source, time, 0.02);
  const data = Float32Array.of(2, 2.01);
  assert.deepEqual(await read(2), { time: 2, frames: 2, data });
  assert.equal(await read(10), null);
  engine.close(1, source);
  await until(() => mediaState().open === 0);
  assert.deepEqual(media.lines, []);
});

test("a page reaches only what it has opened itself, as what it is", async () => {
  await using media = startEngine();
  const { engine } = media;
  const sea = await media.open(first, await film("sea"));
  // Closing another page's source does nothing, as the frame on the next line shows.
  engine.close(second.id, sea);
  await media.frame(first, sea, 1);
  await assert.rejects(media.frame(second, sea, 1), /^Error: no such video$/);
  await assert.rejects(engine.readSound(first.id, sea, 1, 1), /^Error: no such sound$/);
  engine.close(first.id, sea);
  // Closing twice is allowed.
  engine.close(first.id, sea);
  await assert.rejects(media.frame(first, sea, 1), /^Error: no such video$/);
  await assert.rejects(engine.open(first.id, join(temp.path, "none")), /ENOENT/);
  assert.deepEqual(media.lines, []);
});

test("a frame that never arrives is given back", async () => {
  await using media = startEngine();
  const lost = await media.open(first, await film("lost", { isLost: true }));
  await assert.rejects(media.frame(first, lost, 1), /^Error: the frame did not arrive$/);
  // A frame that was given up must still be released in the engine.
  await until(() => mediaState().held === 0);
  assert.deepEqual(media.lines, []);
});

test("when the engine crashes, what waits fails, and the next one is another", async () => {
  await using media = startEngine();
  const { engine, shown } = media;
  // The first frame comes at once and the second would take a minute, so it is still waiting when
  // the request for time 5 ends the engine.
  const path = await film("storm", { waitsMs: [0, 60_000], endsEngineAt: 5 });
  const storm = await media.open(first, path);
  const song = await engine.openSound(first.id, await film("song", { hasSound: true }));
  await media.frame(first, storm, 1);
  const ended = /^Error: the media engine ended \(null\)$/;
  await Promise.all([
    assert.rejects(media.frame(first, storm, 2), ended),
    assert.rejects(media.frame(first, storm, 5), ended),
  ]);
  assert.equal(mediaState().presented, 0);
  // The source is still known as this page's, so the message differs from the one for a source the
  // page never had.
  await assert.rejects(media.frame(first, storm, 1), /^Error: video closed$/);

  const again = await media.open(first, path);
  await assert.rejects(media.frame(first, storm, 1), /^Error: video closed$/);
  await assert.rejects(engine.readSound(1, song?.source ?? "", 1, 1), /^Error: sound closed$/);
  engine.close(first.id, storm); // it had the id that the new one has now
  await media.frame(first, again, 1);
  shown[0]?.close(); // so had the frame that the page still showed
  // Gives a mistaken release time to arrive. The count must stay at one, because the frame of the
  // new engine is still shown.
  await new Promise(setImmediate);
  assert.equal(mediaState().presented, 1);
  assert.deepEqual(media.lines, []);
});

test("a page that goes gets no more frames, and leaves nothing open", async () => {
  await using media = startEngine();
  const path = await film("sea", { hasSound: true, waitsMs: [100] });
  const sea = await media.open(first, path);
  await media.engine.openSound(first.id, path);
  const hills = await media.open(second, await film("hills"));
  const late = media.frame(first, sea, 1);
  // The frame takes 100 ms, so the page leaves while it is on its way. The call then gives null
  // instead of failing. The random test below closes first and emits afterwards, so both orders
  // are tried.
  first.emit("left");
  media.engine.closeAllFor(first.id);
  assert.equal(await late, null);
  await media.frame(second, hills, 1);
  assert.deepEqual(
    media.shown.map(({ picture }) => picture),
    ["hills 1"],
  );
  // Only the second page's film is left; both the film and the sound of the first are closed.
  assert.equal(mediaState().open, 1);
  assert.deepEqual(media.lines, []);
});

test("an engine that can't start says why, and is tried again", async () => {
  await using media = startEngine();
  const path = await film("sea");
  process.env.TEST_MEDIA_FAULT = "the system is too old for this";
  try {
    const ended = /^Error: the media engine ended \(1\)$/;
    await Promise.all([
      assert.rejects(media.engine.probe(path), ended),
      assert.rejects(media.engine.open(first.id, path), ended),
    ]);
  } finally {
    // Removed even if a check fails, so that the next start, and the tests that follow, don't meet
    // the fault.
    delete process.env.TEST_MEDIA_FAULT;
  }
  const why = "media engine: Error: the system is too old for this";
  await until(() => media.lines.includes(why));
  assert.equal((await media.engine.probe(path)).fileDuration, 10);
});

test("the engine leaves after five minutes, but not while a page has something of it", async () => {
  process.env.TEST_CLOCK_SPEED = "300"; // five minutes are a second
  await using playing = startEngine();
  await using looking = startEngine();
  const path = await film("sea", { hasSound: true });
  const sound = await playing.engine.openSound(first.id, path);
  const sea = await looking.open(second, path);
  // Both engines have started by now. One that starts later, as at the end of this test, shall
  // have the normal clock.
  delete process.env.TEST_CLOCK_SPEED;
  await looking.frame(second, sea, 1);
  looking.engine.close(second.id, sea);
  const running = () => processesFor(modules).size;
  // This is more than twice the shortened five minutes. One engine stays for its open sound, the
  // other for a picture still shown, though its video is closed.
  await wait(2500);
  assert.equal(running(), 2);

  playing.engine.close(first.id, sound?.source ?? "");
  await until(() => running() === 1);
  looking.shown[0]?.close();
  await until(() => running() === 0);
  // An engine that has left starts again with the next call.
  assert.equal((await playing.engine.probe(path)).fileDuration, 10);
});

test("whatever pages do, each gets its own frames, and in the end all is given back", async () => {
  await using media = startEngine();
  const { engine, shown } = media;
  // The seed fixes the choices but not the timing, so a failure may not come back in quite the
  // same way.
  const random = numbersFrom(11);
  const pick = <T>(from: readonly T[]) => from[random(from.length)] as T;
  // Waits of 0 to 8 ms let frames overtake each other.
  const waitsMs = Array.from({ length: 500 }, () => random(9));
  const names = ["sea", "hills", "town"];
  // Ordinary looks ask for times below 10, so only crash, which asks for 50, ends the engine.
  const paths = await Promise.all(names.map((name) => film(name, { waitsMs, endsEngineAt: 50 })));

  type Video = { source: string; film: string; by: Page; visit: number; crashes: number };
  let videos: Video[] = [];
  /** How often each page has loaded. */
  const visits = new Map([first, second].map((page) => [page, 0]));
  let crashes = 0;
  const happened = { frames: 0, pictures: 0, refused: 0 };

  async function open(by: Page) {
    // Taken before the wait, because the page may leave or the engine may crash while the film
    // opens. A failure to open is accepted only if a crash came in between.
    const [visit, before, path] = [visits.get(by) as number, crashes, pick(paths)];
    const source = await media.open(by, path).catch(() => assert.notEqual(crashes, before));
    if (!source) return;
    const video = { source, film: basename(path, ".json"), by, visit, crashes: before };
    // If the page has left meanwhile, its sources were closed before this one existed, so it has
    // to be closed here.
    if (visits.get(by) === visit) videos.push(video);
    else engine.close(by.id, source);
  }
  async function look(by: Page, video: Video, time: number) {
    const [visit, before] = [visits.get(by), crashes];
    // Settled before asking: the video must belong to this page and to the engine that runs now.
    const isOwn = video.by === by && video.crashes === crashes;
    try {
      const frame = await media.frame(by, video.source, time, `${by.id} ${video.film} ${time}`);
      // A frame may come only for a video that was the page's own, and null only if the page has
      // left since.
      assert.ok(frame ? isOwn : visits.get(by) !== visit);
      if (frame) happened.frames++;
    } catch (error) {
      happened.refused++;
      // For a page's own video, only a crash excuses a refusal. Closing it while a frame is on its
      // way is no excuse.
      assert.ok(!isOwn || crashes > before, String(error));
      // A check that fails inside the try lands here as well; this pattern keeps it from passing
      // as a refusal.
      assert.match(String(error), /no such video|video closed|the media engine ended/);
    }
  }
  function close(video: Video) {
    engine.close(video.by.id, video.source);
    videos = videos.filter((one) => one !== video);
  }
  function leave(by: Page) {
    visits.set(by, 1 + (visits.get(by) as number));
    videos = videos.filter((video) => video.by !== by);
    engine.closeAllFor(by.id);
    by.emit("left");
  }
  async function crash({ by, source, ...video }: Video) {
    // A video from an earlier engine can't end the present one.
    if (video.crashes < crashes) return;
    // Counted before the request, so that whatever fails along with it already finds the higher
    // number.
    crashes++;
    await assert.rejects(media.frame(by, source, 50), /the media engine ended/);
  }
  function putAway(at: number) {
    const [texture] = shown.splice(at, 1);
    if (!texture) return;
    // The ticket was made of page, film and time, such as "1 sea 0.42". A picture that reached the
    // wrong page or request would not match it.
    assert.equal(`${texture.page} ${texture.picture}`, texture.ticket);
    happened.pictures++;
    texture.close();
  }

  const running: Promise<void>[] = [];
  // Of 200 equally likely numbers, 20 open, 110 look, 15 close, 48 put away a picture, 6 leave and
  // 1 crashes, so about five crashes are to be expected in 1000 steps. In 20 of the looks a random
  // page asks, which may not own the video.
  for (let step = 0; step < 1000; step++) {
    const by = pick([first, second]);
    const video = pick(videos);
    const what = random(200);
    // Awaited, unlike the other opens, so that the next steps have a video to work with.
    if (!video) await open(by);
    else if (what < 20) running.push(open(by));
    else if (what < 130) running.push(look(what < 110 ? video.by : by, video, step / 100));
    else if (what < 145) close(video);
    else if (what < 193) putAway(random(shown.length || 1));
    else if (what < 199) leave(by);
    else await crash(video);
    // One step in five pauses for 0 to 3 ms, which lets some answers arrive between the requests.
    if (random(5) === 0) await wait(random(4));
  }
  await Promise.all(running);
  while (shown.length > 0) putAway(0);
  for (const video of videos) close(video);
  await until(nothingHeld);
  // Equal counts show that no frame was answered without its picture, or shown without an answer.
  assert.equal(happened.pictures, happened.frames);
  // Makes sure that the run really had enough frames, refusals and crashes to mean something.
  assert.ok(happened.frames > 100 && happened.refused > 10 && crashes > 1);
  assert.deepEqual(media.lines, []);
});

/** The same numbers every time, each below its limit. */
function numbersFrom(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // The product stays far below 2 ** 53, so it is exact. From seed 11 the first state is 530981,
    // which gives 8 for a limit of 9.
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
}
