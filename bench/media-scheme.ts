import { once } from "node:events";
import { createReadStream } from "node:fs";
import { truncate, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { registerSchemes } from "../src/platform/addresses.ts";
import { parseRange } from "../src/platform/file-answers.ts";
import { setLogLevels } from "../src/platform/log.ts";
import { defaultSession } from "../src/platform/session.ts";
import { Window } from "../src/platform/windows.ts";
import { installMediaProtocol } from "../src/shell/media-scheme.ts";
import { mediansMs } from "../test/medians.ts";
import { home } from "../test/own-home.ts";

const GIB = 1024 ** 3;
const FILM_BYTES = 2 * GIB;
const HANDLE = "0".repeat(32);
const ORIGIN = "tavren-app://app";

/** A film of 2 GiB through the media scheme against a plain file server, both read by one page. */
export default async function mediaScheme(): Promise<string[]> {
  setLogLevels({ console: "warn" });
  const path = join(home, "film.mp4");
  await writeFile(path, "");
  await truncate(path, FILM_BYTES);

  registerSchemes([{ scheme: "tavren-media" }, { scheme: "tavren-app" }]);
  defaultSession.schemes.handle("tavren-app", () => {
    return new Response("<title>Film</title>", { headers: { "content-type": "text/html" } });
  });
  const entry = { path, mime: "video/mp4", mtimeMs: Date.now() };
  installMediaProtocol({ peek: () => entry }, { isAllowedRequester: () => true, uiOrigin: ORIGIN });

  const plain = plainServer(path).listen(0, "127.0.0.1");
  await once(plain, "listening");
  const { port } = plain.address() as AddressInfo;
  const addresses = [`http://local.tavren-media.localhost/${HANDLE}`, `http://127.0.0.1:${port}/`];
  try {
    const { page } = new Window({ width: 800, height: 600 });
    await page.loadURL(`${ORIGIN}/`);

    const before = process.memoryUsage.rss();
    let mostMemory = before;
    const watch = setInterval(() => {
      mostMemory = Math.max(mostMemory, process.memoryUsage.rss());
    }, 50);
    await page.run(`(${readWhole})(${JSON.stringify(addresses[0])})`);
    clearInterval(watch);

    const jobs = (script: object) =>
      addresses.map((address) => () => page.run(`(${script})(${JSON.stringify(address)})`));
    const [whole = 0, wholePlain = 0] = await mediansMs(5, ...jobs(readWhole));
    const [seek = 0, seekPlain = 0] = await mediansMs(101, ...jobs(seekOnce));
    const speed = (ms: number) => `${Math.round(FILM_BYTES / 1000 / ms)} MB/s`;
    return [
      `a film of 2 GiB: ${speed(whole)} against ${speed(wholePlain)}, ${(whole / wholePlain).toFixed(2)} times as long`,
      `first byte after a seek: ${seek.toFixed(1)} ms against ${seekPlain.toFixed(1)} ms, ${(seek / seekPlain).toFixed(2)} times as long`,
      `memory meanwhile: ${Math.round((mostMemory - before) / 1024 ** 2)} MiB more`,
    ];
  } finally {
    await defaultSession.close();
    plain.close();
    plain.closeAllConnections();
  }
}

function plainServer(path: string) {
  return createServer((request, response) => {
    const range = parseRange(request.headers.range, FILM_BYTES);
    const { start, end } =
      range && range !== "unsatisfiable" ? range : { start: 0, end: FILM_BYTES - 1 };
    response.writeHead(range ? 206 : 200, {
      "access-control-allow-origin": "*",
      "access-control-allow-headers": "range",
      "content-length": end - start + 1,
      "content-range": `bytes ${start}-${end}/${FILM_BYTES}`,
      "cache-control": "no-store",
    });
    if (request.method === "OPTIONS") response.end();
    else
      createReadStream(path, { start, end })
        .on("error", () => {})
        .pipe(response);
  });
}

async function readWhole(address: string) {
  const { body } = await fetch(address, { cache: "no-store" });
  if (!body) return;
  for await (const _piece of body);
}

async function seekOnce(address: string) {
  const stop = new AbortController();
  const start = Math.floor(Math.random() * 2 ** 31);
  const headers = { range: `bytes=${start}-` };
  const { body } = await fetch(address, { headers, cache: "no-store", signal: stop.signal });
  await body?.getReader().read();
  stop.abort();
}
