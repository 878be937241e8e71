/*
 * Drives the real Claude Code through the dubbing of a made film and checks the studio's timeline
 * after each step. The film's cuts and silence are known beforehand, so the tools' answers can be
 * compared exactly. A first studio separates the sound, undoes that and does it again, and is
 * killed during a longer job. A second one on the same home has to report that job as interrupted,
 * finish the work when asked anew and leave no temporary folders.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { claudeHands } from "../tests/agent-programs/claude-hands.ts";
import { studioHome } from "../tests/agent-programs/studio-home.ts";
import { hands, makeProject } from "../tests/hands.ts";
import { mediaFolder } from "../tests/made-media.ts";
import "../tests/own-home.ts";
import { programsFor, until } from "../tests/processes.ts";
import { startSite } from "../tests/site/site.ts";
import { offerSoundModels } from "../tests/site/sound-models.ts";
import { Studio } from "../tests/studio.ts";

/**
 * Runs in the page and gives the labels of the clips in one string, joined by commas.
 */
const CLIPS =
  "[...document.querySelectorAll('.clips li span')].map((one) => one.textContent).join()";

test("the real Claude Code dubs a film, over an undo and a studio that is killed", async () => {
  await using media = await mediaFolder();
  await using site = await startSite();
  const models = await offerSoundModels(site, media);
  // Four seconds of red and then five of blue, so the only shot change lies at 4 s.
  const colours = [
    "-f",
    "lavfi",
    "-i",
    "color=red:s=160x90:d=4",
    "-f",
    "lavfi",
    "-i",
    "color=blue:s=160x90:d=5",
  ];
  const tones = "aevalsrc='0.3*sin(2*PI*220*t)+0.2*sin(2*PI*3000*t)':s=44100";
  // The sound is put off by 1.5 s and lasts 7.5 s, so it ends with the picture at 9 s. That gives
  // the one pause from 0 to 1.5 that is expected below.
  const film = await media.make(
    "Harbour.mkv",
    ...[...colours, "-itsoffset", "1.5", "-f", "lavfi", "-i", `${tones}:d=7.5`],
    ...["-filter_complex", "[0][1]concat[v]", "-map", "[v]", "-map", "2"],
  );
  const long = await media.make("Long.wav", "-f", "lavfi", "-i", `${tones}:d=90`);
  await using agents = await studioHome();
  const { home, relay } = agents;
  const open = () => new Studio(join(home, ".config"), models);
  const callsIn = (studio: Studio) => {
    const use = claudeHands(studio, relay);
    return async (name: string, input?: object) => (await use(name, input)).receipt;
  };
  let jobId = "";
  // The first studio lives only in this block, so that the second can open on the same home. The
  // job's id is declared outside to outlast it.
  {
    await using studio = open();
    const call = callsIn(studio);
    const { type, press } = hands(studio, ".agents");
    await makeProject(studio, "Harbour");
    await studio.until("document.querySelector('.agents [value=claude]')");
    await type("agent", "claude");
    const looked = await call("read_footage", { paths: [film], pictures: 4 });
    assert.deepEqual([looked.shotChanges, looked.sound.pauses], [[4], [[0, 1.5]]]);
    const {
      media: [{ assetId }],
    } = await call("import_media", { paths: [film] });
    const clips = [{ assetId, role: "primary", startFrame: 0 }];
    const [clipId] = (await call("add_clips", { clips })).data.clipIds;
    const dub = { clipId, place: true };
    const split = await call("separate_voice", dub);
    await studio.until(`${CLIPS} === "Harbour.mkv (muted),Harbour-background.wav"`);
    // Placing the result takes two steps of undo: the first gives the film its own sound back, the
    // second takes the background away.
    for (const left of ["Harbour.mkv,Harbour-background.wav", "Harbour.mkv"]) {
      await press("Undo");
      await studio.until(`${CLIPS} === "${left}"`);
    }
    const again = await call("separate_voice", dub);
    // After the undo the background is the same as before, but it is placed anew, so what was
    // placed differs.
    assert.notDeepEqual(again.placed, split.placed);
    assert.deepEqual(again.background, split.background);

    // Without waiting, the call answers while the 90 seconds of sound are still being worked on,
    // and the kill falls into the running job.
    jobId = (await call("separate_voice", { path: long, waitSec: 0 })).jobId;
    studio.process.kill("SIGKILL");
  }
  // Programs that the killed studio had started may outlive it for a moment. The next one opens
  // only when they are gone.
  await until(() => programsFor(home).length === 0);
  await using studio = open();
  const call = callsIn(studio);
  await hands(studio, ".agents").press("Harbour");
  await studio.until("document.querySelector('.agents [value=claude]')?.selected");
  const { data } = await call("wait_jobs", { ids: [jobId] });
  assert.equal(data.jobs[0].status, "interrupted");
  assert.equal((await call("separate_voice", { path: long })).status, "done");
  // The prefixes are looked for in the whole temporary folder, so leftovers of the killed job
  // would show up here as well.
  assert.deepEqual(
    readdirSync(tmpdir()).filter((name) => /^tavren-(sep|foo|fil)/.test(name)),
    [],
  );
});
