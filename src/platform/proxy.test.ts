/*
 * Runs a real proxy between raw TCP clients and small local servers, and checks both what the
 * client gets back and what each server was asked. A test opens the proxy with its own-host
 * server, sends hand-written bytes, and reads until the connection closes. The record of requests
 * is as important as the answers, since an empty one proves that a refused request never got
 * through. Those records are shared by all steps of a test, so some steps empty them with
 * `splice(0)` before the next.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { createServer } from "node:http";
import { type AddressInfo, connect, createServer as createSocketServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { Worker } from "node:worker_threads";
import { openProxy, type Proxy } from "./proxy.ts";

/**
 * Ends in `.own-app.localhost`, the ending handed to `openProxy` below; the two must agree, or
 * these requests would count as going outside.
 */
const OWN = "ui.own-app.localhost";

/** A proxy in front of a server of own hosts that tells what it was asked. */
async function start() {
  // Undoes the finished steps if a later one throws, for instance when the proxy fails to open.
  await using steps = new AsyncDisposableStack();
  const folder = steps.use(await mkdtempDisposable(join(tmpdir(), "proxy-")));
  const socket = join(folder.path, "socket");
  const asked: string[] = [];
  const server = createServer((request, response) => {
    // A header such as Proxy-Authorization that got through would be added to the record, as in
    // "GET / proxy-authorization", and break the exact comparisons in the tests.
    const names = Object.keys(request.headers).filter((name) => name.startsWith("proxy-"));
    asked.push([request.method, request.url, ...names].join(" "));
    response.end("own");
  });
  // Upgrades are answered here and leave no entry in `asked`, so tests can expect it to stay empty
  // after one.
  server.on("upgrade", (_request, connection) => connection.end("own socket"));
  server.listen(socket);
  await once(server, "listening");
  // Steps are undone in reverse: first the proxy, then this server, then the folder that holds its
  // socket. Closing the connections as well keeps an idle one from holding the server open.
  steps.defer(() => {
    server.close();
    server.closeAllConnections();
  });
  const proxy = steps.use(await openProxy({ ownHosts: [".own-app.localhost"], socket }));
  // Takes the steps out of `steps`, which would otherwise undo them when this function returns;
  // from here on the caller's `await using` does it.
  const ending = steps.move();
  return { proxy, asked, [Symbol.asyncDispose]: () => ending.disposeAsync() };
}

/**
 * Ends with one line break, so that a caller closes the head by adding a single empty line.
 */
function authorization({ username, password }: Proxy, scheme = "Basic") {
  return `Proxy-Authorization: ${scheme} ${btoa(`${username}:${password}`)}\r\n`;
}

/** All that the proxy answers to some bytes. */
async function say(proxy: Proxy, bytes: string): Promise<string> {
  const socket = connect(proxy.port, "127.0.0.1");
  socket.write(bytes);
  // Settles only when the other side ends the connection. A request whose answer would leave it
  // open needs `Connection: close`, or the test hangs.
  return text(socket);
}

