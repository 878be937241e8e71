/*
 * Tests NativeExports with real encoder runs on real files: pictures sent as frames, as encoded
 * bytes or in parts, sound, failing disks, stops at odd moments, and telemetry. One instance
 * serves all tests, and so do the recorded events, the busy count, the clock and the ffmpeg path,
 * which tests change through plain variables. Each test gets a folder of its own that is also
 * TMPDIR. After each, whatever still runs is aborted, and no scratch folder, partial film, encoder
 * or busy count may be left.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import {
  chmod,
  mkdir,
  mkdtempDisposable,
  open as openFile,
  readdir,
  readFile,
  rename,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { streamsOf, toneOf } from "../../../tests/counting-frames.ts";
import { holdOpen } from "../../../tests/held-open.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { pulledDisk } from "../../../tests/pulled-disk.ts";
import { smallDisk } from "../../../tests/small-disk.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { classifyExportError } from "./export-faults.ts";
import { noteExport, sweepExports } from "./left-exports.ts";
import { NativeExports } from "./native-exports.ts";

/**
 * Owners, as page ids: PAGE opens and finishes the exports, WINDOW draws parts for them. What one
 * owns, the other can't use.
 */
const PAGE = 1;
const WINDOW = 2;
const SIZE = { width: 64, height: 36, fps: 30 };
const STOPPED = { message: "the export was stopped" };

const { TMPDIR } = process.env;
let folder: Awaited<ReturnType<typeof mkdtempDisposable>>;
let events: [name: string, about: Record<string, unknown>][] = [];
/**
 * Goes up and down with the exports that run; anything but 0 after a test means that an export did
 * not end its busy time exactly once.
 */
let busy = 0;
let ffmpeg = "ffmpeg";
let now = 0;
const exports = new NativeExports({
  // Both are asked through functions, so a test can swap the encoder or move the clock while an
  // export is open.
  ffmpegPath: () => ffmpeg,
  now: () => now,
  telemetry: {
    track: (name, about) => events.push([name, about]),
    beginExportBusy: () => busy++,
    endExportBusy: () => busy--,
  },
});

beforeEach(async () => {
  folder = await mkdtempDisposable(join(tmpdir(), "tavren-films-"));
  process.env.TMPDIR = folder.path; // so that all that an export leaves lies there
  events = [];
  ffmpeg = "ffmpeg";
});
/** Whatever became of an export, nothing of it stays but the film. */
afterEach(async () => {
  // Comes first, so that encoders are told to stop before the folder they write to is removed.
  await exports.abortAll();
  const { path } = folder;
  // Assigning undefined to an environment variable would store the text "undefined", hence the
  // fallback.
  process.env.TMPDIR = TMPDIR ?? "/tmp";
  await until(() => programsFor(path).length === 0);
  // Read before the folder goes, but asserted after it, so that a failed check doesn't leave the
  // folder behind.
  const left = (await readdir(path)).filter((name) => /^tavren-export-|\.part$/.test(name));
  await folder[Symbol.asyncDispose]();
  assert.deepEqual({ left, busy }, { left: [], busy: 0 });
});

type Format = Parameters<NativeExports["open"]>[1]["format"];
/**
 * Two calls with the defaults aim at the same file, which the test of two films with one name
 * relies on.
 */
const open = (format: Format = "h264", name = "film.mp4") =>
  exports.open(PAGE, { ...SIZE, format, target: join(folder.path, name) });

/**
 * RGBA with the same value in all four bytes of a point: 64 x 36 x 4 makes 9,216 bytes.
 */
const frame = (grey = 0) => new Uint8Array(SIZE.width * SIZE.height * 4).fill(grey);

async function sendFrames(owner: number, id: string, count = 10) {
  // Each frame is brighter by 20 than the one before. Bytes wrap at 256, so frame 13 gets 260 -
  // 256 = 4.
  for (let i = 0; i < count; i++) await exports.frame(owner, id, frame(i * 20));
}

/** A second of a tone, as a page or a mix makes it. */
function tone(channels = 2): Uint8Array {
  const samples = new Float32Array(48_000 * channels);
  for (const i of samples.keys()) {
    // Samples of the channels alternate, so with two of them the indexes 0 and 1 both give moment
    // 0, and 2 and 3 moment 1. Without the division the tone would sound an octave too high.
    samples[i] = 0.3 * Math.sin((2 * Math.PI * 440 * Math.floor(i / channels)) / 48_000);
  }
  // The same memory seen as bytes: 96,000 samples of four bytes are 384,000 for two channels.
  return new Uint8Array(samples.buffer);
}

