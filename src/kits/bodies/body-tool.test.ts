/*
 * Runs the body tool against a scanner that makes up its hands and poses, so the expected gestures
 * and points follow from a formula. `waving` builds the film, the kept folder, an editor with one
 * clip and a workspace for the agent, and records scans and editor calls for the tests to look at.
 * Each test takes its own set with `await using`, which removes the media folder at the end.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, symlink } from "node:fs/promises";
import test from "node:test";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import { hand, pose } from "../../../tests/posed-hands.ts";
import { Bodies } from "../../models/bodies/bodies.ts";
import {
  emptyChunk,
  HAND_VALUES,
  MAX_HANDS,
  POSE_VALUES,
  putValues,
} from "../../models/body-scan-chunk.ts";
import type { BodyJob } from "../../models/host/bodies/scan-body.ts";
import { bodyKit } from "./body-tool.ts";

/** Somebody waves an open hand from the left to the right and back, and hides it every fifth second. */
async function scan(_path: string, { from, step, count }: BodyJob) {
  const chunk = emptyChunk({ from, step, count, width: 960, height: 540 });
  for (let frame = 0; frame < count; frame++) {
    const t = from + frame * step;
    // The hand sways between 0.2 and 0.6 of the width.
    const at: [number, number] = [0.4 + 0.2 * Math.sin(t), 0.5];
    putValues(chunk.pose, frame * POSE_VALUES, pose([0.7, 0.6], at));
    // The pose is already written at this point, so the body stays visible while the hand is gone,
    // from 4 to 5 and from 9 to 10.
    if (t % 5 >= 4) continue;
    const read = [...hand("thumb index middle ring pinky", { at }), 0.9, 1];
    putValues(chunk.hands, frame * MAX_HANDS * HAND_VALUES, read);
  }
  return chunk;
}

async function waving() {
  const media = await mediaFolder();
  // Only the film's 14 seconds matter to the tests: what is seen in it comes from `scan`, whatever
  // the picture shows.
  const film = await media.make("wave.mp4", "-f", "lavfi", "-i", "color=s=64x36:r=5:d=14");
  const scans: number[] = [];
  const bodies = new Bodies({
    available: () => true,
    scan(path, job) {
      // Keeps the start of each piece that is really scanned, so a test can tell reading anew from
      // reuse.
      scans.push(job.from);
      return scan(path, job);
    },
    dir: media.path("kept"),
    log() {},
  });
  // Four source seconds fill 120 timeline frames, so one second is 30 frames and second 4 falls on
  // frame 160.
  const clip = { id: "c1", kind: "media", assetId: "a1", frames: [100, 220], source: [2, 6] };
  const { needs, asked } = kitNeeds({
    bodies,
    pathForSig: async () => film,
    // The file and the asset get the same signature, so both ways of naming the film lead to the
    // same one.
    registerMedia: async (paths) => paths.map((path) => ({ path, contentSig: "sig" }) as never),
    editor: {
      get_state: () => ({ ok: true, data: { tracks: [{ clips: [clip] }] } }),
      "tavren/media": () => ({ media: [{ id: "a1", contentSig: "sig", kind: "video" }] }),
      set_keyframes: () => ({ ok: true }),
    },
  });
  const workspace = media.path("agent");
  await mkdir(workspace);
  const tools = bodyKit(needs);
  const call = async (args: object) =>
    (await callTool(tools, "read_body", args, { ctx: toolContext({ workspace }) })).receipt;
  const tie = () => asked.filter(({ name }) => name === "set_keyframes").at(-1)?.args;
  return {
    film,
    media,
    workspace,
    scans,
    call,
    tie,
    [Symbol.asyncDispose]: () => media[Symbol.asyncDispose](),
  };
}

