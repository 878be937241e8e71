/*
 * Builds the media panel of the open project and ties its fields, buttons, drops and tiles to the
 * project store and the timeline. Most handlers go through `on`, which calls `inTurn`: it notes
 * what the creator meant, runs the job after those before it, then has `refresh` read the panel
 * anew and `show` redraw it. Added files are registered by content and placed by `list`, and
 * `takeOver` writes additions, new labels and replacements into the timeline. The open project,
 * folder, view, selection and tiles are shared by these functions, so a job that may outlive them
 * takes its project id from its wish.
 */
import type { PublicMediaEntry } from "../src/core/answers/media.ts";
import type { PanelFile, PanelView, Relinked } from "../src/core/answers/panel.ts";
import { appendClip } from "./clip-tools.ts";
import { corner } from "./corner.ts";
import { learn } from "./listed-media.ts";
import { cutDrawer } from "./load.ts";
import { showFilm } from "./media.ts";
import { mediaTiles } from "./media-tiles.ts";
import type { Lack } from "./medium-facts.ts";
import { refresh as refreshProject } from "./projects.ts";
import { type Asset, type Clip, changeTimeline, readTimeline } from "./timeline.ts";

const studio = window.tavrenDesktop;
const { projects } = studio;

const TOP = "media";
/**
 * How many files go to the studio in one call of `register`, which is also how far the count in
 * "Adding …" moves: 20 files go as 8, 8 and 4.
 */
const AT_ONCE = 8;
const TITLES: Record<string, string> = {
  media: "Your media",
  generated: "Generated",
  library: "Library",
  renders: "Renders",
  luts: "Looks",
};
const RELINKED: Record<Relinked, string> = {
  relinked: "Found.",
  different:
    "That is another file: choose the one it was. Or add this one, and have an agent put it in its place.",
  "not-linked": "This is no longer a link.",
};
/**
 * Each text goes on after a list of names and a colon, as `lacksOf` joins them, so it starts with
 * a verb: "a.mov, b.mov: can't be shown here …".
 */
const LACKS: Record<Lack, string> = {
  film: "can't be shown here, so only sound can be exported with it. For a film, add it as an MP4 with H.264, or as a WebM with VP9 if you see through parts of it.",
  photo:
    "can't be shown here, so only sound can be exported with it. For a film, add it as a JPEG or PNG.",
  sound:
    "is heard in what you export, but not here. To play it here, add it with AAC, MP3 or WAV sound.",
};

const panel = corner(
  "Media",
  `<nav><ul></ul>
   <form name="make"><input name="group" aria-label="Name of a new group" placeholder="A new group" required>
   <button class="quiet">Create</button></form></nav>
   <div class="shelf">
   <header><input name="folder" aria-label="Name of the group">
   <button name="add">Add files</button><button name="add-folder" class="quiet">Add a folder</button>
   <button name="drop-group" class="quiet">Move group to trash</button></header>
   <form name="search"><input type="search" name="said" aria-label="A word that is said" placeholder="A word that is said">
   <button class="quiet">Find</button></form>
   <ol class="hits"></ol>
   <ul class="tiles"></ul>
   <p class="empty">Drop files here, or add some.</p></div>
   <div role="toolbar" aria-label="What to do with the selected files"><strong></strong>
   <button name="place">Add to the timeline</button>
   <input name="name" aria-label="Name of the file">
   <select name="into" aria-label="Move to a group"></select>
   <button name="open" class="quiet">Open</button><button name="reveal" class="quiet">Show folder</button>
   <button name="relink" class="quiet">Find the original</button>
   <button name="remove" class="quiet">Remove from project</button>
   <button name="trash" class="quiet">Move to trash</button></div>
   <output></output>`,
  "work",
);
panel.classList.add("media-panel");
panel.hidden = true;
/**
 * Selectors have to match the markup above: the cast hides a null, which would fail only where the
 * result is used.
 */
const find = <T extends HTMLElement>(selector: string) => panel.querySelector(selector) as T;
const said = find("output");
const folderName = find<HTMLInputElement>("[name=folder]");
const fileName = find<HTMLInputElement>("[name=name]");
const into = find<HTMLSelectElement>("[name=into]");

/**
 * Empty while no project is open. A job compares it with the id in its wish to learn whether the
 * panel still shows its project.
 */
let projectId = "";
let stopWatching = () => {};
let view: PanelView = { folders: [], files: [] };
let folder = TOP;
/**
 * Holds paths and not files, because a refresh replaces the files in `view`. `showSelected` drops
 * paths that are no longer there.
 */
