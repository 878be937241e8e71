import assert from "node:assert/strict";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { defaultSession } from "../platform/browser/session.ts";
import { setLogLevels } from "../platform/log.ts";
import { installMediaProtocol } from "./media-scheme.ts";

const UI = "tavren-app://app";
const HANDLE = "0123456789abcdef".repeat(2);
const GONE = "f".repeat(32);
const ADDRESS = `tavren-media://local/${HANDLE}`;

const cases: [
  what: string,
  url: string,
  init: RequestInit,
  status: number,
  origin: string | null,
][] = [
  ["asked by nobody known", ADDRESS, {}, 200, UI],
  ["asked by the editor", `${ADDRESS}?v=2`, { headers: { origin: UI } }, 200, UI],
  ["a part", ADDRESS, { headers: { range: "bytes=0-1" } }, 206, UI],
  ["a part that isn't there", ADDRESS, { headers: { range: "bytes=9-" } }, 416, UI],
  ["only its headers", ADDRESS, { method: "HEAD" }, 200, UI],
  ["a question before", ADDRESS, { method: "OPTIONS", headers: { origin: UI } }, 204, UI],
  ["another site", ADDRESS, { headers: { origin: "https://site.example" } }, 403, null],
  ["another site's link", ADDRESS, { headers: { referer: "tavren-app://site/a" } }, 403, null],
  ["a change", ADDRESS, { method: "PUT" }, 405, null],
  [
    "another spelling",
    ADDRESS.toUpperCase().replace("TAVREN-MEDIA", "tavren-media"),
    {},
    404,
    null,
  ],
  ["another host", ADDRESS.replace("local", "remote"), {}, 404, null],
  ["a file that is gone", ADDRESS.replace(HANDLE, GONE), {}, 404, null],
];
test("registered files, and only for the editor", async () => {
  setLogLevels({ console: "off" });
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-media-"));
  const path = join(temp.path, "film.mp4");
  await writeFile(path, "film");
  const files = new Map([
    [HANDLE, path],
    [GONE, join(temp.path, "gone.mp4")],
  ]);
  installMediaProtocol(
    {
      peek(handle) {
        const path = files.get(handle);
        return path ? { path, mime: "video/mp4", mtimeMs: 0 } : null;
      },
    },
    { isAllowedRequester: (origin) => origin === UI, uiOrigin: UI },
  );
  for (const [what, url, init, status, origin] of cases) {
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
