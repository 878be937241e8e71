/*
 * Shows the open project's timeline as rows of blocks, and lets the creator play it or take back a
 * change. A `project` event on the document brings the project's id to `show`, which reads the
 * timeline and draws everything anew; Undo ends in the same method. Both sides share `projectId`,
 * so the form acts on the project that was opened last.
 */
import { isMuted } from "./clip-sound.ts";
import { corner, onSubmit } from "./corner.ts";
import { cutDrawer } from "./load.ts";
import { playDrawn } from "./media.ts";
import { removeLeft } from "./page-file.ts";
import { type Clip, LANES, readTimeline, undoClips } from "./timeline.ts";

const section = corner(
  "Timeline",
  `<ol class="tracks"></ol><p class="empty">Select media and add them here, or ask an agent.</p>
   <form><button value="play">Play the timeline</button><button value="undo" class="quiet">Undo</button></form>`,
  "work",
);
section.classList.add("clips");
section.hidden = true;
const find = (selector: string) => section.querySelector(selector) as HTMLElement;
let projectId = "";

onSubmit(section, async (_text, button, tell) => {
  if (button === "play") {
    const drawn = (share: number) => tell(`Drawing it, ${Math.floor(100 * share)} % …`);
    drawn(0);
    await playDrawn(await (await cutDrawer()).film(projectId, drawn));
    // An empty string clears the percentage; with undefined the form would say "Done." instead.
    return "";
  }
  await undoClips(projectId);
  await show(projectId);
  return "Undone.";
});

document.addEventListener("project", (event) => {
  find("output").textContent = "";
  void show((event as CustomEvent<string>).detail);
});

void removeLeft();

async function show(id: string) {
  projectId = id;
  section.hidden = !id;
  // No id, or no timeline to read, leaves both lists empty, and the rest then clears the rows and
  // hides the buttons.
  const { clips = [], earlierClips = [] } = (id && (await readTimeline(id))?.comp) || {};
  // Another project may have been opened during the read. Its own call draws it, so this late
  // answer is dropped.
  if (id !== projectId) return;
  // With clips at 0 to 60 and 30 to 90, the end is 90 and the second block starts at 33.3 % and is
  // 66.7 % wide. The 1 keeps the divisor above zero.
  const end = Math.max(1, ...clips.map((clip) => clip.startFrame + clip.durationFrames));
  const onTop = clips.toSorted((a, b) => LANES.indexOf(b.role) - LANES.indexOf(a.role));
  // A Set keeps the first place of each id, so a track with clips of several roles stands where
  // its topmost role puts it.
  const trackIds = [...new Set(onTop.map(({ trackId }) => trackId))];
  const rows = trackIds.map((trackId) => {
    const row = Object.assign(document.createElement("li"), { title: trackId });
    row.append(...clips.filter((clip) => clip.trackId === trackId).map((clip) => block(clip, end)));
    return row;
  });
  find(".tracks").replaceChildren(...rows);
  find("[value=play]").hidden = clips.length === 0;
  find("[value=undo]").hidden = earlierClips.length === 0;
}

/** A clip, as long as it is and where it lies. */
function block(clip: Clip, end: number) {
  const { label, startFrame, durationFrames, follow, objects } = clip;
  const notes = [
    isMuted(clip) && "muted",
    follow && `follows ${follow.point}`,
    objects && "cut out",
  ].filter(Boolean);
  const element = document.createElement("span");
  element.textContent = notes.length > 0 ? `${label} (${notes.join(", ")})` : label;
  element.style.left = `${(startFrame / end) * 100}%`;
  element.style.width = `${(durationFrames / end) * 100}%`;
  return element;
}