let selected = new Set<string>();
/** The tiles shown last, by all that they show: one that stays the same keeps its picture. */
let tiles = new Map<string, HTMLElement>();
/**
 * A click on a tile only redraws the selection. The tile is then looked up by its `title`, which
 * holds the path.
 */
const makeTile = mediaTiles(studio.resolveLocalMediaBySig, (path, isMore) => {
  select(path, isMore);
  showSelected();
  const tile = [...tiles.values()].find(({ title }) => title === path);
  tile?.scrollIntoView({ block: "nearest" }); // what can be done with it takes room from the tiles
  const file = view.files.find((one) => one.path === path);
  // Pictures and files without a `sig` leave the player as it is. The player finds a film by its
  // content, so without a `sig` there is nothing to ask for.
  if (file?.sig && (file.kind === "video" || file.kind === "audio")) void showFilm(file.sig);
});
/** What is being done in the open project. What was begun in another one goes on beside it. */
let last: Promise<unknown> = Promise.resolve();
/** What was last found to be wrong with its media, without the creator having done anything. */
let trouble = "";

/** What the creator meant: the panel may show something else by the time it is done. */
type Wish = { id: string; folder: string; paths: string[]; text: string };

/** Does one thing after another and says how it went. The panel then shows what is so now. */
function inTurn(job: (wish: Wish) => unknown, text = "") {
  // Taken when the creator acts, not when the job's turn comes: by then another folder may be
  // open. The selection is copied because `select` changes the set in place.
  const wish = { id: projectId, folder, paths: [...selected], text };
  // A job that fails is caught here, and `refresh` catches its own errors, so one failure doesn't
  // stop the jobs that wait behind it.
  last = last.then(async () => {
    let how: string;
    try {
      // A job may answer nothing: null and undefined become an empty text, where `String` alone
      // would write "undefined" into the panel.
      how = String((await job(wish)) ?? "");
    } catch (error) {
      how = `That failed: ${(error as Error).message}`;
    }
    // Another project is open by now. The outcome is still told, but the panel isn't read anew for
    // a job that wasn't about it.
    if (wish.id !== projectId) {
      if (how) said.textContent = how;
      return;
    }
    // Until new files have been looked at, it says what is being done.
    trouble = await refresh();
    // Broken media come before the job's own answer. As the text is also kept in `trouble`, the
    // watcher can tell later whether the line still shows it.
    said.textContent = trouble || how;
  });
}

/** Runs a job with what is in the field, or in the form's first one. */
function on(selector: string, event: string, job: (wish: Wish) => unknown) {
  const part = find(selector);
  // A form hands over its first input and a select its chosen option. A button counts as its own
  // field: its value is empty, and the jobs on buttons don't read `text`.
  const field = (part.matches("form") ? part.querySelector("input") : part) as HTMLInputElement;
  part.addEventListener(event, (happened) => {
    // Keeps a form from being sent, which would load the page anew.
    happened.preventDefault();
    inTurn(job, field.value);
  });
}

/** "Slide 2" comes before "Slide 10". */
const inOrder = new Intl.Collator(navigator.language, { numeric: true });

const isPlayable = ({ assetId, isBroken }: PanelFile) => assetId && !isBroken;
/**
 * Turns "media/trip/day" into "trip/day" and "media" into an empty text, which means no group. It
 * cuts by length alone, so "renders" would give "s": paths of other kinds must first go through
 * `target` or `isGroup`.
 */
const groupOf = (path: string) => path.slice(TOP.length + 1);
/** Many groups are named after a date, as "4/1": that is no group in another. */
const inOne = (name: string) => name.replaceAll("/", "-");
/**
 * The top folder itself is no group, so `show` lets nobody rename it or move it to the trash.
 */
const isGroup = (path: string) => path.startsWith(`${TOP}/`);
/** New files come into the open group, or to the top from folders of other kinds. */
const target = (open: string) => (isGroup(open) ? open : TOP);

