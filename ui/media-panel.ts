import type { PublicMediaEntry } from "../src/core/public-media-entry.ts";
import type { PanelFile, PanelNews, PanelView } from "../src/storage/panel-answers.ts";
import { corner } from "./corner.ts";
import { mediaPictures } from "./media-pictures.ts";
import { type Asset, changeTimeline } from "./timeline.ts";

const studio = window.tavrenDesktop;
const { projects } = studio;

const TOP = "media";
const TITLES: Record<string, string> = {
  media: "All media",
  generated: "Generated",
  library: "Library",
  renders: "Renders",
  luts: "Looks",
};

const panel = corner(
  "Media",
  `<nav><ul></ul>
   <form name="make"><input name="group" aria-label="Name of a new group" placeholder="A new group" required>
   <button>Create</button></form></nav>
   <div class="shelf">
   <header><input name="folder" aria-label="Name of the group">
   <button name="add">Add files</button><button name="add-folder" class="quiet">Add a folder</button>
   <button name="drop-group" class="quiet">Move group to trash</button></header>
   <form name="search"><input type="search" name="said" aria-label="A word that is said" placeholder="Find a word that is said">
   <button class="quiet">Find</button></form>
   <ol class="hits"></ol>
   <ul class="tiles"></ul>
   <p class="empty">Drop files here, or add some.</p></div>
   <div role="toolbar" aria-label="What to do with the selected files"><strong></strong>
   <input name="name" aria-label="Name of the file">
   <select name="into" aria-label="Move to a group"></select>
   <button name="open" class="quiet">Open</button><button name="reveal" class="quiet">Show folder</button>
   <button name="relink" class="quiet">Find the original</button>
   <button name="remove" class="quiet">Remove from project</button>
   <button name="trash" class="quiet">Move to trash</button></div>
   <output></output>`,
);
panel.classList.add("media-panel");
panel.hidden = true;
const find = <T extends HTMLElement>(selector: string) => panel.querySelector(selector) as T;
const said = find("output");
const folderName = find<HTMLInputElement>("[name=folder]");
const fileName = find<HTMLInputElement>("[name=name]");
const into = find<HTMLSelectElement>("[name=into]");

let projectId = "";
let stopWatching = () => {};
let view: PanelView = { folders: [], files: [] };
let folder = TOP;
const selected = new Set<string>();
/** The tiles shown last, by all that they show: one that stays the same keeps its picture. */
let tiles = new Map<string, HTMLElement>();
const pictures = mediaPictures(studio.resolveLocalMediaBySig);
let last: Promise<unknown> = Promise.resolve();

/** Does one thing after another and says how it went. The panel then shows what is so now. */
function inTurn(job: () => unknown): Promise<unknown> {
  const run = async () => {
    try {
      said.textContent = String((await job()) ?? "");
    } catch (error) {
      said.textContent = `That failed: ${(error as Error).message}`;
    }
    await refresh();
  };
  last = last.then(run);
  return last;
}

const on = (selector: string, event: string, job: () => unknown) =>
  find(selector).addEventListener(event, (happened) => {
    happened.preventDefault();
    inTurn(job);
  });
const chosen = () => view.files.filter(({ path }) => selected.has(path));
const groupOf = (path: string) => path.slice(TOP.length + 1);
const isGroup = (path: string) => path.startsWith(`${TOP}/`);
/** New files come into the open group, or to the top from folders of other kinds. */
const target = () => (isGroup(folder) ? folder : TOP);

document.addEventListener("project", (event) => {
  const { detail: id } = event as CustomEvent<string>;
  if (id === projectId) return;
  stopWatching();
  projectId = id;
  folder = TOP;
  selected.clear();
  panel.hidden = !id;
  if (!id) return;
  stopWatching = projects.watch(id, () => {
    last = last.then(refresh);
  });
  inTurn(() => "");
});

on("[name=make]", "submit", async () => {
  const field = find<HTMLInputElement>("[name=group]");
  const path = [groupOf(target()), field.value].filter(Boolean).join("/");
  await projects.createGroup(projectId, path);
  field.value = "";
});
on("[name=folder]", "change", async () => {
  const path = [...groupOf(folder).split("/").slice(0, -1), folderName.value].join("/");
  const { groups } = await projects.renameGroup(projectId, groupOf(folder), path);
  folder = groups.includes(path) ? `${TOP}/${path}` : TOP;
});
on("[name=drop-group]", "click", async () => {
  await projects.removeGroup(projectId, groupOf(folder));
  folder = TOP;
});
on("[name=add]", "click", () => pick(false));
on("[name=add-folder]", "click", () => pick(true));

