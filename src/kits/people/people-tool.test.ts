/*
 * Tests the people tool end to end, with real `People` and temporary files but a made-up face
 * scanner and editor. Each fake film has a list of angles that stand for faces, so the expected
 * grouping is known beforehand. The first scan is held until the test lets it go, which makes it
 * possible to look at a running job or to stop one. One test follows the usual path from scanning
 * to merging; the other covers unreadable files, forgetting and refused calls.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, realpath, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { callTool, kitNeeds, toolContext } from "../../../tests/kit-needs.ts";
import { until } from "../../../tests/processes.ts";
import type { FaceScan } from "../../models/host/faces/scan-faces.ts";
import { People } from "../../models/people/people.ts";
import { peopleKit } from "./people-tool.ts";

/** By file, whose faces are seen one after the other, each for a second: an angle says who it is. */
const FILMS: Record<string, number[]> = { "walk.mp4": [0, 90], "talk.mp4": [0], "team.png": [180] };

type Box = FaceScan["tracks"][number]["boxes"][number];

/**
 * Gives one track per angle, starting two seconds apart, with samples at 0 and 0.5 s into each.
 * The embedding is the unit vector of the angle: equal angles point the same way and count as one
 * person, while 0 and 90 degrees have a dot product of 0. A box is time, x, y, width, height.
 */
function scanOf(angles: number[]): FaceScan {
  const tracks = angles.map((angle, at) => ({
    id: at + 1,
    from: 2 * at,
    to: 2 * at + 0.5,
    quality: 0.5,
    boxes: [0, 0.5].map((more) => [2 * at + more, 0.1, 0.2, 0.2, 0.4] as Box),
    embedding: Float32Array.of(
      Math.cos((angle * Math.PI) / 180),
      Math.sin((angle * Math.PI) / 180),
    ),
    face: new Uint8Array(112 * 112 * 3),
  }));
  return { durationSec: 10, stepSec: 0.5, frames: 20, tracks };
}

async function footage() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-people-"));
  // The temporary folder may lie behind a symbolic link. File names are cut from paths by this
  // folder's length, so it has to be the resolved path.
  const folder = await realpath(temp.path);
  const names = [...Object.keys(FILMS), "blank.mp4", "song.mp3"];
  for (const name of names) await writeFile(join(folder, name), name);
  const held = Promise.withResolvers<void>();
  const scans: string[] = [];
  const people = new People({
    available: () => true,
    pathForSig: async () => null,
    async scan(path, _still, _progress, signal) {
      const name = path.slice(folder.length + 1);
      scans.push(name);
      // Holds the first scan alone; the ones after it run straight through. The abort check comes
      // after the wait, so a job stopped meanwhile rejects once it is let go.
      if (scans.length === 1) await held.promise;
      signal.throwIfAborted();
      return FILMS[name] ? scanOf(FILMS[name]) : null;
    },
    facesDir: join(folder, "faces"),
    jpeg: async () => new Uint8Array([1]),
    peopleFile: async () => join(folder, "people.json"),
    log() {},
  });
  const assets = [
    ...Object.keys(FILMS).map((id) => ({ id, kind: id.endsWith("png") ? "image" : "video" })),
    { id: "walk again", kind: "video", contentSig: "walk.mp4" },
    { id: "song.mp3", kind: "audio" },
    { id: "stock.mp4", kind: "video", library: true },
  ];
  const { needs } = kitNeeds({
    people,
    pathForSig: async (sig) => join(folder, sig),
    registerMedia: async (paths) =>
      paths.map((path) => ({ path, contentSig: path.slice(folder.length + 1) }) as never),
    editor: {
      get_state: () => ({ ok: true, data: { assets, canvas: { fps: 25 }, tracks: [{ clips }] } }),
      "tavren/media": ({ ids }) => ({
        media: assets
          .filter(({ id }) => (ids as string[]).includes(id))
          .map((one) => ({ contentSig: one.id, ...one })),
      }),
    },
  });
  const clip = { id: "c1", kind: "media", assetId: "walk.mp4", frames: [100, 150] };
  // `get_state` reads this when it is called, so it can be declared after the kit. The clips run
  // at normal speed: c1 shows 2 source seconds in 50 frames at 25 fps. The graphic clip must be
  // passed over, though it names the same asset.
  const clips = [
    { ...clip, source: [0.5, 2.5] },
    { ...clip, id: "c2", assetId: "walk again", frames: [150, 200], source: [2, 4] },
    { ...clip, id: "c3", assetId: "team.png", frames: [200, 325], source: [1, 6] },
    { ...clip, kind: "graphic" },
  ];
  const tools = peopleKit(needs);
  const ctx = toolContext({ workspace: folder });
  return {
    folder,
    scans,
    goOn: held.resolve,
    call: (args: object) => callTool(tools, "manage_people", args, { ctx }),
    [Symbol.asyncDispose]: () => temp.remove(),
  };
}

