/*
 * Tests that changes to project files reach the right windows, through real editor windows and the
 * page's own interface. The three tests share one storage and one registration of handlers, but
 * each uses its own project id, so their changes don't mix. News of a change comes some time after
 * it, so the tests poll with `until` instead of checking once.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { openEditorWindow } from "../../tests/editor-window.ts";
import { until } from "../../tests/processes.ts";
import { userPresence } from "../platform/browser/user-presence.ts";
import type { Window } from "../platform/browser/windows.ts";
import { createStorage } from "./storage.ts";
import { registerStorageIpc } from "./storage-ipc.ts";

const SCRIPT = "docs/script.md";
const storage = createStorage();
/**
 * Stands in for running agents: an id in this set counts as a project with a turn under way.
 */
const atWork = new Set<string>();
registerStorageIpc(storage, { turnActive: (id) => atWork.has(id) });

/** A window that notes which documents it hears of. */
async function openWindow() {
  // `heard` becomes a global of the page, so later scripts in the same window can read it.
  const window = await openEditorWindow();
  // Once the list has come, the watch stands.
  await window.page.run(`
    heard = [];
    tavrenDesktop.documents.watch("film", (paths) => heard.push(...paths));
    tavrenDesktop.documents.list("film")`);
  return window;
}

test("two windows on one project hear of each other's writing and of other programs", async () => {
  await storage.projects.write("film", "project", '{"title":"Film","comp":{}}');
  const folder = String(await storage.projects.folderOf("film"));
  const [left, right] = await Promise.all([openWindow(), openWindow()]);
  const hears = (window: Window, path: string) =>
    until(() => window.page.run(`heard.includes(${JSON.stringify(path)})`));
  // `base` is put in without quotes, so the string "null" becomes the value null, which stands for
  // no document yet.
  const write = (window: Window, text: string, base: string) =>
    window.page.run(`tavrenDesktop.documents.write("film", "${SCRIPT}", "${text}", ${base})`);

  // Made ahead, because a write checks the folder that the document would lie in.
  await mkdir(join(folder, "docs"));
  // Nothing exists yet, so a null base fits and the write succeeds. The second write, from the
  // other window, also has a null base but now meets the version of "mine", so it is refused and
  // handed the current text.
  const { version } = (await write(left, "mine", "null")) as { version: string };
  await Promise.all([hears(left, SCRIPT), hears(right, SCRIPT)]);
  assert.deepEqual(await write(right, "yours", "null"), {
    ok: false,
    reason: "changed",
    current: { path: SCRIPT, text: "mine", version, readOnly: false },
  });
  const authors = `tavrenDesktop.documents.versions("film", "${SCRIPT}")
    .then((versions) => versions.map(({ by }) => by).join())`;
  // A single "you" shows that the refused write left no version.
  assert.equal(await right.page.run(authors), "you");

  // Closing one window must not end the watch that the other still needs.
  await left.destroy();
  const retitle =
    "tavrenDesktop.projects.write('film', 'project', '{\"title\":\"Trip\",\"comp\":{}}')";
  await right.page.run(retitle);
  // Asked again, since a new title can move the project's folder and the old path would then miss
  // it.
  const moved = String(await storage.projects.folderOf("film"));
  await writeFile(join(moved, "docs", "notes.txt"), "theirs");
  await hears(right, "docs/notes.txt");
});

test("who comes back to the studio hears of what they wrote anew elsewhere", async () => {
  await storage.projects.write("logo", "project", '{"title":"Logo","comp":{}}');
  const window = await openEditorWindow();
  await window.page.run(`
    notices = 0;
    tavrenDesktop.projects.watch("logo", () => notices++);
    tavrenDesktop.projects.panel("logo")`);
  // A second window takes the focus first, because only a return to the first one counts as coming
  // back. Each step waits until the presence has noticed it.
  const other = await openEditorWindow();
  await other.focus();
  await until(() => userPresence.focusedPage === other.page);
  await window.focus();
  await until(() => userPresence.focusedPage === window.page);
  await until(() => window.page.run("notices > 0"));
});

// The page never watches "essay", so the change must be noticed by the watch that is kept for
// agents.
test("what an agent does to a script waits for a review, though the creator is in another project", async () => {
  await storage.projects.write("essay", "project", '{"title":"Essay","comp":{}}');
  const script = join(String(await storage.projects.folderOf("essay")), SCRIPT);
  const { page } = await openEditorWindow();
  await mkdir(dirname(script));
  // Gives the creator's text to compare with, before the agent counts as at work.
  await page.run(`tavrenDesktop.documents.write("essay", "${SCRIPT}", "mine", null)`);
  atWork.add("essay");
  // Holds the project in use until the test ends, when `using` releases it.
  using _ = storage.projects.usePaths("essay");
  let drafts = 0;
  // The watch may not stand yet at the first write, so the file is written again on each try. The
  // counter makes every text different ("theirs, draft 1", then "theirs, draft 2"), so each is a
  // real change.
  await until(async () => {
    await writeFile(script, `theirs, draft ${++drafts}`);
    return page.run(`tavrenDesktop.documents.review("essay", "${SCRIPT}").then(Boolean)`);
  });
});
