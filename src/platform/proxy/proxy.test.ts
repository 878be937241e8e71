/*
 * Checks a proxy from end to end over real sockets. Each test starts a proxy of its own with
 * start(), in front of a small server for the own hosts, and outside() plays a far server where
 * one is needed. Requests go in through ask() over HTTP/2 or through tunnel() with CONNECT. The
 * answers are then compared with two records, `asked` at the own server and `got` at the far one,
 * so a test can also show that nothing was passed on. Some tests empty these records with
 * splice(0) between steps, so the order of their steps matters.
 */
import assert from "node:assert/strict";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { createServer, type OutgoingHttpHeaders, request } from "node:http";
import { connect as connectRequests, constants } from "node:http2";
import { type AddressInfo, connect, createServer as createSocketServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { openProxy, type Proxy } from "./proxy.ts";

/**
 * It ends with the suffix that start() gives as `ownHosts`, which is all that makes it an own
 * host.
 */
const OWN = "ui.own-app.localhost";

/** A proxy in front of a server of own hosts that tells what it was asked. */
async function start() {
  // Whatever was opened is released in reverse order if a later step throws: the proxy, then the
  // server, then the folder.
  await using steps = new AsyncDisposableStack();
  const folder = steps.use(await mkdtempDisposable(join(tmpdir(), "proxy-")));
  const socketPath = join(folder.path, "socket");
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const names = Object.keys(request.headers).filter((name) => name.startsWith("proxy-"));
    // The names of `proxy-` headers are part of the record, so an exact match such as "POST /a?b"
    // also proves that no credentials reached this server.
    asked.push([request.method, request.url, ...names].join(" "));
    // A request for /held never gets an answer, which keeps its stream open until the caller
    // cancels it.
    if (request.url !== "/held") response.end("own");
  });
  // Upgrades aren't recorded in `asked`; only the text "own socket" shows that one arrived here.
  server.on("upgrade", (_request, connection) => connection.end("own socket"));
  server.listen(socketPath);
  await once(server, "listening");
  steps.defer(() => {
    server.close();
    // close() alone would leave requests such as those for /held open.
    server.closeAllConnections();
  });
  const proxy = steps.use(await openProxy({ ownHosts: [".own-app.localhost"], socketPath }));
  // Hands the resources over to the caller. Without the move, `steps` would close them all on
  // return.
  const ending = steps.move();
  return { proxy, asked, [Symbol.asyncDispose]: () => ending.disposeAsync() };
}

function authorization({ username, password }: Proxy) {
  return { "proxy-authorization": `Basic ${btoa(`${username}:${password}`)}` };
}

/**
 * Given `headers` replace the credentials instead of adding to them: {} asks without any, and a
 * test that needs both must spread authorization(proxy) itself.
 */
type Asking = { method?: string; headers?: OutgoingHttpHeaders; body?: string };

/** Asks as the browser does for a plain address. */
async function ask(
  proxy: Proxy,
  address: string,
  { method = "GET", headers = authorization(proxy), body }: Asking = {},
) {
  const { host, pathname, search } = new URL(address);
  // Each call has a session of its own, so no state of a connection passes from one to the next.
  // The certificate is self-signed and bears no names, so the usual check would refuse it.
  const session = connectRequests(`https://127.0.0.1:${proxy.ports.requests}`, {
    rejectUnauthorized: false,
  });
  session.on("error", () => {}); // the request hears of it too
  const names = { ":method": method, ":scheme": "http", ":authority": host };
  const stream = session.request({ ...names, ":path": pathname + search, ...headers });
  stream.end(body);
  try {
    const [answer] = await once(stream, "response");
    return { status: answer[":status"], headers: answer, body: await text(stream) };
  } finally {
    session.destroy();
  }
}

/** All that comes out of a tunnel, after the proxy's own answer. */
async function tunnel(proxy: Proxy, host: string, bytes = "", headers = authorization(proxy)) {
  // The bytes are sent right behind the CONNECT lines, without waiting for the 200, so the proxy
  // must keep what arrives early. The result begins with the proxy's own status line and is there
  // only when the connection ends; a far end that stays open would keep the test waiting.
  const socket = connect(proxy.ports.tunnels, "127.0.0.1");
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
  socket.write(`CONNECT ${host} HTTP/1.1\r\nHost: ${host}\r\n${lines.join("")}\r\n${bytes}`);
  return text(socket);
}