/**
 * The routine may check or wait for something before it writes; the mix itself always counts as
 * done.
 */
const mix = (id: string, routine = async (out: string) => writeFile(out, tone())) =>
  exports.mixedSound(PAGE, id, 48_000, 2, async (out) => {
    await routine(out);
    return true;
  });

/** A picture as a page's own encoder makes it. */
function encodedPicture(frames = 10): Buffer {
  const source = ["-f", "lavfi", "-i", "testsrc=s=64x36:r=30", "-frames:v", String(frames)];
  const file = join(folder.path, "encoded.mp4");
  execFileSync("ffmpeg", ["-v", "error", "-y", ...source, "-pix_fmt", "yuv420p", file]);
  return execFileSync("cat", [file]);
}

test("a film with the longest name a disk takes", async () => {
  // The character takes three bytes in UTF-8, so the name has 244. A partial name that put a dot,
  // 24 hex digits and ".part" after it would have 274, more than the 255 that common file systems
  // take.
  const name = `${"长".repeat(80)}.mp4`;
  const id = await open("h264", name);
  await sendFrames(PAGE, id);
  const { path, size } = await exports.finish(PAGE, id);
  assert.equal(path, join(folder.path, name));
  assert.equal(size, (await readFile(path)).length);
});

test("films may have odd sizes and the highest bitrate", async () => {
  // h264 and hevc keep colour at half the size both ways here, so 65x37 becomes 64x36. ProRes
  // halves it only across, so its height stays 37.
  const heights = { h264: 36, hevc: 36, prores: 37 };
  for (const format of ["h264", "hevc", "prores"] as const) {
    const size = { width: 65, height: 37, fps: 30, bitrate: 2_000_000_000 };
    const id = await exports.open(PAGE, { ...size, format, target: join(folder.path, "odd.mp4") });
    // The page still sends the full odd size; the surplus column and row are dropped on the way to
    // the film.
    await exports.frame(PAGE, id, new Uint8Array(65 * 37 * 4));
    const { path } = await exports.finish(PAGE, id);
    const { video } = await streamsOf(path);
    assert.deepEqual([video?.width, video?.height], [64, heights[format]], format);
  }
});

test("a mix becomes the sound of every kind of picture", async () => {
  for (const kind of ["frames", "encoded", "parts"]) {
    const id = await open();
    // Parts are announced before the mix begins, so this kind also shows that a mix may come after
    // drawInParts.
    if (kind === "parts") exports.drawInParts(PAGE, id, 2);
    const mixing = mix(id, async (out) => {
      if (kind === "frames") {
        const tooEarly = { message: "the sound is still being mixed" };
        // While the mix runs, neither a picture nor samples are taken, and the refusals must not
        // harm the export.
        await assert.rejects(exports.frame(PAGE, id, frame()), tooEarly);
        await assert.rejects(exports.audio(PAGE, id, tone(), 48_000, 2), tooEarly);
      }
      await writeFile(out, tone());
    });
    assert.equal(await mixing, true);
    if (kind === "frames") await sendFrames(PAGE, id, 30);
    if (kind === "encoded") {
      const picture = encodedPicture(30);
      // Each write names its position, so the bytes from 1000 on may be sent before the first
      // thousand.
      await Promise.all([
        exports.write(PAGE, id, 1000, picture.subarray(1000)),
        exports.write(PAGE, id, 0, picture.subarray(0, 1000)),
      ]);
    }
    if (kind === "parts") {
      // The last part is finished first; the film must follow the index, not the order of arrival.
      // Twice 15 frames make the 30 expected below.
      for (const index of [1, 0]) {
        const part = await exports.openPart(WINDOW, id, index, SIZE);
        await sendFrames(WINDOW, part, 15);
        await exports.finishPart(WINDOW, part);
      }
    }
    const { path } = await exports.finish(PAGE, id);
    const { video } = await streamsOf(path);
    assert.equal(video?.nb_frames, "30", kind);
    const { seconds, hertz } = await toneOf(path);
    // Encoded sound comes in whole blocks, so its length is only near one second. A wrong rate or
    // channel count would move the pitch far beyond 8 Hz.
    assert.ok(Math.abs(seconds - 1) < 0.05 && Math.abs(hertz - 440) < 8, `${kind}: ${hertz} Hz`);
  }
});