test("an agent hears what hands show in a clip, and ties a sticker to one", async () => {
  await using at = await waving();
  const follow = { clipId: "s1", point: "right_palm", offsetX: 0.1 };
  // "elbow" lacks a side and drops out of the result. "left_thumb_tip" is a proper name that is
  // never seen, so it stays, with nulls.
  const points = ["right_palm", "elbow", "left_thumb_tip"];
  const found = await at.call({ clipId: "c1", points, every: 1, follow });
  // Both ends count: 4 seconds at 30 a second, plus one, are 121 frames.
  assert.deepEqual([found.from, found.to, found.frames], [2, 6, 121]);
  // The hand is hidden in 30 of the 121 frames, and 91 / 121 rounds to 0.75.
  assert.deepEqual(found.seen, { body: 1, hands: 0.75 });
  // The second gesture ends at 6.033, just past the clip's stretch, so its last timeline frame is
  // held at 220.
  const open = found.gestures.filter(({ gesture }: { gesture: string }) => gesture === "open_palm");
  assert.deepEqual(
    open.map(({ hand, from, to, frames }: Record<string, unknown>) => [hand, from, to, frames]),
    [
      ["right", 2, 4, [100, 160]],
      ["right", 5, 6.033, [190, 220]],
    ],
  );
  assert.deepEqual(found.points.times, [2, 3, 4, 5, 6]);
  assert.deepEqual(Object.keys(found.points), ["times", "right_palm", "left_thumb_tip", "note"]);
  assert.equal(found.points.left_thumb_tip[0], null);

  // The palm counts as seen throughout, although the hand is hidden for a second: `pointOf` falls
  // back on the wrist of the pose.
  assert.deepEqual(found.follow, { clipId: "s1", point: "right_palm", seen: 1 });
  const { follow: told } = at.tie() as { follow: { track: number[]; offset: object } };
  // The track has three numbers for each frame, and the offset that wasn't given becomes 0.
  assert.deepEqual([told.track.length, told.offset], [3 * 121, { x: 0.1, y: 0 }]);
  await assert.rejects(
    at.call({ clipId: "c1", follow: { clipId: "s1", point: "left_thumb_tip" } }),
    /^Error: not_seen: left_thumb_tip is not seen/,
  );
  // Untying names no footage, as it is answered before any source is looked up.
  assert.deepEqual(await at.call({ follow: { clipId: "s1", stop: true } }), {
    ok: true,
    clipId: "s1",
    following: false,
  });
  assert.deepEqual(at.tie(), { clipId: "s1", property: "follow" });
});

test("each piece of a film is read once, and every frame goes into a file of the agent's folder", async () => {
  await using at = await waving();
  const file = "body/wave.json";
  const whole = await at.call({ path: at.film, file });
  assert.equal((await at.call({ path: at.film, from: 11, to: 12 })).frames, 31);
  // The short stretch has replaced the newest reading by now, so this one is put together again
  // from the kept pieces. The scans below prove that nothing was read twice.
  assert.deepEqual(await at.call({ path: at.film, file }), whole);
  assert.deepEqual(at.scans, [0, 10]);

  const { frames, gestures, names, step } = JSON.parse(await readFile(whole.file, "utf8"));
  assert.deepEqual([frames.length, whole.frames, step], [420, 420, 1 / 30]);
  assert.deepEqual(gestures, whole.gestures);
  assert.deepEqual([names.body[16], names.hand[8]], ["right_wrist", "index_tip"]);
  const [{ body, hands }] = frames;
  assert.deepEqual([body.length, body[0]], [33, [0.5, 0.2, 1]]);
  assert.deepEqual([hands[0].hand, hands[0].points.length], ["right", 21]);

  // A link inside the workspace that leads out of it: its path looks local, yet writing through it
  // must be refused.
  await symlink(at.media.path("kept"), at.media.path("agent/away"));
  for (const outside of ["../wave.json", "away/wave.json", at.media.path("wave.json")]) {
    await assert.rejects(at.call({ path: at.film, file: outside }), /^Error: file_outside: /);
  }
});

test("a stretch is refused when nothing of the film lies in it", async () => {
  await using at = await waving();
  // The first stretch starts after the film's 14 seconds, the second ends before it begins.
  for (const span of [{ from: 30 }, { from: 5, to: 2 }]) {
    await assert.rejects(at.call({ path: at.film, ...span }), /^Error: empty_stretch: /);
  }
});