/** An outside server that answers every connection with the given bytes, and keeps what it got. */
async function outside(answer: string) {
  const got: string[] = [];
  const server = createSocketServer((socket) => {
    socket.on("error", () => {});
    // Only the first piece of each connection is kept. A connection that sends nothing leaves no
    // trace in `got` and gets no answer.
    socket.once("data", (piece) => {
      got.push(piece.toString());
      socket.end(answer);
    });
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return { got, host: `127.0.0.1:${port}`, [Symbol.dispose]: () => void server.close() };
}

test("a caller without the credentials gets nothing", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  using far = await outside("HTTP/1.1 200 OK\r\n\r\n");
  for (const headers of [{}, authorization({ ...proxy, password: "guess" })]) {
    for (const address of [`http://${OWN}/`, `http://${far.host}/`]) {
      const answer = await ask(proxy, address, { headers });
      // No `sec-fetch-dest` is sent, so the proxy takes the request for a document and answers
      // 407. For part of a page it would redirect with 307 instead.
      assert.deepEqual([answer.status, answer.body], [407, ""]);
      assert.match(answer.headers["proxy-authenticate"] ?? "", /^Basic realm=/);
    }
    for (const host of [`${OWN}:80`, far.host]) {
      assert.match(await tunnel(proxy, host, "", headers as never), /^HTTP\/1.1 407 /);
    }
  }
  assert.deepEqual([asked, far.got], [[], []]);
});

test("own hosts are answered by their server, on port 80 only", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  const posted = await ask(proxy, `http://${OWN}/a?b`, {
    method: "POST",
    body: "hi",
    headers: { ...authorization(proxy), "content-length": 2 },
  });
  assert.deepEqual([posted.status, posted.body], [200, "own"]);
  // splice(0) compares and empties at once, so the last check of this test starts from nothing.
  assert.deepEqual(asked.splice(0), ["POST /a?b"]);
  const upgrade = `GET / HTTP/1.1\r\nHost: ${OWN}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`;
  assert.equal(await tunnel(proxy, `${OWN}:80`, upgrade), "HTTP/1.1 200 OK\r\n\r\nown socket");

  // Cookies don't know ports: whoever listens there would be told those of the own pages.
  using far = await outside("HTTP/1.1 200 OK\r\n\r\n");
  // A port at which a server really listens, so that a request let through could show in
  // `far.got`.
  const port = far.host.split(":")[1];
  assert.equal((await ask(proxy, `http://${OWN}:${port}/`)).status, 404);
  assert.match(await tunnel(proxy, `${OWN}:${port}`), /^HTTP\/1.1 404 /);
  assert.deepEqual([asked, far.got], [[], []]);
});

test("the bridge of an outside host's pages leads home, on any port and in a tunnel", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  using far = await outside("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nfar");
  const upgrade = `Host: ${far.host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`;
  const ways = [
    async (path: string) => (await ask(proxy, `http://${far.host}${path}`)).body,
    (path: string) => tunnel(proxy, far.host, `GET ${path} HTTP/1.1\r\n${upgrade}`),
  ];
  // Before the bridge is added, the same path leads to the far server in both ways.
  for (const way of ways) assert.match(await way("/.application/a"), /far$/);
  assert.equal(far.got.splice(0).length, 2);

  // No wait is needed after this: the proxy's thread reads the notices that are pending before it
  // decides where a request leads. The name has no port, so the bridge holds for any.
  proxy.addBridge("127.0.0.1");
  for (const way of ways) {
    assert.match(await way("/.application/a"), /own( socket)?$/);
    assert.deepEqual(far.got, []);
    assert.match(await way("/a"), /far$/);
    assert.match(far.got.splice(0).join(), /^GET \/a /);
  }
  // Two requests went home, but the one in the tunnel was an upgrade, which isn't recorded.
  assert.deepEqual(asked, ["GET /.application/a"]);
  // What is encrypted in a tunnel has no lines to wait for.
  assert.match(await tunnel(proxy, far.host, "\x16\x03\x01"), /far$/);
});

