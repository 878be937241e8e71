import assert from "node:assert/strict";
import { readdir, writeFile } from "node:fs/promises";
import test from "node:test";
import { mediaFolder } from "../../../tests/made-media.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { installSpeechPrograms, type SpeechFault } from "../../../tests/speech-programs.ts";
import { scratchFolder } from "../../platform/files/scratch-folder.ts";
import { FootageSpeech } from "./footage-speech.ts";
import { parseWhisperJson } from "./speech-reading.ts";
import { type Span, speechStretches } from "./speech-stretches.ts";

/** Two words after each other, the second of them soft at first, and a hum that is no voice. */
const talk = [
  "-f",
  "lavfi",
  "-i",
  "aevalsrc='if(between(t,1,3),0.3*sin(2*PI*400*t),if(between(t,5,7),0.3*sin(2*PI*800*t),if(between(t,9,11),0.01*sin(2*PI*100*t),0)))':d=12:s=44100",
];

async function speech(fault: SpeechFault = "") {
  const media = await mediaFolder();
  const path = await media.make("talk.wav", ...talk);
  const models = { model: media.path("model.bin"), vad: media.path("vad.bin") };
  for (const file of Object.values(models)) await writeFile(file, "model");
  let runs = 0;
  const open = (fault: SpeechFault = "") => {
    const programs = installSpeechPrograms(media.path(`programs ${fault}`), fault);
    return new FootageSpeech({
      ffmpeg: () => "ffmpeg",
      programs: () => programs,
      models: () => models,
      dir: media.path("readings"),
      scratch() {
        runs++;
        return scratchFolder("speech", "speech", media.path(""));
      },
    });
  };
  return {
    listener: open(fault),
    open,
    media,
    source: { path, sig: "tavren2:1:1", from: 0, to: 12, durationSec: 12 },
    runs: () => runs,
    [Symbol.asyncDispose]: () => media[Symbol.asyncDispose](),
  };
}

const { signal } = new AbortController();
const said = [
  { from: 1, to: 3, text: "400 hertz." },
  { from: 5, to: 7, text: "800 hertz." },
];

test("what is said in a file is heard once, and serves every stretch", async () => {
  await using at = await speech();
  const impatient = new AbortController();
  const first = at.listener.read(at.source, impatient.signal);
  const both = [at.listener.read(at.source, signal), at.listener.read(at.source, signal)];
  await until(() => at.runs() > 0);
  impatient.abort();
  await assert.rejects(first, { message: "cancelled: the call was stopped" });
  for (const reading of both) assert.deepEqual(await reading, { language: "en", segments: said });
  const part = { ...at.source, from: 2, to: 4.5 };
  const cut = [{ from: 2, to: 3, text: "400 hertz." }];
  assert.deepEqual(await at.open().read(part, signal), { language: "en", segments: cut });
  assert.equal(at.runs(), 1);
});

test("a stretch is heard alone, in the file's own time", async () => {
  await using at = await speech();
  const part = { ...at.source, from: 4.5, to: 8 };
  const reading = { language: "en", segments: [said[1]] };
  assert.deepEqual(await at.listener.read(part, signal), reading);
  assert.deepEqual(await at.open().read(part, signal), reading);
  const quiet = { ...at.source, from: 8, to: 12 };
  assert.deepEqual(await at.listener.read(quiet, signal), { language: null, segments: [] });
  assert.equal(at.runs(), 2);
});

test("a film whose sound begins late is heard where it lies, and a mute part says nothing", async () => {
  await using at = await speech();
  const picture = ["-f", "lavfi", "-i", "color=s=32x32:d=20"];
  const path = await at.media.make("late.mkv", ...picture, "-itsoffset", "1.5", ...talk);
  const film = { ...at.source, path, sig: "tavren2:2:2", durationSec: 20 };
  const { segments } = await at.listener.read({ ...film, from: 2, to: 5 }, signal);
  assert.deepEqual(segments, [{ from: 2.5, to: 4.5, text: "400 hertz." }]);
  const after = await at.listener.read({ ...film, from: 15, to: 19 }, signal);
  assert.deepEqual(after.segments, []);
});

test("a film is heard whose right channel is its left one upside down", async () => {
  await using at = await speech();
  const turned = ["-af", "pan=stereo|c0=c0|c1=-1*c0"];
  const path = await at.media.make("turned.wav", ...talk, ...turned);
  const { segments } = await at.listener.read({ ...at.source, path, sig: "tavren2:3:3" }, signal);
  assert.deepEqual(segments, said);
});

const faults: [SpeechFault, RegExp][] = [
  ["fail", /^Error: listening to the file failed \(2\): error: the sound could not be understood$/],
  ["garbage", /^SyntaxError/],
];
for (const [fault, message] of faults) {
  test(`a recogniser that ends with ${fault} leaves nothing behind`, async () => {
    await using at = await speech(fault);
    await assert.rejects(at.listener.read(at.source, signal), message);
    assert.deepEqual((await readdir(at.media.path(""))).includes("speech"), false);
    assert.deepEqual((await at.open().read(at.source, signal)).segments, said);
  });
}

test("a recogniser that hangs ends with the call, and who waits behind it goes at once", async () => {
  await using at = await speech("hang");
  const stop = new AbortController();
  const first = at.listener.read(at.source, stop.signal);
  const waiting = new AbortController();
  const second = at.listener.read({ ...at.source, sig: "tavren2:3:3" }, waiting.signal);
  waiting.abort();
  const message = "cancelled: the call was stopped";
  await assert.rejects(second, { message });
  const recognisers = () =>
    programsFor(at.media.path("")).filter((command) => command.includes(" recognize "));
  await until(() => recognisers().length > 0);
  stop.abort();
  await assert.rejects(first, { message });
  await until(() => recognisers().length === 0);
});

const stretches: [what: string, any: Span[], clear: Span[], kept: Span[]][] = [
  ["pieces with a quarter of clear voice", [[0, 70]], [[1, 9]], [[0, 70 / 3]]],
  ["none with less", [[0, 70]], [[1, 6]], []],
  ["none with less than a second", [[0, 1.2]], [[0, 0.9]], []],
  [
    "pieces that touch as one",
    [
      [30, 60],
      [0, 30],
      [5, 5],
    ],
    [[0, 60]],
    [[0, 60]],
  ],
];
for (const [what, any, clear, kept] of stretches) {
  test(`of what may be speech it keeps ${what}`, () =>
    assert.deepEqual(speechStretches(any, clear), kept));
}

test("only words count in what the recogniser writes", () => {
  const row = (from: unknown, to: unknown, text: unknown) => ({ offsets: { from, to }, text });
  const transcription = [
    row(0, 900, " … ♪"),
    row("1500", 1000, " Hello\nyou. "),
    row(" ", 5, "no time"),
    7,
  ];
  const text = JSON.stringify({ result: { language: "de" }, transcription }).replace("\\n", "\n");
  const segments = [{ from: 1.5, to: 1.5, text: "Hello you." }];
  assert.deepEqual(parseWhisperJson(text), { language: "de", segments });
  assert.deepEqual(parseWhisperJson("[]"), { language: null, segments: [] });
});
