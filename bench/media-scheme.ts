/*
 * Compares reading a large film through the media scheme with reading the same file from a small
 * HTTP server. One page fetches from both addresses, first the whole film and then the first piece
 * after a random position. A last read through the scheme alone is watched for the memory of this
 * process. The scheme's address comes first in `addresses`, and each pair of results keeps that
 * order.
 */
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { truncate, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { registerSchemes } from "../src/platform/addresses.ts";
import { defaultSession } from "../src/platform/browser/session.ts";
import { Window } from "../src/platform/browser/windows.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { installMediaProtocol } from "../src/shell/media-scheme.ts";
import { LocalMediaRegistry } from "../src/storage/media/media-registry.ts";
import { mediansMs } from "../tests/medians.ts";
import { home } from "../tests/own-home.ts";

const GIB = 1024 ** 3;
const FILM_BYTES = 2 * GIB;
const ORIGIN = "tavren-app://app";

/** A film of 2 GiB through the media scheme against a plain file server, both read by one page. */
export default async function mediaScheme(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  const path = join(home, "film.mp4");
  await writeFile(path, "");
  // Stretching an empty file gives it its full length without writing 2 GiB; what was never
  // written reads as zeros.
  await truncate(path, FILM_BYTES);

  registerSchemes([{ scheme: "tavren-media" }, { scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", () => {
    return new Response("<title>Film</title>", { headers: { "content-type": "text/html" } });
  });
  const registry = new LocalMediaRegistry(join(home, "local-media.json"));
  const { handle } = await registry.register(path);
  installMediaProtocol(registry, { isAllowedRequester: () => true, uiOrigin: ORIGIN });

  const plain = plainServer(path).listen(0, "127.0.0.1");
  await once(plain, "listening");
  const { port } = plain.address() as AddressInfo;
  const addresses = [`http://local.tavren-media.localhost/${handle}`, `http://127.0.0.1:${port}/`];
  try {
    const { page } = new Window({ width: 800, height: 600 });
    await page.loadURL(`${ORIGIN}/`);

    // A function put into a template becomes its source text, and the page runs that text. So
    // `readWhole` and `seekOnce` may use nothing from this module, only their argument and what a
    // page has.
    const jobs = (script: object) =>
      addresses.map((address) => () => page.run(`(${script})(${JSON.stringify(address)})`));
    const [whole = 0, wholePlain = 0] = await mediansMs(3, ...jobs(readWhole));
    const [seek = 0, seekPlain = 0] = await mediansMs(101, ...jobs(seekOnce));

    // The first sample is taken before the read begins, so the difference between highest and
    // lowest includes growth from the start.
    const memory = [process.memoryUsage.rss()];
    const watch = setInterval(() => memory.push(process.memoryUsage.rss()), 50);
    await jobs(readWhole)[0]?.();
    clearInterval(watch);
    const moreMemory = Math.max(...memory) - Math.min(...memory);

    // Bytes / 1000 / ms is the same as megabytes per second: a read of 1000 ms gives 2147 MB/s.
    const speed = (ms: number) => `${Math.round(FILM_BYTES / 1000 / ms)} MB/s`;
    return [
      `a film of 2 GiB: ${speed(whole)} against ${speed(wholePlain)}, ${(whole / wholePlain).toFixed(2)} times as long`,
      `first byte after a seek: ${seek.toFixed(1)} ms against ${seekPlain.toFixed(1)} ms, ${(seek / seekPlain).toFixed(2)} times as long`,
      `memory while the whole film is read: within ${Math.round(moreMemory / 1024 ** 2)} MiB`,
    ];
  } finally {
    await defaultSession.close();
    plain.close();
    plain.closeAllConnections();
  }
}

function plainServer(path: string) {
  return createServer(({ headers }, response) => {
    // A range of `bytes=500-` starts at 500, and the content length is then 2,147,483,648 − 500.
    // Without a range the film starts at 0.
    const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? "")?.[1] ?? 0);
    response.writeHead(headers.range ? 206 : 200, {
      "access-control-allow-origin": "*",
      "content-length": FILM_BYTES - start,
      "content-range": `bytes ${start}-${FILM_BYTES - 1}/${FILM_BYTES}`,
      "cache-control": "no-store",
    });
    // When a page aborts, `pipeline` also closes the file's stream; the empty callback takes the
    // error that this brings.
    pipeline(createReadStream(path, { start }), response, () => {}); // pages leave when they like
  });
}

async function readWhole(address: string) {
  const { body } = await fetch(address, { cache: "no-store" });
  if (!body) return;
  // Each piece is dropped as soon as it is read, so the page never holds the film.
  for await (const _piece of body);
}

async function seekOnce(address: string) {
  const stop = new AbortController();
  // 2 ** 31 is exactly the film's length, so the highest start is its last byte and the range can
  // be met.
  const start = Math.floor(Math.random() * 2 ** 31);
  const headers = { range: `bytes=${start}-` };
  const { body } = await fetch(address, { headers, cache: "no-store", signal: stop.signal });
  await body?.getReader().read();
  // Without this the rest of the film would go on streaming into the next measurement.
  stop.abort();
}
