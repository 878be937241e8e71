/*
 * Runs a real server on a socket in a temporary folder and asks it over HTTP as a browser would
 * that has a proxy: the whole translated address stands in the request line. Each test gets its
 * own server and client from one setup function, gives the server handlers or guarded hosts, and
 * checks the answer as it came over the connection. The client keeps a single connection, so an
 * answer has to be read or dropped before the next request can go out. Where a fault would show as
 * endless waiting, the test has a time limit.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { Agent, type IncomingMessage, type OutgoingHttpHeaders, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { registerSchemes, toBrowserText } from "./addresses.ts";
import { setLogLevels } from "./log.ts";
import { type SchemeRequest, SchemeServer } from "./schemes.ts";

// Some handlers here fail on purpose, and the server logs that as an error.
setLogLevels({ console: "off" });
// No test gives own-media a handler: it stands for a known scheme that nobody serves, and for
// addresses inside pages and policies.
registerSchemes([{ scheme: "own-media" }, { scheme: "own-app" }]);

/** A fault in these shows as an answer that never comes. */
const soon = { timeout: 20_000 };

/** A server, and a client that asks as the browser does through the proxy. */
async function start() {
  // If a later step throws, such as listening, what was set up before it is undone here. After the
  // move this stack is empty, and the caller's "await using" undoes the steps in reverse: the
  // agent, the server, then the folder.
  await using steps = new AsyncDisposableStack();
  const folder = steps.use(await mkdtempDisposable(join(tmpdir(), "schemes-")));
  const socketPath = join(folder.path, "socket");
  const server = steps.use(new SchemeServer({ socket: socketPath }));
  await server.listen();
  // With one connection for all requests of a test, an answer or an upload that is left hanging
  // stops the next request, so such a fault can't hide behind a second connection.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  steps.defer(() => agent.destroy());
  const ending = steps.move();

  async function ask(
    url: string,
    { method = "GET", headers = {}, body = "" }: Asking = {},
  ): Promise<IncomingMessage> {
    const path = toBrowserText(url);
    const { host } = new URL(path);
    const asked = request({ socketPath, path, method, headers: { host, ...headers }, agent });
    asked.end(body);
    // Resolves once the head of the answer is there, with the body still unread. An error of the
    // request before that makes it reject.
    const [answer] = await once(asked, "response");
    return answer;
  }
  return { server, socketPath, ask, [Symbol.asyncDispose]: () => ending.disposeAsync() };
}
type Asking = { method?: string; headers?: OutgoingHttpHeaders; body?: string | Uint8Array };

test("a handler sees own addresses and nothing of the way there", async () => {
  await using place = await start();
  const { server, ask } = place;
  const { cookie } = server.guard("own-app://ui");
  let seen: SchemeRequest | undefined;
  let body = "";
  server.handle("own-app", async (request) => {
    seen = request;
    // Reads the upload to its end before answering, so the large body has to pass through many
    // rounds of pausing and resuming.
    body = await new Response(request.body).text();
    return new Response(null, { status: 204 });
  });
  const answer = await ask("own-app://ui/a%2Fb?c=%20", {
    method: "PROPFIND",
    headers: {
      origin: "http://ui.own-app.localhost",
      referer: "http://ui.own-app.localhost/page",
      "sec-fetch-site": "same-origin",
      cookie: `a=1; ${cookie.name}=${cookie.value}; b=2`,
      "proxy-authorization": "Basic secret",
      "proxy-connection": "keep-alive",
    },
    body: "é".repeat(1_000_000),
  });
  assert.equal(answer.statusCode, 204);
  assert.equal(seen?.method, "PROPFIND");
  assert.equal(seen.url, "own-app://ui/a%2Fb?c=%20");
  // Compares the whole set, so a header too many fails as well: host, connection, the proxy's
  // headers and the guard's cookie must be gone, while the page's own cookies stay. The length is
  // 2000000 because "é" takes two bytes in UTF-8.
  assert.deepEqual(Object.fromEntries(seen.headers), {
    "content-length": "2000000",
    cookie: "a=1; b=2",
    origin: "own-app://ui",
    referer: "own-app://ui/page",
    "sec-fetch-site": "same-origin",
  });
  assert.equal(body, "é".repeat(1_000_000));
});