test("a first document is shown without credentials, and again when it is reloaded", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  const address = proxy.admit(OWN, "<title>Studio</title>");
  for (const _time of ["first", "again"]) {
    const { status, headers, body } = await ask(proxy, address, { headers: {} });
    assert.deepEqual([status, headers["cache-control"]], [200, "no-store"]);
    assert.equal(body, "<title>Studio</title>");
  }
  // Only the exact address is admitted; with one more letter it is a request without credentials
  // like any other.
  assert.equal((await ask(proxy, `${address}x`, { headers: {} })).status, 407);
  assert.deepEqual(asked, []);
});

test("plain requests to the outside lose what is the proxy's", async () => {
  await using place = await start();
  const { proxy } = place;
  using far = await outside(
    "HTTP/1.1 201 Made\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\nX-Text: \xe9\r\nConnection: X-Hop\r\nX-Hop: 1\r\nProxy-Authenticate: Basic\r\nContent-Length: 2\r\n\r\nok",
  );
  // More than the 128 header pairs that Node's HTTP/2 server takes by default. They must arrive as
  // one line, joined by "; ".
  const cookies = Array.from({ length: 300 }, (_, at) => `c${at}=${at}`); // each is a header here
  const answer = await ask(proxy, `http://${far.host}/a?b`, {
    method: "POST",
    headers: { ...authorization(proxy), cookie: cookies, te: "trailers", "x-kept": "2" },
    body: "hi",
  });
  assert.deepEqual([answer.status, answer.body], [201, "ok"]);
  assert.deepEqual(answer.headers["set-cookie"], ["a=1", "b=2"]);
  assert.doesNotMatch(Object.keys(answer.headers).join(), /proxy-|x-hop|connection/);
  const [got = ""] = far.got;
  assert.match(got, /^POST \/a\?b HTTP\/1.1\r\n.*\r\n\r\n/s);
  for (const line of [`cookie: ${cookies.join("; ")}`, "x-kept: 2", `host: ${far.host}`]) {
    assert.ok(got.includes(`\r\n${line}\r\n`), got);
  }
  assert.doesNotMatch(got, /proxy-|\r\nte:/i);
});

test("other programs are led to the outside, and to nothing of the studio's own", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  using far = await outside("HTTP/1.1 201 Made\r\nContent-Length: 2\r\n\r\nok");
  const { username, password, port } = new URL(proxy.forPrograms);
  const get = async (address: string, headers: OutgoingHttpHeaders) => {
    // The path is the whole address, as a program writes it to a proxy. The host "x" is wrong on
    // purpose: the far server must see the host of the address.
    const how = { host: "127.0.0.1", port, path: address, headers: { host: "x", ...headers } };
    const [answer] = await once(request(how).end(), "response");
    return [answer.statusCode, await text(answer)];
  };
  const known = authorization({ ...proxy, username, password });
  assert.deepEqual(await get(`http://${far.host}/a?b`, known), [201, "ok"]);
  assert.match(far.got[0] ?? "", new RegExp(`^GET /a\\?b HTTP/1.1\r\nhost: ${far.host}\r\n`));
  assert.doesNotMatch(far.got[0] ?? "", /proxy-/);
  assert.deepEqual(await get(`http://${far.host}/`, {}), [407, ""]);
  assert.deepEqual(await get(`http://${OWN}/`, known), [404, ""]);
  // Of the three requests only the first got through, so the far server has one entry.
  assert.deepEqual([asked, far.got.length], [[], 1]);
});

test("a page that gives up request after request keeps its connection", async () => {
  await using place = await start();
  const { proxy } = place;
  const session = connectRequests(`https://127.0.0.1:${proxy.ports.requests}`, {
    rejectUnauthorized: false,
  });
  const asking = { ":authority": OWN, ":scheme": "http", ...authorization(proxy) };
  // 15 rounds of 100 make 1500 cancelled streams on one session, beyond the burst of 1000 that
  // Node accepts by default. The 101 open at once stay below the proxy's limit of 256.
  for (let round = 0; round < 15; round++) {
    const held = Array.from({ length: 100 }, () =>
      session.request({ ...asking, ":path": "/held" }),
    );
    // Its answer shows that the held requests, sent before it on the same connection, have reached
    // the proxy, so closing them cancels real work.
    await text(session.request(asking));
    for (const stream of held) stream.close(constants.NGHTTP2_CANCEL);
  }
  assert.equal(await text(session.request(asking)), "own");
  session.destroy();
});

