/*
 * Lets a creator write the text documents of a project while other programs and agents may change
 * the same files. Typing, clicks and reports of changed files all become jobs for `inTurn`, which
 * runs them one after another, so they can share `opened`, `isEdited` and `projectId` without
 * locks. A save names the version it is based on, and when that is no longer the current one the
 * creator chooses whose text stays. `refresh` follows nearly every step: it rebuilds the list and
 * the history and decides which notice stands above the text.
 */
import type {
  Author,
  DocumentVersion,
  ProjectDocument,
  WriteResult,
} from "../src/core/answers/documents.ts";
import { changedLines } from "./changed-lines.ts";
import { corner, onSubmit } from "./corner.ts";

const { documents } = window.tavrenDesktop;

/**
 * Counted from the last keystroke: typing at 0, 300 and 600 ms leads to one save at 1100 ms.
 */
const SAVE_AFTER_MS = 500;
/** How many unchanged lines are shown around changed ones. */
const CONTEXT_LINES = 2;
const NAMES: Record<Author, string> = {
  you: "You",
  agent: "An agent",
  outside: "Another program",
};

const desk = corner(
  "Documents",
  `<nav><form><input name="document" aria-label="Title of a new document" placeholder="A new document">
   <button>Create</button></form><ul></ul></nav>
   <article hidden><header><input name="heading" aria-label="Title of the document">
   <button name="trash" class="quiet">Move to trash</button></header>
   <p role="status" hidden></p>
   <textarea name="text" aria-label="Text of the document" placeholder="Write here"></textarea>
   <pre hidden></pre></article>
   <aside hidden><h3>History</h3><ol></ol></aside>`,
  "text",
);
desk.className = "documents";
desk.hidden = true;
/**
 * The cast hides a missing element: a selector that matches nothing gives null here and fails only
 * where it is used.
 */
const find = <T extends HTMLElement>(selector: string) => desk.querySelector(selector) as T;
const heading = find<HTMLInputElement>("[name=heading]");
const notice = find("[role=status]");
const text = find<HTMLTextAreaElement>("textarea");
const comparison = find("pre");

let projectId = "";
/** The project to show next, as soon as the text of the open document is settled. */
let wantedId = "";
let stopWatching = () => {};
/** The open document as it was last read or saved. */
let opened: ProjectDocument | null = null;
/**
 * True while the text area holds something that no save has taken yet. `show` must not run then
 * unless the creator has agreed to lose that text.
 */
let isEdited = false;
let isSaving = false;
/** The text that the creator left for a former one, until they write on. */
let left: string | null = null;
let saving: number | undefined;
/**
 * The end of the queue: `inTurn` hangs each new job on it.
 */
let last: Promise<unknown> = Promise.resolve();

onSubmit(desk, async (title) => {
  const created = await documents.create(projectId, title);
  if (!created) throw new Error("the project's folder can't be written to");
  find<HTMLFormElement>("form").reset();
  await inTurn(() => open(created.path));
  text.focus();
  return "";
});
const said = find("output");

document.addEventListener("project", (event) => {
  // Noted at once, though the switch itself waits its turn. If unsaved text holds the switch up,
  // `inTurn` finds the two ids still different after a later job and tries again.
  wantedId = (event as CustomEvent<string>).detail;
  if (wantedId !== projectId) inTurn(openProject);
});
text.addEventListener("input", () => {
  isEdited = true;
  left = null;
  said.textContent = "";
  clearTimeout(saving);
  saving = setTimeout(() => inTurn(save), SAVE_AFTER_MS);
});
heading.addEventListener("change", () => inTurn(rename));
find("[name=trash]").addEventListener("click", () => inTurn(remove));
window.addEventListener("beforeunload", (event) => {
  if (isEdited || isSaving) event.preventDefault();
});

/** Does one thing after another: a change by others is never taken up in the middle of a save. */
function inTurn(job: () => unknown): Promise<unknown> {
  // A job must not wait for another `inTurn`: the inner job would stand behind the outer one and
  // neither would end. That is why `open`, `rename` and `remove` call `save` directly. The catch
  // at the end keeps one failure from blocking the jobs after it. Jobs are called without
  // arguments, so `save` handed over as a job uses its default base.
  last = last
    .then(() => job())
    .then(() => (wantedId !== projectId && !isEdited ? openProject() : undefined))
    .catch((error) => tell(`That failed: ${error.message}`));
  return last;
}

/** Says something above the text, with what the creator can do about it. */
function tell(what: string, actions: Record<string, () => unknown> = {}) {
  const buttons = Object.entries(actions).map(([textContent, run]) => {
    const button = Object.assign(document.createElement("button"), { textContent });
    button.addEventListener("click", () => inTurn(run));
    return button;
  });
  // A string given to `replaceChildren` becomes a text node, so names and error messages are never
  // read as markup.
  notice.replaceChildren(what, ...buttons);
  notice.hidden = what === "";
}

