import assert from "node:assert/strict";
import { copyFile, mkdir, readdir, rm, utimes } from "node:fs/promises";
import { basename, join } from "node:path";
import test from "node:test";
import { callTool, kitNeeds } from "../../../tests/kit-needs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { until } from "../../../tests/processes.ts";
import { writeQualityGraphs } from "../../../tests/quality-graphs.ts";
import { run } from "../../platform/run.ts";
import { LOCAL_JOB_PREFIX, LocalJobRunner } from "../media/local-job-runner.ts";
import { qualityKit } from "./improve-video.ts";

/** A project in whose one clip a film of two seconds plays, and an editor that changes it. */
async function projectWithClip() {
  const media = await mediaFolder();
  const film = await media.make("walk.mp4", "-f", "lavfi", "-i", "testsrc=s=64x48:r=10:d=2");
  const generated = media.path("generated");
  await mkdir(generated);
  // Asset ids double as content signatures here: the editor's media answer gives the id as
  // contentSig, and pathForSig looks it up in this map.
  const files = new Map([["a1", film]]);
  // Shows one second of the two-second film, from 0.5 to 1.5.
  const clip = { id: "c1", kind: "media", assetId: "a1", frames: [0, 30], source: [0.5, 1.5] };
  const muted: unknown[] = [];
  const lane = startLane(await writeQualityGraphs(media.path("models")));
  // A test can replace isReady to hold back the editor's media answer until something else has
  // happened.
  const editor = { isReady: (): Promise<unknown> => Promise.resolve() };
  const { needs, asked } = kitNeeds({
    lanes: { video: lane } as never,
    pathForSig: async (sig) => files.get(sig) ?? null,
    projectFolder: async () => media.path(""),
    async bringIn(_ctx, [made = ""]) {
      const inProject = `generated/${basename(made)}`;
      await copyFile(made, media.path(inProject));
      // The film is a1, so the first copy that lands becomes a2 and the next one a3. Tests tell by
      // these ids whether new work was done.
      const assetId = `a${files.size + 1}`;
      files.set(assetId, media.path(inProject));
      return [{ path: made, inProject, assetId }];
    },
    editor: {
      // The clip's sound lies in a clip of its own, c1s, which has to be muted when a silent film
      // takes the picture's place.
      get_state: () => ({
        ok: true,
        data: { tracks: [{ clips: [{ ...clip, audio: { clipId: "c1s" } }] }] },
      }),
      async "tavren/media"({ ids }) {
        await editor.isReady();
        return { media: (ids as string[]).map((id) => ({ id, contentSig: id, kind: "video" })) };
      },
      swap_clip_media: ({ assetId }) => ({ ok: true, ...Object.assign(clip, { assetId }) }),
      set_clip_properties({ items }) {
        const [{ clipId, source, mute }] = items as [Record<string, never>];
        if (clipId === "c1") Object.assign(clip, { source });
        if (mute) muted.push(clipId);
        return { ok: true };
      },
    },
  });
  let tools = qualityKit(needs);
  return {
    film,
    generated,
    clip,
    muted,
    asked,
    editor,
    jobs: needs.jobs,
    // Acts like a restart of the app: a new runner knows of the earlier jobs only by what the old
    // one has noted.
    startAgain() {
      const earlier = new Map(needs.jobs.noted().map(({ id, ...about }) => [id, about]));
      tools = qualityKit({ ...needs, jobs: new LocalJobRunner(LOCAL_JOB_PREFIX, { earlier }) });
    },
    improve: async (args: object) => (await callTool(tools, "improve_video", args)).receipt,
    async [Symbol.asyncDispose]() {
      await lane.shutdown();
      await media[Symbol.asyncDispose]();
    },
  };
}

test("a clip is slowed down once, however often the same is asked", async () => {
  await using at = await projectWithClip();
  const slower = { mode: "slow_motion", clipId: "c1", swap: true };
  const made = await at.improve(slower);
  // One second of footage at the default slowdown of 2 gives two seconds without sound.
  assert.deepEqual([made.from, made.to, made.durationSec, made.sound], [0.5, 1.5, 2, false]);
  assert.deepEqual(made.swapped, { clipId: "c1", assetId: "a2", mutedClipId: "c1s" });
  assert.deepEqual([at.clip.assetId, at.clip.source, at.muted], ["a2", [0, 2], ["c1s"]]);

  // How long a call waits is no part of what it asks for, so another waitSec gets the same
  // receipt.
  assert.deepEqual(await at.improve({ ...slower, waitSec: 5 }), made);
  // Cancelling what has already ended changes nothing and reports how it ended.
  assert.equal((await at.improve({ ...slower, cancel: true })).status, "succeeded");
  assert.deepEqual(
    await readdir(at.generated),
    ["-slow 2x.mp4"].map((end) => `a1${end}`),
  );

  Object.assign(at.clip, { assetId: "a1", source: [0.5, 1.5] }); // the creator takes it back
  await at.improve({ ...slower, waitSec: 0 });
  // Holds the next call at its look at the footage until the running job has ended and swapped.
  // The call has then seen the clip with its old film, and must look again to recognise the job's
  // result instead of making a fourth asset.
  at.editor.isReady = () => until(() => at.jobs.unfinished().length === 0);
  assert.equal((await at.improve(slower)).swapped.assetId, "a3"); // asked for just as it ends
  at.startAgain();
  assert.equal((await at.improve(slower)).swapped.assetId, "a3");
});

