/*
 * Tries `askAccountMedia` and `sendFile` against a site that each test starts for itself, with
 * real files in a temporary folder. A test first asks for a place, then sends the film there with
 * the type and cache headers from the answer. The first follows a file that arrives and several
 * requests that are refused; the second changes the film on its way and checks that nothing was
 * kept.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { asStudio, startSite } from "../../../tests/site/site.ts";
import { contentSigForFile } from "../../storage/media/content-signature.ts";
import { askAccountMedia, sendFile } from "./account-media.ts";

const MIB = 2 ** 20;

test("a file reaches the account whole, at an address that only takes what it was signed for", async () => {
  await using site = await startSite();
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-account-"));
  const film = join(temp.path, "film.mp4");
  // Three whole pieces of 1 MiB and five bytes more, so the last piece that `sendFile` reads is a
  // short one.
  const bytes = Buffer.alloc(3 * 2 ** 20 + 5, "film");
  await writeFile(film, bytes);
  const needs = { site: asStudio, origin: site.origin };
  const { signal } = new AbortController();
  const ask = (action: string, more: object) => askAccountMedia(needs, { action, ...more }, signal);

  const { answer } = await ask("put", { size: bytes.length, content_type: "video/mp4" });
  const { url, key, content_type, cache_control } = answer as Record<string, string>;
  const headers = { "content-type": String(content_type), "cache-control": String(cache_control) };
  // A refusal by the site comes back as a status; it doesn't throw.
  assert.deepEqual(await sendFile(needs, String(url), { path: film }, {}, signal), {
    ok: false,
    status: 403,
  });
  const sent = await sendFile(needs, String(url), { path: film }, headers, signal);
  assert.deepEqual(sent, { ok: true, status: 204 });
  assert.ok(site.files.get(String(key))?.bytes.equals(bytes));

  // A 307 asks for the same method and body again, at an address that would take them. It has to
  // fail because `sendFile` follows no redirects.
  site.routes["PUT /moved"] = () => Response.redirect(String(url), 307);
  await assert.rejects(sendFile(needs, `${site.origin}/moved`, { path: film }, headers, signal));
  const missing = await ask("get", { key: "other" });
  assert.deepEqual(missing, { ok: false, status: 404, answer: { error: "no such file" } });
});

test("a film that is written over while it is sent never reaches the account", async () => {
  await using site = await startSite();
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-account-"));
  const film = join(temp.path, "film.mp4");
  await writeFile(film, Buffer.alloc(64 * MIB, "first"));
  const needs = { site: asStudio, origin: site.origin };
  const { signal } = new AbortController();
  const place = { action: "put", size: 64 * MIB, content_type: "video/mp4" };
  const { answer } = await askAccountMedia(needs, place, signal);
  const { url, key, content_type, cache_control } = answer as Record<string, string>;
  const headers = { "content-type": String(content_type), "cache-control": String(cache_control) };
  // Taken while the first contents are still there: the second sending below depends on it.
  const sig = await contentSigForFile(film);

  const changed = { message: "film.mp4 changed while it was read: try again" };
  const other = Buffer.alloc(64 * MIB, "other");
  const send = (site: typeof asStudio) =>
    sendFile({ site }, String(url), { path: film, sig }, headers, signal);
  // The file is overwritten as soon as the request has begun, when `sendFile` has already matched
  // the signature. The length stays the same, so it is the new modification time, compared after
  // each piece is read, that gives the change away.
  const written = send((...asked) => {
    const sent = asStudio(...asked);
    writeFileSync(film, other);
    return sent;
  });
  await assert.rejects(written, changed);
  // Now the file lies still, with other contents. Its modification time no longer moves, so here
  // the old signature stops it, before any request is made.
  await assert.rejects(send(asStudio), changed);
  assert.equal(site.files.get(String(key)), undefined);
});
