import assert from "node:assert/strict";
import { copyFile, readdir, rm, stat, utimes } from "node:fs/promises";
import { basename } from "node:path";
import { after, test } from "node:test";
import { callTool, kitNeeds, landingIn, toolContext } from "../../../tests/kit-needs.ts";
import { startLane } from "../../../tests/lanes.ts";
import { lateVoice, mediaFolder } from "../../../tests/made-media.ts";
import { until } from "../../../tests/processes.ts";
import { writeDenoiseGraphs } from "../../../tests/sound-graphs.ts";
import { probeFile } from "../../models/runtime/films/probe-file.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { soundName } from "./made-sound.ts";
import { soundKit } from "./sound-tools.ts";

const media = await mediaFolder();
const lane = startLane({ denoiseDir: await writeDenoiseGraphs(media.path("dfn3")) });
// The lane stops before the folder goes, because its denoise graphs lie in there.
after(async () => {
  await lane.shutdown();
  await media[Symbol.asyncDispose]();
});

/**
 * The cast lets a lone models lane pass for the full set. Scratch folders are placed inside the
 * media folder, so the first test can look for leftovers.
 */
const { needs } = kitNeeds({
  lanes: { models: lane } as never,
  scratch: (kit, name) => scratchFolder(kit, name, media.path("")),
  ...landingIn(media.path("project")),
});
const tools = soundKit(needs);
const call = async (name: string, args: object) => (await callTool(tools, name, args)).receipt;
const film = await media.make("talk.mkv", ...lateVoice());
const generated = () => readdir(media.path("project/generated"));
const lengthOf = async (path: string) => (await probeFile("ffprobe", path)).durationSec;

// A strength of 1.7 is held to 1, which the name shows as 100. The receipt rounds the 6.75 s to
// 6.8, while the file itself keeps the exact length.
test("a cleaned voice is as long as its film, and is made again when it or the film has changed", async () => {
  const made = await call("clean_voice", { path: film, strength: 1.7 });
  assert.equal(basename(made.file.path), "talk-clean-100.wav");
  assert.deepEqual([made.status, made.strength, made.durationSec], ["done", 1, 6.8]);
  assert.equal(await lengthOf(made.file.path), 6.75);
  const { size, mtimeMs } = await stat(film);
  // The key holds the film's path, size and time of change next to the strength after its limit.
  // That is why asking with 1 finds the job that was started with 1.7.
  const key = JSON.stringify([`${film}:${size}:${mtimeMs}`, 1]);
  assert.equal(made.jobId, needs.jobs.idOf(toolContext(), "clean_voice", key));
  assert.deepEqual(await call("clean_voice", { path: film, strength: 1 }), made);
  // With its file gone the finished job can't be reused: the voice is made again, under the same
  // name and with an equal receipt.
  await rm(made.file.path);
  assert.deepEqual(await call("clean_voice", { path: film, strength: 1 }), made);
  assert.deepEqual(await generated(), ["talk-clean-100.wav"]);

  // A new time of change is enough to make another job, though the content is the same.
  await utimes(film, new Date(), new Date());
  assert.notEqual((await call("clean_voice", { path: film, strength: 1 })).jobId, made.jobId);
  const text = await call("clean_voice", { path: film, strength: "0.1", quality: null });
  assert.equal(basename(text.file.path), "talk-clean.wav"); // the usual strength
  // Cancelling what was never begun is answered, not refused, and starts nothing.
  const { status } = await call("clean_voice", { path: film, strength: 0.3, cancel: true });
  assert.equal(status, "not_running");
  await assert.rejects(
    call("clean_voice", { path: film, quality: "best" }),
    /^Error: not_available/,
  );
  // No scratch folder of the kit is left once the jobs are over.
  assert.deepEqual((await readdir(media.path(""))).includes("sound"), false);
});

/**
 * 10 s at 1.25× gives 8 s, and that speed is not yet noted as rushed. The 7.5 s from 2 to 9.5 at
 * 1.5× give 5 s, with the note.
 */
const stretched: [args: object, name: string, lengthSec: number, note: boolean][] = [
  [{ speed: 1.25 }, "line-1.25x.wav", 8, false],
  [{ toSec: 10, from: 0, to: 12 }, "line-0-10s-1x.wav", 10, false], // it has only 10 s
  [{ from: 2, to: 9.5, speed: 1.5 }, "line-2-9.5s-1.5x.wav", 5, true],
];
for (const [args, name, lengthSec, isNoted] of stretched) {
  test(`a line stretched by ${JSON.stringify(args)} is ${lengthSec} s long`, async () => {
    // Each row writes the same file again, hence -y.
    const line = await media.make("line.wav", "-y", "-f", "lavfi", "-i", "sine=d=10:r=48000");
    const { file, note, durationSec } = await call("stretch_audio", { path: line, ...args });
    assert.deepEqual([basename(file.path), note !== undefined], [name, isNoted]);
    assert.ok(Math.abs(durationSec - lengthSec) < 0.02, String(durationSec));
    assert.ok(Math.abs((await lengthOf(file.path)) - lengthSec) < 0.02);
  });
}