test("a clip that the creator changes while its film is made better keeps what it shows", async () => {
  await using at = await projectWithClip();
  const slower = { mode: "slow_motion", clipId: "c1", swap: true };
  await at.improve({ ...slower, waitSec: 0 });
  // The stretch is shortened while the job runs. The copy still lands in the project, but the clip
  // keeps its film, its new stretch and its sound.
  at.clip.source = [0.5, 1];
  const made = await at.improve(slower);
  assert.deepEqual([made.swapped, made.next.slice(0, 20)], [undefined, "The clip was changed"]);
  assert.deepEqual([at.clip.assetId, at.clip.source, at.muted], ["a1", [0.5, 1], []]);
});

test("the same film is made better once, until it or the copy changes", async () => {
  await using at = await projectWithClip();
  const more = { mode: "frame_rate", path: at.film, fps: 20 };
  const made = await at.improve(more);
  assert.deepEqual([made.inProject, made.fps], ["generated/walk-20fps.mp4", 20]);
  assert.ok(made.newFrames > 0 && /^Swap it into a clip/.test(made.next));
  assert.equal((await at.improve(more)).assetId, made.assetId);
  // Only the times of the film change, not its content; that is enough for it to count as another
  // version.
  await utimes(at.film, 1, 1);
  const again = await at.improve(more);
  assert.notEqual(again.assetId, made.assetId);
  // Both copies landed under this one name, so removing it leaves no finished copy to give again.
  await rm(join(at.generated, "walk-20fps.mp4"));
  assert.notEqual((await at.improve(more)).assetId, again.assetId);
});

test("a recorded canvas, which may be transparent but isn't, is made better", async () => {
  await using at = await projectWithClip();
  const path = join(at.generated, "recorded.webm");
  // The pixel format has an alpha channel, but the test picture fills it as opaque. Having the
  // channel must not be enough for a refusal.
  const opaque = ["-f", "lavfi", "-i", "testsrc=s=64x48:d=0.2,format=yuva420p"];
  await run("ffmpeg", [...opaque, "-c:v", "libvpx-vp9", path], AbortSignal.timeout(60_000));
  assert.equal((await at.improve({ mode: "denoise", path })).status, "done");
});

test("what can't be made is refused before any work", async () => {
  await using at = await projectWithClip();
  const cutOut = join(at.generated, "dancer-cutout.webm");
  const recorded = join(at.generated, "recorded-cutout.webm");
  // Red with an opacity of 0, so the whole picture is transparent.
  const clear = ["-f", "lavfi", "-i", "color=red@0:s=64x48:d=0.2,format=yuva420p"];
  const inTime = AbortSignal.timeout(60_000);
  await run("ffmpeg", [...clear, "-c:v", "libvpx-vp9", cutOut], inTime);
  // VP8 can't be encoded with transparency while alternate reference frames are on, so they are
  // turned off.
  await run("ffmpeg", [...clear, "-c:v", "libvpx", "-auto-alt-ref", "0", recorded], inTime);
  // The film runs at 10 frames per second, so asking for 10 is not faster, and a start at second 3
  // lies behind its end at second 2.
  const refused: [object, RegExp][] = [
    [{ mode: "slow_motion", path: cutOut }, /^Error: transparent: .* cut that out again$/],
    [{ mode: "slow_motion", path: recorded }, /^Error: transparent: /],
    [{ mode: "sharpen", clipId: "c1" }, /^Error: mode_needed: /],
    [{ mode: "denoise", path: at.film, swap: true }, /^Error: swap_needs_clip: /],
    [{ mode: "frame_rate", clipId: "c1", fps: 10 }, /^Error: not_faster: .* 10 frames/],
    [{ mode: "upscale", clipId: "c1", from: 3 }, /^Error: empty_stretch: /],
  ];
  for (const [args, why] of refused) await assert.rejects(at.improve(args), why);
});
