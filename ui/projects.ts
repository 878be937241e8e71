import { corner, isMeant, onSubmit } from "./corner.ts";
import {
  changesStored,
  changeTimeline,
  isStoring,
  readTimeline,
  type Timeline,
} from "./timeline.ts";

const { projects } = window.tavrenDesktop;

const SAVE_AFTER_MS = 500;

type Listing = { title: string; updatedAt: number };

const shelf = corner(
  "Projects",
  `<form><input name="title" aria-label="Title of a new project" placeholder="A new project" required>
   <button>Create</button></form><ul></ul><p class="empty" hidden>Name your first project to begin.</p>`,
  "work",
);
const editor = corner(
  "Open project",
  `<form><input name="title" aria-label="Title" required>
   <button hidden></button>
   <button value="reveal" class="quiet">Show folder</button>
   <button value="trash" class="quiet">Move to trash</button>
   <textarea name="notes" aria-label="Notes" placeholder="Notes" rows="2"></textarea></form>`,
  "work",
);
const find = (selector: string) => shelf.querySelector(selector) as HTMLElement;
const title = editor.querySelector("input") as HTMLInputElement;
const notes = editor.querySelector("textarea") as HTMLTextAreaElement;
let openedId = "";
/** Which one was asked for last: it may still be on its way. */
let wantedId = "";
/** What the fields held when the project was last read or saved. */
let shown = { title: "", notes: "" };
let isEdited = false;
/** Counts what the creator does to the fields. */
let edits = 0;
let saving: number | undefined;
editor.hidden = true;

onSubmit(shelf, async (title) => {
  const id = crypto.randomUUID();
  await changeTimeline(id, (timeline) => ({ ...timeline, title }));
  shelf.querySelector("form")?.reset();
  await open(id);
  await showAll();
  return "It has a folder of its own.";
});

onSubmit(editor, async (_title, button) => {
  if (button === "reveal") {
    return (await projects.reveal(openedId)) ? "Shown." : "The project has no folder.";
  }
  if (button !== "trash") return save();
  const question = `Move the folder of “${title.value}” to the trash? Its timeline and notes go for good.`;
  if (!(await isMeant(question, "Move to trash"))) return "";
  clearTimeout(saving);
  isEdited = false;
  await projects.remove(openedId);
  editor.hidden = true;
  find("output").textContent = `The folder of “${title.value}” is in the trash.`;
  tellOthers("");
  await showAll();
  return "";
});
const said = editor.querySelector("output") as HTMLElement;

editor.addEventListener("input", () => {
  isEdited = true;
  edits++;
  said.textContent = "";
  clearTimeout(saving);
  saving = setTimeout(save, SAVE_AFTER_MS);
});
// A name that is taken or that no folder can have is kept as another one.
title.addEventListener("change", () => refresh(openedId));
window.addEventListener("beforeunload", (event) => {
  if (isEdited || isStoring()) event.preventDefault();
});

/** Saves what the creator wrote, and says how that went. */
async function save(): Promise<string> {
  clearTimeout(saving);
  const now = { title: title.value.trim(), notes: notes.value };
  const before = shown;
  const wasEdited = isEdited;
  isEdited = false;
  shown = now;
  try {
    // Of what the creator left alone, somebody else may have changed something.
    await changeTimeline(openedId, (timeline) => ({
      ...timeline,
      ...(now.title && now.title !== before.title && { title: now.title }),
      ...(now.notes !== before.notes && { comp: { ...timeline.comp, notes: now.notes } }),
    }));
    said.textContent = "Saved.";
  } catch (error) {
    isEdited ||= wasEdited;
    shown = before;
    said.textContent = `That was not saved: ${(error as Error).message}`;
  }
  await showAll();
  return said.textContent;
}

export async function saveEdits() {
  if (isEdited) await save();
}

/** Shows a project as it is now. The one before stays while its text can't be saved. */
export async function open(id: string) {
  wantedId = id;
  let timeline: Timeline | null;
  let before: number;
  do {
    before = edits;
    await saveEdits();
    await changesStored();
    if (isEdited) {
      wantedId = openedId;
      return;
    }
    // An agent may be at work on it in a window that nobody sees.
    if (id !== openedId) await window.tavrenDesktop.agents?.claimProject(id);
    timeline = await readTimeline(id);
  } while (edits !== before); // the creator has written on meanwhile
  if (id !== wantedId) return;
  if (id !== openedId) said.textContent = "";
  openedId = id;
  title.value = timeline?.title ?? "";
  notes.value = timeline?.comp.notes ?? "";
  shown = { title: title.value, notes: notes.value };
  editor.hidden = !timeline;
  tellOthers(timeline ? id : "");
}

export async function refresh(id: string) {
  if (id === openedId && id === wantedId) await open(id);
  await showAll();
}

/** Where what is made goes. */
export const openedProject = (): string | undefined => (editor.hidden ? undefined : openedId);

/** Other parts of the page show more of the open project. Some are only loaded later. */
function tellOthers(id: string) {
  document.body.dataset.project = id;
  document.dispatchEvent(new CustomEvent("project", { detail: id }));
}

async function showAll() {
  const all = (await projects.list()).map(({ id, meta }) => ({
    id,
    ...(JSON.parse(meta) as Listing),
  }));
  const rows = all
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .map(({ id, title, updatedAt }) => {
      const row = document.createElement("li");
      if (id === openedProject()) row.setAttribute("aria-current", "true");
      const name = Object.assign(document.createElement("button"), { textContent: title });
      name.addEventListener("click", async () => {
        await open(id);
        await showAll();
        find("[aria-current]")?.scrollIntoView({ block: "nearest" }); // the list gives room to the project
      });
      row.append(
        name,
        new Date(updatedAt).toLocaleDateString(navigator.language, { dateStyle: "short" }),
      );
      return row;
    });
  find("ul").replaceChildren(...rows);
  find(".empty").hidden = false;
}

showAll();