/** An outside server that answers every connection with the given bytes, and keeps what it got. */
async function outside(answer: string) {
  const got: string[] = [];
  const server = createSocketServer((socket) => {
    socket.on("error", () => {});
    // Only the first piece of each connection is kept, so `got` has one entry per connection that
    // sent something, and a body that arrives later is missing from it.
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
  // The right user name with another password, so the password alone must be enough to fail.
  const wrong = authorization({ ...proxy, password: "guess" });
  const requests = [
    `GET http://${OWN}/ HTTP/1.1\r\n\r\n`,
    `GET http://${OWN}/ HTTP/1.1\r\n${wrong}\r\n`,
    `POST http://${far.host}/ HTTP/1.1\r\nContent-Length: 2\r\n\r\nhi`,
    `CONNECT ${OWN}:80 HTTP/1.1\r\n\r\n`,
    `CONNECT ${far.host} HTTP/1.1\r\n${wrong}\r\n`,
    `GET / HTTP/1.1\r\nHost: ${OWN}\r\n\r\n`,
  ];
  for (const request of requests) {
    assert.match(
      await say(proxy, request),
      /^HTTP\/1.1 407 .*\r\nProxy-Authenticate: Basic realm="\w+"\r\nContent-Length: 0\r\n.*\r\n\r\n$/,
      request,
    );
  }
  // Nor does a web site that names the proxy itself as its address.
  const direct = `GET / HTTP/1.1\r\nHost: ${OWN}\r\n${authorization(proxy)}\r\n`;
  // The credentials are right here, but "/" is no absolute URL, so the request is refused for its
  // target.
  assert.match(await say(proxy, direct), /^HTTP\/1.1 400 /);
  assert.deepEqual([asked, far.got], [[], []]);
});

test("own hosts are answered by their server, on port 80 only", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  const own = `Host: ${OWN}\r\n${authorization(proxy)}`;
  // The second request carries no credentials and a foreign Host: the first one has already
  // decided where the connection leads. Its `Connection: close` lets `say` finish.
  const twice = `GET http://${OWN}/a HTTP/1.1\r\n${own}\r\nPOST http://${OWN}/b HTTP/1.1\r\nHost: x\r\nContent-Length: 2\r\nConnection: close\r\n\r\nhi`;
  assert.match(await say(proxy, twice), /\r\n\r\nown.*\r\n\r\nown$/s);
  assert.deepEqual(asked.splice(0), [`GET http://${OWN}/a`, `POST http://${OWN}/b`]);

  // Port 80 is the default for http, so the parsed URL has an empty port and passes as an own
  // host. The upgrade follows in the same write, and must not be lost while the tunnel is being
  // set up.
  const tunnel = `CONNECT ${OWN}:80 HTTP/1.1\r\n${own}\r\nGET / HTTP/1.1\r\nHost: ${OWN}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`;
  assert.equal(await say(proxy, tunnel), "HTTP/1.1 200 OK\r\n\r\nown socket");

  // Cookies don't know ports: whoever listens there would be told those of the own pages.
  using far = await outside("HTTP/1.1 200 OK\r\n\r\n");
  const port = far.host.split(":")[1];
  assert.match(
    await say(proxy, `GET http://${OWN}:${port}/ HTTP/1.1\r\n${own}\r\n`),
    /^HTTP\/1.1 404 /,
  );
  assert.match(
    await say(proxy, `CONNECT ${OWN}:${port} HTTP/1.1\r\n${own}\r\n`),
    /^HTTP\/1.1 404 /,
  );
  assert.deepEqual([asked, far.got], [[], []]);
});

test("the bridge of an outside host's pages leads home, on any port and in a tunnel", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  using far = await outside("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nfar");
  const open = `CONNECT ${far.host} HTTP/1.1\r\nHost: ${far.host}\r\n${authorization(proxy)}\r\n`;
  const upgrade = `Host: ${far.host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`;
  const plain = `Host: ${far.host}\r\nConnection: close\r\n${authorization(proxy)}\r\n`;
  const ways = [
    (path: string) => `GET http://${far.host}${path} HTTP/1.1\r\n${plain}`,
    (path: string) => `${open}GET ${path} HTTP/1.1\r\n${upgrade}`,
  ];
  // Without a bridge the path has no special meaning, and both ways end at the outside server.
  for (const way of ways) assert.match(await say(proxy, way("/.application/a")), /far$/);
  assert.equal(far.got.splice(0).length, 2);

  // The host is named without its port, while the requests go to whatever port `outside` was
  // given.
  proxy.addBridge("127.0.0.1");
  for (const way of ways) {
    // The plain request is answered with "own", the upgrade inside the tunnel with "own socket".
    assert.match(await say(proxy, way("/.application/a")), /own( socket)?$/);
    assert.deepEqual(far.got, []);
    assert.match(await say(proxy, way("/a")), /far$/);
    assert.match(far.got.splice(0).join(), /^GET \/a /);
  }
  // One entry for two requests, because the tunnelled one was an upgrade.
  assert.deepEqual(asked, ["GET /.application/a"]);
  // What is encrypted in a tunnel has no lines to wait for.
  assert.match(await say(proxy, `${open}\x16\x03\x01`), /far$/);
});

test("a first document is shown once, also on a connection that was kept", async () => {
  await using place = await start();
  const { proxy, asked } = place;
  const ask = (address: string) => `GET ${address} HTTP/1.1\r\nHost: ${OWN}\r\n\r\n`;

  const address = proxy.admit(OWN, "<title>Studio</title>");
  const answer = await say(proxy, ask(address));
  assert.match(answer, /^HTTP\/1.1 200 .*no-store.*<title>Studio/s);
  // The first request used the document up. What is left is an ordinary request without
  // credentials, hence 407.
  assert.match(await say(proxy, ask(address)), /^HTTP\/1.1 407 /);

  const socket = connect(proxy.port, "127.0.0.1");
  socket.write(`GET http://${OWN}/a HTTP/1.1\r\nHost: ${OWN}\r\n${authorization(proxy)}\r\n`);
  // Waiting for the first answer makes the next request arrive as a piece of its own; a first
  // document is looked for only at the start of a piece.
  await once(socket, "data");
  socket.write(ask(proxy.admit(OWN, "<title>Second</title>")));
  assert.match(await text(socket), /<title>Second/);
  assert.deepEqual(asked, [`GET http://${OWN}/a`]);
});