test("a sound that was mixed first is encoded while windows draw the picture", async () => {
  const id = await open();
  await mix(id);
  exports.drawInParts(PAGE, id, 1);
  const files = () => readdir(folder.path, { recursive: true });
  // No part has been opened yet, so the encoded track can only have been begun because the mix was
  // finished. The export is left open for afterEach to abort.
  await until(async () => (await files()).some((name) => basename(name) === "sound.m4a"));
});

test("what comes out of order is refused, and the film is made all the same", async () => {
  const id = await open();
  const refused = (work: Promise<unknown>, message: string) => assert.rejects(work, { message });
  // Another owner gets the same answer as for an id that doesn't exist.
  await refused(exports.frame(WINDOW, id, frame()), "unknown export");
  // One byte short is enough to be refused; a partial frame would shift all that follow it in the
  // raw stream.
  await refused(exports.frame(PAGE, id, frame().subarray(1)), "a frame must be 64x36 RGBA");
  await exports.audio(PAGE, id, tone(), 48_000, 2);
  await refused(exports.audio(PAGE, id, tone(), 44_100, 2), "the sound changed its format mid-way");
  await refused(mix(id), "the sound must come before the picture, once");
  await sendFrames(PAGE, id);
  await refused(
    exports.audio(PAGE, id, tone(), 48_000, 2),
    "the sound must come before the picture",
  );
  await refused(exports.write(PAGE, id, 0, frame()), "this part is sent as frames");
  assert.throws(() => exports.drawInParts(PAGE, id, 2), /picture of this export has begun already/);
  // Both get the one film.
  const [first, second] = await Promise.all([exports.finish(PAGE, id), exports.finish(PAGE, id)]);
  assert.deepEqual(first, second);
  await refused(exports.finish(PAGE, id), "unknown export");

  const sound = await open("wav", "sound.wav");
  await refused(exports.frame(PAGE, sound, frame()), "a sound-only export takes no picture");
  // Samples of length zero still create the sound file, so finish has to look at its size, not
  // just at whether it is there.
  await exports.audio(PAGE, sound, new Uint8Array(), 48_000, 2);
  await refused(exports.finish(PAGE, sound), "there is no sound to export");
});

test("parts that don't fit together make no film", async () => {
  const picture = encodedPicture();
  // A stream name stands for a picture that a page encoded; undefined stands for frames that were
  // encoded here. The last case finishes one of two announced parts.
  for (const [streams, message] of [
    [["avc1", "avc2"], "the parts of the picture were not encoded alike"],
    [["avc1", undefined], "the parts of the picture were not encoded alike"],
    [["avc1"], "the picture is not all there"],
  ] as const) {
    const id = await open();
    exports.drawInParts(PAGE, id, 2);
    for (const [index, stream] of streams.entries()) {
      const part = await exports.openPart(WINDOW, id, index, SIZE);
      if (stream) await exports.write(WINDOW, part, 0, picture);
      else await sendFrames(WINDOW, part);
      await exports.finishPart(WINDOW, part, stream);
    }
    await assert.rejects(exports.finish(PAGE, id), { message });
  }
});

test("a part with more frames than planned lies over no other", async () => {
  const id = await open("prores", "film.mov");
  exports.drawInParts(PAGE, id, 2);
  for (const index of [0, 1]) {
    // 14 frames are planned but 15 sent. Were the second part placed by the plan, it would begin
    // on the last frame of the first; 30 frames at an even 30/1 show that it doesn't.
    const part = await exports.openPart(WINDOW, id, index, { ...SIZE, frames: 14 });
    await sendFrames(WINDOW, part, 15);
    await exports.finishPart(WINDOW, part);
  }
  const { path } = await exports.finish(PAGE, id);
  const { video } = await streamsOf(path);
  assert.deepEqual([video?.nb_frames, video?.avg_frame_rate], ["30", "30/1"]);
});

