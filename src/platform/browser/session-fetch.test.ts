/*
 * Sends requests through the default session and compares what local servers receive, and what
 * comes back, with what a browser would do. The tests share that session, its cookies and one
 * plain server, whose answers come from `routes`; a path without a route gets its own request
 * headers back as JSON. Routes and cookies stay after a test, so later tests use new names or
 * leave room for earlier ones. The last tests ask the cookie store directly and send nothing to
 * the hosts they name.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { type AddressInfo, connect } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, before, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import { home } from "../../../tests/own-home.ts";
import { registerSchemes, toBrowserText } from "../addresses.ts";
import { defaultSession } from "./session.ts";
import type { CookieChange } from "./session-cookies.ts";
import { createFetch } from "./session-fetch.ts";
import { Window } from "./windows.ts";

const { cookies, fetch, schemes } = defaultSession;
const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {};
const server = createServer((request, response) => {
  // The key is the request's whole target, with any query.
  const answer = routes[request.url ?? ""];
  if (answer) answer(request, response);
  else response.end(JSON.stringify(request.headers));
});
let site: string;
/** The same server, to a browser another site. */
let otherSite: string;

before(async () => {
  registerSchemes([{ scheme: "own" }]);
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // The port is the system's choice, so both addresses are known only once the server listens.
  site = `http://127.0.0.1:${port}`;
  otherSite = `http://localhost:${port}`;
  await defaultSession.start();
});
after(async () => {
  await defaultSession.close();
  server.close();
  // Connections kept alive would otherwise hold the server open after `close`.
  server.closeAllConnections();
});

/** The headers with which a request arrives. */
async function arriving(url: string, init?: RequestInit) {
  // Needs an address that ends, after any redirects, at a path without a route, as the answer is
  // read as JSON.
  return (await (await fetch(url, init)).json()) as IncomingMessage["headers"];
}

function redirect(path: string, location: string, ...setCookies: string[]) {
  routes[path] = (_request, response) => {
    response.writeHead(302, { location, "set-cookie": setCookies }).end();
  };
}

test("requests go by the proxy that the environment names, but not those to this computer", async () => {
  const asked: string[] = [];
  const proxy = createServer().on("connect", ({ url = "" }, socket) => {
    asked.push(url);
    // Every tunnel leads to the test server, whatever host was asked for, so `studio.example`
    // needs no real address.
    const way = connect((server.address() as AddressInfo).port, "127.0.0.1");
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    socket.pipe(way).pipe(socket);
  });
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  process.env.http_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const through = createFetch({ schemes });
  try {
    const answer = await through.fetch("http://studio.example/");
    assert.equal(((await answer.json()) as { host: string }).host, "studio.example");
    assert.equal((await through.fetch(site)).status, 200);
    assert.deepEqual(asked, ["studio.example:80"]);
  } finally {
    delete process.env.http_proxy;
    await through.close();
    proxy.close();
  }
});

test("sites are trusted as the system does, where a company looks through what is sent", async () => {
  const [key, cert] = [join(home, "company.key"), join(home, "company.pem")];
  // Ends in `-keyout`, so that the key's path can follow it. The certificate is for the name
  // localhost, which is why the redirect below doesn't go to 127.0.0.1.
  const made = `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=company
    -addext subjectAltName=DNS:localhost -keyout`.split(/\s+/);
  execFileSync("openssl", [...made, key, "-out", cert], { stdio: "pipe" });
  const looking = createSecureServer(
    { key: readFileSync(key), cert: readFileSync(cert) },
    (request, response) => request.pipe(response),
  );
  await once(looking.listen(0, "127.0.0.1"), "listening");
  const { port } = looking.address() as AddressInfo;
  let orders = 0;
  const shop = createServer((_request, response) => {
    orders++;
    // A 307 keeps the method and the body, so "sign in" has to be sent a second time, to the new
    // address.
    response.writeHead(307, { location: `https://localhost:${port}` }).end();
  });
  await once(shop.listen(0, "127.0.0.1"), "listening");
  const { SSL_CERT_FILE } = process.env;
  process.env.SSL_CERT_FILE = cert;
  try {
    const order = { method: "POST", body: "sign in" };
    const answer = await fetch(`http://127.0.0.1:${(shop.address() as AddressInfo).port}`, order);
    assert.equal(await answer.text(), "sign in");
    // Two orders would mean that the request was begun again from its first address, which a shop
    // would take for a second purchase.
    assert.equal(orders, 1);
  } finally {
    // Setting a variable of the environment to undefined would store the text "undefined", so one
    // that was missing is deleted.
    if (SSL_CERT_FILE) process.env.SSL_CERT_FILE = SSL_CERT_FILE;
    else delete process.env.SSL_CERT_FILE;
    shop.close();
    looking.close();
    looking.closeAllConnections();
  }
});