test("plain requests to the outside lose what is the proxy's", async () => {
  await using place = await start();
  const { proxy } = place;
  // X-Hop is named in Connection and so belongs to this connection only; X-Kept isn't and must
  // arrive.
  const head = `${authorization(proxy)}Proxy-Connection: keep-alive\r\nConnection: close, X-Hop\r\nX-Hop: 1\r\nX-Kept: 2\r\n`;
  using far = await outside(
    "HTTP/1.1 201 Made\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\nProxy-Authenticate: Basic\r\nContent-Length: 2\r\n\r\nok",
  );
  const answer = await say(
    proxy,
    `POST http://${far.host}/a?b HTTP/1.1\r\nHost: ${far.host}\r\n${head}Content-Length: 2\r\n\r\nhi`,
  );
  assert.match(
    answer,
    /^HTTP\/1.1 201 Made\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\n.*\r\n\r\nok$/s,
  );
  assert.doesNotMatch(answer, /proxy-/i);
  const [got = ""] = far.got;
  // The body is optional in this pattern because it may come in a later piece than the head.
  assert.match(got, /^POST \/a\?b HTTP\/1.1\r\n.*X-Kept: 2\r\n.*\r\n\r\n(hi)?$/s);
  assert.doesNotMatch(got, /proxy-|x-hop/i);
});

test("an outside server that breaks the rules is a bad gateway", async () => {
  await using place = await start();
  const { proxy } = place;
  const answers = [
    "HTTP/1.1 407 Ask\r\nProxy-Authenticate: Basic\r\n\r\n", // as if it were the proxy
    "HTTP/1.1 000 None\r\n\r\n",
    "hello\r\n\r\n",
    "",
  ];
  for (const bytes of answers) {
    // Each answer gets a fresh server, which is closed before the next turn.
    using far = await outside(bytes);
    const head = `Host: ${far.host}\r\nConnection: close\r\n${authorization(proxy)}`;
    const answer = await say(proxy, `GET http://${far.host}/ HTTP/1.1\r\n${head}\r\n`);
    assert.match(answer, /^HTTP\/1.1 502 /, bytes);
    assert.doesNotMatch(answer, /proxy-/i);
  }
});

test("a host that can't be reached is named", async () => {
  await using place = await start();
  const { proxy } = place;
  const far = await outside("");
  // Closed at once, so that the port is known but nobody listens there and connecting fails.
  far[Symbol.dispose]();
  const head = `Host: ${far.host}\r\nConnection: close\r\n${authorization(proxy)}`;
  // Plain requests and tunnels report a failed connection in different places, so both are tried.
  for (const target of [`GET http://${far.host}/`, `CONNECT ${far.host}`]) {
    const answer = await say(proxy, `${target} HTTP/1.1\r\n${head}\r\n`);
    assert.match(answer, /^HTTP\/1.1 502 /);
    assert.ok(answer.includes(`${far.host} can't be reached`));
  }
});

test("the outside stays reachable while the main thread is busy", async () => {
  await using place = await start();
  const { proxy } = place;
  // A server and its client, both in another thread, with the proxy between them.
  const script = `
    const { workerData: { port, headers, done } } = require("node:worker_threads");
    const http = require("node:http");
    const server = http.createServer((_request, response) => response.end("far"));
    server.listen(0, "127.0.0.1", () => {
      const path = "http://127.0.0.1:" + server.address().port + "/";
      http.get({ host: "127.0.0.1", port, path, headers }, ({ statusCode }) => {
        Atomics.store(done, 0, statusCode);
        Atomics.notify(done, 0);
        process.exit();
      });
    });`;
  const done = new Int32Array(new SharedArrayBuffer(4));
  // Splits the header line in two: "Proxy-Authorization" and "Basic" with the encoded credentials.
  const [name = "", value] = authorization(proxy).trim().split(": ");
  const workerData = { port: proxy.port, headers: { [name]: value }, done };
  const worker = new Worker(script, { eval: true, workerData });
  // Listened for before the thread is blocked; the event can arrive only once it is free again.
  const ended = once(worker, "exit");
  // Blocks this thread while the slot is still 0, so nothing on its event loop can help the
  // request along. A notification gives "ok", 20 seconds of silence "timed-out".
  assert.equal(Atomics.wait(done, 0, 0, 20_000), "ok");
  assert.equal(done[0], 200);
  await ended;
});