test("a part that can't be read is never left out of the film", async () => {
  const older = join(folder.path, "film.mp4");
  await writeFile(older, "older");
  const id = await open();
  exports.drawInParts(PAGE, id, 2);
  const picture = encodedPicture();
  // The second part breaks off after 1,000 bytes. The join must fail and name it, since a film of
  // the first part alone would look like a success.
  for (const [index, data] of [picture, picture.subarray(0, 1000)].entries()) {
    const part = await exports.openPart(WINDOW, id, index, SIZE);
    await exports.write(WINDOW, part, 0, data);
    await exports.finishPart(WINDOW, part, "avc1");
  }
  await assert.rejects(exports.finish(PAGE, id), /joining the parts failed .*part-1/s);
  assert.equal(await readFile(older, "utf8"), "older");
});

test("a film has all frames that were sent before it was finished, and no later one", async () => {
  const id = await open();
  // None of the forty calls is awaited, so finish is asked for while frames still queue. It must
  // wait for those, yet refuse the one that comes after it.
  const frames = Array.from({ length: 40 }, () => exports.frame(PAGE, id, frame()));
  const finishing = exports.finish(PAGE, id);
  await assert.rejects(exports.frame(PAGE, id, frame()), { message: "this part is finished" });
  await Promise.all(frames);
  const { path } = await finishing;
  assert.equal((await streamsOf(path)).video?.nb_frames, "40");
});

test("a failed finish stops all that still works for the export", async () => {
  const id = await open();
  const told: string[] = [];
  const stopListening = exports.onStopped((exportId) => told.push(exportId));
  exports.drawInParts(PAGE, id, 2);
  const part = await exports.openPart(WINDOW, id, 0, SIZE);
  await sendFrames(WINDOW, part);
  let isStopped = false;
  // Ends only when its signal is aborted. If the failed finish didn't abort it, the await of
  // mixing below would hang.
  const mixing = exports.mixedSound(PAGE, id, 48_000, 2, async (_out, signal) => {
    await new Promise((resolve) => signal.addEventListener("abort", resolve));
    isStopped = true;
    return true;
  });
  // The parts are checked before the mix, so this is the fault that is told although the sound
  // isn't ready either.
  await assert.rejects(exports.finish(PAGE, id), { message: "the picture is not all there" });
  stopListening();
  assert.deepEqual(told, [id]);
  // The routine itself answered true, but a mix that ends after the stop doesn't become the sound.
  assert.equal(await mixing, false);
  assert.ok(isStopped);
  await assert.rejects(exports.frame(WINDOW, part, frame()), { message: "unknown export" });
  assert.equal(events.at(-1)?.[1].error_code, "part_failed");
});

test("a part that dies late leaves the picture alone that its page then writes", async () => {
  const picture = encodedPicture();
  // What is tested is a race between the dying encoder and the page's writes, so it gets several
  // rounds.
  for (let round = 0; round < 3; round++) {
    const id = await open();
    exports.drawInParts(PAGE, id, 2);
    const part = await exports.openPart(WINDOW, id, 0, SIZE);
    await sendFrames(WINDOW, part, 3);
    exports.abortAllFor(WINDOW); // its window has gone
    exports.dropParts(PAGE, id);
    await exports.write(PAGE, id, 0, picture);
    const { path } = await exports.finish(PAGE, id);
    // Ten frames are the page's own; three, or a broken file, would mean that the part had got
    // into it.
    assert.equal((await streamsOf(path)).video?.nb_frames, "10");
  }
});

test("an export can be stopped at any moment, and the older film stays", async () => {
  const older = join(folder.path, "film.mp4");
  await writeFile(older, "older");
  // Each entry brings a new export to another state: untouched, with sound, with a frame on its
  // way, with frames taken, with encoded bytes, and in the middle of finishing.
  const moments: ((id: string) => unknown)[] = [
    () => {},
    (id) => exports.audio(PAGE, id, tone(), 48_000, 2),
    (id) => void exports.frame(PAGE, id, frame()).catch(() => {}),
    (id) => sendFrames(PAGE, id),
    (id) => exports.write(PAGE, id, 0, frame()),
    async (id) => {
      await sendFrames(PAGE, id);
      const finishing = exports.finish(PAGE, id);
      // The rejection may come before assert.rejects listens; without this handler it would count
      // as unhandled and fail the run.
      finishing.catch(() => {});
      await wait(20);
      exports.abortAllFor(PAGE);
      await assert.rejects(finishing, STOPPED);
    },
  ];
  for (const moment of moments) {
    const id = await open();
    await moment(id);
    exports.abortAllFor(PAGE);
    // abortAllFor is not awaited, so this waits for the stops to be through before the older film
    // is looked at.
    await exports.abortAll();
    assert.equal(await readFile(older, "utf8"), "older");
  }
});

