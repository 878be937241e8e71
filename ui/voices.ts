/*
 * Builds the corner where a creator picks a recording and has it cleaned, parted or searched for
 * beats. A pick is kept for the module, and each other button looks up its job in a table and runs
 * it on that pick. Jobs report progress through the tell function, add a player for each sound
 * they make, and return the sentence to show, or null to have the reason looked up by model.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { STEMS } from "../src/core/stems.ts";
import { corner, onSubmit } from "./corner.ts";
import { tellFetching, whyNot } from "./fetching.ts";
import { mediaAddress } from "./media-address.ts";
import { openedProject } from "./projects.ts";

const { beats, pickLocalMedia, resolveLocalMediaBySig, voice } = window.tavrenDesktop;

const section = corner(
  "Voices and music",
  `<form>
     <button value="pick">Pick a recording</button>
     <label>Strength <input name="strength" type="range" min="0" max="1" step="0.1" value="0.8" /></label>
     <button value="clean">Clean the voice</button>
     <button value="part">Part voice and background</button>
     <fieldset>${STEMS.map((stem) => `<label><input type="checkbox" name="keep" value="${stem}" /> ${stem}</label>`).join("")}</fieldset>
     <button value="stems">Keep these</button>
     <button value="beats">Find the beats</button>
   </form>
   <ul></ul>`,
  "sound",
);
section.className = "voices";

const form = section.querySelector("form") as HTMLFormElement;
const sounds = section.querySelector("ul") as HTMLUListElement;
let recording: PublicMediaEntry | undefined;

type Tell = (how: string) => void;
/** Gives null where the studio can't do it. */
type Job = (source: PublicMediaEntry, tell: Tell) => Promise<string | null>;
/**
 * Keyed by the values of the form's buttons, so a new button needs an entry here under the same
 * value. The model named is the one whose fetching is told and whose absence is explained.
 */
const jobs: Record<string, { model: string; run: Job }> = {
  clean: { model: "dfn3", run: clean },
  part: { model: "demucs", run: part },
  stems: { model: "demucs6s", run: stems },
  beats: { model: "beatthis", run: find },
};

onSubmit(section, async (_text, button, tell) => {
  if (button === "pick") return pick();
  const job = jobs[button];
  if (!recording || !job) return "Pick a recording first.";
  // Stopped in the finally block, so that it ends after a refusal or an error as well as after
  // success.
  const stopTelling = tellFetching(job.model, "Working …", tell);
  try {
    // Awaited inside the try, so that a job that rejects ends in the catch below as a sentence for
    // the creator.
    const how = await job.run(recording, tell);
    return how ?? (await whyNot([job.model], "This computer can't do that now."));
  } catch (error) {
    return whyNot([job.model], `That failed: ${(error as Error).message}`);
  } finally {
    stopTelling();
  }
});

async function pick() {
  const [picked] = await pickLocalMedia({ kinds: ["video", "audio"] });
  if (!picked) return "Nothing was picked.";
  recording = picked;
  // The players belong to one recording, so a new pick starts the list afresh. A cancelled pick
  // has returned before this and leaves both as they were.
  sounds.replaceChildren();
  play("As it was", picked);
  return `${picked.name} is here.`;
}

async function clean({ contentSig: sig }: PublicMediaEntry, tell: Tell) {
  const strength = Number(new FormData(form).get("strength"));
  // The mix key holds the strength, the wet key doesn't: runs at 0.8 and 0.3 on one recording
  // share the wet key but get a mix key each. The result is looked up below by the mix key, so
  // both must be spelt alike.
  const mixKey = `page-voice:${sig}:${strength}`;
  const request = { sig, strength, wetKey: `page-voice:${sig}`, mixKey, ticket: newTicket() };
  const how = await voice.clean(request, percent("Cleaning", tell));
  if (how !== "done") return refusal(how);
  const found = (await resolveLocalMediaBySig([mixKey]))[mixKey];
  if (found) play(`Cleaned, ${Math.round(100 * strength)} %`, found);
  return "The voice is clean.";
}

async function part(source: PublicMediaEntry, tell: Tell) {
  const made = await voice.separate?.(ask(source), percent("Parting", tell));
  if (!made || made === "no-sound") return refusal(made);
  play("Voice", made.voice);
  play("Background", made.background);
  return `${made.voice.name} and ${made.background.name} are there.`;
}

async function stems(source: PublicMediaEntry, tell: Tell) {
  // Filtering STEMS keeps its order in the request and the title, whatever the order of the boxes
  // in the form data.
  const keep = STEMS.filter((stem) => new FormData(form).getAll("keep").includes(stem));
  if (keep.length === 0) return "Choose what to keep.";
  const request = { ...ask(source), keep };
  const made = await voice.separateStems?.(request, percent("Parting", tell));
  if (!made || made === "no-sound") return refusal(made);
  play(keep.join(", "), made);
  return `${made.name} is there.`;
}

async function find({ contentSig }: PublicMediaEntry, tell: Tell) {
  tell("Listening …");
  const found = await beats?.detect(contentSig);
  if (!found) return refusal(found);
  const { bpm, beatsPerBar, beats: times } = found;
  // A null tempo is an answer, not a failure, so it gets a sentence rather than the null that
  // would send the caller looking for a reason.
  if (bpm === null) return "It has no steady beat.";
  const bars = beatsPerBar === null ? "" : `, ${beatsPerBar} to a bar`;
  return `${times.length} beats, ${bpm} a minute${bars}.`;
}

function ask({ contentSig: sig, name }: PublicMediaEntry) {
  // Without an open project the id is the word none. The ticket is new for each request, even when
  // the same recording is parted again.
  return { sig, label: name, projectId: openedProject() ?? "none", ticket: newTicket() };
}

const newTicket = () => crypto.randomUUID();
/**
 * Turns a fraction from 0 to 1 into whole percents: 0.456 while cleaning is told as Cleaning, 46 %
 * …
 */
const percent = (what: string, tell: Tell) => (fraction: number) =>
  tell(`${what}, ${Math.round(100 * fraction)} % …`);
/**
 * Only a recording without sound is explained here. Null, or undefined where the studio lacks the
 * function, becomes null, and the submit handler then asks whyNot.
 */
const refusal = (answer: "no-sound" | null | undefined) =>
  answer === "no-sound" ? "It has no sound." : null;

function play(title: string, medium: PublicMediaEntry) {
  const item = document.createElement("li");
  const src = mediaAddress(medium);
  item.append(title, Object.assign(document.createElement("audio"), { controls: true, src }));
  sounds.append(item);
}
