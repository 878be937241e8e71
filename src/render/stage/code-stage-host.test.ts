/*
 * Runs the host against real folders under a temporary one, with pages that are plain objects
 * collecting what is pushed to them. Each test builds its own set with start, changes files with
 * put, and mostly reads news with next, which waits for a notice and takes it out of the list.
 * Where silence is expected, the test waits longer than the host gathers changes and then looks at
 * the list.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, rename, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../tests/processes.ts";
import { WorkFolders } from "../work-folders/work-folders.ts";
import { type CodeStageChange, CodeStageHost } from "./code-stage-host.ts";

type Page = { isDestroyed: boolean; heard: CodeStageChange[] };
const PROJECT = "trip";
/** Longer than a burst of changes may last. */
const QUIET_MS = 400;

async function start() {
  const temp = await mkdtempDisposable(join(tmpdir(), "stages-"));
  const folders = { workspace: join(temp.path, "workspace"), signedOut: join(temp.path, "before") };
  const workFolders = new WorkFolders();
  const host = new CodeStageHost<Page>({
    workFolders,
    // The folders are read anew at each lookup, so a test can move the project to another
    // workspace by changing them.
    workspacesOf: async (id) => (id === PROJECT ? [folders.workspace, folders.signedOut] : []),
    push: (page, change) => page.heard.push(change),
    log: (line) => assert.fail(line),
  });
  const put = async (path: string, ageSec = 0) => {
    const file = join(folders.workspace, path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, "<p>");
    const changed = Date.now() / 1000 - ageSec;
    if (ageSec) await utimes(file, changed, changed);
  };
  const page = (): Page => ({ isDestroyed: false, heard: [] });
  // What was put in last ends first: the host stops its watches before the folder is removed.
  const ending = new AsyncDisposableStack();
  ending.use(temp);
  ending.defer(() => host.closeAll());
  return {
    host,
    folders,
    workFolders,
    put,
    page,
    [Symbol.asyncDispose]: () => ending.disposeAsync(),
  };
}

/** What a page hears next. */
async function next({ heard }: Page): Promise<string> {
  await until(() => heard.length > 0);
  const [first, ...more] = heard.splice(0);
  // A second notice here would mean that the burst was told in pieces.
  assert.deepEqual(more, []);
  return `${first?.revision} ${first?.path}`;
}

test("a live page has an address of its own for each editor page, which goes with it", async () => {
  await using stages = await start();
  const { host, workFolders, folders } = stages;
  await stages.put("edit/my page.html");
  await stages.put("edit/folder.html/x");
  // The path comes back without its outer spaces, and the query's own live-host flag of 0 gives
  // way to 1.
  const first = await host.resolveUrl(
    1,
    PROJECT,
    " edit/my page.html ",
    "?a=1&__tavren_live_host=0",
  );
  assert.equal(
    first?.url,
    `tavren-work://${first?.rootToken}/edit/my%20page.html?a=1&__tavren_live_host=1`,
  );
  const second = await host.resolveUrl(2, PROJECT, "edit/my page.html");
  assert.notEqual(second?.rootToken, first?.rootToken);
  // Asking again gives the same token, as owner, project and workspace make up the same key.
  assert.deepEqual(await host.resolveUrl(2, PROJECT, "edit/my page.html"), second);
  host.release(1);
  assert.equal(workFolders.root(first?.rootToken ?? ""), null);
  assert.equal(workFolders.root(second?.rootToken ?? ""), folders.workspace);

  const drawn = await host.resolveCaptureTarget("key", PROJECT, "edit/my page.html", "a=1");
  assert.equal(drawn.url, `tavren-work://${drawn.rootToken}/edit/my%20page.html?a=1`);
  // The second is a folder despite its name, as put made a file inside it.
  for (const entry of ["edit/none.html", "edit/folder.html"]) {
    assert.equal(await host.resolveUrl(1, PROJECT, entry), null);
  }
  assert.equal(await host.resolveUrl(1, "other", "edit/my page.html"), null);
  await assert.rejects(host.resolveCaptureTarget("key", PROJECT, "edit/none.html"), {
    message: "code stage entry not found: edit/none.html",
  });
  await assert.rejects(host.resolveUrl(1, PROJECT, "../a.html"), {
    message: "invalid code stage entry path",
  });
  await writeFile(join(dirname(folders.workspace), "out.html"), "");
  // The link's target counts from edit: two steps up is the folder around the workspace.
  await symlink("../../out.html", join(folders.workspace, "edit", "out.html"));
  await assert.rejects(host.resolveUrl(1, PROJECT, "edit/out.html"), {
    message: "code stage entry escapes project workspace",
  });
});