document.addEventListener("project", (event) => {
  const { detail: id } = event as CustomEvent<string>;
  if (id === projectId) return;
  stopWatching();
  projectId = id;
  // A new chain, so the first look at this project doesn't wait for jobs of the one before.
  last = Promise.resolve();
  folder = TOP;
  // With no files in the view, `show` below also empties the tiles and the selection of the former
  // project.
  view = { folders: [], files: [] };
  find(".hits").replaceChildren();
  show();
  // Has to follow `show`, which brings this hint back. Until the first refresh is done, nothing is
  // known about the project's files.
  find(".empty").hidden = true;
  said.textContent = "Looking at its media …";
  panel.hidden = !id;
  if (!id) return;
  stopWatching = projects.watch(id, () => {
    // Joins the chain of the jobs, so a change on disk isn't read while a job is halfway through.
    last = last.then(async () => {
      const found = await refresh();
      // `refresh` names broken files only when there is a new one, so an empty answer doesn't mean
      // that they are well again. The line is cleared only if it still shows the last trouble and
      // no file is broken; otherwise the answer to the creator's last job stays.
      const isOver = said.textContent === trouble && !view.files.some(({ isBroken }) => isBroken);
      if (!found && !isOver) return;
      trouble = found;
      said.textContent = found;
    });
  });
  // The job itself does nothing: it is there for the refresh that `inTurn` makes afterwards, which
  // brings in the first files.
  inTurn(() => "");
});

on("[name=make]", "submit", async ({ id, folder: open, text }) => {
  // With "media/trip" open, "4/1" becomes "trip/4-1". At the top the open group is an empty text,
  // which `filter` drops, so the result is "4-1" without a slash before it.
  await projects.createGroup(id, [groupOf(target(open)), inOne(text)].filter(Boolean).join("/"));
  // Reached only if the group was made, so a name that was refused stays in the field.
  find<HTMLFormElement>("[name=make]").reset();
});
on("[name=folder]", "change", async ({ id, folder: open, text }) => {
  // Only the last part changes: "media/trip/day" with the text "night" gives "trip/night". A slash
  // in the text becomes a hyphen, so a new name can't move the group into another.
  const path = [...groupOf(open).split("/").slice(0, -1), inOne(text)].join("/");
  await projects.renameGroup(id, groupOf(open), path);
  // Without this, `show` would not find the old path among the folders and would go back to the
  // top.
  if (folder === open) folder = `${TOP}/${path}`; // else the creator has gone on to another
});
on("[name=drop-group]", "click", async ({ id, folder: open }) => {
  const { removed } = await projects.removeGroup(id, groupOf(open));
  return `In the trash.${await stillPlayed(id, removed)}`;
});
on("[name=add]", "click", (wish) => pick(wish, false));
on("[name=add-folder]", "click", (wish) => pick(wish, true));

on("[name=name]", "change", async ({ id, paths: [from = ""], text }) => {
  const { assetId, path, label } = await projects.renameFile(id, from, text);
  // `delete` answers whether the file was still selected. If so, its new path takes over, and the
  // toolbar stays on it; if not, the creator's newer selection is left alone.
  if (selected.delete(from)) selected.add(path);
  if (assetId) await takeOver(id, { renamed: { [assetId]: label } });
});
// Here `text` is the whole path of the chosen option, such as "media/trip", and not the shorter
// name that `groupOf` gives.
on("[name=into]", "change", async ({ id, paths, text }) => {
  await projects.moveFiles(id, paths, text);
});
on("[name=place]", "click", async ({ id, paths }) => {
  // Goes by the sorted view, so clips are added in the order of the names and not in the order
  // they were selected. Files that can't be played are passed over.
  const files = view.files.filter((file) => paths.includes(file.path) && isPlayable(file));
  // Each clip is awaited before the next is added: begun together, they could end up in another
  // order.
  for (const { assetId } of files) await appendClip(id, assetId ?? "");
  await refreshProject(id);
  return lacksOf(files);
});
on("[name=open]", "click", async ({ id, paths: [path = ""] }) => {
  const isOpened = await projects.openFile(id, path);
  return isOpened ? "Opened." : "No program here opens this file.";
});
on("[name=reveal]", "click", async ({ id, paths: [path = ""] }) => {
  await projects.revealFile(id, path);
});
on("[name=relink]", "click", async ({ id, paths: [path = ""] }) => {
  const done = await projects.relinkFile(id, path);
  return done && RELINKED[done.result];
});
on("[name=remove]", "click", async ({ id, paths }) => {
  const { removed } = await projects.removeFiles(id, paths);
  return `Removed. Your own files stay on disk.${await stillPlayed(id, removed)}`;
});
on("[name=trash]", "click", async ({ id, paths }) => {
  const { removed, trashed } = await projects.trashFiles(id, paths);
  // One file in the trash is enough for the first text. The second is for when none went there.
  const how = trashed.length ? "In the trash." : "Removed. The originals stay where they are.";
  return how + (await stillPlayed(id, removed));
});

