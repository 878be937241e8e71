/*
 * Asks the work scheme's handler directly, without a browser, for files of a real folder on disk.
 * Every test gets its own folder, token and handler from workFolder, writes files with put and
 * reads answers with ask. The tests cover tokens, paths and links, ranges, skills and the live
 * bridge. Where a file could come from two sources, the texts differ, so the answer tells which
 * one was used.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { WorkFolders } from "./work-folders.ts";
import { createWorkProtocolHandler } from "./work-scheme.ts";

async function workFolder() {
  const temp = await mkdtempDisposable(join(tmpdir(), "work-"));
  const root = join(temp.path, "root");
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  const folders = new WorkFolders();
  const skills: Record<string, string> = { "code-stage/scripts/a.js": "stored" };
  // The store knows a single script. Every file without a known text type is called video/mp4
  // here.
  const handler = createWorkProtocolHandler(folders, {
    mimeFor: () => "video/mp4",
    skillFile: async (path) => (skills[path] ? Buffer.from(skills[path]) : null),
  });
  const token = folders.open("key", root);
  const ask = async (path: string, { method = "GET", range = "", at = token } = {}) => {
    const headers = new Headers(range ? { range } : {});
    const { signal } = new AbortController();
    const url = `tavren-work://${at}${path}`;
    const answer = await handler({ method, url, headers, body: null, signal });
    return { answer, status: answer.status, text: await answer.text() };
  };
  // The dispose method lets a test write "await using" and have the folder removed even when an
  // assertion fails.
  return { temp, root, put, folders, token, ask, [Symbol.asyncDispose]: () => temp.remove() };
}

test("a folder is reached while it is open, and only by its token", async () => {
  await using work = await workFolder();
  const { folders, root, token, ask } = work;
  await work.put("a b.txt", "here");
  assert.equal(folders.open("key", root), token);
  const second = folders.open("second", root);
  assert.notEqual(second, token);
  assert.equal((await ask("/a%20b.txt")).text, "here");
  // Roots are compared as strings, so the added slash counts as another folder: the key gets a new
  // token and its old one stops working at once. The second key on the same folder isn't touched.
  assert.notEqual(folders.open("key", `${root}/`), token);
  assert.equal((await ask("/a%20b.txt")).status, 404);
  assert.equal((await ask("/a%20b.txt", { at: second })).text, "here");
  folders.close("second");
  assert.equal((await ask("/a%20b.txt", { at: second })).status, 404);
});

test("no path leads out of the folder, but for linked footage", async () => {
  await using work = await workFolder();
  const { ask, root } = work;
  // The name is stored with its letters taken apart but asked for below in composed form, so the
  // handler has to find the disk's spelling.
  await work.put("media/가을.png".normalize("NFD"), "named by a Mac");
  const film = join(work.temp.path, "film.mp4");
  await writeFile(film, "film");
  // Also creates media/deep, which the links below need.
  await work.put("media/deep/x", "x");
  await symlink(film, join(root, "film.mp4"));
  await symlink(film, join(root, "media", "film.mp4"));
  await symlink(film, join(root, "media", "deep", "film.mp4"));
  // A link to a whole folder, unlike one to a single file, opens nothing, even inside media.
  await symlink(work.temp.path, join(root, "media", "all"));
  // A path may repeat the folder's own full path, which is cut off first. "/..%2ffilm.mp4" becomes
  // "/../film.mp4" once decoded and so leaves the folder, although the film is there. Folders,
  // broken escapes such as %zz and a null character get the same 404 as a missing file.
  const statuses: [path: string, status: number][] = [
    ["/media/film.mp4", 200],
    ["/media/deep/film.mp4", 200],
    [`${root}/media/deep/x`, 200],
    [encodeURI("/media/가을.png"), 200],
    ["/film.mp4", 404],
    ["/media/all/film.mp4", 404],
    ["/media/all", 404],
    ["/..%2ffilm.mp4", 404],
    ["/media/%2e%2e/%2e%2e/film.mp4", 404],
    ["/media/deep", 404],
    ["/%zz", 404],
    ["/%00", 404],
  ];
  for (const [path, status] of statuses) assert.equal((await ask(path)).status, status, path);
  assert.equal((await ask("/media/film.mp4", { method: "POST" })).status, 405);
});

test("files come whole or in part, and the same is said of them without their bytes", async () => {
  await using work = await workFolder();
  await work.put("a.bin", "0123456789");
  // Of several ranges only the first is answered: bytes 2 to 4, both included, are "234".
  const part = await work.ask("/a.bin", { range: "bytes=2-4,7-" });
  assert.deepEqual([part.status, part.text], [206, "234"]);
  assert.equal(part.answer.headers.get("content-range"), "bytes 2-4/10");
  const head = await work.ask("/a.bin", { method: "HEAD" });
  assert.deepEqual([head.status, head.text], [200, ""]);
  assert.equal(head.answer.headers.get("content-length"), "10");
  // The last byte of ten is number 9, so a range that starts at 10 has nothing to give.
  assert.equal((await work.ask("/a.bin", { range: "bytes=10-" })).status, 416);
});

test("skills come from where they are kept, however a page names them", async () => {
  await using work = await workFolder();
  await work.put(".tavren/skills/code-stage/scripts/a.js", "on disk");
  await work.put(".claude/skills/mine/b.js", "mine");
  // All three lead to code-stage/scripts/a.js in the store, which wins over the copy on disk.
  for (const path of [
    "/.claude/skills/code-stage/scripts/a.js",
    "/skills/code-stage/scripts/a.js",
    "/edit/code-stage/scripts/a.js",
  ]) {
    const { text, answer } = await work.ask(path);
    assert.equal(text, "stored", path);
    assert.match(String(answer.headers.get("content-type")), /^text\/javascript/);
  }
  // The store has no such file, so the one in the folder is served.
  assert.equal((await work.ask("/.claude/skills/mine/b.js")).text, "mine");
});

/**
 * Each page lacks more of the usual tags than the one before. The first shows that <header> isn't
 * taken for the head and that odd case and spaces in the closing tag are accepted. The second has
 * only a doctype and a closing body tag to go by, and its é takes two bytes, so a length counted
 * in characters would be wrong. The third has neither.
 */
const pages: [html: string, order: RegExp][] = [
  [
    "<!doctype html><html><header></header><head lang=x><p></HEAD ><body>",
    /<head lang=x><style.*<p><script.*<\/HEAD >/s,
  ],
  [
    "<!doctype html><header>é</header></body>",
    /^<!doctype html><style.*<header>é<\/header><script.*<\/script><\/body>$/s,
  ],
  ["<p>", /^<style.*<p><script.*<\/script>$/s],
];
test("a page that the editor plays gets its bridge, once", async () => {
  await using work = await workFolder();
  for (const [html, order] of pages) {
    await work.put("edit/page.HTM", html);
    assert.equal((await work.ask("/edit/page.HTM?__tavren_live_host=0")).text, html);
    // The range is ignored, since a page that gets the bridge is sent whole.
    const live = await work.ask("/edit/page.HTM?a=1&__tavren_live_host=1", { range: "bytes=0-1" });
    assert.match(live.text, order);
    assert.equal(Number(live.answer.headers.get("content-length")), Buffer.byteLength(live.text));
    // Puts the page with its bridge on disk, as if someone had saved it; asking again must not add
    // a second one.
    await work.put("edit/page.HTM", live.text);
    assert.equal((await work.ask("/edit/page.HTM?__tavren_live_host=1")).text, live.text);
  }
  await work.put("a.js", "1");
  assert.equal((await work.ask("/a.js?__tavren_live_host=1")).text, "1");
});
