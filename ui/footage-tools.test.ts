/*
 * Runs the studio with small made models and a made agent, and checks the tools that read bodies,
 * slow films down and cut things out. The model site and the media folder are set up once and
 * shared by both tests, while each studio is opened by its own test on the same home. The first
 * test follows one project through the tools and compares their answers with what the timeline
 * shows. The second kills the studio in the middle of a cut-out and checks what the next one makes
 * of the job and its scratch folder.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { PERSON_FILE } from "../src/models/runtime/model-files.ts";
import { installAgent } from "../tests/agent/installed.ts";
import { writeBodyGraphs } from "../tests/body-graphs.ts";
import { drawnHands } from "../tests/drawn-hands.ts";
import { hands, makeProject, toolHands } from "../tests/hands.ts";
import { filmHidingThing, pointOnThing } from "../tests/hiding-thing.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { writeObjectGraphs } from "../tests/object-graphs.ts";
import { home } from "../tests/own-home.ts";
import { writePersonGraph } from "../tests/person-graph.ts";
import { writeFilm } from "../tests/picture-film.ts";
import { programsFor, until } from "../tests/processes.ts";
import { writeQualityGraphs } from "../tests/quality-graphs.ts";
import { siteWithModels } from "../tests/site/model-site.ts";
import { Studio } from "../tests/studio.ts";

const media = await mediaFolder();
await mkdir(media.path("portrait"));
await writePersonGraph(media.path(`portrait/${PERSON_FILE}`));
/**
 * The model files have to be written before the site is started on their folders. The awaits among
 * the arguments see to that, as they finish before the call is made.
 */
const site = await siteWithModels({
  portrait: media.path("portrait"),
  pose: await writeBodyGraphs(media.path("pose")),
  edgetam: await writeObjectGraphs(media.path("edgetam")),
  rife: dirname((await writeQualityGraphs(media.path("quality"))).framesModel),
});
const env = { ...site.env, ...installAgent({}) };
// The site goes first, since the models it was given lie in the media folder.
after(async () => {
  await site[Symbol.asyncDispose]();
  await media[Symbol.asyncDispose]();
});

/** A project in which an agent has placed two media, one above the other. */
async function cutWith(studio: Studio, title: string, ...paths: string[]) {
  // Tools work on the project that is open and for the agent that is chosen, so the project is
  // made first, and the agent is picked only once the page offers it.
  const call = toolHands(studio);
  await makeProject(studio, title);
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await hands(studio, ".agents").type("agent", "workbuddy");
  const { media: rows } = await call("import_media", { paths });
  // The first path becomes the primary clip and later ones lie above it as b-roll. The clip ids
  // are taken in the same order, which the callers rely on when they unpack them.
  const clips = rows.map(({ assetId }: { assetId: string }, lane: number) => ({
    assetId,
    role: lane > 0 ? "broll" : "primary",
  }));
  const { clipIds } = (await call("add_clips", { clips })).data;
  return { call, clipIds };
}