test("the browser gets its own addresses, and otherwise what the handler gave", async () => {
  await using place = await start();
  const { server, ask } = place;
  // Holds an own address, which translation makes longer, and an "é", so that bytes and characters
  // differ in number.
  const page = '<a href="own-media://local/é">clip</a>';
  const length = String(Buffer.byteLength(page));
  server.handle("own-app", ({ url }) => {
    // The path tells the handler what to answer: "/206-html" gives status 206 and type
    // "text/html".
    const [status = "", type = ""] = new URL(url).pathname.slice(1).split("-");
    const headers = {
      "content-type": `text/${type}`,
      "content-length": length,
      location: "own-app://ui/next",
      "access-control-allow-origin": "own-app://ui",
    };
    return new Response(page, { status: Number(status), headers });
  });
  // Path, the status that the browser sees, and whether the body arrives as written. Only HTML,
  // CSS and JavaScript are translated, and not in a partial answer.
  const asWritten: [string, number, boolean][] = [
    ["200-html;charset=utf-8", 200, false],
    ["200-css", 200, false],
    ["200-javascript", 200, false],
    ["200-plain", 200, true],
    ["206-html", 206, true], // a part's length must stay what its range says
    ["416-plain", 416, true],
    ["426-plain", 426, true],
    ["499-plain", 499, true],
    ["407-plain", 502, true], // the browser would take it for the proxy's
  ];
  for (const [path, status, isAsWritten] of asWritten) {
    const answer = await ask(`own-app://ui/${path}`);
    assert.equal(answer.statusCode, status, path);
    assert.equal(await text(answer), isAsWritten ? page : toBrowserText(page), path);
    // The handler's length counts the page before translation, so it may only be passed on with an
    // untouched body.
    assert.equal(answer.headers["content-length"], isAsWritten ? length : undefined, path);
    // Addresses in headers are translated in every case, also where the body is left alone.
    assert.equal(answer.headers.location, "http://ui.own-app.localhost/next");
    assert.equal(answer.headers["access-control-allow-origin"], "http://ui.own-app.localhost");
  }
  // This way leads straight to the handler and not through the sending code, so the page keeps its
  // own addresses.
  const direct = await server.request("own-app://ui/200-html", { method: "POST", body: "x" });
  assert.equal(await direct.text(), page);
});

test("a place without a handler is not there, and a missing icon is no error", async () => {
  await using place = await start();
  const { server, ask } = place;
  // Answers 404 to everything, so the 204 for the icon can only come from the server itself. The
  // address with port 81 shows that a host counts together with its port.
  server.handle("own-app", () => new Response("not found", { status: 404 }));
  for (const [url, status] of [
    ["own-app://ui/favicon.ico", 204],
    ["own-app://ui/other.ico", 404],
    ["own-media://local/clip", 404],
    ["http://example.com/", 404],
    ["http://ui.own-app.localhost:81/", 404],
  ] as const) {
    const answer = await ask(url);
    assert.equal(answer.statusCode, status, url);
    // Drops the body, which frees the only connection for the next round.
    answer.resume();
  }
});