test("an agent finds the people in a project's footage, and names them", async () => {
  await using at = await footage();
  const running = (await at.call({ action: "scan", waitSec: 0 })).receipt;
  // Three files are to be read: the song is audio, the stock film belongs to a library, and "walk
  // again" has the signature of walk.mp4.
  assert.deepEqual([running.status, running.read], ["running", "0/3"]);
  at.goOn();
  const { receipt, images } = await at.call({ action: "scan", paths: ["blank.mp4"] }); // joins it
  const summary = (people: Record<string, unknown>[]) => people.map((one) => [one.id, one.in]);
  assert.deepEqual(summary(receipt.people), [
    ["p1", ["walk.mp4", "talk.mp4"]],
    ["p2", ["walk.mp4"]],
    ["p3", ["team.png"]],
  ]);
  // Three reads in all: blank.mp4 was not read, since the second call took the answer of the
  // running scan.
  assert.deepEqual([images.length, at.scans.length], [3, 3]);
  assert.equal((await at.call({ action: "scan" })).receipt.status, undefined);
  assert.equal(at.scans.length, 3);

  const named = await at.call({ action: "name", personId: " p2 ", name: " Maya " });
  assert.deepEqual(named.receipt, { ok: true, personId: "p2", name: "Maya" });
  const found = (await at.call({ action: "find", person: "MAYA" })).receipt;
  const box = { x: 0.1, y: 0.2, w: 0.2, h: 0.4 };
  // Maya is seen from 2 to 3 s. In c1 that starts at 100 + 1.5 × 25 = 137.5, rounded to 138, and
  // is cut off at the clip's end, 150. In c2, whose source starts at 2, it covers frames 150 to
  // 175.
  assert.deepEqual(found.appearances, [
    {
      assetId: "walk.mp4",
      label: "walk.mp4",
      ranges: [{ source: [2, 3], box }],
      onTimeline: [
        { clipId: "c1", frames: [138, 150], box },
        { clipId: "c2", frames: [150, 175], box },
      ],
    },
  ]);
  const [photo] = (await at.call({ action: "find", person: "p3" })).receipt.appearances;
  assert.deepEqual(photo.onTimeline, [{ clipId: "c3", frames: [200, 325], box }]);
  await assert.rejects(at.call({ action: "find", person: "Ben" }), /Ben \(named: p2 Maya\)$/);

  await symlink("talk.mp4", join(at.folder, "newest.mp4"));
  const parted = await at.call({ action: "split", personId: "p1", path: "newest.mp4" });
  assert.deepEqual(parted.receipt, { ok: true, from: "p1", newPersonId: "p4" });
  // The repeated p1 must be neither a fault nor listed as merged into itself.
  const merged = await at.call({ action: "merge", personIds: ["p1", "p4", "p1"] });
  assert.deepEqual(merged.receipt, { ok: true, personId: "p1", merged: ["p4"] });
});

test("what can't be read is told, and forgotten people are gone", async () => {
  await using at = await footage();
  // The expected rejection is attached before the scan is stopped, so it can't surface as an
  // unhandled one.
  const stopped = assert.rejects(at.call({ action: "scan" }), /^Error: cancelled: /);
  await until(() => at.scans.length > 0);
  await at.call({ action: "forget" });
  at.goOn();
  await stopped;
  const paths = ["blank.mp4", "talk.mp4", "song.mp3", "gone.mp4", "."];
  const scanned = (await at.call({ action: "scan", paths })).receipt;
  // The song, the missing file and the folder are left out before scanning. blank.mp4 does reach
  // the scanner, which gives null, so it alone is told as unreadable.
  assert.deepEqual([scanned.people.length, scanned.unreadable], [1, ["blank.mp4"]]);
  const { next } = (await at.call({ action: "list" })).receipt;
  // Counts project entries, not files: walk.mp4, "walk again" and team.png. talk.mp4 was read just
  // before.
  assert.equal(next, "3 of the videos and photos are not read yet: run scan to include them.");
  assert.equal((await at.call({ action: "forget" })).receipt.forgotten, 4);
  assert.deepEqual((await at.call({ action: "list" })).receipt.people, []);
  await assert.rejects(at.call({ action: "scan", paths: ["song.mp3"] }), /^Error: no_footage: /);
  await assert.rejects(at.call({ action: "guess" }), /^Error: action_needed: /);
});
