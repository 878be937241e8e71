/*
 * Times the model store's download, check and removal of one large file against `curl` with
 * `sha256sum`. The module plays two parts: imported, it measures; forked with a file's path, it
 * serves that file and sends its port to the parent. Source and downloads lie on the same mounted
 * disk, which goes away when the function returns.
 */
import { execFileSync, fork } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { fileURLToPath } from "node:url";
import { ModelStore } from "../src/models/store/model-store.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import type { SessionRequest } from "../src/platform/browser/session-fetch.ts";
import { run } from "../src/platform/run.ts";
import { mediansMs } from "../tests/medians.ts";
import { smallDisk } from "../tests/small-disk.ts";

const SELF = fileURLToPath(import.meta.url);
const FILE_BYTES = 256 * 1024 * 1024;

/**
 * A model's download against `curl` and `sha256sum`, from one server in a process of its own, to a
 * disk in memory: only the download waits until a real disk has everything.
 */
export default async function modelDownload(): Promise<string[]> {
  // Room for four files of 256 MiB, counted in KiB: 4 × 262,144.
  await using temp = await smallDisk(4 * (FILE_BYTES / 1024));
  if (!temp) throw new Error("no disk can be mounted here: this takes Linux and root");
  const file = join(temp.path, "graph.onnx");
  const bytes = Buffer.alloc(FILE_BYTES);
  // Fills the file four bytes at a time with varied numbers that are the same in every run; at 4
  // the number is 2,027,808,452. Large products are rounded, but the remainder is still a whole
  // number below 2 ** 32, which `writeUInt32LE` requires.
  for (let at = 0; at < FILE_BYTES; at += 4) bytes.writeUInt32LE((at * 2654435761) % 2 ** 32, at);
  await writeFile(file, bytes);
  const digest = createHash("sha256").update(bytes).digest("hex");

  const server = fork(SELF, [file]);
  const [port] = await once(server, "message");
  const url = `http://127.0.0.1:${port}/`;
  const root = join(temp.path, "models");
  const copy = join(temp.path, "copy.onnx");
  const files = { "graph.onnx": [digest, FILE_BYTES] } as const;
  const ask = (address: string, init: SessionRequest) =>
    defaultSession.fetch(address, { ...init, credentials: "omit", pastOwnSchemes: true });

  const download = async () => {
    // A new store for each round, and the model is removed at the end; otherwise the next `ensure`
    // would find the file in place.
    const store = new ModelStore({
      root,
      shipped: null,
      pins: [{ id: "big", name: "Big", rev: "1", files, bundled: false }],
      addresses: () => [url],
      fetch: ask,
    });
    await store.ensure(["big"]);
    await store.remove("big");
  };
  const plainly = async () => {
    await run("curl", ["-s", "-o", copy, url], AbortSignal.timeout(60_000));
    // `sha256sum` prints the digest, then the path. The comparison also catches an error page,
    // since `curl` without `-f` ends well on one.
    const [found] = execFileSync("sha256sum", [copy], { encoding: "utf8" }).split(" ");
    if (found !== digest) throw new Error("curl brought something else");
    await rm(copy);
  };
  try {
    const [ours = 0, plain = 0] = await mediansMs(7, download, plainly);
    return [
      `256 MiB: ${ours.toFixed(0)} ms, curl and sha256sum ${plain.toFixed(0)} ms`,
      `ratio: ${(ours / plain).toFixed(2)} (at most 1.2)`,
    ];
  } finally {
    server.kill();
    await defaultSession.close();
  }
}

// True only in the forked process, where this module is the program itself.
if (process.argv[1] === SELF) {
  const [, , file = ""] = process.argv;
  const server = createServer((_request, response) => {
    response.setHeader("content-length", FILE_BYTES);
    pipeline(createReadStream(file, { highWaterMark: 1024 * 1024 }), response, () => {});
  });
  server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
}
