/*
 * Requests registered files through the session's scheme handler and checks who gets them, and
 * what happens when a file changes between requests or during one. Each test has its own temporary
 * folder and registry from `opened`, flushed and removed when it ends. No page takes part, so the
 * tests set the headers that a browser would send.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, open, rename, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { defaultSession } from "../platform/browser/session.ts";
import { setLogLevels } from "../platform/log.ts";
import { LocalMediaRegistry } from "../storage/media/media-registry.ts";
import { installMediaProtocol } from "./media-scheme.ts";

const UI = "tavren-app://app";
const HOST = "tavren-media://local";
const MIB = 1024 ** 2;

const ask = (url: string, headers: Record<string, string> = {}) =>
  defaultSession.schemes.request(url, { headers });

async function opened() {
  setLogLevels({ console: "off" });
  const folder = await mkdtempDisposable(join(tmpdir(), "tavren-media-"));
  const registry = new LocalMediaRegistry(join(folder.path, "local-media.json"));
  installMediaProtocol(registry, { isAllowedRequester: (origin) => origin === UI, uiOrigin: UI });
  return {
    path: (name: string) => join(folder.path, name),
    registry,
    async [Symbol.asyncDispose]() {
      // The registry's file lies in the folder, so pending writes must finish before the folder
      // goes.
      await registry.flush();
      await folder[Symbol.asyncDispose]();
    },
  };
}

test("registered files, and only for the editor", async () => {
  await using media = await opened();
  const path = media.path("film.mp4");
  await writeFile(path, "film");
  // Sets the modification time to the epoch, which gives the `last-modified` date expected below.
  await utimes(path, 0, 0);
  await writeFile(media.path("gone.mp4"), "gone");
  const { handle } = await media.registry.register(path);
  const gone = await media.registry.register(media.path("gone.mp4"));
  // Removed after registering, so the handle is still known and the 404 comes from the missing
  // file.
  await rm(gone.path);
  const address = `${HOST}/${handle}`;
  // The last column is the allowed origin. Without one the answer must carry no such header, as in
  // refusals; a 416 still has it, because the range is judged after access was granted. `?v=2` is
  // no content signature and is ignored.
  const cases: [what: string, url: string, init: RequestInit, status: number, origin?: string][] = [
    ["asked by nobody known", address, {}, 200, UI],
    ["asked by the editor", `${address}?v=2`, { headers: { origin: UI } }, 200, UI],
    ["a part", address, { headers: { range: "bytes=0-1" } }, 206, UI],
    ["a part that isn't there", address, { headers: { range: "bytes=9-" } }, 416, UI],
    ["only its headers", address, { method: "HEAD" }, 200, UI],
    ["a question before", address, { method: "OPTIONS", headers: { origin: UI } }, 204, UI],
    ["another site", address, { headers: { origin: "https://site.example" } }, 403],
    ["another site's link", address, { headers: { referer: "tavren-app://site/a" } }, 403],
    ["a change", address, { method: "PUT" }, 405],
    ["another spelling", `${HOST}/${handle.toUpperCase()}`, {}, 404],
    ["another host", `tavren-media://remote/${handle}`, {}, 404],
    ["a file that is gone", `${HOST}/${gone.handle}`, {}, 404],
  ];
  for (const [what, url, init, status, origin = null] of cases) {
    const answer = await defaultSession.schemes.request(url, init);
    const allowed = answer.headers.get("access-control-allow-origin");
    assert.deepEqual([answer.status, allowed], [status, origin], what);
    if (status === 200) {
      assert.equal(answer.headers.get("content-type"), "video/mp4");
      assert.equal(answer.headers.get("last-modified"), "Thu, 01 Jan 1970 00:00:00 GMT");
      assert.equal(await answer.text(), init.method === "HEAD" ? "" : "film", what);
    }
  }
});

test("a player never gets half of a film and half of the one that took its place", async () => {
  await using media = await opened();
  const path = media.path("film.mp4");
  await writeFile(path, "the first cut");
  const { handle, contentSig: first } = await media.registry.register(path);
  // A request marked as a player's is redirected to the same address with the content signature as
  // its query.
  const playedFrom = async () => {
    const answer = await ask(`${HOST}/${handle}`, { "sec-fetch-dest": "video" });
    assert.equal(answer.status, 307);
    return String(answer.headers.get("location"));
  };
  const before = await playedFrom();
  assert.equal(before, `${HOST}/${handle}?${first}`);
  // Skipping 4 bytes drops "the ", which leaves "first cut" or "final cut".
  const rest = { range: "bytes=4-", "sec-fetch-dest": "video" };
  assert.equal(await (await ask(before, rest)).text(), "first cut");

  // Renaming keeps the old file's size and times, so it can come back later as the same content.
  // Both cuts are 13 bytes long, so size alone could not tell them apart.
  await rename(path, media.path("old.mp4"));
  await writeFile(path, "the final cut");
  assert.equal((await ask(before, rest)).status, 404);
  assert.equal(await (await ask(await playedFrom(), rest)).text(), "final cut");
  // The answer is made for the file as it is now, but its body is read only after the swap.
  // Another inode before the first piece breaks the stream off.
  const asked = await ask(await playedFrom(), rest);
  await writeFile(media.path("next.mp4"), "the final cut, really");
  await rename(media.path("next.mp4"), path); // just before it is opened
  await assert.rejects(asked.text(), /film\.mp4 was changed while a page read it/);
  // With the first file back in place, its old address names the current content again.
  await rename(media.path("old.mp4"), path);
  assert.equal(await (await ask(before, rest)).text(), "first cut");
});

test("a file that is written over while a page reads it breaks off", async () => {
  await using media = await opened();
  const path = media.path("film.mp4");
  // Large enough that much of the file is still unread when the first piece arrives.
  await writeFile(path, Buffer.alloc(8 * MIB, "a"));
  const { handle } = await media.registry.register(path);
  const { body } = await ask(`${HOST}/${handle}`);
  const pieces = (body as ReadableStream<Uint8Array>).getReader();
  assert.equal((await pieces.read()).value?.[0], 97);
  // `r+` writes into the same file, so the inode stays and the modification time changes. A file
  // replaced by renaming could be read to its end.
  await using film = await open(path, "r+");
  await film.write(Buffer.alloc(8 * MIB, "b"));
  const seen = new Set<number | undefined>();
  const readOn = async () => {
    for (let next = await pieces.read(); !next.done; next = await pieces.read()) {
      // Pieces read before the write may still arrive, so the set gathers each byte value that
      // comes through: 97 is "a", and 98, "b", must not appear.
      for (const byte of new Set(next.value)) seen.add(byte);
    }
  };
  await assert.rejects(readOn(), /film\.mp4 was changed while a page read it/);
  assert.ok(!seen.has(98));
});