test("a film keeps the pages that were made before its creator signed in", async () => {
  await using stages = await start();
  const { host, workFolders, folders } = stages;
  await stages.put("../before/edit/old.html");
  await stages.put("../before/edit/both.html");
  await stages.put("edit/both.html");
  const rootOf = async (entry: string) => (await host.resolveUrl(1, PROJECT, entry))?.rootToken;
  const tokens = [await rootOf("edit/old.html"), await rootOf("edit/both.html")];
  const roots = tokens.map((token = "") => workFolders.root(token)); // while both play
  // One entry is in both folders, and the first folder in the list wins; the other entry is found
  // in the second.
  assert.deepEqual(roots, [folders.signedOut, folders.workspace]);
  const drawn = await host.resolveCaptureTarget("key", PROJECT, "edit/old.html");
  assert.equal(drawn.workspace, folders.signedOut);
});

test("a burst of changes is told once, by its page, and none that doesn't count", async () => {
  await using stages = await start();
  const page = stages.page();
  await stages.put("edit/page.html");
  await stages.put("edit/takes/00011.png");
  assert.equal(await stages.host.watch(1, PROJECT, page), true);
  for (const path of ["a.css", "deep/page.html", "b.css"]) await stages.put(`edit/${path}`);
  // The page is told though b.css changed after it: an HTML file isn't displaced by other kinds.
  assert.equal(await next(page), "1 edit/deep/page.html");
  for (const path of ["a.css", "b.css"]) await stages.put(`edit/${path}`);
  // With no page among them, the last file is named. The count has gone up by one for the burst,
  // not for each file.
  assert.equal(await next(page), "2 edit/b.css");
  await mkdir(join(stages.folders.workspace, "edit", "frames"));
  for (const path of [
    "frames/1.png",
    ".hidden/a.css",
    "a.css.tmp",
    "a.css~",
    "frames/b.html",
    "takes/00012.png",
  ]) {
    await stages.put(`edit/${path}`);
  }
  await wait(QUIET_MS);
  assert.deepEqual(page.heard, []);
});

test("folders may come later, go, and come again", async () => {
  await using stages = await start();
  const { folders, put } = stages;
  const page = stages.page();
  const edit = join(folders.workspace, "edit");
  // The workspace doesn't exist yet, and the watch is still accepted.
  assert.equal(await stages.host.watch(1, PROJECT, page), true);
  await mkdir(folders.workspace);
  // Both files come in at once by the rename, but the one last changed a minute ago isn't the one
  // that is told.
  await put("pages/old.html", 60);
  await put("pages/new.html");
  await rename(join(folders.workspace, "pages"), edit);
  assert.equal(await next(page), "1 edit/new.html");

  const changes: [what: string, make: () => Promise<unknown>][] = [
    ["the folder", () => rm(edit, { recursive: true })],
    ["the workspace", () => rm(folders.workspace, { recursive: true })],
    [
      "another in its place",
      async () => {
        await rm(edit, { recursive: true });
        await put("edit/other.html");
      },
    ],
  ];
  for (const [what, make] of changes) {
    await make();
    await wait(QUIET_MS);
    // The removal may have been told or not; either way it must not count as news of what follows.
    page.heard.splice(0);
    await put("edit/page.html");
    await until(() => page.heard.length > 0);
    await wait(QUIET_MS);
    page.heard.splice(0);
    // Here the exact path has to arrive, which shows that the folder now in place is the one being
    // watched.
    await put("edit/again.html");
    await until(() => page.heard.some(({ path }) => path === "edit/again.html")).catch(() =>
      assert.fail(what),
    );
  }
});

test("a page hears of changes until it has taken back each request", async () => {
  await using stages = await start();
  const { host } = stages;
  const [first, second, gone] = [stages.page(), stages.page(), stages.page()];
  await stages.put("edit/page.html");
  assert.equal(await host.watch(1, "other", first), false);
  const asked = host.watch(1, PROJECT, first);
  // Called while the request still waits, so it cancels the claim instead of an owner.
  host.unwatch(1, PROJECT);
  assert.equal(await asked, false);

  for (const [owner, page] of [
    [1, first],
    [1, first],
    [2, second],
    [3, gone],
  ] as const) {
    assert.equal(await host.watch(owner, PROJECT, page), true);
  }
  // Page 1 asked twice, so with one request taken back it still hears.
  host.unwatch(1, PROJECT);
  host.release(2);
  gone.isDestroyed = true;
  await stages.put("edit/page.html");
  assert.equal(await next(first), "1 edit/page.html");
  // Another account has another workspace: the same pages are told, and the count goes on.
  stages.folders.workspace += "-2";
  await stages.put("edit/page.html");
  // It is this request that makes the host look up the workspaces again and move its watch.
  await host.watch(4, PROJECT, gone);
  await stages.put("edit/page.html");
  assert.equal(await next(first), "2 edit/page.html");
  // The last page has left, so the watch ends, and the count begins at 1 again when one returns.
  host.unwatch(1, PROJECT);
  await stages.put("edit/page.html");
  await wait(QUIET_MS);
  assert.deepEqual([first.heard, second.heard, gone.heard], [[], [], []]);
  assert.equal(await host.watch(1, PROJECT, first), true);
  await stages.put("edit/page.html");
  assert.equal(await next(first), "1 edit/page.html");
});
