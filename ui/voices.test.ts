/*
 * Drives the sound corner of a running studio with media made on the spot. The first test takes
 * one recording through cleaning and parting, then a second through beat finding, with the models
 * offered by a local site. The other starts in a home of its own without that offer, and checks
 * where the page leads when cleaning can't be done.
 */
import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { hands, makeProject } from "../tests/hands.ts";
import { lateVoice, mediaFolder } from "../tests/made-media.ts";
import { home } from "../tests/own-home.ts";
import { startSite } from "../tests/site/site.ts";
import { offerSoundModels } from "../tests/site/sound-models.ts";
import { Studio } from "../tests/studio.ts";

test("a creator cleans a voice, parts a recording and finds beats, and the models come by themselves", async () => {
  await using media = await mediaFolder();
  await using site = await startSite();
  await using studio = new Studio(home, await offerSoundModels(site, media));
  const { type, click, press, shows } = hands(studio, ".voices");
  await makeProject(studio, "Interview");

  studio.choose(await media.make("Take.mkv", ...lateVoice()));
  await press("Pick a recording");
  await shows("output", "Take.mkv is here.");
  await press("Clean the voice");
  await shows("output", "The voice is clean.");
  await type("strength", "0.3");
  await press("Clean the voice");
  // Results are added below the original: As it was comes first, the cleaning at the preset 0.8
  // second, and this one third.
  await shows("li:nth-child(3)", "Cleaned, 30 %");
  await press("Part voice and background");
  await shows("output", "Take-voice.wav and Take-background.wav are there.");
  for (const stem of ["drums", "bass"]) await click(`[value=${stem}]`);
  await press("Keep these");
  await shows("output", "Take-drums-bass.wav is there.");
  const lengths = "[...document.querySelectorAll('.voices audio')].map((one) => one.duration)";
  // The first player holds the recording itself and is left out; the five made from it must all
  // last 6.75 seconds. A player's duration is NaN until its metadata has loaded, hence the wait.
  await studio.until(`${lengths}.slice(1).every((seconds) => seconds === 6.75)`);
  assert.deepEqual(await readdir(join(home, "Videos", "Tavren", "Interview", "generated")), [
    ...["Take-background.wav", "Take-drums-bass.wav", "Take-voice.wav"],
  ]);

  // A burst of 10 ms at the start of each half second, for 10 seconds: 10 / 0.5 gives 20 beats,
  // and 60 / 0.5 gives 120 a minute.
  const clicks = "aevalsrc='if(lt(mod(t,0.5),0.01),0.9*sin(2*PI*1000*t),0)':s=44100:d=10";
  studio.choose(await media.make("clicks.wav", "-f", "lavfi", "-i", clicks));
  await press("Pick a recording");
  await shows("output", "clicks.wav is here.");
  await press("Find the beats");
  await shows("output", "20 beats, 120 a minute");
});

test("where a model can't be had, the page leads to the models", async () => {
  await using studio = new Studio(join(home, "another creator"));
  const { click, press, shows } = hands(studio, ".voices");
  await using media = await mediaFolder();
  studio.choose(await media.make("Hum.wav", "-f", "lavfi", "-i", "sine=d=1"));
  await press("Pick a recording");
  await shows("output", "Hum.wav is here.");
  await press("Clean the voice");
  await click("output button");
  // The button must move the focus into the entry of dfn3, the model that cleaning asks for.
  await studio.until("document.activeElement.parentElement.dataset.id === 'dfn3'");
});