/** Who takes a film out may have promised that nobody will see it, but its clips stay. */
async function stillPlayed(id: string, removed: string[]): Promise<string> {
  const clips = (await readTimeline(id))?.comp.clips ?? [];
  // Only a clip with `enabled` set to false is passed over. One without that field counts as
  // played.
  const played = clips.filter((one) => removed.includes(one.assetId) && one.enabled !== false);
  // A film cut into five clips has its label five times, and the set names it once. With no names
  // the answer stays empty, so callers can append it unasked.
  const names = [...new Set(played.map(({ label }) => label))].join(", ");
  return names && ` But the timeline still has ${names}: have an agent take it off.`;
}

on("[name=search]", "submit", async ({ id, text: query }) => {
  // An empty search asks nothing and clears the hits of the last one.
  const hits = query.trim() ? await projects.searchFiles(id, query) : [];
  const rows = hits.map(({ path, at, text }) =>
    row(`${timeOf(at)} ${text}`, nameOf(path), () => {
      // Opens the folder that holds the hit: "media/trip/a.mp4" leads to "media/trip". `row`
      // redraws the panel afterwards.
      folder = path.slice(0, path.lastIndexOf("/"));
      select(path);
    }),
  );
  find(".hits").replaceChildren(...rows);
  return query.trim() && !hits.length ? "Nobody says that." : "";
});

panel.addEventListener("dragover", (event) => event.preventDefault());
panel.addEventListener("drop", (event) => {
  event.preventDefault();
  const files = [...(event.dataTransfer?.files ?? [])];
  // Only the rows of folders carry `data-folder`, so this is undefined when the drop lands on
  // tiles or the space around them.
  const over = (event.target as HTMLElement).closest<HTMLElement>("[data-folder]")?.dataset.folder;
  if (files.length) {
    inTurn(async ({ id, folder: open }) => {
      const into = target(over ?? open);
      said.textContent = "Adding …";
      await projects.addFiles(id, files, into);
      return list(id, await register(id, files), into);
    });
  } else if (over) {
    // No files came from outside, so a tile was dragged. Its `dragstart` has made sure that it is
    // selected, which is why the wish's paths are what to move.
    inTurn(({ id, paths }) => projects.moveFiles(id, paths, over).then(() => ""));
  }
});

async function pick({ id, folder: open }: Wish, folders: boolean) {
  const picked = await projects.pickFiles(id, target(open), folders);
  if (id === projectId) said.textContent = "Adding …";
  return picked && list(id, await register(id, picked.files), target(open));
}

/** The studio reads a part of every file, which takes a while for a folder full. */
async function register(id: string, files: File[]): Promise<PublicMediaEntry[]> {
  const known: PublicMediaEntry[] = [];
  for (let at = 0; at < files.length; at += AT_ONCE) {
    // Names the first file of each batch: with 20 files it says 1, 9 and 17.
    if (id === projectId) said.textContent = `Adding ${at + 1} of ${files.length} …`;
    known.push(...(await studio.registerLocalFiles(files.slice(at, at + AT_ONCE))));
  }
  return known;
}

/** Puts media into the project's list. Their files are linked where they shall lie. */
async function list(id: string, media: PublicMediaEntry[], to: string): Promise<string> {
  const assets = media.map(({ contentSig, name: label, mime, size }) => {
    const assetId = `local_${crypto.randomUUID().replaceAll("-", "").slice(0, 10)}`;
    // Keeps what stands before the slash: "video/mp4" becomes "video".
    const kind = mime.replace(/\/.*/, "");
    return { assetId, contentSig, sig: contentSig, label, kind, mime, size, createdAt: Date.now() };
  });
  const listed = (await readTimeline(id))?.context?.localAssets ?? [];
  const known = new Set(listed.map(({ contentSig }) => contentSig));
  const added: typeof assets = [];
  const again: string[] = [];
  for (const asset of assets) {
    if (known.has(asset.sig)) again.push(asset.label);
    else added.push(asset);
    // Noted inside the loop, so the same content twice in one drop is added once and named as
    // already there the second time.
    known.add(asset.sig);
  }
  if (added.length) {
    const group = groupOf(to);
    const placed = added.map(({ assetId, sig, label }) => ({ assetId, sig, label, group }));
    // Files are placed before the timeline lists them: if this fails, `takeOver` isn't reached and
    // no entry is left without its file.
    await projects.placeMedia(id, placed);
    await takeOver(id, { added });
  }
  const lacks = await lacksOf(added);
  return again.length ? `${lacks} In the project already: ${again.join(", ")}.`.trim() : lacks;
}

