/*
 * Runs whole downloads, with ffmpeg and ffprobe, against hosts that the tests publish themselves.
 * One generated film is served under several addresses, and its size, length and sound are what
 * the results are measured by. The tests share the downloader, the output folder and the published
 * hosts, and their order matters: the first one counts requests and files from zero, and later
 * ones use the film host that earlier ones have published.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { copyFile, mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { after, test } from "node:test";
import { mediaFolder } from "../../../tests/made-media.ts";
import { programsFor, until } from "../../../tests/processes.ts";
import { home, publish } from "../../../tests/public-web.ts";
import { offerYtDlp } from "../../../tests/yt-dlp-releases.ts";
import { registerSchemes } from "../../platform/addresses.ts";
import { closeNamedSessions } from "../../platform/browser/named-session.ts";
import { defaultSession } from "../../platform/browser/session.ts";
import { startVideoDownloader } from "./start-video-downloader.ts";

registerSchemes([{ scheme: "own" }]);
/**
 * Keeps count of what is asked of it, which the first test reads.
 */
const offered = offerYtDlp();
const media = await mediaFolder();
/**
 * The numbers return in the checks: 320 by 180 points, 6 seconds, and a tone so that hasAudio is
 * true.
 */
const film = await media.make(
  "film.mp4",
  ..."-f lavfi -i testsrc=s=320x180:r=10:d=6 -f lavfi -i sine=d=6".split(" "),
  ..."-c:v libx264 -pix_fmt yuv420p -c:a aac -movflags +faststart".split(" "),
);
const { size } = await stat(film);
const programs = { ffmpeg: () => "ffmpeg", ffprobe: () => "ffprobe" };
const { download } = startVideoDownloader(programs);
const outDir = media.path("out");

after(async () => {
  await media[Symbol.asyncDispose]();
  await closeNamedSessions();
  await defaultSession.close();
});

/** Sends the film, or the part of it that is asked for. */
function sendFilm({ headers }: IncomingMessage, response: ServerResponse) {
  // Without a range header the defaults give the whole film; "bytes=100-" leaves the end open,
  // which then is the last byte.
  const [, from = "0", to] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? "") ?? [];
  const [start, end] = [Number(from), to ? Number(to) : size - 1];
  // Both ends are included, as in createReadStream: "bytes=0-99" makes a length of 100.
  response.writeHead(headers.range ? 206 : 200, {
    "content-type": "video/mp4",
    "accept-ranges": "bytes",
    "content-length": end - start + 1,
    ...(headers.range && { "content-range": `bytes ${start}-${end}/${size}` }),
  });
  createReadStream(film, { start, end }).pipe(response);
}

/** In the way of a real site: whatever isn't its video is a page. */
function site(host: string, page = "<p>Nothing") {
  publish(host, (request, response) => {
    const { url = "", headers } = request;
    // A prefix is compared, so "/film-1.mp4" and "/film?a" give the same film as "/film.mp4".
    if (url.startsWith("/film")) return sendFilm(request, response);
    // Works only for a caller that names the page it comes from, so a film got from here shows
    // that the referer was passed on.
    if (url === "/needs-referer.mp4") {
      return headers.referer ? sendFilm(request, response) : response.writeHead(403).end();
    }
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`<!doctype html><title>${host}</title>${page}`);
  });
}

test("a link in a shared text becomes a film, whole or in part, and its program is fetched once", async () => {
  site("www.clips.example");
  const progress: number[] = [];
  const input = "看看 https://www.clips.example/film.mp4，好！";
  // The three start together, so they all need the program before it is there.
  const [whole, ...parts] = await Promise.all([
    download({ input, outDir, name: "Ref: ad", report: (done) => progress.push(done) }),
    download({ input, outDir, range: [1.5, 3.5], name: `a${"🌊".repeat(60)}` }),
    download({ input, outDir, range: [0.1 + 0.2 - 0.3, 2] }), // as agents reckon, not quite 0
  ]);
  const { path, ...told } = whole;
  // The stamp after the name keeps downloads of the same name apart.
  assert.match(path, /\/out\/Ref-ad-[a-z0-9]+\.mp4$/);
  // The duration is compared with itself here, because the encoded length isn't exactly 6; the
  // next check gives it a tolerance.
  assert.deepEqual(told, {
    source: "https://www.clips.example/film.mp4",
    title: "film",
    label: "Ref: ad",
    width: 320,
    height: 180,
    durationSec: told.durationSec,
    hasAudio: true,
    via: "yt-dlp",
  });
  assert.ok(Math.abs((told.durationSec ?? 0) - 6) < 0.1);
  // The label may have 100 UTF-16 units. "a" and 49 waves of two units make 99, and half of the
  // next wave would be a broken character, so it is left out whole.
  assert.equal(parts[0]?.label, `a${"🌊".repeat(49)}`);
  // Both parts last 2 seconds: 3.5 - 1.5, and 2 less a remainder of about 5e-17 that must not
  // reach ffmpeg in exponent form.
  for (const { durationSec = 0 } of parts) {
    assert.ok(Math.abs(durationSec - 2) < 0.3, String(durationSec));
  }
  // The closing report of 1 would come without any others, so a value in between is asked for too.
  assert.ok(progress.some((done) => done > 0 && done < 1) && progress.at(-1) === 1);
  assert.equal(offered.asked.length, 2); // the list of digests and the program
  // Counts folders as well, so the work folders must be gone.
  assert.equal((await readdir(outDir)).length, 3);
});

