/*
 * Lets the user pick a film or sound, draws its waveform, takes clicks as places to beep over and
 * saves the result as WAV. The variable film links these steps: open replaces it, a click adds to
 * its beeps, and save builds the mixing plan from it. Its times are seconds of the source at
 * normal speed; the chosen speed enters when saving.
 */
import type { SoundScanResult } from "../src/core/answers/scans.ts";
import { corner, onSubmit } from "./corner.ts";

const { nativeExport, pickLocalMedia, soundScan } = window.tavrenDesktop;
/**
 * The sentence that open returns names half a second in words, so the two must change together.
 */
const BEEP_SEC = 0.5;
const MIN_VOICE = 0.5;

type Film = { sig: string; name: string; sound: SoundScanResult; beeps: Beep[] };
type Beep = { start: number; end: number; audio: "beep" };

const options = (names: string[]) => names.map((name) => `<option>${name}</option>`).join("");
const section = corner(
  "Sound",
  `<form>
     <button value="open">Pick a sound</button>
     <label>Speed <select name="speed">${options(["1", "0.8", "1.25", "1.5", "2"])}</select></label>
     <label>Tone <select name="eqPreset">
       ${options(["flat", "voice", "podcast", "warm", "bright", "bass", "telephone"])}</select></label>
     <label>Loudness <select name="lufs"><option value="">as it is</option>
       ${options(["-14", "-16", "-23"])}</select></label>
     <button value="save">Save it as WAV</button>
   </form>
   <canvas hidden width="2000" height="240"></canvas>`,
  "sound",
);
section.className = "sound";

const canvas = section.querySelector("canvas") as HTMLCanvasElement;
const form = section.querySelector("form") as HTMLFormElement;
let film: Film | undefined;

// The corner has two buttons, and whatever is not "open" saves.
onSubmit(section, (_text, button, tell) => (button === "open" ? open(tell) : save(tell)));

async function open(tell: (how: string) => void) {
  const [picked] = await pickLocalMedia({ kinds: ["video", "audio"] });
  // Leaving here, or below for want of sound, keeps the film picked before, with its beeps, ready
  // to be saved.
  if (!picked) return "Nothing was picked.";
  tell(`Listening to ${picked.name} …`);
  const sound = await soundScan(picked.contentSig, ["peaks", "loudness", "speech"]);
  if (!sound) return `${picked.name} has no sound.`;
  film = { sig: picked.contentSig, name: picked.name, sound, beeps: [] };
  canvas.hidden = false;
  draw(film);
  const { durationSec, loudness } = sound;
  // Adds up the lengths of the voiced frames: 0 to 0.5, 0.5 to 1 and 2 to 2.5 make 1.5 s.
  const spoken = voices(sound).reduce((sum, { fromSec, toSec }) => sum + toSec - fromSec, 0);
  const loud = loudness == null ? "too quiet to measure" : `${loudness.toFixed(1)} LUFS`;
  return `${picked.name}: ${loud}, ${durationSec.toFixed(1)} s, of which somebody speaks for
    ${spoken.toFixed(1)} s. Click into the picture to beep over half a second.`;
}

async function save(tell: (how: string) => void) {
  if (!film) return "Pick a sound first.";
  const { speed, eqPreset, lufs } = Object.fromEntries(new FormData(form)) as Record<
    string,
    string
  >;
  // The name loses its last ending, so "talk.final.mp4" suggests "talk.final".
  const opened = await nativeExport.open({
    suggestedName: film.name.replace(/\.\w+$/, ""),
    format: "wav",
    width: 320,
    height: 180,
    fps: 30,
  });
  if (opened.canceled) return "No file was chosen.";
  const { exportId } = opened;
  const clip = { id: "sound", volumeDb: 0, speed: Number(speed), audioFx: { eqPreset } };
  // A 60 s sound at speed 1.25 gives a totalSec of 48, while the masks stay in source seconds.
  // With "as it is" lufs is empty, and the plan gets no loudness entry at all.
  const plan = {
    totalSec: film.sound.durationSec / Number(speed),
    segs: [],
    sources: {},
    tones: [],
    clips: [{ clip, source: film.sig, masks: film.beeps }],
    ...(lufs && { loudness: { targetLufs: Number(lufs), gainDb: 0 } }),
  };
  // The abort below runs on every way out, also after finish has succeeded, so it must leave a
  // finished file alone.
  try {
    const isMixed = await nativeExport.mix(exportId, plan, (fraction) => {
      tell(`Mixing, ${Math.round(100 * fraction)} % …`);
    });
    if (!isMixed) return `${film.name} can't be found any more.`;
    return `${(await nativeExport.finish(exportId)).path} is there.`;
  } finally {
    await nativeExport.abort(exportId);
  }
}

canvas.addEventListener("click", ({ offsetX }) => {
  if (!film) return;
  // Uses the width on screen and not the 2000 pixels of the drawing: a click at 250 of 1000 in a
  // 60 s sound means 15 s.
  const start = (offsetX / canvas.clientWidth) * film.sound.durationSec;
  film.beeps.push({ start, end: start + BEEP_SEC, audio: "beep" });
  // Keeps the beeps in order of their start; overlapping ones remain separate entries.
  film.beeps.sort((a, b) => a.start - b.start);
  draw(film);
});

/**
 * A scan without speech counts as nobody speaking.
 */
const voices = ({ speech }: SoundScanResult) =>
  (speech?.frames ?? []).filter(({ voiceProbability }) => voiceProbability > MIN_VOICE);

/** The waveform, with light behind it where somebody speaks, and the beeps over it. */
function draw({ sound, beeps }: Film) {
  const { peaks = new Float32Array(), durationSec } = sound;
  const { width, height } = canvas;
  const brush = canvas.getContext("2d") as CanvasRenderingContext2D;
  // Turns seconds into pixels of the drawing: in a 10 s sound, 2 to 2.5 s starts at 400 and is 100
  // wide.
  const span = (from: number, to: number, color: string) => {
    brush.fillStyle = color;
    brush.fillRect((from / durationSec) * width, 0, ((to - from) / durationSec) * width, height);
  };
  brush.clearRect(0, 0, width, height);
  for (const { fromSec, toSec } of voices(sound)) span(fromSec, toSec, "#2b3a66");
  brush.fillStyle = "#ececf1";
  for (const [bin, peak] of peaks.entries()) {
    // Silence still leaves a line one pixel tall, and a peak of 1 fills the height.
    const tall = Math.max(1, peak * height);
    // With 4000 peaks on 2000 pixels each would be half a pixel wide; they overlap at one pixel
    // instead.
    const wide = Math.max(1, width / peaks.length);
    brush.fillRect((bin / peaks.length) * width, (height - tall) / 2, wide, tall);
  }
  // Painted last and partly see-through, so the waveform still shows beneath.
  for (const { start, end } of beeps) span(start, end, "#ff5c5ccc");
}