test("pages and requests share their cookies, and a listener hears of them", async () => {
  const changes: CookieChange[] = [];
  // The first look only notes the cookies that are there, so listening begins before the page sets
  // its own.
  const stop = cookies.onChanged((change) => changes.push(change));
  async function heard(...expected: [name: string, removed: boolean][]) {
    // Looks are a second apart, so a change may take a while to be heard of.
    for (const end = Date.now() + 30_000; changes.length < expected.length; await wait(20)) {
      assert.ok(Date.now() < end, `heard only of ${JSON.stringify(changes)}`);
    }
    const all = expected.map(([name, removed]) => ({ name, domain: "127.0.0.1", removed }));
    // Emptying the list lets each call see only the changes since the one before.
    assert.deepEqual(changes.splice(0), all);
  }

  const { page } = new Window({ width: 400, height: 300 });
  await page.loadURL(`${site}/`);
  await page.run("document.cookie = 'page=日本; max-age=1000'");
  // Node reads header bytes as Latin-1, so the six UTF-8 bytes of the two characters arrive as six
  // characters.
  assert.equal((await arriving(`${site}/`)).cookie, Buffer.from("page=日本").toString("latin1"));
  await heard(["page", false]);

  // One header for each case: the first removes the page's cookie, the second has an escape that
  // must stay as it is, and the third is sent with requests but hidden from scripts.
  const given = ["page=; Max-Age=0", "token=a%2Bb; Secure", "hidden=1; HttpOnly"];
  routes["/sign-in"] = (_request, response) => response.setHeader("set-cookie", given).end();
  // With credentials left out, the answer's cookies aren't kept either, so the page's cookie
  // outlives this request.
  await fetch(`${site}/sign-in`, { credentials: "omit" });
  assert.equal(await page.run("document.cookie"), "page=日本");
  const { headers } = await fetch(`${site}/sign-in`);
  assert.deepEqual(headers.getSetCookie(), given);
  assert.equal(await page.run("document.cookie"), "token=a%2Bb");
  assert.equal((await arriving(`${site}/`)).cookie, "token=a%2Bb; hidden=1");
  assert.equal((await arriving(`${site}/`, { credentials: "omit" })).cookie, undefined);
  // The removal is heard first even if one look finds all three changes, as a look tells of what
  // is gone before what is new.
  await heard(["page", true], ["token", false], ["hidden", false]);
  stop();
});

test("a redirect takes along only what belongs to the next address", async () => {
  await cookies.take(["here=1"], `${site}/`);
  // Without a SameSite attribute a cookie counts as Lax. A request that began on the other site
  // therefore brings only `embedded`.
  await cookies.take(["there=1", "embedded=1; SameSite=None; Secure"], `${otherSite}/`);
  const headers = { authorization: "Bearer secret" };

  redirect("/on", "/", "new=1; Path=/");
  const near = await arriving(`${site}/on`, { headers });
  // `new` was set by the redirect itself and must already go with the next request. The pattern
  // leaves room for cookies of the test before.
  assert.match(near.cookie ?? "", /here=1.*new=1/);
  assert.equal(near.authorization, headers.authorization);

  redirect("/away", `${otherSite}/`);
  const far = await arriving(`${site}/away`, { headers });
  assert.equal(far.cookie, "embedded=1");
  assert.equal(far.authorization, undefined);
  assert.equal((await fetch(`${site}/away`)).url, `${otherSite}/`);

  const answer = await fetch(`${site}/away`, { redirect: "manual" });
  assert.deepEqual([answer.status, answer.headers.get("location")], [302, `${otherSite}/`]);
  await assert.rejects(fetch(`${site}/away`, { redirect: "error" }), /unexpected redirect/);
});

test("own addresses lead to the session's handlers, and nowhere else", async () => {
  schemes.handle("own", async ({ method, url, body }) => {
    return new Response(`${method} ${url} ${await new Response(body).text()}`);
  });
  const answer = await fetch("own://host/path?q", { method: "POST", body: "text" });
  assert.equal(await answer.text(), "POST own://host/path?q text");
  await assert.rejects(fetch("own://host/", { pastOwnSchemes: true }), /unknown scheme/);

  const { port } = new URL(site);
  // The browser's form of an own host, with the test server's port. It is refused both when asked
  // for directly and as the goal of a redirect.
  const besides = `${toBrowserText("own://host")}:${port}/`;
  redirect("/to-own", besides);
  await assert.rejects(fetch(besides), /not outside/);
  await assert.rejects(fetch(`${site}/to-own`), /not outside/);
});