test("an agent ties a sticker to a hand, slows the film down and cuts a thing out of another", async () => {
  await using studio = new Studio(home, env);
  // The hand moves evenly to the right: its centre goes from 160 / 640 = 0.25 of the width to 430
  // / 640 = 0.67, which are the two values checked below.
  const places = Array.from({ length: 10 }, (_, at) => ({ x: 160 + 30 * at, y: 180, size: 100 }));
  const pictures = await Promise.all(places.map((hand) => drawnHands(640, 360, [hand])));
  const wave = writeFilm(media.path("wave.mp4"), pictures, 10);
  const star = await media.make("star.png", "-f", "lavfi", "-i", "color=gold:s=64x64:d=0.04");
  const { call, clipIds } = await cutWith(studio, "Harbour", wave, star);
  const [footage, sticker] = clipIds;

  const read = await call("read_body", { clipId: footage, points: ["left_palm", "right_palm"] });
  assert.deepEqual([read.from, read.to, read.frames, read.seen.hands], [0, 1, 30, 1]);
  // Whether the drawn hand is read as a left or a right one doesn't matter here. The side that has
  // points is used from here on.
  const side = read.points.left_palm[0] ? "left" : "right";
  // Only the first number of a point is taken, its place across the picture as a share of the
  // width.
  const [[first], [last]] = [read.points[`${side}_palm`][0], read.points[`${side}_palm`].at(-1)];
  assert.ok(Math.abs(first - 0.25) < 0.05 && Math.abs(last - 0.67) < 0.05, `${first} ${last}`);
  const follow = { clipId: sticker, point: `${side}_palm` };
  const tied = await call("read_body", { clipId: footage, follow });
  assert.deepEqual(tied.follow, { ...follow, seen: 1 });
  const told = `star.png (muted, follows ${side}_palm)`.replace("muted, ", "");
  await studio.until(`document.querySelector(".clips .tracks").textContent.includes("${told}")`);

  const slower = { mode: "slow_motion", clipId: footage, swap: true, waitSec: 50 };
  const slow = await call("improve_video", slower);
  // One second at half the speed lasts two. The swap keeps the clip's id, so the sticker's tie and
  // later calls still find it.
  assert.deepEqual([slow.durationSec, slow.swapped.clipId], [2, footage]);
  await studio.until(
    `document.querySelector(".clips .tracks").textContent.includes("wave-slow 2x.mp4")`,
  );
  assert.deepEqual(await call("improve_video", slower), slow); // it isn't slowed down once more

  const thing = filmHidingThing(media.path("thing.mp4"), { frames: 6 });
  // The thing is pointed at where it is at 0.1 s, so the time and the point have to come from the
  // same moment.
  const objects = [{ t: 0.1, points: [pointOnThing(0.1)] }];
  const cut = await call("cut_out", { path: thing, objects, waitSec: 50 });
  assert.deepEqual([cut.inProject, cut.frames], ["generated/thing-cutout.webm", 6]);
  assert.ok(existsSync(cut.path));
  const [clipId] = (await call("add_clips", { clips: [{ assetId: cut.assetId }] })).data.clipIds;
  const picked = [{ points: [pointOnThing(0.1)] }];
  // This tool answers with a job and not with a result, so the outcome has to be waited for by its
  // id.
  const { jobId } = (await call("select_objects", { clipId, objects: picked })).data;
  const { jobs } = (await call("wait_jobs", { ids: [jobId], waitSec: 50 })).data;
  assert.deepEqual([jobs[0].id, jobs[0].status], [jobId, "succeeded"]);
});

test("a studio that is killed while it cuts people out leaves nothing behind", async () => {
  const scratch = join(tmpdir(), "tavren-vision");
  // The scratch folder may not exist yet, which counts as empty.
  const own = () =>
    (existsSync(scratch) ? readdirSync(scratch) : []).filter((name) => /^made-/.test(name));
  // The folder is shared by whatever runs on this computer, so the test compares with the count at
  // its start and doesn't expect zero.
  const before = own().length;
  // With 3000 frames the work is still going when the one second of waiting is over, which the
  // kill below needs.
  const long = filmHidingThing(media.path("long.mp4"), { frames: 3000 });
  const work = { path: long, waitSec: 1 };
  let jobId = "";
  // The block ends the first studio's life before the second one opens on the same home. Only the
  // job's id is carried over.
  {
    await using studio = new Studio(home, env);
    const { call } = await cutWith(studio, "Beach", long);
    const begun = await call("cut_out", work);
    assert.equal(begun.status, "running");
    jobId = begun.jobId;
    // This signal can't be handled, so the studio gets no chance to tidy up. Once its programs are
    // gone too, exactly one scratch folder more than before is left.
    studio.process.kill("SIGKILL");
    await until(() => programsFor(home).length === 0);
    assert.equal(own().length, before + 1);
  }
  await using studio = new Studio(home, env);
  await hands(studio, "main").press("Beach");
  const again = toolHands(studio);
  await studio.until("document.querySelector('.agents [value=workbuddy]')?.selected");
  const { jobs } = (await again("wait_jobs", { ids: [jobId] })).data;
  // The new studio knows the job of the killed one and reports it as interrupted, not as running.
  assert.equal(jobs[0].status, "interrupted");
  // An interrupted job doesn't stand in the way of the same work: asking again starts it, and the
  // same request with `cancel` ends it.
  assert.equal((await again("cut_out", work)).status, "running");
  assert.equal((await again("cut_out", { ...work, cancel: true })).status, "cancelled");
  // Coming back to the first count means that both folders are gone, that of the killed run and
  // that of the cancelled one.
  await until(() => own().length === before);
});
