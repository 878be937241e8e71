/*
 * Runs the generation tools against a local site and looks at what reaches it: which files, which
 * generations, and at what moment compared with the creator's consent. Films whose brightness
 * tells the second let the tests read from a sent file where it was cut. The later tests stop the
 * work during a cut or an upload, or have the upload refused. Each test starts its own site, media
 * folder and studio, which are disposed of in reverse order, the studio first.
 */
import assert from "node:assert/strict";
import { chmod, readdir, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { test } from "node:test";
import { generationServer } from "../../tests/generation.ts";
import { countingFilm, mediaFolder } from "../../tests/made-media.ts";
import { programsFor, until } from "../../tests/processes.ts";
import { asStudio, type Site, startSite } from "../../tests/site/site.ts";
import type { Confirm } from "../agents/tool-server/tool-contract.ts";
import { run } from "../platform/run.ts";
import { localVideoSeconds } from "./mp4-length.ts";

/**
 * One limit for the whole file, counted from its loading; it ends an ffmpeg that reads a sent film
 * too late.
 */
const signal = AbortSignal.timeout(60_000);

test("a creator's files leave this computer only for a generation that they have allowed", async () => {
  await using site = await startSite();
  await using media = await mediaFolder();
  const face = media.path("face.png");
  await writeFile(face, "a face");
  await using studio = await generationServer(site, { scratchRoot: media.path("scratch") });
  const sentBefore: number[] = [];
  // The creator's answers in order: one no, then yes twice. Once they run out, any further
  // question is declined.
  const answers = [false, true, true];
  const confirm: Confirm = async () => {
    // Counted while the creator is being asked, so it shows what had left the computer before they
    // answered.
    sentBefore.push(site.files.size);
    return answers.shift() ?? false;
  };
  const { call } = studio.open({ workspace: dirname(face) }, confirm);
  // The first is found through the workspace, which is the picture's folder; the second is on the
  // web already.
  const referenceImages = ["face.png", "https://example.com/sea.png"];

  assert.match((await call("generate_image", { referenceImages })).text, /did not allow/);
  const first = await call("generate_image", { referenceImages });
  const again = await call("generate_image", { place: { atSec: 3 }, referenceImages });
  assert.deepEqual([first.text, again.text], Array(2).fill('{"ok":true,"data":{"id":"job_1"}}'));
  // Nothing had been sent at the first question, nor at the second, after the refusal. The third
  // finds the one picture that the second call sent.
  assert.deepEqual(sentBefore, [0, 0, 1]);
  // The refused call made no generation, so the first one listed is that of the second call. Its
  // local picture has become an address on the site, while the web address is passed on as given,
  // and their order is kept.
  const [url, sea] = Object(site.generations[0]?.args.referenceImages);
  assert.equal(await (await asStudio(url)).text(), "a face");
  assert.equal(sea, referenceImages[1]);

  await rm(face);
  const gone = await call("generate_image", { referenceImages: [face] });
  assert.match(gone.text, /"reference_not_found".* is not an image file on this computer, nor a/);
  // Still 3: a missing file is reported without asking the creator.
  assert.equal(sentBefore.length, 3);
});

/** A project with one clip on its timeline, which the creator may trim. */
function projectWith(film: string, source = [4, 8]) {
  const clip = { id: "c1", kind: "media", assetId: "a1", frames: [0, 100], source };
  return {
    clip,
    project: {
      editor: {
        get_state: () => ({ ok: true, data: { tracks: [{ clips: [clip] }] } }),
        "tavren/media": () => ({ media: [{ id: "a1", kind: "video", contentSig: "film" }] }),
      },
      pathForSig: async () => film,
    },
  };
}

/** The second that a counting film shows first, and its length. */
async function lastSent(site: Site, path: string): Promise<[from: number, seconds: number]> {
  // The site keeps its files in the order they came, so the last is the newest.
  const [file] = [...site.files.values()].slice(-1);
  await writeFile(path, file?.bytes ?? "");
  const first = ["-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "gray", "-"];
  // The first byte of the first picture, in raw grey, is the brightness of its top left pixel.
  const [light = 0] = await run("ffmpeg", ["-v", "error", "-i", path, ...first], signal);
  // Brightness grows by 25 each second: a cut that begins at second 2 starts near 50, and 50 / 25
  // gives 2. Rounding takes up small changes from encoding.
  return [Math.round(light / 25), (await localVideoSeconds(path)) ?? 0];
}

test("of a clip, the seconds that it plays now are cut, priced and sent", async () => {
  await using site = await startSite();
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...countingFilm(10));
  const { clip, project } = projectWith(film);
  await using studio = await generationServer(site, {
    scratchRoot: media.path("scratch"),
    ...project,
  });
  const prices: unknown[] = [];
  // One no, then a yes for the trimmed clip and for each of the two calls made together.
  const answers = [false, true, true, true];
  const confirm: Confirm = async ({ quote }) => {
    prices.push(await quote?.());
    return answers.shift() ?? false;
  };
  const { call } = studio.open({}, confirm);
  const change = (video: object, modelId = "happywan") =>
    call("generate_video", { prompt: "snow", task: "edit", modelId, video });

  assert.match((await change({ clipId: "c1" })).text, /did not allow/);
  // The project hands out this same object, so the next call sees the new seconds without being
  // told.
  clip.source = [2, 5]; // the creator trims it
  assert.match((await change({ clipId: "c1" })).text, /"job_1"/);
  // Ten credits a second: 4 to 8 costs 40, and 2 to 5 costs 30. The second price shows that the
  // clip is read anew for each call.
  assert.deepEqual(prices, [{ credits: 40 }, { credits: 30 }]);
  assert.deepEqual(await lastSent(site, media.path("sent.mp4")), [2, 3]);

  await Promise.all([change({ clipId: "c1" }), change({ clipId: "c1" })]);
  // Two calls at once each send a file of their own, which makes 3 with the earlier one, yet the
  // site still lists a single generation.
  assert.equal(site.files.size, 3);
  assert.deepEqual(site.generations.length, 1);

  // In order: two sources at once, a range without length, a clip that isn't on the timeline, and
  // 1.24 s, told as 1.2 s, for a model that needs at least 2.
  const refused: [video: object, model: string, fix: RegExp][] = [
    [{ assetId: "a1", clipId: "c1" }, "happywan", /takes exactly one of assetId/],
    [{ assetId: "a1", range: [5, 5] }, "happywan", /inSec before outSec/],
    [{ clipId: "c2" }, "happywan", /"source_video_not_found".*unknown_clip/],
    [
      { clipId: "c1", range: [0, 1.24] },
      "wan-2-7",
      /is 1\.2 s long; wan-2-7 takes 2-10 s to change/,
    ],
  ];
  for (const [video, model, fix] of refused) assert.match((await change(video, model)).text, fix);
  // The four prices are those of the calls before; the refused ones never got as far as a quote.
  assert.equal(prices.length, 4);
  await studio.hooks.end();
  assert.deepEqual(await readdir(media.path("scratch")), []);
});

/** What camcorders record: ffmpeg finds only its whole pictures, of which there is one here. */
const transportStream = [
  ...["-f", "lavfi", "-i"],
  "color=s=96x64:r=25:d=10,format=gray,geq=lum='if(lt(Y,8),mod(N,250),random(1)*255)'",
  ...["-c:v", "libx264", "-preset", "ultrafast", "-qp", "0", "-g", "250", "-pix_fmt", "yuv444p"],
];
/**
 * Both must give a cut from second 2 that lasts 3 s. The timestamps of part.mp4 begin at 3, so 5
 * to 8 on its page are the seconds 2 to 5 of its pictures. The camcorder's film can't be entered
 * at second 2 directly, since its one whole picture is at the start.
 */
const parts: [name: string, args: string[], clip: number[]][] = [
  ["part.mp4", [...countingFilm(10), "-output_ts_offset", "3"], [5, 8]],
  ["camcorder.ts", transportStream, [2, 5]],
];
for (const [name, args, clip] of parts) {
  test(`the seconds of ${name} are cut that its page shows`, async () => {
    await using site = await startSite();
    await using media = await mediaFolder();
    const { project } = projectWith(await media.make(name, ...args), clip);
    await using studio = await generationServer(site, {
      scratchRoot: media.path("scratch"),
      ...project,
    });
    const { call } = studio.open({}, async () => true);
    const video = { clipId: "c1" };
    await call("generate_video", { task: "edit", modelId: "happywan", video });
    assert.deepEqual(await lastSent(site, media.path("sent.mp4")), [2, 3]);
  });
}

test("Stop and quit leave no program and no file, in a cut as in an upload", async () => {
  await using site = await startSite();
  await using media = await mediaFolder();
  const film = await media.make("film.mp4", ...countingFilm(12));
  const slow = media.path("slow");
  // Stands in for an ffmpeg that never finishes. With exec, tail takes the shell's place, so there
  // is one process to end, and the script's path stays among its arguments.
  await writeFile(slow, '#!/bin/sh\nexec tail -f "$0"\n');
  await chmod(slow, 0o755);
  let ffmpeg = slow;
  const { project } = projectWith(film);
  const scratchRoot = media.path("scratch");
  await using studio = await generationServer(site, {
    scratchRoot,
    // Looks at the variable whenever it is asked, so the real ffmpeg can take over later in the
    // test.
    ffmpeg: () => ffmpeg,
    ffprobe: () => "ffprobe",
    ...project,
  });
  const { call } = studio.open({}, async () => true);
  const video = { clipId: "c1" };
  const change = () => call("generate_video", { task: "edit", modelId: "happywan", video });
  const isClean = async () => (await readdir(scratchRoot)).length === 0;

  const all = { task: "edit", modelId: "wan-2-7", video: { assetId: "a1", range: [0, 20] } };
  // The range is held to the film's 12 s, which is still over the model's 10. Were it cut before
  // this check, the call would hang on the slow program.
  const tooLong = await call("generate_video", all); // isn't cut first
  assert.match(tooLong.text, /is 12\.0 s long; wan-2-7 takes 2-10 s/);
  const cutting = change();
  // Stop has to come while the program runs; earlier, there would be nothing to end.
  await until(() => programsFor(slow).length > 0);
  studio.server.abortSession("s1");
  await cutting;
  await until(isClean);
  assert.deepEqual(programsFor(slow), []);

  const lastCut = change();
  await until(() => programsFor(slow).length > 0);
  await studio.hooks.end(); // as the studio does at quit
  // Checked at once, without until: end itself has to wait for the program to be gone and the
  // folder to be empty.
  assert.deepEqual([programsFor(slow), await isClean()], [[], true]);
  await lastCut;

  ffmpeg = "ffmpeg";
  const asked = Promise.withResolvers<void>();
  // Tells that the upload has arrived and then never answers, which holds the call in the middle
  // of sending.
  site.routes["POST /api/studio/media"] = () => {
    asked.resolve();
    return new Promise(() => {});
  };
  const sending = change();
  await asked.promise;
  // The cut film is still there while it is being sent, so the empty folder after Stop is the work
  // of the stop.
  assert.equal(await isClean(), false);
  studio.server.abortSession("s1");
  await sending;
  await until(isClean);
  assert.deepEqual(site.generations, []);
});

test("who isn't signed in is told so, and pays nothing", async () => {
  await using site = await startSite();
  await using media = await mediaFolder();
  const face = media.path("face.png");
  await writeFile(face, "a face");
  await using studio = await generationServer(site, { scratchRoot: media.path("scratch") });
  // The creator allows everything in this test, so it is the site's 401 to the upload that ends
  // the call.
  site.routes["POST /api/studio/media"] = () => Response.json({}, { status: 401 });
  const { call } = studio.open({}, async () => true);
  const { text, isError } = await call("generate_image", { referenceImages: [face] });
  assert.match(text, /"upload_failed","fix":"signed_out: .* sign in to Tavren in the app"/);
  assert.equal(isError, true);
});
