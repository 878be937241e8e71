/*
 * A pure tone goes through the preview and the export, and any break in its wave is measured.
 * First the whole tone is previewed, then two cuts from different places in it are set one after
 * the other, and both the preview and a WAV file are checked. At the end the films that the page
 * stores are counted, before and after a reload.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { run } from "../src/platform/run.ts";
import { installAgent } from "../tests/agent/installed.ts";
import { hands, makeProject, toolHands } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

const TONE_HZ = 440;
const SAMPLE_RATE = 48_000;

/** The most that a sound strays from an even tone between two times, in seconds. */
function strayOf(sound: Float32Array, from: number, to: number, rate: number, hertz: number) {
  // In an even tone, the samples before and after add up to this factor times the one between
  // them, whatever the loudness or phase. For 440 Hz at 48000 it is about 1.9967. A jump breaks
  // the rule and shows as a stray above zero. The page gets this function as text, so it can use
  // only its parameters and what is built in.
  const turn = 2 * Math.cos((2 * Math.PI * hertz) / rate);
  let stray = 0;
  for (let i = from * rate; i < to * rate; i++) {
    const [before = 0, now = 0, after = 0] = sound.subarray(i - 1, i + 2);
    stray = Math.max(stray, Math.abs(before - turn * now + after));
  }
  return stray;
}

/** How long the preview sounds, and how much it strays. */
const heard = (from: number, to: number) => `(async () => {
  ${strayOf}
  const { src } = document.querySelector(".film video");
  const context = new OfflineAudioContext(1, 1, ${SAMPLE_RATE});
  const sound = await context.decodeAudioData(await (await fetch(src)).arrayBuffer());
  const stray = strayOf(sound.getChannelData(0), ${from}, ${to}, ${SAMPLE_RATE}, ${TONE_HZ});
  return [sound.duration, stray];
})()`;

const films = `(async () => {
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle("films");
  return (await Array.fromAsync(folder.keys())).length;
})()`;

test("a preview is drawn and mixed in pieces, without a seam or a pop, and leaves nothing on the disk", async () => {
  await using media = await mediaFolder();
  const tone = ["-f", "lavfi", "-i", `sine=${TONE_HZ}:d=12:r=44100,volume=4`];
  const sound = await media.make("tone.mp3", ...tone, "-b:a", "320k");
  await using studio = new Studio(home, installAgent({}));
  const { click, shows } = hands(studio, "main");
  await makeProject(studio, "Harbour");
  studio.choose(sound);
  await click("[name=add]");
  await click('li[title="media/tone.mp3"] button');
  await click("[name=place]");
  await shows(".tracks", "tone.mp3");
  const drawn = "document.querySelector('.film video')";
  async function play() {
    const before = await studio.run(`${drawn}.src`);
    await click("[value=play]");
    // The old film stays until the new one is ready, so a changed address is what proves that this
    // is the new one.
    await studio.until(`${drawn}.src !== "${before}" && ${drawn}.duration > 1.9`);
    await studio.until("document.querySelector('.clips output').textContent === ''");
  }
  await play();
  await play();
  // The first and last tenth of a second are left out, because there the tone itself starts and
  // stops.
  const [seconds, stray] = (await studio.run(heard(0.1, 11.9))) as [number, number];
  assert.ok(Math.abs(seconds - 12) < 0.03, `${seconds} s`);
  assert.ok(stray < 0.005, `it strays by ${stray}`);

  await studio.until("document.querySelector('.agents [value=workbuddy]')");
  await hands(studio, ".agents").type("agent", "workbuddy");
  const call = toolHands(studio);
  const [{ clips }] = (await call("get_state")).data.tracks;
  const [{ id: clipId, assetId }] = clips;
  await call("set_clip_properties", { items: [{ clipId, source: [1.0003, 2.0003] }] });
  // The first cut ends 880.13 turns into the tone and this one begins at 2200.48, so the wave
  // would jump at the join if nothing softened it.
  await call("add_clips", { clips: [{ assetId, startFrame: 30, source: [5.0011, 6.0011] }] });
  await play();
  const [, pop] = (await studio.run(heard(0.1, 1.9))) as [number, number];
  assert.ok(pop < 0.005, `the preview pops by ${pop}`);
  const path = join(home, "cut.wav");
  studio.choose(path);
  const exporting = hands(studio, ".export");
  await exporting.type("format", "wav");
  await exporting.press("Export the project");
  await exporting.shows("output", `${path} is there`);
  const args = ["-v", "error", "-i", path, "-ac", "1", "-f", "f32le", "-"];
  // Copying gives the bytes a buffer of their own. The one behind a Node buffer can be larger and
  // begin elsewhere, and its samples would then be read wrongly.
  const samples = new Uint8Array(await run("ffmpeg", args, AbortSignal.timeout(60_000)));
  const popInFilm = strayOf(new Float32Array(samples.buffer), 0.1, 1.9, SAMPLE_RATE, TONE_HZ);
  assert.ok(popInFilm < 0.005, `the film pops by ${popInFilm}`);
  // Three previews were made by now, and just one film is still stored.
  assert.equal(await studio.run(films), 1);

  await studio.run("location.reload()");
  await studio.until(`${films}.then((left) => left === 0)`);
});
