/*
 * Checks the beat report on a made analysis, then the tool around it with a listener that the test
 * resolves by hand. The first two tests call `beatReport` directly; the last goes through the
 * tool, so that waiting, keeping and refusing are covered together.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import test from "node:test";
import { callTool, kitNeeds } from "../../../tests/kit-needs.ts";
import { mediaFolder } from "../../../tests/made-media.ts";
import type { BeatAnalysis } from "../../core/answers/analysis.ts";
import { Beats } from "../../storage/media/beats.ts";
import { beatReport } from "./beat-report.ts";
import { beatKit } from "./beat-tool.ts";

/** Four beats to a bar, the first of which begins with the third beat; one bar has five. */
const analysis: BeatAnalysis = {
  durationSec: 8,
  analysedSec: 8,
  bpm: 120,
  beatsPerBar: 4,
  beats: Array.from({ length: 16 }, (_, at) => at / 2),
  downbeats: [1, 3, 5.5, 7.5],
  tempo: [{ fromSec: 0, toSec: 8, bpm: 120 }],
};

test("beats are counted within their bars", () => {
  // One tempo span and a fully analysed sound leave `tempo` and `analysedSec` out, which the exact
  // comparison proves.
  const { beats, ...about } = beatReport(analysis, {});
  assert.deepEqual(about, { ok: true, bpm: 120, beatsPerBar: 4, durationSec: 8 });
  assert.deepEqual(beats.slice(0, 4), [
    { at: 0 },
    { at: 0.5 },
    { at: 1, downbeat: true, beatInBar: 1 },
    { at: 1.5, beatInBar: 2 },
  ]);
  // This bar runs from 3 to the downbeat at 5.5, so 5 is its fifth beat although `beatsPerBar` is
  // 4.
  assert.equal(beats.find(({ at }) => at === 5)?.beatInBar, 5);
  const part = beatReport(analysis, { from: 1, to: 3, downbeatsOnly: true }).beats;
  assert.deepEqual(
    part.map(({ at }) => at),
    [1, 3],
  );
});

test("a long song is told in parts, and what has no pulse is said", () => {
  const beats = Array.from({ length: 1500 }, (_, at) => at);
  // 400 seconds were not analysed, more than the one second that goes unmentioned, so
  // `analysedSec` is told.
  const long = beatReport({ ...analysis, durationSec: 4000, analysedSec: 3600, beats }, {});
  assert.deepEqual([long.beats.length, long.beatsTotal, long.analysedSec], [1000, 1500, 3600]);
  assert.match(beatReport({ ...analysis, beats: [] }, {}).note ?? "", /^No beat was found/);
});

test("a sound's beats are found once, whatever is asked of them", async () => {
  await using media = await mediaFolder();
  const path = media.path("song.wav");
  await writeFile(path, "song");
  // Left unresolved until later, so the first call is sure to find the job still running.
  const heard = Promise.withResolvers<BeatAnalysis | null>();
  let runs = 0;
  const beats = new Beats({
    available: () => true,
    dir: media.path("beats"),
    run() {
      runs++;
      return heard.promise;
    },
  });
  // The asset is known but remote, which is why naming it alone is refused below, whereas "a2" is
  // not found at all.
  const row = { id: "a1", kind: "audio", remote: true };
  const { needs } = kitNeeds({
    beats,
    registerMedia: async () => [{ contentSig: "sig" } as never],
    editor: { "tavren/media": ({ ids }) => ({ media: String(ids) === "a1" ? [row] : [] }) },
  });
  const tools = beatKit(needs);
  const call = async (args: object) => (await callTool(tools, "detect_beats", args)).receipt;
  // The path takes precedence over the asset id; otherwise this call would fail on the remote
  // asset.
  const running = await call({ path, assetId: "a1", waitSec: 0 });
  assert.match(running.next, /^Still listening; .* wait_jobs/);
  // Not awaited yet, as it can't end before `heard` is resolved.
  const waiting = call({ path, from: 7 });
  heard.resolve(analysis);
  // From second 7 on there are the beats at 7 and 7.5. The next call asks for no range and gets
  // all 16 from the same run.
  assert.equal((await waiting).beats.length, 2);
  assert.equal((await call({ path, waitSec: 0 })).beats.length, 16);
  assert.equal(runs, 1);
  await assert.rejects(call({ assetId: "a1" }), /^Error: remote_unavailable/);
  await assert.rejects(call({ assetId: "a2" }), /^Error: unknown_id/);
  await assert.rejects(call({}), /^Error: path_needed/);
});
