/*
 * Checks which addresses count as fonts, and how the cache behaves over several runs and when
 * downloads fail. start() gives a temporary folder and a test site that answers for the font
 * libraries and for Google; each startRun() call makes a new cache on the same folder, which
 * stands for a restart of the application. The lists of requests and log lines show what the cache
 * did unseen.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { page } from "../../tests/site/routes.ts";
import { startSite } from "../../tests/site/site.ts";
import { FontCache, type FontRequest, fontRequest } from "./web-fonts.ts";

/**
 * A library path has two or three parts, none of them starting with a dot. %2F is decoded before
 * the parts are counted, so hidden steps upwards are found as well.
 */
const addresses: [path: string, request: FontRequest | null][] = [
  ["/fonts/a/b.woff2", { kind: "library", path: "a/b.woff2" }],
  ["/fonts/user/x/y%2Ewoff2", { kind: "library", path: "user/x/y.woff2" }],
  ["/fonts/a.woff2", null],
  ["/fonts/a/b/c/d.woff2", null],
  ["/fonts/a/.x.css", null],
  ["/fonts/a%2F..%2F..%2Fb", null],
  ["/gstatic/s/inter/v1/a.woff2", { kind: "gstatic", path: "s/inter/v1/a.woff2" }],
  ["/google-fonts/css2?family=A", { kind: "google", search: "?family=A" }],
  ["/google-fonts/css2?", null],
  ["/google-fonts/css?family=A", null],
];
for (const [path, request] of addresses) {
  test(`the font at ${path}`, () =>
    assert.deepEqual(fontRequest(`tavren-app://site${path}`), request));
}

async function start() {
  // If the site fails to start, the folder is removed again. On success move() takes both out of
  // this scope, so they live until the caller disposes of the result.
  await using steps = new AsyncDisposableStack();
  const temp = steps.use(await mkdtempDisposable(join(tmpdir(), "tavren-fonts-")));
  const site = steps.use(await startSite());
  const lines: string[] = [];
  const startRun = (silenceMs?: number) =>
    new FontCache({
      dir: temp.path,
      libraryUpstream: `${site.origin}/fonts/`,
      userUpstream: `${site.origin}/users`,
      fetch: (url, init) => fetch(url.replace(/^https:\/\/fonts\.\w+\.com/, site.origin), init),
      log: (line) => lines.push(line),
      ...(silenceMs && { silenceMs }),
    });
  const ending = steps.move();
  return {
    site,
    dir: temp.path,
    lines,
    startRun,
    [Symbol.asyncDispose]: () => ending.disposeAsync(),
  };
}

const SHEET: FontRequest = { kind: "google", search: "?family=Sans" };
const library = (path: string): FontRequest => ({ kind: "library", path });

test("a font is downloaded once and for all, a style sheet once in every run", async () => {
  await using place = await start();
  const { site, dir, startRun } = place;
  // splice empties the list, so each call gives only the requests since the last one.
  const paths = () => site.asked.splice(0).map((line) => line.replace(`GET ${site.origin}`, ""));
  const first = startRun();
  const font = library("liberation/sans.ttf");
  // Both want the same file at the same time, and one download has to serve them.
  const [one, other] = await Promise.all([first.respond(font, "GET"), first.respond(font, "HEAD")]);
  assert.equal(one.headers.get("content-type"), "font/ttf");
  assert.equal(one.headers.get("content-length"), String((await one.bytes()).length));
  assert.equal(other.body, null);
  const sheet = await (await first.respond(SHEET, "GET")).text();
  assert.match(sheet, /url\(tavren-app:\/\/site\/gstatic\/s\/liberation\/sans\.ttf\)/);
  await first.respond(SHEET, "GET");
  assert.deepEqual(paths(), ["/fonts/liberation/sans.ttf", "/css2?family=Sans"]);

  const second = startRun();
  site.routes["GET /css2"] = () => new Response("newer");
  // The kept sheet is answered at once while the newer one loads in the background, so the loop
  // below asks until the new text appears.
  assert.equal(await (await second.respond(SHEET, "GET")).text(), sheet);
  while ((await (await second.respond(SHEET, "GET")).text()) !== "newer");
  assert.equal((await second.respond(font, "GET")).status, 200);
  assert.deepEqual(paths(), ["/css2?family=Sans"]);
  assert.deepEqual((await readdir(dir)).sort(), ["google", "library"]);
});

test("a font that can't be had leaves nothing, and can be asked for again", async () => {
  await using place = await start();
  const { site, dir, lines, startRun } = place;
  const fonts = startRun(2000);
  const piece = new Uint8Array(1024 * 1024);
  const stream = (pieces: number, isEnding: boolean) =>
    new ReadableStream({
      pull(body) {
        if (pieces-- > 0) body.enqueue(piece);
        else if (isEnding) body.close();
        else return new Promise(() => {});
      },
    });
  // 65 pieces of 1 MiB are one more than the 64 MiB allowed. The silent font sends one piece and
  // then hangs, which the limit of 2,000 ms ends.
  site.routes["GET /users/user/a/huge.ttf"] = () => new Response(stream(65, true));
  site.routes["GET /users/user/a/silent.ttf"] = () => new Response(stream(1, false));
  site.routes["GET /users/user/a/hotel.ttf"] = () => page("Sign in to the hotel's network");
  const names = ["gone", "huge", "silent", "hotel"];
  for (const name of names) {
    const answer = await fonts.respond(library(`user/a/${name}.ttf`), "GET");
    assert.equal(answer.status, 502, name);
  }
  assert.equal(lines.length, names.length);
  // Not even empty folders may stay: they are made only after a whole download has arrived.
  assert.deepEqual(await readdir(dir), []);

  site.routes["GET /users/user/a/silent.ttf"] = () => new Response("font");
  const answer = await fonts.respond(library("user/a/silent.ttf"), "GET");
  assert.equal(await answer.text(), "font");
});