/** Says what can't be played here, before somebody builds on it, and what to do. */
async function lacksOf(media: { sig?: string | null }[]): Promise<string> {
  // `sig || []` drops media without a `sig`, as `flatMap` flattens the empty list away.
  const found = await studio.resolveLocalMediaBySig(media.flatMap(({ sig }) => sig || []));
  const names: Partial<Record<Lack, string[]>> = {};
  for (const medium of Object.values(found)) {
    // Content that isn't found comes back as null and is passed over, since nothing can be said
    // about it.
    const lack = medium && (await (await cutDrawer()).lackOf(medium));
    if (lack) names[lack] = [...(names[lack] ?? []), medium.name];
  }
  const lacks = Object.entries(names) as [Lack, string[]][];
  return lacks.map(([lack, names]) => `${names.join(", ")}: ${LACKS[lack]}`).join(" ");
}

/**
 * `renamed` leads from an asset's id to its new label, `replaced` from the id that went to the one
 * that took its place.
 */
type News = {
  added?: Asset[];
  renamed?: Record<string, string>;
  replaced?: { from: string; to: string }[];
};

/** Makes the timeline list what the folder holds, and its clips go on with what took the place of theirs. */
async function takeOver(id: string, { added = [], renamed = {}, replaced = [] }: News) {
  const next = new Map(replaced.map(({ from, to }) => [from, to]));
  // Serves clips and what they follow alike, as both point to media by `assetId`. An id without a
  // successor stays.
  const led = <T extends { assetId: string }>(one: T): T => {
    return { ...one, assetId: next.get(one.assetId) ?? one.assetId };
  };
  // What was listed as the project was read has not been looked into yet.
  const heirs = new Set(next.values());
  const listed = heirs.size ? ((await readTimeline(id))?.context?.localAssets ?? []) : [];
  const unknown = listed.filter((one) => heirs.has(one.assetId) && one.hasAudio === undefined);
  const news = [...added, ...unknown];
  // Done before `changeTimeline`, whose callback doesn't wait for anything. The answer isn't used:
  // only what is written into these same objects reaches `learnt`.
  await learn(news);
  const learnt = new Map(news.map((asset) => [asset.assetId, asset]));
  await changeTimeline(id, (timeline) => {
    const listed = timeline.context?.localAssets ?? [];
    const known = new Set(listed.map(({ assetId }) => assetId));
    // Something the timeline lists by now isn't added a second time. New media come first.
    const all = [...added.filter(({ assetId }) => !known.has(assetId)), ...listed];
    const localAssets = all.map((asset) => {
      const label = renamed[asset.assetId] ?? asset.label;
      // Later parts win: what an entry holds already goes over what was just learnt, and a new
      // label goes over both.
      return { ...learnt.get(asset.assetId), ...asset, ...(label && { label }) };
    });
    const assets = new Map(localAssets.map((asset) => [asset.assetId, asset]));
    const ledClip = (clip: Clip): Clip => {
      // Finds something only for a clip whose media was replaced. For the others this is empty, so
      // their locator and `isSilent` stay untouched.
      const { contentSig: localSig, hasAudio } = assets.get(next.get(clip.assetId) ?? "") ?? {};
      return {
        ...led(clip),
        ...(clip.follow && { follow: led(clip.follow) }),
        ...(localSig && { locator: { localSig }, isSilent: hasAudio === false }),
      };
    };
    // Earlier states of the clips are led on as well, or they would still point to media that was
    // replaced. A list that is missing stays missing.
    const { clips, earlierClips } = timeline.comp;
    const comp = {
      ...timeline.comp,
      ...(clips && { clips: clips.map(ledClip) }),
      ...(earlierClips && { earlierClips: earlierClips.map((earlier) => earlier.map(ledClip)) }),
    };
    return { ...timeline, comp, context: { ...timeline.context, localAssets } };
  });
}

/** Shows what is so now. Answers what went wrong. */
async function refresh(): Promise<string> {
  const id = projectId;
  if (!id) return "";
  try {
    const now = await projects.panel(id);
    // Comes before the check for another open project: the timeline has to take in the news even
    // if the creator has moved on.
    if (now?.added || now?.renamed || now?.replaced) await takeOver(id, now);
    const warning = await lacksOf(now?.added ?? []);
    if (!now || id !== projectId) return "";
    // Read before `view` is replaced, to tell files that were broken already from those that are
    // new.
    const known = new Set(view.files.filter(({ isBroken }) => isBroken).map(({ sig }) => sig));
    const broken = now.files.filter(({ isBroken }) => isBroken);
    view = { ...now, files: now.files.toSorted((a, b) => inOrder.compare(a.path, b.path)) };
    show();
    // Also true when nothing is broken. If at least one is new, the names of the others that are
    // broken are told again with it.
    if (broken.every(({ sig }) => known.has(sig))) return warning;
    const names = broken.map(({ name }) => name).join(", ");
    return `${names} can't be read: damaged, empty or cut off.`;
  } catch (error) {
    return (error as Error).message;
  }
}