async function openProject() {
  // Kept in a constant because another project may be chosen during the save. `inTurn` then sees
  // the difference and opens that one next.
  const id = wantedId;
  if (id) await save();
  // The save was refused, so the former project stays open with its text and its notice.
  if (id && isEdited) return;
  stopWatching();
  projectId = id;
  desk.hidden = !id;
  show(null);
  if (!id) return;
  stopWatching = documents.watch(id, (paths) => inTurn(() => takeUp(paths)));
  await refresh();
}

async function open(path: string) {
  await save();
  if (isEdited) return; // it could not be saved: the creator decides
  const document = await documents.read(projectId, path);
  show(document);
  await refresh();
  // Written last, because the save at the top may have left "Saved." in the same place.
  if (!document) said.textContent = "This file can't be opened: it has gone, or isn't plain text.";
  else said.textContent = document.readOnly ? "A link or write-protected: for reading only." : "";
}

function show(document: ProjectDocument | null) {
  const isSame = document?.path === opened?.path;
  // Read before the new value is set, since setting it moves the caret. When another program
  // changes the open document, a caret at position 5 is put back at 5, and a selection shrinks to
  // its start.
  const { selectionStart, scrollTop } = text;
  opened = document;
  isEdited = false;
  left = null;
  heading.value = document ? titleOf(document.path) : "";
  text.value = document?.text ?? "";
  text.readOnly = document?.readOnly ?? true;
  if (isSame) {
    text.setSelectionRange(selectionStart, selectionStart);
    text.scrollTop = scrollTop;
  }
  backToText();
  for (const part of ["article", "aside"]) find(part).hidden = !document;
}

/**
 * Takes off the folders and the last extension: "docs/Scene 1.2.md" becomes "Scene 1.2".
 */
const titleOf = (path: string) => path.replace(/^.*\/|\.[^.]*$/g, "");

function backToText() {
  comparison.hidden = true;
  text.hidden = false;
}

/** Saves what the creator wrote, if nobody has changed the document since its version `base`. */
async function save(base = opened?.version ?? null) {
  // This save covers what the timer was waiting for.
  clearTimeout(saving);
  if (!opened || !isEdited) return;
  // Cleared before the write, not after it: a keystroke during the write sets it again and starts
  // a new timer, so that text is saved too.
  isEdited = false;
  // A text field gives every line the same end.
  const written = opened.text.includes("\r\n") ? text.value.replaceAll("\n", "\r\n") : text.value;
  const { path } = opened;
  // A write that rejects is handled like one that was refused, so the text stays marked as
  // unsaved.
  const failed: WriteResult = { ok: false, reason: "failed" };
  isSaving = true;
  const result = await documents.write(projectId, path, written, base).catch(() => failed);
  isSaving = false;
  if (result.ok) {
    // The new version is the base of the next save. It also lets `takeUp` recognise the report of
    // this very write as nothing new.
    opened = { ...opened, text: written, version: result.version };
    said.textContent = "Saved.";
    return refresh();
  }
  // The text is unsaved again, which keeps `takeUp`, `open` and `openProject` from replacing it
  // until the creator has chosen.
  isEdited = true;
  const drop = async () => {
    show(await documents.read(projectId, path));
    return refresh();
  };
  if (result.reason === "failed") {
    const why = "the disk may be full, the file write-protected, or the text too long";
    tell(`This can't be saved: ${why}.`, { "Try again": save, "Drop my text": drop });
    return;
  }
  const { current } = result;
  // "Keep my text" saves once more with the others' version as the base, or null when the document
  // is gone. If yet another change comes in between, the same question is asked again.
  tell(`Somebody ${current ? "changed" : "deleted"} this document while you were writing.`, {
    "Keep my text": () => save(current?.version ?? null),
    "Drop my text": drop,
  });
}

/** Shows what others have made of the open document. To a creator who is writing, saving will tell. */
async function takeUp(paths: string[]) {
  const { path = "", version } = opened ?? {};
  const now = paths.includes(path) ? await documents.read(projectId, path) : opened;
  // The version decides, not the report: a save made here is reported as well, but `opened`
  // already has its version. With no document open both sides are undefined, which is no news
  // either.
  const isNews = !isEdited && now?.version !== version;
  if (isNews) show(now);
  await refresh();
  if (!isNews) return;
  const [newest] = await documents.versions(projectId, path);
  const who = now && newest ? NAMES[newest.by] : "Somebody"; // who takes one away leaves no version
  said.textContent = `${who} just ${now ? "changed" : "moved or deleted"} this document.`;
}

