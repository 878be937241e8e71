/*
 * Tests how separations are started, shared, cancelled and found again, and how their outputs are
 * named, copied and mixed. The first tests use a service whose runs wait until the test ends or
 * cancels them, over a real store in a temporary folder. The others call the naming, copying and
 * mixing functions directly on small files. Tests that write files make a folder of their own and
 * dispose of it, so none depends on what another left.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { test } from "node:test";
import { smallDisk } from "../../../tests/small-disk.ts";
import { MediaStore } from "../../storage/media/media-keep.ts";
import { wavHeader } from "../runtime/sound/wav.ts";
import { generatedWav, stemsInto } from "./separated-files.ts";
import { isSeparationKey, Separations, STEM_SEPARATION, separationId } from "./separations.ts";
import { mixStems, stemSuffix } from "./stem-mix.ts";

const SIG = `tavren2:${"0".repeat(32)}:5`;
const source = { sig: SIG, path: "/film" };

/** Separations whose runs the test ends. */
async function service() {
  const temp = await mkdtempDisposable(join(tmpdir(), "tavren-separations-"));
  const store = new MediaStore(temp.path);
  const runs: { end(seconds: number | null): void; progress(fraction: number): void }[] = [];
  // Read anew at each question, so a test can take the ability away while separations are open.
  const computer = { available: true };
  const open = () =>
    new Separations({
      available: () => computer.available,
      async run({ outs }, progress, signal) {
        // Each output holds its own name, which shows later that the voice came from the voice's
        // file. Writing before the wait gives a cancelled run something to clean up.
        for (const [output, path] of Object.entries(outs)) await writeFile(path, output);
        const { promise, resolve, reject } = Promise.withResolvers<{
          durationSec: number;
        } | null>();
        signal.addEventListener("abort", () => reject(signal.reason));
        const end = (seconds: number | null) =>
          resolve(seconds === null ? null : { durationSec: seconds });
        runs.push({ end, progress });
        return promise;
      },
      store,
    });
  return {
    folder: temp.path,
    store,
    computer,
    open,
    async run(at: number) {
      // The run may not have been called yet when a test asks for it, so this yields to the event
      // loop until it is listed.
      while (!runs[at]) await new Promise(setImmediate);
      return runs[at];
    },
    runs,
    [Symbol.asyncDispose]: () => temp.remove(),
  };
}

test("all who ask for a sound share one run, and later ones find what it made", async () => {
  await using at = await service();
  const separations = at.open();
  const [one, other] = await Promise.all([separations.start(source), separations.start(source)]);
  assert.deepEqual([one.status, other.id], ["running", one.id]);
  const heard: number[] = [];
  separations.watch(one.id, ({ progress }) => heard.push(progress));
  const run = await at.run(0);
  run.progress(0.4);
  // A step back is not passed on: the watcher hears 0.4 and then the 1 of the end.
  run.progress(0.2);
  run.end(2);
  const done = await separations.wait(one.id, 60_000);
  assert.deepEqual([done?.status, done?.durationSec, heard], ["done", 2, [0.4, 1]]);
  assert.equal(await readFile(done?.files?.voice ?? "", "utf8"), "voice");

  at.computer.available = false;
  // A second instance over the same store acts as a restart: it finds the files though nothing can
  // be run now, but no longer knows the duration.
  const restarted = at.open();
  const { files, durationSec } = await restarted.start(source);
  assert.deepEqual([files, durationSec, at.runs.length], [done?.files, undefined, 1]);

  // Without one of its outputs a separation has to be made again.
  await rm(files?.background ?? "");
  // The instance that made the files notices the loss too; as neither can run anything, both
  // refuse.
  for (const asked of [separations, restarted]) {
    const message = "voice separation is not available on this computer";
    await assert.rejects(asked.start(source), { message });
  }
});

test("what fails or is stopped leaves nothing behind, and can be tried again", async () => {
  await using at = await service();
  const separations = at.open();
  const { id } = await separations.start(source);
  await at.run(0);
  assert.equal(separations.cancel(id), true);
  // The end is asked for before the next start, so it belongs to the stopped run.
  const stopped = separations.done(id);
  const next = separations.start(source); // while the first still ends
  assert.deepEqual(await stopped, {
    id,
    sig: SIG,
    status: "cancelled",
    progress: 0,
    error: "cancelled",
  });
  // While the next start is still pending there is nothing to cancel under this id, nor under an
  // unknown one.
  assert.deepEqual([separations.cancel(id), separations.cancel("sep_0")], [false, false]);

  await next;
  assert.equal(separations.get(id)?.status, "running");
  (await at.run(1)).end(null);
  const silent = await separations.done(id);
  assert.deepEqual(
    [silent?.status, silent?.error],
    ["failed", "no_sound: this media has no sound to separate"],
  );
  // Both runs wrote their outputs before they ended, so an empty folder means that the files of
  // the cancelled and of the silent one were removed.
  assert.deepEqual(await readdir(at.folder), []);
});

test("separations are known by their sound and kind", () => {
  // The exact value is pinned, so a change in how ids are derived shows here.
  assert.equal(separationId(SIG), "sep_c92e634762c2e0b2");
  assert.match(separationId(SIG, STEM_SEPARATION), /^stems_[0-9a-f]{16}$/);
  const keys = ["sep1:x:voice", "stems12:x:drums", "sep:x", "xsep1:x", "gen:1"];
  assert.deepEqual(keys.filter(isSeparationKey), keys.slice(0, 2));
});

