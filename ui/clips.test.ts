/*
 * Drives a running studio from two sides: an agent's tool calls import a film and a colour table,
 * cut a clip from the film and change it, while queries in the page check what the creator sees.
 * Then the creator presses Undo twice, and the timeline has to be empty both on the page and for
 * the agent. At the end come an asset that nobody knows and a film that is registered by its
 * address alone.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import test from "node:test";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject, toolHands } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

test("an agent brings a film in and cuts with it, and the creator takes that back", async () => {
  await using media = await mediaFolder();
  const film = ["-f", "lavfi", "-i", "testsrc=s=64x36:d=4", "-f", "lavfi", "-i", "sine=d=4"];
  const path = await media.make("talk.mp4", ...film);
  const look = media.path("warm.cube");
  writeFileSync(look, "LUT_1D_SIZE 2\n0 0 0\n1 0.9 0.8\n");
  await using studio = new Studio(home, installAgent({}));
  const { type, press } = hands(studio, ".agents");
  const call = toolHands(studio);
  await makeProject(studio, "Harbour");
  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await type("agent", "workbuddy");

  const { media: rows, luts } = await call("import_media", { paths: [path, look] });
  const { assetId, inProject, placed, durationSec } = rows[0];
  assert.deepEqual([inProject, placed, durationSec], ["generated/talk.mp4", "copied", 4]);
  assert.equal(luts[0].inProject, "luts/warm.cube");
  // The 60 frames asked for use two seconds of the film, so the source comes back as [1, 3], not
  // [1, 4]. At speed 2 those two seconds fill 30 frames, which is why the clip then lies at [30,
  // 60].
  const clip = { assetId, role: "broll", startFrame: 30, source: [1, 4], durationFrames: 60 };
  const [clipId] = (await call("add_clips", { clips: [clip] })).data.clipIds;
  const shown = "document.querySelector('.clips .tracks')?.textContent";
  // The text of all tracks is compared, so a second block, say one for the sound clip, would fail
  // here.
  await studio.until(`${shown} === "talk.mp4 (muted)"`);
  await call("set_clip_properties", { items: [{ clipId, speed: 2, volumeDb: -6 }] });
  const { tracks, luts: kept } = (await call("get_state")).data;
  const { frames, source, speed, volumeDb, audio } = tracks[0].clips[0];
  assert.deepEqual(
    { frames, source, speed, volumeDb, audio },
    {
      frames: [30, 60],
      source: [1, 3],
      speed: 2,
      volumeDb: -6,
      audio: { clipId: `${clipId}_sound`, mute: true },
    },
  );
  assert.equal(kept[0].ref, luts[0].lut);

  await press("Undo");
  await studio.until("document.querySelector('.clips output').textContent === 'Undone.'");
  // Waits for the first Undo to be over, as a form ignores a button that is still at work. This
  // press takes back the adding, the one before it the change of speed and volume.
  await press("Undo");
  await studio.until(`${shown} === ""`);
  assert.deepEqual((await call("get_state")).data.tracks, []);
  // A refused call resolves with its error as text instead of throwing.
  assert.match(await call("add_clips", { clips: [{ assetId: "gone" }] }), /^unknown_asset: /);

  const away = {
    id: "drone",
    kind: "video",
    label: "Drone",
    url: "https://films.example/drone.mp4",
  };
  await call("register_media", { assets: [away] });
  await call("add_clips", { clips: [{ assetId: "drone" }] });
  await studio.until(`${shown} === "Drone"`);
});
