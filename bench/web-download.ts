/*
 * Measures how fast the downloader saves a 1 GiB response, next to curl saving the same one. The
 * module plays two parts: the bench forks its own path, and the copy, which has a channel to its
 * parent, serves the bytes and sends back its port. Both ways of downloading write to one path on
 * a mounted disk and remove the file afterwards, while a timer samples the memory of this process.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { downloadStreamToFile } from "../src/kits/web/download-stream.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { run } from "../src/platform/run.ts";
import { mediansMs } from "../tests/medians.ts";
import { smallDisk } from "../tests/small-disk.ts";

const SELF = fileURLToPath(import.meta.url);
const MIB = 1024 ** 2;
const FILM_BYTES = 1024 * MIB;
const PIECE = Buffer.alloc(MIB, 7);
const ROUNDS = 5;

/** 1 GiB of a film into a file against `curl`, from one server in a process of its own. */
export default async function webDownload(): Promise<string[]> {
  // FILM_BYTES / 1024 is 1,048,576, so the size asked for is 2,097,152: twice the film when
  // counted in KiB.
  await using disk = await smallDisk((FILM_BYTES / 1024) * 2);
  if (!disk) throw new Error("no disk can be mounted here: this takes Linux and root");
  const file = join(disk.path, "film.mp4");
  const server = fork(SELF);
  const [port] = await once(server, "message");
  const url = `http://127.0.0.1:${port}/`;
  const needs = {
    fetch: (address: string, init: RequestInit) =>
      defaultSession.fetch(address, { ...init, credentials: "omit" }),
    check: async (address: string) => new URL(address),
    maxBytes: 2 * FILM_BYTES,
  };

  const before = process.memoryUsage.rss();
  let most = before;
  // Only this process is sampled, so the memory of the server and of curl stays out of the figure.
  // A peak shorter than 50 ms can fall between two samples.
  const looking = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 50);
  const download = async () => {
    await downloadStreamToFile(needs, url, file, { signal: undefined, report() {} });
    await rm(file);
  };
  const plainly = async () => {
    await run("curl", ["-s", "-o", file, url], AbortSignal.timeout(60_000));
    await rm(file);
  };
  try {
    const [ownMs = 0, curlMs = 0] = await mediansMs(ROUNDS, download, plainly);
    return [
      `1 GiB of a film: ${ownMs.toFixed(0)} ms, with curl: ${curlMs.toFixed(0)} ms`,
      `ratio: ${(ownMs / curlMs).toFixed(2)} (at most 1.4)`,
      `memory that it took: ${((most - before) / MIB).toFixed(0)} MiB`,
    ];
  } finally {
    clearInterval(looking);
    server.kill();
  }
}

if (process.send) {
  const server = createServer(async (_request, response) => {
    response.writeHead(200, { "content-type": "video/mp4", "content-length": FILM_BYTES });
    for (let sent = 0; sent < FILM_BYTES; sent += MIB) {
      // A false from write means that the buffer is full. Without waiting for "drain" the server
      // would queue the whole film in its own memory.
      if (!response.write(PIECE)) await once(response, "drain");
    }
    response.end();
  });
  server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
}