/**
 * The first disk fills while frames are still sent; the second only when the encoder writes its
 * output at the end. The fault reaches the caller by different ways, and both must say that space
 * ran out.
 */
const fullDisks = [
  {
    when: "in the middle",
    kib: 512,
    size: { width: 640, height: 360 },
    frames: 60,
    format: "prores",
  },
  // So small a film is written only as it is completed.
  { when: "at the very end", kib: 12, size: SIZE, frames: 10, format: "hevc" },
] as const;
for (const { when, kib, size, frames, format } of fullDisks) {
  test(`a disk that is full ${when}, under an older film`, async (t) => {
    await using disk = await smallDisk(kib);
    if (!disk) return t.skip("no disk can be mounted here");
    const target = join(disk.path, "film.mov");
    await writeFile(target, "older");
    const id = await exports.open(PAGE, { ...SIZE, ...size, format, target });
    const making = async () => {
      for (let i = 0; i < frames; i++) {
        // Random bytes hardly compress. A frame of 640x360 has 921,600 of them, so 512 KiB fill
        // soon; even frames would leave room.
        await exports.frame(PAGE, id, randomBytes(size.width * size.height * 4));
      }
      await exports.finish(PAGE, id);
    };
    // Sending may fail with "stopped", finishing with "failed" and a one-digit exit code. The
    // message must not begin with the chatter of x265, and must carry the system's own words.
    await assert.rejects(
      making(),
      /^Error: encoding (stopped: |failed \(\d\): )(?!x265).*No space left on device/s,
    );
    await exports.abort(PAGE, id);
    assert.deepEqual(await readdir(disk.path), ["film.mov"]);
    assert.equal(await readFile(target, "utf8"), "older");
    assert.equal(events.at(-1)?.[1].error_code, "no_space");
  });
}

test("a film that can't be where it should is refused at once, or lies beside that", async (t) => {
  const target = join(folder.path, "film.mp4");
  const id = await open();
  await sendFrames(PAGE, id);
  // The film was already open for this target, so the trouble shows only at the end, and the work
  // is kept under another name in the same folder.
  await mkdir(target); // as hard to replace as a film that is open elsewhere
  const { path } = await exports.finish(PAGE, id);
  assert.equal((await streamsOf(path)).video?.nb_frames, "10");
  assert.equal(dirname(path), folder.path);

  await using disk = await smallDisk(100);
  if (!disk) return t.skip("no disk can be mounted here");
  execFileSync("mount", ["-o", "remount,ro", disk.path]);
  const spec = { ...SIZE, format: "h264", target: join(disk.path, "film.mp4") } as const;
  // A folder that can't be written to is noticed when the export is opened, before any frame is
  // drawn for nothing.
  await assert.rejects(exports.open(PAGE, spec), { code: "EROFS" });
});

test("what a film leaves on a disk that turns read-only goes once that can be written to again", async (t) => {
  await using disk = await smallDisk(100);
  if (!disk) return t.skip("no disk can be mounted here");
  const remount = (how: string) => execFileSync("mount", ["-o", `remount,${how}`, disk.path]);
  const id = await exports.open(PAGE, {
    ...SIZE,
    format: "h264",
    target: join(disk.path, "film.mp4"),
  });
  remount("ro");
  const making = sendFrames(PAGE, id).then(() => exports.finish(PAGE, id));
  await assert.rejects(making, /Read-only file system$/);
  // The partial film can't be removed while the disk is read-only, so one file is still there
  // afterwards.
  await exports.abort(PAGE, id);
  remount("rw");
  assert.equal((await readdir(disk.path)).length, 1);
  // Notes as young as the given start are passed over as belonging to this run. A start one second
  // ahead makes the note just written count as an earlier run's.
  await sweepExports(Date.now() + 1000); // at the next start
  assert.deepEqual(await readdir(disk.path), []);
});