test("a course's recordings are worked on a few at a time, and one that is stopped isn't begun", async () => {
  let [running, most] = [0, 0];
  const begun: number[] = [];
  // Holds every stretch that has begun, so that the number running at once can be counted.
  const open = Promise.withResolvers<void>();
  async function stretchFile({ speed, out }: { speed: number; out: string }) {
    begun.push(speed);
    most = Math.max(most, ++running);
    await open.promise;
    // Copies a real file to where the result is expected, so that there is something to land.
    await copyFile(film, out);
    running--;
    return { sourceSec: 1, durationSec: 1 };
  }
  const own = soundKit({ ...needs, lanes: { models: { stretchFile } } } as never);
  const speeds = [1.1, 1.2, 1.3, 1.4, 1.5, 1.6, 1.7];
  const receiptOf = async (speed: number, more = {}) =>
    (await callTool(own, "stretch_audio", { path: film, speed, ...more })).receipt;
  const ask = async (speed: number, more = {}) => (await receiptOf(speed, more)).status;
  // Waiting 0 s returns at once, which queues all seven before any can finish.
  for (const speed of speeds) assert.equal(await ask(speed, { waitSec: 0 }), "running");
  // Four fill the lane with 1.1 to 1.4, so 1.6 is still waiting when it is cancelled and must
  // never show up in begun.
  const { jobId } = await receiptOf(1.6, { cancel: true });
  await until(() => running === 4);
  assert.equal((await needs.jobs.source().read(jobId, toolContext())).status, "cancelled");
  open.resolve();
  const others = speeds.filter((speed) => speed !== 1.6);
  // Asking again with the same arguments joins the jobs already started and waits for them.
  assert.deepEqual(
    new Set(await Promise.all(others.map((speed) => ask(speed)))),
    new Set(["done"]),
  );
  assert.deepEqual([most, begun.toSorted()], [4, others]);
});

/**
 * Neither speed nor length, and both together, are refused alike. Fitting 6.75 s into 30 s would
 * take a speed of 0.225, told as 0.23.
 */
const refused: [args: object, fault: RegExp][] = [
  [{}, /^Error: speed_needed/],
  [{ speed: 1, toSec: 2 }, /^Error: speed_needed/],
  [{ toSec: 30 }, /^Error: speed_out_of_range: that is 0.23×/],
  [{ speed: 1, from: 5, to: 4 }, /^Error: invalid_range: .* inside the 6.75 s of the source$/],
];
for (const [args, fault] of refused) {
  test(`stretch_audio refuses ${JSON.stringify(args)}`, () =>
    assert.rejects(call("stretch_audio", { path: film, ...args }), fault));
}

test("sounds are measured in their film's time, with what has none beside them", async () => {
  const mute = await media.make("mute.mp4", "-f", "lavfi", "-i", "color=s=32x32:d=1");
  // One bad source doesn't fail the call: each answer keeps its place in the list, with a fix or
  // an error of its own.
  const { sources } = await call("read_sound", { paths: [film, mute, "gone.wav"] });
  const [heard, silent, missing] = sources;
  assert.deepEqual(
    [heard.durationSec, heard.range, heard.channels],
    [6.75, { from: 0, to: 6.75 }, 1],
  );
  assert.ok(heard.speech.spans.length > 0 && heard.integratedLufs < 0, JSON.stringify(heard));
  assert.deepEqual([silent.fix, missing.error], ["This file has no sound.", "not_found"]);
  // A start beyond the end is brought back to the last 0.05 s. A single path is answered without a
  // sources list.
  const end = await call("read_sound", { paths: [film], from: 60, speech: false });
  assert.deepEqual([end.range, "speech" in end], [{ from: 6.7, to: 6.75 }, false]);

  const live = ["-f", "lavfi", "-i", "sine=d=4", "-live", "1"]; // as browsers record: without a length
  const recorded = await media.make("live.webm", ...live);
  const told = await call("read_sound", { paths: [recorded], speech: false });
  assert.deepEqual([told.durationSec, told.range.to], [4.01, 4.01]);
  assert.ok(told.integratedLufs < 0, JSON.stringify(told));
});

test("a film whose 5.1 sound doesn't name its speakers is measured as it is played", async () => {
  // The centre speaker alone carries the tone.
  const voice = "sine=d=4:r=48000,volume=4,pan=5.1(side)|FC=c0"; // as cinema sound becomes AAC
  const film = await media.make("cinema.mp4", "-f", "lavfi", "-i", voice, "-c:a", "aac");
  const { integratedLufs } = await call("read_sound", { paths: [film], speech: false });
  assert.ok(Math.abs(integratedLufs + 9.8) < 0.5, String(integratedLufs));
});

test("an agent is told of microphones that nobody hears", async () => {
  const picture = ["-f", "lavfi", "-i", "color=s=32x32:d=1"];
  const microphones = ["sine=200:d=1", "sine=300:d=1"].flatMap((one) => ["-f", "lavfi", "-i", one]);
  // Unless each input is mapped, ffmpeg would keep just one of the two sound tracks.
  const all = [0, 1, 2].flatMap((input) => ["-map", String(input)]);
  const film = await media.make("interview.mov", ...picture, ...microphones, ...all);
  const told = await call("read_sound", { paths: [film], speech: false });
  assert.equal(told.soundTracks, 2);
  assert.match(told.soundNote, /^Only the first of its 2 sound tracks is heard/);
});

test("a sound's name fits every disk", () => {
  assert.equal(soundName("A/B:*take?.wav", "clean"), "B take-clean.wav");
  assert.equal(soundName("???", "clean"), "sound-clean.wav");
  // This character takes 3 bytes in UTF-8, so 90 of them are 270 bytes, over the limit of 255. The
  // name must be cut by bytes, between characters, and keep its ending.
  const long = soundName("声".repeat(90), "clean-best-50");
  assert.match(long, /^声{70,}-clean-best-50\.wav$/);
  assert.ok(Buffer.byteLength(long) <= 255);
});
