/*
 * Shows the shots of a picked film, or plays its speech, in a corner of the page. Both ways start
 * with the same pick and end in a sentence for the creator, while pictures and sound go into the
 * list and the player. All measuring runs under one ticket, so Stop reaches whichever work is
 * going on.
 */
import type { FootageShot } from "../src/core/answers/scans.ts";
import { corner, onSubmit } from "./corner.ts";
import { mediaAddress } from "./media-address.ts";

const { cancelScan, measure, pickLocalMedia } = window.tavrenDesktop;
const TICKET = "ui-measure";
const MOST_SHOTS = 24;

type Film = Awaited<ReturnType<typeof pickLocalMedia>>[number];

const section = corner(
  "Shots",
  `<form>
     <button value="shots">Pick a film and see its shots</button>
     <button value="speech">Pick a film and hear its speech</button>
     <button value="stop" class="quiet">Stop</button></form>
   <audio controls hidden></audio>
   <ol></ol>`,
  "picture",
);
section.className = "shots";
const list = section.querySelector("ol") as HTMLOListElement;
const audio = section.querySelector("audio") as HTMLAudioElement;

onSubmit(section, async (_text, button, tell) => {
  if (button === "stop") return cancelScan(TICKET).then(() => "Stopped.");
  const [film] = await pickLocalMedia({ kinds: ["video"] });
  if (!film) return "No film was picked.";
  tell(`Reading ${film.name} …`);
  // Emptied before the reading starts, so a film that fails doesn't leave the last one's shots
  // standing.
  list.replaceChildren();
  return (button === "speech" ? hear(film) : look(film)).catch(({ message }: Error) => {
    // What these programs say helps no creator.
    if (!/^ff(mpeg|probe) /.test(message)) throw new Error(message);
    return `${film.name} can't be read: it is damaged, empty or cut off.`;
  });
});

async function look(film: Film) {
  const { contentSig, name } = film;
  const cuts = await measure.cuts(contentSig, TICKET);
  // No result means stopped. A film without cuts gives an empty array, which passes here and is
  // told at the end.
  if (!cuts) return "Stopped.";
  const asset = { id: name, kind: "video" as const, durationSec: await durationOf(film) };
  const shots = await measure.footage(contentSig, asset, MOST_SHOTS, TICKET);
  if (!shots) return "Stopped.";
  list.replaceChildren(...shots.map(line));
  const times = cuts.map((cut) => cut.toFixed(1)).join(", ");
  return cuts.length > 0 ? `${name} cuts at ${times} s.` : `${name} has no cuts.`;
}

function line({ start, end, frames }: FootageShot): HTMLLIElement {
  const item = document.createElement("li");
  const pictures = frames.map(({ base64, mime }) =>
    Object.assign(new Image(), { src: `data:${mime};base64,${base64}`, alt: "" }),
  );
  item.append(...pictures, `${start.toFixed(1)} to ${end.toFixed(1)} s`);
  return item;
}

async function hear({ contentSig, name }: Film) {
  const speech = await measure.speech(contentSig, undefined, TICKET);
  if (!speech) return `${name} has no sound, or it was stopped.`;
  const { bytes, mime, offset } = speech;
  // The browser keeps a blob in memory as long as its address lives, so the former one is given up
  // before the next is made.
  URL.revokeObjectURL(audio.src);
  audio.src = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime }));
  audio.hidden = false;
  // Rounded up: 1500 bytes read as 2 KiB.
  return `${name} is heard from ${offset.toFixed(1)} s on: ${Math.ceil(bytes.length / 1024)} KiB.`;
}

/** 0 for a film that the browser can't play. */
function durationOf(film: Film): Promise<number> {
  const video = document.createElement("video");
  return new Promise((resolve) => {
    // Some films have metadata but no finite length, and they count as 0 too. The handlers are set
    // before the address, so neither event can be missed.
    video.onloadedmetadata = () => resolve(Number.isFinite(video.duration) ? video.duration : 0);
    video.onerror = () => resolve(0);
    video.src = mediaAddress(film);
  });
}