test("an outside server that breaks the rules is a bad gateway, and harms no other", async () => {
  await using place = await start();
  const { proxy } = place;
  const answers = [
    "HTTP/1.1 407 Ask\r\nProxy-Authenticate: Basic\r\n\r\n", // as if it were the proxy
    "HTTP/1.1 000 None\r\n\r\n",
    "HTTP/1.1 700 None\r\n\r\n",
    "HTTP/1.1 200 OK\r\nX-Text: \x01\r\n\r\n",
    "HTTP/1.1 200 OK\r\n:path: /\r\n\r\n",
    "hello\r\n\r\n",
    "",
  ];
  for (const bytes of answers) {
    using far = await outside(bytes);
    const { status, headers } = await ask(proxy, `http://${far.host}/`);
    assert.equal(status, 502, JSON.stringify(bytes));
    assert.doesNotMatch(Object.keys(headers).join(), /proxy-/);
  }
  assert.equal((await ask(proxy, `http://${OWN}/`)).body, "own");
});

test("a host that can't be reached is named", async () => {
  await using place = await start();
  const { proxy } = place;
  const far = await outside("");
  // Closed at once, which leaves a port where nobody listens.
  far[Symbol.dispose]();
  const { status, body } = await ask(proxy, `http://${far.host}/`);
  assert.equal(status, 502);
  // ask() sends no `accept` header, so the reason is in the body. A request for text/html would
  // get an empty one.
  const answers = [body, await tunnel(proxy, far.host)];
  for (const answer of answers) assert.ok(answer.includes(`${far.host} can't be reached`), answer);
});

test("the outside stays reachable while the main thread is busy", async () => {
  await using place = await start();
  const { proxy } = place;
  // A server and its client, both in another thread, with the proxy between them.
  const script = `
    const { workerData: { port, headers, done } } = require("node:worker_threads");
    const server = require("node:http").createServer((_request, response) => response.end("far"));
    server.listen(0, "127.0.0.1", () => {
      const proxy = require("node:http2").connect("https://127.0.0.1:" + port, { rejectUnauthorized: false });
      const host = "127.0.0.1:" + server.address().port;
      proxy.request({ ":scheme": "http", ":authority": host, ...headers }).on("response", (answer) => {
        Atomics.store(done, 0, answer[":status"]);
        Atomics.notify(done, 0);
        process.exit();
      });
    });`;
  // Shared memory, because a message from the worker would need this thread's event loop, which is
  // blocked below.
  const done = new Int32Array(new SharedArrayBuffer(4));
  const workerData = { port: proxy.ports.requests, headers: authorization(proxy), done };
  const worker = new Worker(script, { eval: true, workerData });
  const ended = once(worker, "exit");
  // Blocks this thread until the worker notifies it, for 20 seconds at most. "ok" means that the
  // answer came during the block; after a timeout it would be "timed-out".
  assert.equal(Atomics.wait(done, 0, 0, 20_000), "ok");
  assert.equal(done[0], 200);
  await ended;
});

test("a proxy that ends is there again, at the same place and with all it knew", async () => {
  const threads: Worker[] = [];
  const note = (message: unknown) => threads.push((message as { worker: Worker }).worker);
  // Node announces each new Worker on this channel. Subscribing before start() makes the proxy's
  // thread the first entry.
  subscribe("worker_threads", note);
  await using place = await start();
  const { proxy } = place;
  using far = await outside("");
  proxy.addBridge("127.0.0.1");
  await threads[0]?.terminate();
  // A second entry means that a new thread was created, not that it listens yet.
  while (threads.length < 2) await wait(5);
  unsubscribe("worker_threads", note);
  for (;;) {
    // While nothing listens at the old ports, ask() fails and is repeated. The first answer of any
    // kind decides: "own" proves that the new thread knows the bridge, though addBridge() was
    // called only once.
    const answer = await ask(proxy, `http://${far.host}/.application/a`).catch(() => null);
    if (answer) return assert.equal(answer.body, "own");
  }
});