on("[name=name]", "change", async () => {
  const [file] = chosen();
  if (!file) return;
  const { assetId, path, label } = await projects.renameFile(projectId, file.path, fileName.value);
  select(path);
  if (assetId) await takeOver({ renamed: { [assetId]: label } });
});
on("[name=into]", "change", () => move(into.value));
on("[name=open]", "click", async () => {
  const isOpened = await projects.openFile(projectId, [...selected][0] ?? "");
  return isOpened ? "Opened." : "No program here opens this file.";
});
on("[name=reveal]", "click", () =>
  projects.revealFile(projectId, [...selected][0] ?? "").then(() => ""),
);
on("[name=relink]", "click", async () => {
  const done = await projects.relinkFile(projectId, [...selected][0] ?? "");
  if (done?.result === "different") return "That is another film: choose the same one.";
  return done ? "Found." : "";
});
on("[name=remove]", "click", async () => {
  const { removed } = await projects.removeFiles(projectId, [...selected]);
  return removed.length ? "Removed. Your own files stay on disk." : "";
});
on("[name=trash]", "click", async () => {
  const { trashed } = await projects.trashFiles(projectId, [...selected]);
  return trashed.length ? "In the trash." : "Removed. The originals stay where they are.";
});

on("[name=search]", "submit", async () => {
  const query = find<HTMLInputElement>("[name=said]").value;
  const hits = query.trim() ? await projects.searchFiles(projectId, query) : [];
  const rows = hits.map(({ path, at, text }) => {
    const name = path.slice(path.lastIndexOf("/") + 1);
    return row(`${timeOf(at)} ${text}`, name, () => {
      folder = path.slice(0, path.lastIndexOf("/"));
      select(path);
    });
  });
  find(".hits").replaceChildren(...rows);
  return query.trim() && !hits.length ? "Nobody says that." : "";
});

panel.addEventListener("dragover", (event) => event.preventDefault());
panel.addEventListener("drop", (event) => {
  event.preventDefault();
  const files = [...(event.dataTransfer?.files ?? [])];
  const over = (event.target as HTMLElement).closest<HTMLElement>("[data-folder]")?.dataset.folder;
  if (files.length) inTurn(() => add(files, over ?? target()));
  else if (over) inTurn(() => move(over));
});

async function pick(folders: boolean) {
  const picked = await projects.pickFiles(projectId, target(), folders);
  if (picked) await list(await studio.registerLocalFiles(picked.files), target());
}

async function add(files: File[], to: string) {
  await projects.addFiles(projectId, files, to);
  await list(await studio.registerLocalFiles(files), to);
}

/** Puts media into the project's list. Their files are linked where they shall lie. */
async function list(media: PublicMediaEntry[], to: string) {
  const assets = media.map(({ contentSig, name: label, mime, size }) => {
    const assetId = `local_${crypto.randomUUID().replaceAll("-", "").slice(0, 10)}`;
    const kind = mime.replace(/\/.*/, "");
    return { assetId, contentSig, sig: contentSig, label, kind, mime, size, createdAt: Date.now() };
  });
  const known = new Set(view.files.map(({ sig }) => sig));
  const added = assets.filter(({ sig }) => !known.has(sig));
  if (!added.length) return;
  const placed = added.map(({ assetId, sig, label }) => ({
    assetId,
    sig,
    label,
    group: groupOf(to),
  }));
  await projects.placeMedia(projectId, placed);
  await takeOver({ added });
}

async function move(to: string) {
  await projects.moveFiles(projectId, [...selected], to);
}

/** Makes the timeline list what the folder holds. */
async function takeOver({
  added = [],
  renamed = {},
}: { added?: Asset[] } & Omit<PanelNews, "added">) {
  await changeTimeline(projectId, (timeline) => {
    const listed = timeline.context?.localAssets ?? [];
    const known = new Set(listed.map(({ assetId }) => assetId));
    const localAssets = [...added.filter(({ assetId }) => !known.has(assetId)), ...listed];
    for (const asset of localAssets) asset.label = renamed[asset.assetId] ?? asset.label;
    return { ...timeline, context: { ...timeline.context, localAssets } };
  });
}