test("a guarded host serves its own pages only", async () => {
  await using place = await start();
  const { server, ask } = place;
  const { cookie } = server.guard("own-app://ui");
  // The wrong cookie comes first: one right value among several of the same name has to be enough.
  const key = { cookie: `${cookie.name}=other; ${cookie.name}=${cookie.value}` };
  // A host outside gets a secret of its own, so the cookie of one guarded host doesn't open the
  // other.
  const { cookie: other } = server.guard("http://localhost:5173");
  const otherKey = { cookie: `${other.name}=${other.value}` };
  const sameOrigin = { "sec-fetch-site": "same-origin" };
  const load = { "sec-fetch-mode": "navigate", "sec-fetch-dest": "document" };
  const frame = { ...load, "sec-fetch-dest": "iframe" };
  const upgrade = { connection: "upgrade", upgrade: "websocket" };
  const origin = "http://ui.own-app.localhost";
  server.handle("own-app", () => new Response("page"));
  // The upgrade is answered with a plain 200 in place of a 101, so the client sees an ordinary
  // response and one loop can check both kinds.
  server.reserve("/channel", {
    request: (_request, response) => response.end("channel"),
    upgrade: (_request, socket) => socket.end("HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nsocket"),
  });
  // Address, request, and the body or else the status that is expected. The cookie of 43
  // characters is as long as a real one, 32 bytes in base64url, so its content is compared and not
  // just its length. The host "files" isn't guarded: its pages need no cookie, and "/channel"
  // there is an ordinary path for the handler.
  const cases: [string, Asking, string][] = [
    ["own-app://ui/", {}, "403"],
    ["own-app://ui/", { headers: sameOrigin }, "403"],
    ["own-app://ui/", { headers: { cookie: `${cookie.name}=${"x".repeat(43)}` } }, "403"],
    ["own-app://ui/", { headers: frame }, "403"],
    ["own-app://ui/", { headers: load, method: "POST" }, "403"],
    ["own-app://ui/", { headers: load }, "page"],
    ["own-app://ui/", { headers: key }, "page"],
    ["own-app://files/", {}, "page"],
    ["own-app://ui/channel", { headers: load }, "403"],
    ["own-app://ui/channel", { headers: sameOrigin }, "403"],
    ["own-app://ui/channel", { headers: { ...key, "sec-fetch-site": "same-site" } }, "403"],
    ["own-app://ui/channel", { headers: { ...key, ...sameOrigin } }, "channel"],
    ["own-app://files/channel", { headers: { ...key, ...sameOrigin } }, "page"],
    ["own-app://ui/channel", { headers: { ...upgrade, origin } }, "403"],
    ["own-app://ui/channel", { headers: { ...upgrade, ...key } }, "403"],
    [
      "own-app://ui/channel",
      { headers: { ...upgrade, ...key, origin: "http://files.own-app.localhost" } },
      "403",
    ],
    ["own-app://files/channel", { headers: { ...upgrade, ...key, origin } }, "403"],
    ["own-app://ui/other", { headers: { ...upgrade, ...key, origin } }, "403"],
    ["own-app://ui/channel", { headers: { ...upgrade, ...key, origin } }, "socket"],
    ["http://localhost:5173/channel", { headers: { ...key, ...sameOrigin } }, "403"],
    ["http://localhost:5173/channel", { headers: { ...otherKey, ...sameOrigin } }, "channel"],
    ["http://localhost:5174/channel", { headers: { ...otherKey, ...sameOrigin } }, "404"],
    [
      "http://localhost:5173/channel",
      { headers: { ...upgrade, ...otherKey, origin: "http://localhost:5174" } },
      "403",
    ],
  ];
  for (const [url, asking, expected] of cases) {
    const answer = await ask(url, asking);
    // A refusal has an empty body, so its status stands in for the text.
    const said = (await text(answer)) || String(answer.statusCode);
    assert.equal(said, expected, JSON.stringify([url, asking]));
  }
});

/**
 * What the handler sends, and what the browser gets. An existing connect-src loses 'none' and
 * gains 'self'. Without one, the sources of default-src are copied into a new connect-src, as it
 * would no longer fall back on them. With neither, nothing is added. Policies parted by a comma
 * are treated one by one.
 */
const policies: [string, string][] = [
  ["default-src 'none'; img-src *", "default-src 'none'; img-src *; connect-src 'self'"],
  ["connect-src 'none'", "connect-src 'self'"],
  [
    "default-src *; connect-src own-media://local; img-src *",
    "default-src *; connect-src http://local.own-media.localhost 'self'; img-src *",
  ],
  ["img-src own-media://local", "img-src http://local.own-media.localhost"],
  ["default-src a:, script-src b:", "default-src a:; connect-src a: 'self', script-src b:"],
];
test("a guarded page may always speak to its own host", async () => {
  await using place = await start();
  const { server, ask } = place;
  const { cookie } = server.guard("own-app://ui");
  const headers = { cookie: `${cookie.name}=${cookie.value}` };
  for (const [policy, expected] of policies) {
    // Each round replaces the handler of the round before.
    server.handle("own-app", () => {
      return new Response("", { headers: { "content-security-policy": policy } });
    });
    const answer = await ask("own-app://ui/", { headers });
    answer.resume();
    assert.equal(answer.headers["content-security-policy"], expected);
  }
});