function select(path: string, isMore = false) {
  // A plain choice leaves only this path selected, even if it was before. With `isMore` the others
  // stay and this one is switched on or off.
  const wasSelected = selected.has(path);
  if (!isMore) selected.clear();
  if (!isMore || !wasSelected) selected.add(path);
  else selected.delete(path);
}

function show() {
  if (!view.folders.some(({ path }) => path === folder)) folder = TOP;
  const folders = view.folders.map(({ path, count }) => {
    const item = row(TITLES[path] ?? nameOf(path), String(count), () => {
      folder = path;
      selected.clear();
    });
    item.dataset.folder = path;
    // Each level below the top moves the row in by 14 pixels: "media/trip/day" gets 28.
    item.style.paddingLeft = `${(path.split("/").length - 1) * 14}px`;
    if (path === folder) item.setAttribute("aria-current", "true");
    return item;
  });
  find("nav ul").replaceChildren(...folders);
  fill(folderName, folder, TITLES[folder] ?? nameOf(folder));
  folderName.readOnly = !isGroup(folder);
  find("[name=drop-group]").hidden = !isGroup(folder);

  // The slash keeps "media/trip" from taking in "media/trip2/a.mp4". Files of the groups inside
  // this one are shown too.
  const files = view.files.filter(({ path }) => path.startsWith(`${folder}/`));
  const shown = files.map((file): [string, HTMLElement] => {
    const key = JSON.stringify(file);
    return [key, tiles.get(key) ?? makeTile(file)];
  });
  tiles = new Map(shown);
  find(".tiles").replaceChildren(...tiles.values());
  find(".empty").hidden = false;
  showSelected();
}

function showSelected() {
  const files = view.files.filter(({ path }) => selected.has(path));
  selected = new Set(files.map(({ path }) => path));
  for (const one of tiles.values()) {
    // The first child of a tile is its button. The tile reads this state back when a drag starts.
    one.firstElementChild?.setAttribute("aria-pressed", String(selected.has(one.title)));
  }
  const [file] = files;
  const isOne = files.length === 1;
  find("[role=toolbar]").hidden = !file;
  find("strong").textContent = isOne ? "" : `${files.length} files`;
  fill(fileName, file?.path ?? "", file?.name ?? "");
  fileName.hidden = !isOne || file?.kind === "lut";
  for (const name of ["open", "reveal"]) find(`[name=${name}]`).hidden = !isOne;
  find("[name=relink]").hidden = !isOne || !file?.offline || !file.assetId;
  find("[name=place]").hidden = !files.some(isPlayable);
  find("[name=remove]").hidden = !files.some(({ assetId }) => assetId);
  const groups = view.folders.filter(({ path }) => path === TOP || isGroup(path));
  into.replaceChildren(
    new Option("Move to …", ""),
    ...groups.map(({ path }) => new Option(groupOf(path) || "No group", path)),
  );
  // `every` is true for an empty list too, so this is also hidden when nothing is selected. One
  // file from elsewhere is enough to show it.
  into.hidden = files.every(({ path }) => /^(renders|luts)\//.test(path));
}

/** Puts a name into a field, which then keeps what the creator types until it is about another. */
function fill(field: HTMLInputElement, about: string, name: string) {
  // `about` is the path, so a refresh doesn't overwrite a half-typed name, and a name whose change
  // failed stays too.
  if (field.dataset.about === about) return;
  field.dataset.about = about;
  field.value = name;
}

function row(name: string, remark: string, run: () => unknown): HTMLElement {
  const button = Object.assign(document.createElement("button"), { textContent: name });
  // `run` only changes the state; the redraw comes from here.
  button.addEventListener("click", () => {
    run();
    show();
  });
  const item = document.createElement("li");
  item.append(button, remark);
  return item;
}

const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);

/**
 * Gives minutes and seconds without hours: 75.9 becomes "1:15" and 3600 becomes "60:00".
 */
function timeOf(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}