test("files in a project have readable names, and the same sound lies there once", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-separated-"));
  // No kept file is passed, so each sound is written first and then compared with the plain name,
  // the one with 2, and so on.
  const make = (label: string, suffix: string, text: string) =>
    generatedWav(temp.path, label, suffix, (path) => writeFile(path, text));
  const names = async (...asks: Parameters<typeof make>[]) => {
    const made = [];
    for (const ask of asks) made.push(basename(await make(...ask)));
    return made;
  };
  // Two takes of one length differ in their bytes alone.
  assert.deepEqual(
    await names(
      ["take.mp4", "voice", "one"],
      ["take.mp4", "voice", "two"],
      ["take.mp4", "voice", "one"],
      ["take.mp4", "voice", "two"],
      ["/:?", "voice", "one"],
      ["x".repeat(100), "voice", "one"],
    ),
    [
      ...["take-voice.wav", "take-voice 2.wav", "take-voice.wav", "take-voice 2.wav"],
      ...["sound-voice.wav", `${"x".repeat(80)}-voice.wav`],
    ],
  );
  // Each 声 takes three bytes in UTF-8, so 90 of them exceed the 255 bytes that common file systems
  // allow a name. The label has to be shortened, while suffix and number stay whole.
  const long = await names(
    ["声".repeat(90), "no-drums-bass-other", "one"],
    ["声".repeat(90), "no-drums-bass-other", "two"],
  );
  assert.match(long[1] as string, /^声{70,}-no-drums-bass-other 2\.wav$/);

  const kept = join(temp.path, "kept");
  await writeFile(kept, "one");
  // The labels take.mov and take.mp4 both become take, and take-voice.wav already holds these
  // bytes, so its path is answered and nothing is copied.
  const copied = await stemsInto(temp.path, { files: { voice: kept } }, "take.mov");
  assert.deepEqual(copied, { voice: join(temp.path, "generated", "take-voice.wav") });
  await assert.rejects(stemsInto(temp.path, {}, "take", ["bass"]), {
    message: "the separation has no bass",
  });
  // Two takes, the fallback name, the row of x and two long names make six: repeated asks added
  // none, and no partial file is left.
  assert.equal((await readdir(join(temp.path, "generated"))).length, 6);
});

test("a sound that lies in the project is found there, also on a full disk", async (t) => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-separated-"));
  await using disk = await smallDisk(64);
  if (!disk) return t.skip("no small disk can be mounted here");
  const voice = join(temp.path, "voice");
  await writeFile(voice, Buffer.alloc(40 * 1024, 1));
  // The second call has to compare the kept file with the one in the project before it writes,
  // since another copy would need 40 KiB more.
  const copy = () => stemsInto(disk.path, { files: { voice } }, "take.mp4");
  assert.deepEqual(await copy(), await copy());
});

/**
 * A name lists the kept stems or, after "no-", the missing ones: one of six is named itself, three
 * of six by the three left out, and with none left out all are listed.
 */
const suffixes: [keep: string[], suffix: string][] = [
  [["vocals"], "vocals"],
  [["drums", "bass", "other"], "no-vocals-guitar-piano"],
  [["bass", "other", "guitar", "piano"], "no-drums-vocals"],
  [["drums", "bass", "other", "vocals", "guitar", "piano"], "drums-bass-other-vocals-guitar-piano"],
];
for (const [keep, suffix] of suffixes) {
  test(`a mix of ${keep.join(", ")} is called ${suffix}`, () => {
    assert.equal(stemSuffix(keep), suffix);
  });
}

test("stems are added sample by sample, and cut off where they are too loud", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-stems-"));
  const [first, second, out] = ["a", "b", "out"].map((name) => join(temp.path, name)) as [
    string,
    string,
    string,
  ];
  const frames = 65_537; // one more than is read at a time
  const write = (path: string, samples: number[]) => {
    // The two channels alternate. The samples stand at the very start and the very end, so the
    // last three reach into the second read.
    const all = new Int16Array(2 * frames);
    all.set(samples);
    all.set(samples, 2 * frames - samples.length);
    return writeFile(path, Buffer.concat([wavHeader(frames, 2, 44_100), Buffer.from(all.buffer)]));
  };
  await write(first, [30_000, -20_000, 5]);
  await write(second, [10_000, -20_000, 6]);
  assert.deepEqual(await mixStems([first, second], out), { frames });
  const mixed = await readFile(out);
  assert.deepEqual(mixed.subarray(0, 44), wavHeader(frames, 2, 44_100));
  for (const at of [44, mixed.length - 6]) {
    // The sums 40,000 and -40,000 are held at the limits of 16 bits, while 5 + 6 stays 11.
    const samples = [0, 2, 4].map((next) => mixed.readInt16LE(at + next));
    assert.deepEqual(samples, [32_767, -32_768, 11]);
  }

  await writeFile(second, "");
  const faults: [paths: string[], message: string][] = [
    [[], "no stems to mix"],
    [[first, second], "the stems are not the same length"],
    [[second], "the stems are not the same length"],
  ];
  for (const [paths, message] of faults) await assert.rejects(mixStems(paths, out), { message });
  // One byte more than the 44 of a header is less than the four bytes of a 16-bit stereo frame.
  await writeFile(second, Buffer.alloc(45));
  await assert.rejects(mixStems([second], out), {
    message: "the stems are not valid stereo audio",
  });
});