test("a stream waits for its reader, and ends with it", soon, async () => {
  await using place = await start();
  const { server, ask } = place;
  // One MiB, so the count of pulls is also the number of MiB that were read.
  const piece = new Uint8Array(1024 * 1024);
  let given = 0;
  const cancelled = Promise.withResolvers<void>();
  const aborted = Promise.withResolvers<void>();
  server.handle("own-app", ({ signal }) => {
    signal.addEventListener("abort", () => aborted.resolve());
    const body = new ReadableStream({
      pull(stream) {
        given++;
        stream.enqueue(piece);
      },
      cancel: () => cancelled.resolve(),
    });
    // As HTML the stream also passes through the translation, which mustn't read ahead either.
    return new Response(body, { headers: { "content-type": "text/html" } });
  });
  const answer = await ask("own-app://ui/");
  // Nobody reads the answer meanwhile. Buffers on the way may take some pieces, but a server that
  // ignored the full connection would go far beyond 20.
  await wait(200);
  assert.ok(given < 20, `${given} MiB were read ahead`);
  answer.destroy();
  // Both have to happen: the body is cancelled, and the handler's signal fires.
  await Promise.all([cancelled.promise, aborted.promise]);
});

test("an answer begins before its first piece is there", soon, async () => {
  await using place = await start();
  const { server, ask } = place;
  const late = Promise.withResolvers<void>();
  const body = new ReadableStream({
    async pull(stream) {
      await late.promise;
      stream.close();
    },
  });
  server.handle("own-app", () => new Response(body, { status: 201 }));
  // Returns only if the head is sent on its own: the body can't go on until late is resolved,
  // which happens further down.
  const answer = await ask("own-app://ui/", { method: "POST" });
  assert.equal(answer.statusCode, 201);
  late.resolve();
  assert.equal(await text(answer), "");
});

test("what breaks on the way is no short success", soon, async () => {
  await using place = await start();
  const { server, ask } = place;
  // Makes a new stream for each answer, since a stream can be read only once. The first piece is
  // queued at the start, and the error follows when more is asked for.
  const broken = () =>
    new ReadableStream({
      start: (stream) => stream.enqueue(Buffer.from("half")),
      pull: (stream) => stream.error(new Error("the disk is gone")),
    });
  const answers = [
    () => new Response(broken()),
    () => new Response("half", { headers: { "content-length": "8" } }),
  ];
  for (const answer of answers) {
    server.handle("own-app", answer);
    // The break may come before the head or within the body, so asking and reading are checked as
    // one promise.
    await assert.rejects(ask("own-app://ui/").then(text), { code: "ECONNRESET" });
  }
  server.handle("own-app", () => {
    throw new Error("a secret path");
  });
  const answer = await ask("own-app://ui/");
  // Nothing had been sent yet, so a proper 500 is still possible. Its body is empty, and the
  // handler's message stays out of it.
  assert.deepEqual([answer.statusCode, await text(answer)], [500, ""]);
});

test(
  "a handler that waits with half an upload hears that nobody sends the rest",
  soon,
  async () => {
    await using place = await start();
    const { server, socketPath } = place;
    const begun = Promise.withResolvers<void>();
    const aborted = Promise.withResolvers<void>();
    server.handle("own-app", async ({ body, signal }) => {
      signal.addEventListener("abort", () => aborted.resolve());
      // Takes one piece and no more, so the server stops reading from the connection and can't
      // learn from reading that the client has gone.
      await body?.getReader().read();
      begun.resolve();
      await aborted.promise;
      return new Response();
    });
    const host = "ui.own-app.localhost";
    // Uses no shared agent, as this connection is broken off on purpose. It names only the path,
    // so the server has to take the host from the header.
    const upload = request({ socketPath, method: "POST", headers: { host } });
    // Destroying the request raises an error on it, which would end the test if nobody listened.
    upload.on("error", () => {});
    upload.write(new Uint8Array(8 * 1024 * 1024));
    await begun.promise;
    upload.destroy();
    await aborted.promise;
  },
);

test("a body that the handler leaves unread doesn't hold up the next request", soon, async () => {
  await using place = await start();
  const { server, ask } = place;
  const body = new Uint8Array(8 * 1024 * 1024);
  server.handle("own-app", async ({ method, body }) => {
    if (method === "PUT") await body?.getReader().read();
    return new Response(method);
  });
  // POST leaves the upload untouched, PUT stops after one piece, and GET sends none. All share one
  // connection, so PUT and GET are answered only if the rest of the 8 MiB before them was drained.
  for (const method of ["POST", "PUT", "GET"]) {
    const answer = await ask("own-app://ui/", method === "GET" ? {} : { method, body });
    assert.equal(await text(answer), method);
  }
});