test("a film that is there is still on its disk when that is pulled out at once", async (t) => {
  await using disk = await pulledDisk("8M");
  if (!disk) return t.skip("no disk can be mounted here");
  const target = join(disk.path, "film.mp4");
  const id = await exports.open(PAGE, { ...SIZE, format: "h264", target });
  await sendFrames(PAGE, id);
  await exports.finish(PAGE, id);
  // Nothing may be left to write when finish answers: bytes that were still in the system's cache
  // would be lost with the disk.
  await disk.pull();
  assert.equal((await streamsOf(target)).video?.nb_frames, "10");
});

test("a film is there on disks that can't say so, but not on one that has lost it", async (t) => {
  await using file = await openFile(folder.path);
  // The class of file handles isn't exported by Node, so its prototype is reached through an open
  // one. The mock then answers for all handles of this test.
  const sync = t.mock.method(Object.getPrototypeOf(file), "sync");
  const make = async (code: string) => {
    const fault = Object.assign(new Error(`${code}: i/o error, fsync`), { code });
    sync.mock.mockImplementation(() => Promise.reject(fault));
    const id = await open();
    await sendFrames(PAGE, id);
    return exports.finish(PAGE, id);
  };
  // EIO means that data may not have reached the disk, so the export fails. EINVAL comes from file
  // systems that can't sync at all, and says nothing against the film.
  await assert.rejects(make("EIO"), { code: "EIO" });
  assert.equal((await streamsOf((await make("EINVAL")).path)).video?.nb_frames, "10");
});

test("a film takes the place of an older one, but not of footage that it shows", async () => {
  const target = join(folder.path, "film.mp4");
  const footage = join(folder.path, "footage.mp4");
  await writeFile(footage, "footage");
  // The target is a link to footage, so comparing paths would not show that the film is about to
  // replace its own source; the signature of the content does.
  await symlink(footage, target);
  const put = async (source: string) => {
    const id = await open();
    exports.noteSources(id, [await contentSigForFile(source)]);
    await sendFrames(PAGE, id);
    return (await exports.finish(PAGE, id)).path;
  };
  const beside = await put(footage);
  assert.equal(dirname(beside), folder.path);
  assert.notEqual(beside, target);
  assert.equal(await readFile(target, "utf8"), "footage");
  // This film shows the first film, not the footage, so it may take the target. It replaces the
  // link itself, which is why the footage is still whole below.
  assert.equal(await put(beside), target);
  assert.equal(await readFile(footage, "utf8"), "footage");
});

test("what an export has left on a disk that was pulled out goes once that is back", async () => {
  const [place, away] = [join(folder.path, "Disk"), join(folder.path, "pulled out")];
  await mkdir(place);
  const id = await open("h264", "Disk/film.mp4");
  // Moving the folder away stands for pulling out the disk: the partial film still exists, but not
  // where its note says.
  await rename(place, away);
  await assert.rejects(exports.finish(PAGE, id));
  // The sweep finds no folder for the partial film and keeps the note. Were the note dropped here,
  // the later sweep would know nothing of the file.
  await sweepExports(Date.now() + 1000); // at a start without that disk
  await rename(away, place);
  assert.equal((await readdir(place)).length, 1);
  await sweepExports(Date.now() + 1000); // at the next start
  assert.deepEqual(await readdir(place), []);
});

for (const older of [false, true]) {
  const where = older ? ", which an older one has" : "";
  test(`two films that are given one name at once${where} both stay`, async () => {
    if (older) await writeFile(join(folder.path, "film.mp4"), "older");
    const ids = [await open(), await open()];
    // One film gets one frame and the other two, so that the counts tell which is which.
    for (const [i, id] of ids.entries()) await sendFrames(PAGE, id, i + 1);
    const films = await Promise.all(ids.map((id) => exports.finish(PAGE, id)));
    const counts = films.map(async ({ path }) => (await streamsOf(path)).video?.nb_frames);
    assert.deepEqual(await Promise.all(counts), ["1", "2"]);
    // Either may win the name. The other must lie elsewhere, or both paths would give the same
    // count above.
    assert.ok(films.some(({ path }) => path === join(folder.path, "film.mp4")));
  });
}

test("a film that an antivirus program still looks at is waited for, and not lost", async () => {
  const id = await open();
  await sendFrames(PAGE, id);
  using _ = holdOpen(join(folder.path, "film.mp4"), 3000);
  const { path } = await exports.finish(PAGE, id);
  // The name must be the one asked for: a file that is in use for a while is waited for, unlike a
  // folder in its place, which puts the film beside it.
  assert.equal(path, join(folder.path, "film.mp4"));
});