test("bodies stream with their length, and an abort reaches the site", async () => {
  routes["/echo"] = async (request, response) => {
    response.setHeader("content-encoding", "gzip");
    response.end(gzipSync(`${request.headers["content-length"]} ${await text(request)}`));
  };
  const body = new Blob(["piece by ", "piece"]);
  const headers = { "content-length": `${body.size}` };
  // A stream doesn't know its length, so the header gives it: 9 and 5 bytes make the 14 that the
  // site reports. A blob brings its own size.
  for (const sent of [{ body }, { body: body.stream(), headers }]) {
    const answer = await fetch(`${site}/echo`, { method: "PUT", ...sent });
    assert.equal(await answer.text(), "14 piece by piece");
  }

  const closed = Promise.withResolvers<void>();
  routes["/endless"] = (_request, response) => {
    // The answer is never ended, so its `close` event can only come from the connection going
    // away.
    response.write("first");
    response.on("close", closed.resolve);
  };
  const stop = new AbortController();
  const { body: endless } = await fetch(`${site}/endless`, { signal: stop.signal });
  const reader = endless?.getReader();
  assert.equal(Buffer.from((await reader?.read())?.value ?? []).toString(), "first");
  stop.abort();
  // Without a reader the resolved promise makes this check fail rather than pass unnoticed.
  await assert.rejects(reader?.read() ?? Promise.resolve(), { name: "AbortError" });
  await closed.promise;
});

/** Requests by a name: their address, and where they began. */
const requests: Record<
  "cart" | "home" | "api" | "open" | "ledHere",
  [url: string, begunAt?: string]
> = {
  cart: ["https://www.shop.example/cart/items"],
  home: ["https://www.shop.example/"],
  api: ["https://api.shop.example/cart/"],
  open: ["http://www.shop.example/cart/"],
  ledHere: ["https://www.shop.example/cart/", "https://other.example/"],
};
/**
 * Without a path, a cookie set at `/cart/items` belongs to `/cart`, so `home` doesn't send it;
 * without a domain it stays with its host, so `api` doesn't. `ledHere` began on another site: it
 * sends only SameSite=None cookies, and no partitioned one from a different first site. A domain
 * that is a whole public suffix, or doesn't cover the host, is refused, as is Secure over plain
 * HTTP to such a host. The senders are listed in the order of `requests`, because the comparison
 * minds order.
 */
const rules: [setBy: keyof typeof requests, attributes: string, sentBy: string[]][] = [
  ["cart", "", ["cart", "open"]],
  ["cart", "Path=/", ["cart", "home", "open"]],
  ["cart", "Domain=shop.example", ["cart", "api", "open"]],
  ["cart", "Domain=example", []],
  ["cart", "Domain=other.example", []],
  ["cart", "Secure", ["cart"]],
  ["cart", "Secure; SameSite=None", ["cart", "ledHere"]],
  ["cart", "Secure; SameSite=None; Partitioned", ["cart"]],
  ["open", "Secure", []],
  ["ledHere", "", []],
];
for (const [number, [setBy, attributes, sentBy]] of rules.entries()) {
  test(`who sends a cookie set by ${setBy} with "${attributes}"`, async () => {
    // The number in the name keeps the rules apart, since all their cookies stay in one store.
    await cookies.take([`rule${number}=1; ${attributes}`], ...requests[setBy]);
    const senders: string[] = [];
    for (const [name, request] of Object.entries(requests)) {
      const sent = await cookies.get(...request);
      if (sent.some((cookie) => cookie.name === `rule${number}`)) senders.push(name);
    }
    assert.deepEqual(senders, sentBy);
  });
}

test("an open connection can't replace a cookie of a secure one", async () => {
  await cookies.take(["session=real; Secure"], "https://bank.example/");
  // The Domain attribute gives this cookie another place than the first, so it would stand beside
  // it rather than overwrite it. That is why the check also wants no others.
  await cookies.take(["session=forged; Domain=bank.example"], "http://www.bank.example/");
  const [session, ...others] = await cookies.get("https://bank.example/");
  assert.deepEqual([session?.value, others], ["real", []]);
});
