/*
 * Runs the film player: it shows picked, dropped or freshly drawn films and can stream a copy of a
 * picked one into the media keep. `film` and `drawn` say what is loaded, and setting one clears
 * the other. `letGo` has to run before the video gets a new address, as it frees the one still set
 * there.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import { corner, onSubmit } from "./corner.ts";
import type { DrawnFilm } from "./cut-film.ts";
import { mediaAddress } from "./media-address.ts";

const studio = window.tavrenDesktop;

const player = corner(
  "Film",
  `<video controls></video><p class="empty">Pick a film, or drop one here.</p>
   <form><button value="pick" class="quiet">Pick a film</button>
   <button value="keep" class="quiet">Keep a copy</button></form>`,
  "work",
);
player.className = "film";
const video = player.querySelector("video") as HTMLVideoElement;
/**
 * Stays undefined while a drawn film plays, so "Keep a copy" then asks for a film to be picked.
 */
let film: PublicMediaEntry | undefined;
let drawn: DrawnFilm | undefined;

onSubmit(player, async (_text, button, tell) => {
  if (button === "pick") return play(await studio.pickLocalMedia({ kinds: ["video"] }));
  if (!film) return "Pick a film first.";
  const isKept = await keep(film, (fraction) => tell(`${Math.floor(fraction * 100)} % kept …`));
  return isKept ? "Kept: it plays on when its file goes." : "The file has changed: pick it again.";
});

const said = player.querySelector("output") as HTMLElement;

player.addEventListener("dragover", (event) => event.preventDefault());
player.addEventListener("drop", async (event) => {
  event.preventDefault();
  await play(await studio.registerLocalFiles([...(event.dataTransfer?.files ?? [])]));
});

async function play([picked]: PublicMediaEntry[]) {
  if (!picked) return "No film was picked.";
  show(picked);
  await video.play();
  return picked.path;
}

function show(entry: PublicMediaEntry) {
  film = entry;
  letGo();
  video.src = mediaAddress(entry);
  said.textContent = "";
  // Remembers the content and not the path, so the last line of the code can find the film again
  // at the next start even if it was moved.
  localStorage.film = entry.contentSig;
}

/** Streams a film into the media keep. */
async function keep(
  { contentSig: sig, name, mime: type, size, mtimeMs, url }: PublicMediaEntry,
  progress: (fraction: number) => void,
) {
  const { keptMedia } = studio;
  const lastModified = Math.floor(mtimeMs);
  const id = await keptMedia.open({ sig, name, type, lastModified, expectedSize: size });
  try {
    const { body } = await fetch(url);
    let bytes = 0;
    // Pieces are written one after another, so the film is never held whole in memory here. With
    // 50 of 200 bytes written, the progress is 0.25.
    for await (const piece of body ?? []) {
      await keptMedia.write(id, piece);
      bytes += piece.length;
      progress(bytes / size);
    }
    return await keptMedia.finish(id);
  } catch (error) {
    // Gives up the copy that was begun, then passes the error on, so the form learns that it
    // failed.
    await keptMedia.abort(id);
    throw error;
  }
}

/** Shows a film that is found by its content, wherever it lies now. */
export async function showFilm(sig: string) {
  const { [sig]: entry } = await studio.resolveLocalMediaBySig([sig]);
  if (entry) show(entry);
}

/** Plays a film that has just been drawn. It is kept until another one is played. */
export async function playDrawn(next: DrawnFilm) {
  film = undefined;
  letGo();
  drawn = next;
  video.src = URL.createObjectURL(next.file);
  await video.play();
}

function letGo() {
  if (!drawn) return;
  // Works only while the video still has the drawn film's address. Without this the page would
  // hold on to that file.
  URL.revokeObjectURL(video.src);
  void drawn.remove();
  drawn = undefined;
}

video.addEventListener("error", async () => {
  const { contentSig: sig = "" } = film ?? {};
  // A drawn film has no `sig` here, so it gets the second text. For others the content is looked
  // up again, to tell a missing file from one that can't be played.
  const isAway = sig && !(await studio.resolveLocalMediaBySig([sig]))[sig];
  said.textContent = isAway
    ? "The film is away or has changed: put it back, or pick it again."
    : "This can't be played here.";
});

// Shows the last film again without playing it. If its content isn't found, the player stays
// empty.
if (localStorage.film) showFilm(localStorage.film);
