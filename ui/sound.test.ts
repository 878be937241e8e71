/*
 * Has ffmpeg speak a sentence into a file, lets the sound corner beep over its middle and save it,
 * then measures the saved file with ffmpeg again.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { after, test } from "node:test";
import { hands } from "../tests/hands.ts";
import { home } from "../tests/own-home.ts";
import { Studio } from "../tests/studio.ts";

const studio = new Studio(home);
after(() => studio[Symbol.asyncDispose]());
const { type, press, shows } = hands(studio, ".sound");

/** What ffmpeg prints of a file under some filters. */
const measured = (file: string, filters: string) =>
  `${spawnSync("ffmpeg", ["-i", file, "-af", filters, "-f", "null", "-"]).stderr}`;

test("a creator sees a sound, beeps over a word and saves it as loud as wanted", async () => {
  // This source needs an ffmpeg that was built with flite.
  const words = "flite=text='nobody should ever hear this word in the finished film'";
  const [speech, saved] = [join(home, "speech.wav"), join(home, "saved.wav")];
  spawnSync("ffmpeg", ["-f", "lavfi", "-i", words, "-ar", "44100", speech]);
  await studio.until("Boolean(document.querySelector('.sound'))");
  studio.choose(speech);
  await press("Pick a sound");
  await shows("output", "somebody speaks for");
  // The length depends on the voice, so it is read from what the corner reports.
  const seconds = Number(
    await studio.run("/([\\d.]+) s, of/.exec(document.querySelector('.sound output').value)[1]"),
  );
  // Half a second in the middle.
  await studio.run(`{
    const canvas = document.querySelector(".sound canvas");
    const { left, top, width } = canvas.getBoundingClientRect();
    canvas.dispatchEvent(new MouseEvent("click", { clientX: left + width / 2, clientY: top + 9 }));
  }`);
  await type("speed", "1.25");
  await type("eqPreset", "voice");
  await type("lufs", "-16");
  studio.choose(saved);
  await press("Save it as WAV");
  await shows("output", `${saved} is there.`);

  // ebur128 also prints running values; the one followed by a Threshold line is that of the
  // summary.
  const lufs = Number(/I:\s+(-[\d.]+) LUFS\s+Threshold/.exec(measured(saved, "ebur128"))?.[1]);
  assert.ok(Math.abs(lufs + 16) < 0.5, `${lufs} LUFS`);
  // The beep starts at half the sound, and at speed 1.25 that is seconds / 2 / 1.25. For 5 s it
  // runs from 2 to 2.4, and 2.05 to 2.35 is measured, clear of its edges.
  const beep = `atrim=${seconds / 2.5 + 0.05}:${seconds / 2.5 + 0.35},`;
  const level = (more: string) =>
    Number(/mean_volume: (-[\d.]+)/.exec(measured(saved, `${beep}${more}volumedetect`))?.[1]);
  // The filters weaken what lies below 3000 Hz. A word left under the beep would still be heard by
  // its hissing sounds.
  const hiss = level("highpass=f=3000,highpass=f=3000,");
  assert.ok(level("") > -30, "the beep is heard");
  assert.ok(hiss < level("") - 25, "and no word");
});