test("what a killed studio left of a film goes, also without its temporary files", async () => {
  const running = await open();
  await sendFrames(PAGE, running);
  const film = join(folder.path, "film.mp4");
  // Built like a real partial name, with 24 hex digits before ".part"; the sweep accepts no other.
  const part = `${film}.${"a".repeat(24)}.part`;
  const scratch = join(folder.path, "tavren-export-killed");
  await writeFile(film, "");
  await writeFile(part, "");
  await noteExport(scratch, part);
  // This note names the film itself as partial. It doesn't fit the pattern, so the sweep must
  // neither count it nor delete the film.
  await noteExport(`${scratch}-strange`, film);
  // All notes were written after this process began, so none is of an earlier run yet.
  assert.equal(await sweepExports(), 0);
  const later = Date.now() + 1000;
  assert.equal(await sweepExports(later), 2); // that of the running one too
  const names = await readdir(folder.path);
  assert.ok(names.includes("film.mp4") && !names.includes(basename(part)));
  await exports.abort(PAGE, running);
});

test("an encoder that is missing, or ends in the middle", async () => {
  const id = await open();
  // Changed after open: the encoder starts only with the first frame, so the missing program is
  // noticed there.
  ffmpeg = join(folder.path, "ffmpeg");
  await assert.rejects(exports.frame(PAGE, id, frame()), /^Error: ffmpeg did not start: .*ENOENT/);
  // Reads 100,000 bytes and then ends with an error. At 9,216 bytes a frame that is within the
  // eleventh, so the hundred can't all be taken.
  await writeFile(ffmpeg, "#!/bin/sh\nhead -c 100000 >/dev/null\necho 'it broke' >&2\nexit 3\n");
  await chmod(ffmpeg, 0o755);
  await assert.rejects(sendFrames(PAGE, id, 100), { message: "encoding stopped: it broke" });
  await exports.abort(PAGE, id);
  // Two faults happened, but one ending is told, with the first of them: the encoder that did not
  // start, not the one that broke.
  assert.deepEqual(
    events.map(([name, about]) => about.error_code ?? name),
    ["export_started", "ffmpeg_spawn"],
  );
});

test("what is told of an export, and the plan made for it before", async () => {
  exports.noteWorkerHint(PAGE, { workers: 3, durationSec: 100 });
  // The hint is 59 seconds old by the test's clock and still applies: export_started tells of 3
  // workers and of 100 seconds, which fall into "30s_2m".
  now += 59_000;
  const first = await open();
  // Corrects the plan after the start was told, so only export_completed shows 2 workers. The
  // duration isn't given here and stays.
  exports.noteExportDetails(first, { workers: 2 });
  await sendFrames(PAGE, first);
  await exports.finish(PAGE, first);
  exports.noteWorkerHint(PAGE, { workers: 3 });
  now += 61_000;
  // Stopped without a fault, so nothing follows its export_started.
  await exports.abort(PAGE, await open("mp3"));
  const film = { format: "h264", resolution: "64x36", duration_bucket: "30s_2m" };
  // Measured with the real clock, not the one above, so the value is taken from the event and not
  // compared.
  const export_ms = events[1]?.[1].export_ms;
  assert.deepEqual(events, [
    ["export_started", { ...film, fps: 30, workers: 3 }],
    ["export_completed", { ...film, workers: 2, export_ms }],
    ["export_started", { format: "mp3", resolution: "audio", workers: 1 }],
  ]);
});

/**
 * A code on the error decides even if its message speaks only of encoding; otherwise the words do,
 * also when they stand behind a prefix. What is no Error at all must still get a code.
 */
const faults: [fault: unknown, code: string][] = [
  [Object.assign(new Error("encoding failed (1)"), { code: "ENOSPC" }), "no_space"],
  [new Error("a frame must be 64x36 RGBA"), "no_frames"],
  [new Error("an export window closed: closed"), "worker_window"],
  [new Error("the sound could not be kept: EACCES: permission denied"), "permission_denied"],
  [new Error("the disk is full: free some space, then try again"), "no_space"],
  ["who knows", "unknown"],
];
for (const [fault, code] of faults) {
  test(`"${fault}" counts as ${code}`, () => assert.equal(classifyExportError(fault), code));
}
