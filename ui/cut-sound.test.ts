import assert from "node:assert/strict";
import { test } from "node:test";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

const TONE_HZ = 440;
const SAMPLE_RATE = 48_000;

/** How long the preview sounds, and the most that it strays from an even tone. */
const heard = `(async () => {
  const { src } = document.querySelector(".film video");
  const context = new OfflineAudioContext(1, 1, ${SAMPLE_RATE});
  const sound = await context.decodeAudioData(await (await fetch(src)).arrayBuffer());
  const at = sound.getChannelData(0);
  const turn = 2 * Math.cos((2 * Math.PI * ${TONE_HZ}) / ${SAMPLE_RATE});
  let stray = 0;
  for (let i = 4800; i < 11.9 * ${SAMPLE_RATE}; i++) {
    stray = Math.max(stray, Math.abs(at[i - 1] - turn * at[i] + at[i + 1]));
  }
  return [sound.duration, stray];
})()`;

const films = `(async () => {
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle("films");
  return (await Array.fromAsync(folder.keys())).length;
})()`;

test("a preview is drawn and mixed in pieces, without a seam, and leaves nothing on the disk", async () => {
  await using media = await mediaFolder();
  const tone = ["-f", "lavfi", "-i", `sine=${TONE_HZ}:d=12:r=44100,volume=4`];
  const sound = await media.make("tone.mp3", ...tone, "-b:a", "320k");
  await using studio = new Studio(home);
  const { click, shows } = hands(studio, "main");
  await makeProject(studio, "Harbour");
  studio.choose(sound);
  await click("[name=add]");
  await click('li[title="media/tone.mp3"] button');
  await click("[name=place]");
  await shows(".tracks", "tone.mp3");
  const drawn = "document.querySelector('.film video')";
  for (let times = 0; times < 2; times++) {
    const before = await studio.run(`${drawn}.src`);
    await click("[value=play]");
    await studio.until(`${drawn}.src !== "${before}" && ${drawn}.duration > 11.9`);
    await studio.until("document.querySelector('.clips output').textContent === ''");
  }
  const [seconds, stray] = (await studio.run(heard)) as [number, number];
  assert.ok(Math.abs(seconds - 12) < 0.03, `${seconds} s`);
  assert.ok(stray < 0.005, `it strays by ${stray}`);
  assert.equal(await studio.run(films), 1);

  await studio.run("location.reload()");
  await studio.until(`${films}.then((left) => left === 0)`);
});
