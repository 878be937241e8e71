/*
 * Runs the handler against a temporary model folder and checks status, body and CORS header for
 * each row of one table. The folder's manifest stands for shipped models, while a stub store knows
 * a single other revision, so the body tells which of the two answered.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setLogLevels } from "../platform/log.ts";
import { appFilesHandler } from "./app-files.ts";

/**
 * A row without a text leaves the body unread; the empty text of the HEAD row does check that no
 * bytes come.
 */
const cases: [method: string, path: string, status: number, text?: string][] = [
  ["GET", "/models/faces/net.onnx?v=r1", 200, "shipped"],
  ["HEAD", "/models/faces/net.onnx?v=r1", 200, ""],
  ["GET", "/models/faces/net.onnx?v=r2", 200, "stored"],
  ["GET", "/models/faces/net.onnx", 404],
  ["GET", "/models/faces/lost.json?v=r1", 404],
  ["GET", "/models/net.onnx?v=r1", 404],
  ["GET", "/models/faces%2Fnet.onnx?v=r1", 404],
  ["GET", "/models/faces/%6Eet.onnx?v=r1", 404],
  ["GET", "/models/a/b/c/d/e?v=r1", 404],
  ["GET", "/fonts/liberation/sans.ttf", 200, "font"],
  ["GET", "/", 404],
  ["OPTIONS", "/anything", 204],
  ["POST", "/models/faces/net.onnx?v=r1", 405],
];
test("pages of any origin get model files in the revision that they ask for", async () => {
  setLogLevels({ console: "off" });
  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-models-"));
  // Must be set before `appFilesHandler` is called, which looks up the folder and loads the
  // manifest at once.
  process.env.TAVREN_MODELS = temp.path;
  // `lost.json` is listed but never written, so its 404 comes from the disk check. The last two
  // entries must not keep `net.onnx` from being served.
  const files = { "faces/net.onnx": "r1", "faces/lost.json": "r1", "../outside": "r1", odd: 3 };
  await writeFile(join(temp.path, "manifest.json"), JSON.stringify({ files }));
  await mkdir(join(temp.path, "faces"));
  await writeFile(join(temp.path, "faces", "net.onnx"), "shipped");
  const stored = join(temp.path, "stored.onnx");
  await writeFile(stored, "stored");

  const handler = appFilesHandler({
    store: { file: (_path, revision) => (revision === "r2" ? stored : null) },
    fonts: {
      respond: async () =>
        new Response("font", { headers: { "access-control-allow-origin": "*" } }),
    },
  });
  for (const [method, path, status, text] of cases) {
    const url = `tavren-app://site${path}`;
    const signal = AbortSignal.timeout(10_000);
    const answer = await handler({ method, url, headers: new Headers(), body: null, signal });
    assert.equal(answer.status, status, `${method} ${path}`);
    assert.equal(answer.headers.get("access-control-allow-origin"), "*");
    if (text !== undefined) assert.equal(await answer.text(), text, `${method} ${path}`);
  }
});
