/*
 * Makes small media files with the real ffmpeg and checks what `probeFile` and `probeWithLength`
 * tell of them, above all how long they last. Where a header gives no length or misleads, both
 * have to arrive at the same one. Each test that needs files works in a folder of its own, which
 * `await using` removes at its end, also after a failure. The last test turns to `run` itself and
 * how it words its errors.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { run } from "../../../storage/media/run-program.ts";
import { probeWithLength } from "./media-length.ts";
import { probeFile } from "./probe-file.ts";

/**
 * The arguments are split at each space, so no path or filter given here may contain one.
 */
const made = (args: string) => run("ffmpeg", ["-v", "error", "-y", ...args.split(" ")]);

test("a file's facts are those of what is shown and heard", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "probe-"));
  const at = (name: string) => join(home.path, name);
  const picture = "-f lavfi -i testsrc=s=64x36:r=30000/1001:d=1";
  const tone = "-f lavfi -i sine=d=1:r=44100";
  await made(`${picture} -c:v mpeg4 ${at("lying.mp4")}`);
  await made(`-i ${at("lying.mp4")} -c copy -metadata:s:v:0 rotate=90 ${at("upright.mp4")}`);
  await made(`${picture} -frames:v 1 ${at("cover.png")}`);
  // The picture is marked as a cover, so the song must not count as a video.
  const cover = "-map 0 -map 1 -c:v copy -disposition:v:0 attached_pic";
  await made(`${tone} -i ${at("cover.png")} ${cover} ${at("song.mp3")}`);

  const { video, hasAudio } = await probeFile("ffprobe", at("upright.mp4"));
  assert.deepEqual(
    { video, hasAudio },
    { video: { width: 36, height: 64, fps: 29.97 }, hasAudio: false },
  );
  const song = await probeFile("ffprobe", at("song.mp3"));
  assert.equal(song.video, undefined);
  assert.deepEqual(song.audio, { channels: 1, sampleRate: 44100 });
  await writeFile(at("broken.mp4"), "no film");
  await assert.rejects(
    probeFile("ffprobe", at("broken.mp4")),
    /^Error: reading the file failed \(1\): /,
  );
});

/**
 * The silence takes few bytes and the noise after it many, so a length guessed from the bit rate
 * at the start would be far from 40 s.
 */
const recorded: [name: string, how: string][] = [
  ["by-browser.webm", "-c:a libopus -f webm -live 1"],
  ["quiet-at-first.aac", "-c:a aac -b:a 96k"],
  ["quiet-at-first.mp3", "-c:a libmp3lame -q:a 2 -write_xing 0"],
];
for (const [name, how] of recorded) {
  test(`${name} doesn't tell how long it is`, async () => {
    await using home = await mkdtempDisposable(join(tmpdir(), "probe-"));
    const path = join(home.path, name);
    // The backslashes keep ffmpeg from taking the commas inside `if` for the start of another
    // filter.
    await made(
      `-f lavfi -i anoisesrc=d=40:r=48000,volume=if(lt(t\\,30)\\,0\\,1):eval=frame ${how} ${path}`,
    );
    const { durationSec } = await probeFile("ffprobe", path);
    // Encoders work in whole blocks of sound, so the end may differ a little.
    assert.ok(Math.abs(durationSec - 40) < 0.2, String(durationSec));
    const facts = await probeWithLength(() => "ffprobe")(path);
    assert.equal(facts?.durationSec?.toFixed(2), durationSec.toFixed(2));
  });
}

for (const name of ["saved.mp4", "saved.mkv"]) {
  test(`${name} is as long as its picture and sound, whose subtitles go on`, async () => {
    await using home = await mkdtempDisposable(join(tmpdir(), "probe-"));
    const [film, spoken] = [join(home.path, name), join(home.path, "spoken.srt")];
    // The subtitle ends at 5 s, 3 s after picture and sound, so the last packet of the whole file
    // would give the wrong length.
    await writeFile(spoken, "1\n00:00:00,500 --> 00:00:05,000\nBye!\n");
    const streams = `-f lavfi -i color=s=32x32:d=2 -f lavfi -i sine=d=2 -i ${spoken}`;
    const subtitles = name.endsWith("4") ? "mov_text" : "srt";
    await made(`${streams} -map 0 -map 1 -map 2 -c:v mpeg4 -c:s ${subtitles} ${film}`);
    const { durationSec } = await probeFile("ffprobe", film);
    const facts = await probeWithLength(() => "ffprobe")(film);
    assert.deepEqual([durationSec.toFixed(1), facts?.durationSec?.toFixed(1)], ["2.0", "2.0"]);
  });
}

test("a recording whose end can't be read in time is as long as it seems", async () => {
  await using home = await mkdtempDisposable(join(tmpdir(), "probe-"));
  const path = join(home.path, "evening.mp3");
  await made(`-f lavfi -i sine=d=4 -c:a libmp3lame -b:a 64k -write_xing 0 ${path}`);
  const slow = join(home.path, "ffprobe");
  // Passes each call on to the real ffprobe, except those that ask for packets, as `scanPackets`
  // does. Their failure is caught just as running out of patience is, without a wait of 10 s.
  const script = '#!/bin/sh\ncase "$*" in *packet*) exit 1;; esac\nexec ffprobe "$@"\n';
  await writeFile(slow, script, { mode: 0o755 });
  const facts = await probeWithLength(() => slow)(path);
  const { durationSec } = await probeFile(slow, path);
  // At a constant bit rate the guess is right, and it stays when the scan gives 0.
  assert.deepEqual([facts?.durationSec?.toFixed(1), durationSec.toFixed(1)], ["4.0", "4.0"]);
});

test("a program that is missing, killed or stopped is told as such", async () => {
  await assert.rejects(run("no-such-program", []), /^Error: no-such-program did not start: /);
  // A program ended by a signal has no exit code, hence the null.
  await assert.rejects(run("sh", ["-c", "kill -9 $$"]), /^Error: reading the file failed \(null\)/);
  const stop = new AbortController();
  // Left alone it would run for a minute, so an early rejection shows that the signal was heeded.
  const running = run("sleep", ["60"], { signal: stop.signal });
  stop.abort();
  await assert.rejects(running, /^Error: cancelled: the call was stopped$/);
});