async function refresh() {
  if (!projectId) return;
  try {
    const now = await projects.panel(projectId);
    if (now?.added || now?.renamed) await takeOver(now);
    if (now) view = now;
    show();
  } catch (error) {
    said.textContent = (error as Error).message;
  }
}

function select(path: string, isMore = false) {
  const wasSelected = selected.has(path);
  if (!isMore) selected.clear();
  if (!isMore || !wasSelected) selected.add(path);
  else selected.delete(path);
}

function show() {
  if (!view.folders.some(({ path }) => path === folder)) folder = TOP;
  const folders = view.folders.map(({ path, count }) => {
    const name = TITLES[path] ?? path.slice(path.lastIndexOf("/") + 1);
    const item = row(name, String(count), () => {
      folder = path;
      selected.clear();
    });
    item.dataset.folder = path;
    item.style.paddingLeft = `${(path.split("/").length - 1) * 14}px`;
    if (path === folder) item.setAttribute("aria-current", "true");
    return item;
  });
  find("nav ul").replaceChildren(...folders);
  folderName.value = TITLES[folder] ?? folder.slice(folder.lastIndexOf("/") + 1);
  folderName.readOnly = !isGroup(folder);
  find("[name=drop-group]").hidden = !isGroup(folder);

  const files = view.files.filter(({ path }) => path.startsWith(`${folder}/`));
  const shown = files.map((file): [string, HTMLElement] => {
    const key = JSON.stringify(file);
    return [key, tiles.get(key) ?? tile(file)];
  });
  tiles = new Map(shown);
  find(".tiles").replaceChildren(...tiles.values());
  find(".empty").hidden = files.length > 0;
  showSelected();
}

function showSelected() {
  const paths = new Set(view.files.map(({ path }) => path));
  for (const path of selected) if (!paths.has(path)) selected.delete(path);
  for (const one of tiles.values()) {
    one.firstElementChild?.setAttribute("aria-pressed", String(selected.has(one.title)));
  }
  const files = chosen();
  const [file] = files;
  const isOne = files.length === 1;
  find("[role=toolbar]").hidden = !file;
  find("strong").textContent = isOne ? "" : `${files.length} files`;
  fileName.value = file?.name ?? "";
  fileName.hidden = !isOne || file?.kind === "lut";
  for (const name of ["open", "reveal"]) find(`[name=${name}]`).hidden = !isOne;
  find("[name=relink]").hidden = !isOne || !file?.offline || !file.assetId;
  find("[name=remove]").hidden = !files.some(({ assetId }) => assetId);
  const groups = view.folders.filter(({ path }) => path === TOP || isGroup(path));
  into.replaceChildren(
    new Option("Move to …", ""),
    ...groups.map(({ path }) => new Option(groupOf(path) || "No group", path)),
  );
  into.hidden = files.every(({ path }) => /^(renders|luts)\//.test(path));
}

function tile(file: PanelFile): HTMLElement {
  const item = document.createElement("li");
  item.title = file.path;
  item.draggable = true;
  const button = document.createElement("button");
  const remark = file.offline ? "Original is away" : sizeOf(file.size);
  const name = Object.assign(document.createElement("span"), { textContent: file.name });
  const detail = Object.assign(document.createElement("small"), { textContent: remark });
  button.append(pictures(file), name, detail);
  button.addEventListener("click", ({ ctrlKey, metaKey, shiftKey }) => {
    select(file.path, ctrlKey || metaKey || shiftKey);
    showSelected();
  });
  item.addEventListener("dragstart", () => {
    if (!selected.has(file.path)) select(file.path);
    showSelected();
  });
  item.append(button);
  return item;
}

function row(name: string, remark: string, run: () => unknown): HTMLElement {
  const button = Object.assign(document.createElement("button"), { textContent: name });
  button.addEventListener("click", () => {
    run();
    show();
  });
  const item = document.createElement("li");
  item.append(button, remark);
  return item;
}

function sizeOf(bytes: number): string {
  const step = Math.min(3, Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1000)));
  const unit = ["byte", "kilobyte", "megabyte", "gigabyte"][step];
  const format = { style: "unit", unit, maximumSignificantDigits: 3 } as const;
  return new Intl.NumberFormat("en", format).format(bytes / 1000 ** step);
}

function timeOf(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}