test("the creator's own settings of yt-dlp don't spoil a film", async () => {
  site("www.clips.example");
  const folder = join(home, "yt-dlp");
  await mkdir(folder);
  const proxy = "--proxy http://127.0.0.1:9";
  // Obeyed, these settings would leave only sound, or send the request to a proxy on this
  // computer.
  await writeFile(join(folder, "config"), `--extract-audio\n--download-archive seen\n${proxy}\n`);
  const found = await download({ input: "https://www.clips.example/film.mp4", outDir });
  // A width of 320 shows that the picture is still there.
  assert.deepEqual([found.via, found.width, found.hasAudio], ["yt-dlp", 320, true]);
});

test("a site that leads the program to this computer gives nothing", async () => {
  let visits = 0;
  const own = createServer(sendFilm).listen(0, "127.0.0.1");
  // Connections are counted rather than requests, so that a visitor who speaks another protocol
  // than HTTP is noticed too.
  own.on("connection", (visitor) => {
    visits++;
    visitor.destroy();
  });
  await once(own, "listening");
  const { port } = own.address() as AddressInfo;
  // The public address itself is in order; only its redirect points to this computer.
  publish("lure.example", (_request, response) => {
    response.writeHead(302, { location: `http://127.0.0.1:${port}/film.mp4` }).end();
  });
  await assert.rejects(download({ input: "https://lure.example/film.mp4", outDir }));
  for (const scheme of ["ftp", "rtsp", "rtmp"]) {
    const film = `<source src="${scheme}://127.0.0.1:${port}/film.mp4" type="video/mp4">`;
    site(`${scheme}.example`, `<video>${film}</video>`);
    await assert.rejects(download({ input: `https://${scheme}.example/`, outDir, range: [0, 1] }));
  }
  // The rejections above prove little, since the server drops every visitor and a download would
  // fail anyway. That nobody came is the real check.
  assert.equal(visits, 0);
  own.close();
});

test("of a page with several films the first one comes, under its own name", async () => {
  site("several.example", '<video src="/film-1.mp4"></video><video src="/film-2.mp4"></video>');
  const { title } = await download({ input: "https://several.example/", outDir });
  // The number in brackets shows that the title is that of the entry, not of the page.
  assert.equal(title, "several.example (1)");
});

test("a site's words can't name another file of this computer as its film", async () => {
  const own = media.path("own.mp4");
  await copyFile(film, own);
  // The entities decode to a line break and a tab, so the title contains a separate line that
  // names own.mp4.
  const title = `Sea&#10;tavren-meta:${own}&#9;Mine`;
  site(
    "words.example",
    `<meta property="og:title" content="${title}"><video src="/film.mp4"></video>`,
  );
  const found = await download({ input: "https://words.example/watch", outDir });
  assert.deepEqual([found.via, found.source], ["yt-dlp", "https://words.example/watch"]);
  // The white space after "Sea" shows that the site's title did arrive with its break, and so was
  // put to the test.
  assert.match(found.title ?? "", /^Sea\s/);
  // A chosen file is moved into the output folder, so own.mp4 would be missing here had it been
  // taken for the film.
  assert.equal((await stat(own)).size, size);
});

test("a list of this computer's files is no film", async () => {
  // A playlist whose one entry is a file on this computer. The host sends it as "video/mp4", so
  // its type gives nothing away.
  const list = `#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:6,\nfile://${film}\n#EXT-X-ENDLIST\n`;
  publish("lists.example", (_request, response) => {
    response.setHeader("content-type", "video/mp4");
    response.end(list);
  });
  const state = JSON.stringify({ p: { photoUrl: "https://lists.example/film.mp4" } });
  site("www.kuaishou.com", `<script>window.__APOLLO_STATE__ = ${state}</script>`);
  const input = "https://www.kuaishou.com/short-video/3xabcdefgh";
  // Without a range the file goes straight to the probe, which must not accept a playlist as a
  // container.
  await assert.rejects(
    download({ input, outDir }),
    /: the downloaded file is not a readable video$/,
  );
  // With a range ffmpeg opens the file before the probe does, so its own list of permitted formats
  // has to refuse it.
  await assert.rejects(download({ input, outDir, range: [0, 1] }), /: trim failed: /);
});

