import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { asStudio, startSite } from "../../../tests/site/site.ts";
import { askAccountMedia, sendFile } from "./account-media.ts";

test("a file reaches the account whole, at an address that only takes what it was signed for", async () => {
  await using site = await startSite();
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-account-"));
  const film = join(temp.path, "film.mp4");
  const bytes = Buffer.alloc(3 * 2 ** 20 + 5, "film");
  await writeFile(film, bytes);
  const needs = { site: asStudio, origin: site.origin };
  const { signal } = new AbortController();
  const ask = (action: string, more: object) => askAccountMedia(needs, { action, ...more }, signal);

  const { answer } = await ask("put", { size: bytes.length, content_type: "video/mp4" });
  const { url, key, content_type, cache_control } = answer as Record<string, string>;
  const headers = { "content-type": String(content_type), "cache-control": String(cache_control) };
  assert.deepEqual(await sendFile(needs, String(url), film, {}, signal), {
    ok: false,
    status: 403,
  });
  const sent = await sendFile(needs, String(url), film, headers, signal);
  assert.deepEqual(sent, { ok: true, status: 204 });
  assert.ok(site.files.get(String(key))?.bytes.equals(bytes));

  site.routes["PUT /moved"] = () => Response.redirect(String(url), 307);
  await assert.rejects(sendFile(needs, `${site.origin}/moved`, film, headers, signal));
  const missing = await ask("get", { key: "other" });
  assert.deepEqual(missing, { ok: false, status: 404, answer: { error: "no such file" } });
});