async function rename() {
  await save();
  if (!opened || isEdited) return;
  const renamed = await documents.rename(projectId, opened.path, heading.value);
  // A refused rename gives nothing to spread, so `opened` keeps its path and the heading returns
  // to the old title.
  opened = { ...opened, ...renamed };
  heading.value = titleOf(opened.path);
  await refresh();
  // Thrown only after `refresh`, which may clear the notice that the message is about to appear
  // in.
  if (!renamed) throw new Error("the document can't have that name");
}

async function remove() {
  await save();
  if (!opened || isEdited) return;
  const isRemoved = await documents.remove(projectId, opened.path);
  if (!isRemoved) throw new Error("the document could not be moved to the trash");
  show(null);
  await refresh();
}

async function refresh() {
  const listed = await documents.list(projectId);
  const rows = listed.map(({ path, title, review }) =>
    row(title, review ? "changed by an agent" : "", () => open(path)),
  );
  find("ul").replaceChildren(...rows);
  if (!opened) return;

  const { path } = opened;
  const versions = await documents.versions(projectId, path);
  // Versions come newest first, so the next entry is the one before. The oldest has none and is
  // compared with an empty text.
  const entries = versions.map((version, i) =>
    row(NAMES[version.by], timeOf(version), () => lookAt(version, versions[i + 1])),
  );
  find("ol").replaceChildren(...entries);
  // An open comparison and a refused save have notices of their own, with buttons the creator
  // still needs.
  if (!comparison.hidden || isEdited) return;

  // An agent's unsettled changes come before the offer to undo a return. With neither, the notice
  // is emptied.
  const review = await documents.review(projectId, path);
  if (review) offerReview(review.base);
  else if (left !== null) offerReturn(left);
  else tell("");
}

function row(name: string, remark: string, run: () => unknown): HTMLElement {
  const button = Object.assign(document.createElement("button"), { textContent: name });
  button.addEventListener("click", () => inTurn(run));
  const item = document.createElement("li");
  item.append(button, remark);
  return item;
}

function timeOf({ at }: DocumentVersion): string {
  const time = new Date(at);
  const isToday = time.toDateString() === new Date().toDateString();
  return isToday
    ? time.toLocaleTimeString(navigator.language, { timeStyle: "short" })
    : time.toLocaleDateString(navigator.language);
}

function offerReview(base: string) {
  const settle = async () => {
    await documents.setReview(projectId, opened?.path ?? "", null);
    backToText();
    await refresh();
  };
  const what = "An agent made changes.";
  const actions = {
    "Keep them": settle,
    "Undo them": async () => {
      await goBackTo(base);
      // If the old text could not be saved, the review stays open and the notice of the failed
      // save is left standing.
      if (!isEdited) await settle();
    },
  };
  const see = () => compare(base, opened?.text ?? "", what, actions);
  tell(what, { "See them": see, ...actions });
}

/** Shows what an author changed, by the version before it. */
async function lookAt(version: DocumentVersion, before?: DocumentVersion) {
  const textOf = async (one?: DocumentVersion) =>
    (one && (await documents.version(projectId, opened?.path ?? "", one.id))) ?? "";
  const now = await textOf(version);
  const what = `${NAMES[version.by]} wrote this, ${timeOf(version)}.`;
  compare(await textOf(before), now, what, { "Go back to this": () => goBackTo(now) });
}

async function goBackTo(former: string) {
  backToText();
  // Taken before the text is replaced. The `refresh` after a successful save offers it back, and
  // as that undo comes through here as well, the creator can go to and fro between the two texts.
  left = text.value;
  text.value = former;
  isEdited = true;
  await save();
}

function offerReturn(later: string) {
  tell("You went back to this text.", { Undo: () => goBackTo(later) });
}

function compare(before: string, after: string, what: string, actions: object) {
  const lines = changedLines(before, after);
  const isNear = (at: number) =>
    lines
      .slice(Math.max(0, at - CONTEXT_LINES), at + CONTEXT_LINES + 1)
      .some(({ kind }) => kind !== "same");
  const shown = lines.map(({ kind, text }, at) => {
    if (!isNear(at)) return isNear(at - 1) ? "⋯\n" : "";
    const tag = { same: "span", removed: "del", added: "ins" }[kind];
    return Object.assign(document.createElement(tag), { textContent: `${text}\n` });
  });
  comparison.replaceChildren(...shown);
  comparison.hidden = false;
  text.hidden = true;
  const back = () => {
    backToText();
    return refresh();
  };
  tell(what, { ...actions, "Back to the text": back });
}
