import "../../test/own-home.ts";
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { until } from "../../test/processes.ts";
import { registerIpcHandlers } from "../core/general-handlers.ts";
import { trustPageContents } from "../core/handle.ts";
import { UI_ORIGIN } from "../core/origins.ts";
import { registerSchemes } from "../platform/addresses.ts";
import { defaultSession } from "../platform/session.ts";
import { Window } from "../platform/windows.ts";
import { pageBridge } from "../shell/main-window.ts";
import { createStorage } from "./storage.ts";
import { registerStorageIpc } from "./storage-ipc.ts";

const SCRIPT = "docs/script.md";

before(() => {
  registerSchemes([{ scheme: "tavren-app" }]);
  const html = { headers: { "content-type": "text/html" } };
  defaultSession.schemes.handle("tavren-app", () => new Response("", html));
  registerIpcHandlers({ agentsReady: () => false });
});
after(() => defaultSession.close());

/** A window that notes which documents it hears of. */
async function openWindow() {
  const window = new Window({ width: 800, height: 600, bridge: pageBridge() });
  trustPageContents(window.page);
  await window.page.loadURL(`${UI_ORIGIN}/en/studio`);
  await window.page.run(
    "heard = []; tavrenDesktop.documents.watch('film', (paths) => heard.push(...paths)); 0",
  );
  return window;
}

test("two windows on one project hear of each other's writing and of other programs", async () => {
  const storage = createStorage();
  registerStorageIpc(storage);
  await storage.projects.write("film", "project", '{"title":"Film","comp":{}}');
  const folder = String(await storage.projects.folderOf("film"));
  const [left, right] = await Promise.all([openWindow(), openWindow()]);
  const hears = (window: Window, path: string) =>
    until(() => window.page.run(`heard.includes(${JSON.stringify(path)})`));
  const write = (window: Window, text: string, base: string) =>
    window.page.run(`tavrenDesktop.documents.write("film", "${SCRIPT}", "${text}", ${base})`);

  await mkdir(join(folder, "docs"));
  const { version } = (await write(left, "mine", "null")) as { version: string };
  await Promise.all([hears(left, SCRIPT), hears(right, SCRIPT)]);
  assert.deepEqual(await write(right, "yours", "null"), {
    ok: false,
    reason: "changed",
    current: { path: SCRIPT, text: "mine", version, readOnly: false },
  });
  const authors = `tavrenDesktop.documents.versions("film", "${SCRIPT}")
    .then((versions) => versions.map(({ by }) => by).join())`;
  assert.equal(await right.page.run(authors), "you");

  await left.destroy();
  const retitle =
    "tavrenDesktop.projects.write('film', 'project', '{\"title\":\"Trip\",\"comp\":{}}')";
  await right.page.run(retitle);
  const moved = String(await storage.projects.folderOf("film"));
  await writeFile(join(moved, "docs", "notes.txt"), "theirs");
  await hears(right, "docs/notes.txt");
});