test("what can't be had is said, and nothing of it stays", async () => {
  // A folder of its own, since the last check wants it empty.
  const outDir = media.path("refused");
  site("www.clips.example");
  // With 1000 bytes as the limit, the small film stands in for one that is too large.
  const small = startVideoDownloader({ ...programs, maxBytes: 1000 });
  const input = "https://www.clips.example/film.mp4";
  const large = small.download({ input, outDir });
  await assert.rejects(large, /: the video is larger than 2 GB$/);
  // The stretch begins long after the film's 6 seconds are over.
  const past = download({ input, outDir, range: [60, 62] });
  await assert.rejects(past, /: the downloaded file is not a readable video$/);
  publish("gone.example", (_request, response) => response.writeHead(404).end());
  const gone = download({ input: "https://gone.example/film.mp4", outDir });
  await assert.rejects(gone, /video_unavailable: this video is unavailable, deleted/);

  // Promises the full size but sends 1000 bytes and never ends, so the download hangs until it is
  // stopped.
  publish("slow.example", (request, response) => {
    response.writeHead(200, { "content-type": "video/mp4", "content-length": size });
    if (request.method !== "HEAD") response.write(Buffer.alloc(1000));
  });
  const stop = new AbortController();
  const slow = download({ input: "https://slow.example/a.mp4", outDir, signal: stop.signal });
  const running = () => programsFor(outDir).some((command) => command.includes("slow.example"));
  // Stopping before the program runs would not show that a running one is ended.
  await until(running);
  stop.abort();
  await assert.rejects(slow, /cancelled: the download was stopped/);
  // The program must be gone by the time the promise rejects, not some time after.
  assert.equal(running(), false);
  // Covers each of the failures above: none may leave a file or a work folder.
  assert.deepEqual(await readdir(outDir), []);
});

/**
 * The tests below don't publish this host themselves, so they have to run after those that do.
 */
const video = "https://www.clips.example/needs-referer.mp4";
/**
 * The first link carries "?a=1" and its expected source doesn't, which checks that the canonical
 * address is used. In the second page the film's address is put together by a script after half a
 * second, so it can't be found in the markup: the page has to be run.
 */
const posts: [site: string, link: string, page: string, told: object][] = [
  [
    "www.kuaishou.com",
    "https://www.kuaishou.com/short-video/3xabcdefgh?a=1",
    `<script>window.__APOLLO_STATE__ = ${JSON.stringify({ p: { caption: "Sea", photoUrl: video } })}</script>`,
    { title: "Sea", source: "https://www.kuaishou.com/short-video/3xabcdefgh" },
  ],
  [
    "player.example",
    "https://player.example/watch",
    `<script>setTimeout(() => {
      const player = document.createElement("video");
      player.src = ["https://www.clips", "example/film?a"].join(".");
      document.body.append(player);
    }, 500)</script>`,
    { title: "player.example", source: "https://player.example/watch" },
  ],
];
for (const [host, input, page, told] of posts) {
  test(`a post on ${host} is read off its page`, async () => {
    site(host, page);
    const { via, ...found } = await download({ input, outDir });
    assert.equal(via, "public-page");
    // Compares only the fields named here; path, label and duration may be anything.
    assert.partialDeepStrictEqual(found, { width: 320, height: 180, hasAudio: true, ...told });
  });
}

test("a Douyin post is asked for as its own page does it", async () => {
  const detail = { aweme_detail: { desc: "Sea", video: { play_addr: { url_list: [video] } } } };
  // Only the exact detail address with the post's id gives data; any other gets a page without a
  // film.
  publish("www.douyin.com", ({ url = "" }, response) => {
    const isAsked = url === "/aweme/v1/web/aweme/detail/?aweme_id=7312345678901234567";
    response.setHeader("content-type", isAsked ? "application/json" : "text/html");
    response.end(isAsked ? JSON.stringify(detail) : "<p>Douyin");
  });
  publish("v.douyin.com", (_request, response) => {
    const location = "https://www.iesdouyin.com/share/video/7312345678901234567/?a=1";
    response.writeHead(302, { location }).end();
  });
  // The id is already in the address that the short link leads to, so this failing answer must not
  // matter.
  publish("www.iesdouyin.com", (_request, response) => response.writeHead(500).end());
  // The link has no scheme and is followed by Chinese words, as copied from an app.
  const { via, title, source } = await download({ input: "v.douyin.com/iAbC/ 好看", outDir });
  const address = "https://www.douyin.com/video/7312345678901234567";
  assert.deepEqual([via, title, source], ["douyin-page", "Sea", address]);
});
