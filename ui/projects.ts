import { corner, onSubmit } from "./corner.ts";
import { changeTimeline, readTimeline, type Timeline } from "./timeline.ts";

const { projects } = window.tavrenDesktop;

type Listing = { title: string; updatedAt: number };

const shelf = corner(
  "Projects",
  `<form><input name="title" aria-label="Title of a new project" placeholder="A new project" required>
   <button>Create</button></form><ul></ul>`,
);
const editor = corner(
  "Open project",
  `<form><input name="title" aria-label="Title" required>
   <textarea name="notes" aria-label="Notes" placeholder="Notes" rows="5"></textarea>
   <button value="save">Save</button>
   <button value="reveal" class="quiet">Show folder</button>
   <button value="remove" class="quiet">Remove</button></form>`,
);
const title = editor.querySelector("input") as HTMLInputElement;
const notes = editor.querySelector("textarea") as HTMLTextAreaElement;
let openedId = "";
editor.hidden = true;

onSubmit(shelf, async (title) => {
  const id = crypto.randomUUID();
  await save(id, (timeline) => ({ ...timeline, title }));
  shelf.querySelector("form")?.reset();
  return "It has a folder of its own among your videos.";
});

onSubmit(editor, async (_title, button) => {
  if (button === "reveal") {
    return (await projects.reveal(openedId)) ? "Shown." : "The project has no folder.";
  }
  if (button === "remove") {
    await projects.remove(openedId);
    editor.hidden = true;
    tellOthers("");
    await showAll();
    return "";
  }
  await save(openedId, (timeline) => ({
    ...timeline,
    title: title.value,
    comp: { ...timeline.comp, notes: notes.value },
  }));
  return "Saved.";
});

async function save(id: string, change: (timeline: Timeline) => Timeline) {
  await changeTimeline(id, change);
  await open(id);
  await showAll();
}

/** Shows a project as it is now. */
export async function open(id: string) {
  const timeline = await readTimeline(id);
  openedId = id;
  title.value = timeline?.title ?? "";
  notes.value = timeline?.comp.notes ?? "";
  editor.hidden = !timeline;
  tellOthers(timeline ? id : "");
}

/** Other parts of the page show more of the open project. */
function tellOthers(id: string) {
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
      const name = Object.assign(document.createElement("button"), { textContent: title });
      name.addEventListener("click", () => open(id));
      row.append(name, new Date(updatedAt).toLocaleString());
      return row;
    });
  shelf.querySelector("ul")?.replaceChildren(...rows);
}

showAll();
