/*
 * Starts a real headless browser whose way to the network is a proxy, with a scheme server behind
 * it on a socket, and lets scripts in its pages load, stream, post and open sockets. The server's
 * handlers note what reaches them in `asked`, so a subtest can empty that list, act, and see
 * whether anything came through. The subtests share the browser, the proxy and the list, so they
 * must run one after another. At the end the browser closes first, then the proxy, the server and
 * the folder, in reverse order of their declaration.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { WebSocketServer } from "ws";
import { registerSchemes, toBrowserText } from "../addresses.ts";
import { openProxy, type Proxy } from "../proxy/proxy.ts";
import { SchemeServer } from "../schemes.ts";
import { type Browser, startBrowser } from "./browser.ts";
import { logIn } from "./proxy-login.ts";

const UI = "own-app://ui";

async function newPage({ root, connection }: Browser, url = "about:blank") {
  const { targetId } = await root.call("Target.createTarget", { url });
  const { sessionId } = await root.call("Target.attachToTarget", { targetId, flatten: true });
  return connection(sessionId);
}

/** A page of a browser, which learns the proxy's credentials with its first address. */
async function openPage(browser: Browser, { username, password }: Proxy, url: string) {
  const page = await newPage(browser);
  // While `Fetch` is on, requests pause until they are continued, so without this the navigation
  // would never get going.
  page.on("Fetch.requestPaused", ({ requestId }) => {
    page.call("Fetch.continueRequest", { requestId });
  });
  page.on("Fetch.authRequired", ({ requestId }) => {
    const authChallengeResponse = { response: "ProvideCredentials", username, password } as const;
    page.call("Fetch.continueWithAuth", { requestId, authChallengeResponse });
  });
  await page.call("Fetch.enable", { handleAuthRequests: true });
  await page.call("Page.navigate", { url });
  // By now the proxy's question has been answered, and the browser keeps the credentials for what
  // follows, so requests need not pause any longer.
  await page.call("Fetch.disable");

  /** The value of a script in the page; promises are awaited. */
  async function run(expression: string) {
    const how = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await page.call("Runtime.evaluate", how);
    if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
    return result.value;
  }
  // Navigation can settle before the document is parsed. Waiting for text means that a page opened
  // here has to show some, or this never ends.
  while (!(await run("document.body?.innerText"))) await wait(20);
  return run;
}

test("a real browser lives on own schemes", async (t) => {
  registerSchemes([{ scheme: "own-media" }, { scheme: "own-app" }]);
  await using folder = await mkdtempDisposable(join(tmpdir(), "network-"));
  const socketPath = join(folder.path, "socket");
  await using server = new SchemeServer({ socket: socketPath });
  await server.listen();
  const ownHosts = [".own-media.localhost", ".own-app.localhost"];
  await using proxy = await openProxy({ ownHosts, socketPath });

  const asked: string[] = [];
  const policy = "default-src 'none'; connect-src own-media://local";
  server.handle("own-app", async ({ method, url, body }) => {
    if (url.endsWith("/favicon.ico")) return new Response(null, { status: 404 }); // at any time
    asked.push(`${method} ${url}`);
    if (url.includes("/held")) return new Promise(() => {});
    if (body) return new Response(`${(await new Response(body).bytes()).length} bytes`);
    const headers = new Headers({ "content-type": "text/html" });
    if (url.startsWith(UI)) headers.set("content-security-policy", policy);
    return new Response('<a href="own-media://local/clip">clip</a>', { headers });
  });
  const stopped = Promise.withResolvers<void>();
  server.handle("own-media", ({ url, headers, signal }) => {
    // An address that ends in `/endless` never runs out, as infinity less one is still infinity.
    // Others give 20 pieces of 1 MiB, 20,971,520 bytes.
    let pieces = url.endsWith("/endless") ? Number.POSITIVE_INFINITY : 20;
    signal.addEventListener("abort", () => stopped.resolve());
    const body = new ReadableStream({
      pull(stream) {
        stream.enqueue(new Uint8Array(1024 * 1024));
        if (--pieces === 0) stream.close();
      },
    });
    const allowed = headers.get("origin") === UI ? UI : "null";
    return new Response(body, { headers: { "access-control-allow-origin": allowed } });
  });
  const sockets = new WebSocketServer({ noServer: true });
  // Both ways in leave the same note, so one look at `asked` tells whether either was reached.
  server.reserve("/channel", {
    request: (_request, response) => {
      asked.push("channel");
      response.end("started");
    },
    upgrade: (request, connection, head) => {
      asked.push("channel");
      sockets.handleUpgrade(request, connection, head, (channel) =>
        channel.on("message", (text) => channel.send(`${text} and back`)),
      );
    },
  });
  const { cookie } = server.guard(UI);

  const browser = await startBrowser({
    profile: join(folder.path, "profile"),
    switches: [...proxy.switches, "--headless=new"],
  });
  await using _ending = { [Symbol.asyncDispose]: () => browser.close() };
  const cookies = [{ ...cookie, httpOnly: true, sameSite: "Strict" as const }];
  await browser.root.call("Storage.setCookies", { cookies });
  const first = await newPage(browser); // its document was lost
  const between = async () => {
    throw new Error("Runtime.evaluate: Cannot find default execution context");
  };
  // Counting starts at 0, so call 0 goes through, call 1 fails as it does when a document is
  // replaced between two steps, and later calls are real again. `logIn` has to get over that.
  t.mock.method(first, "call").mock.mockImplementationOnce(between, 1); // "Fetch.enable" comes first
  await logIn(first, proxy.admit(new URL(cookie.url).host, "<p>"), proxy);
  const run = await openPage(browser, proxy, toBrowserText(`${UI}/`));

  await t.test("a page loads, streams, posts and opens sockets", async () => {
    // The synchronous request takes the reserved path's `request`, the socket its `upgrade`. The
    // endless stream is cut off after one piece.
    const script = `(async () => {
      const clip = await fetch(document.links[0].href);
      const posted = await fetch("/", { method: "POST", body: new Uint8Array(5e6) });
      const start = new XMLHttpRequest();
      start.open("GET", "/channel", false);
      start.send();
      const channel = new WebSocket("/channel");
      channel.onopen = () => channel.send("there");
      const answer = await new Promise((resolve, reject) => {
        channel.onmessage = (message) => resolve(message.data);
        channel.onerror = reject;
      });
      const stop = new AbortController();
      const endless = await fetch(new URL("/endless", document.links[0]), { signal: stop.signal });
      await endless.body.getReader().read();
      stop.abort();
      const size = (await clip.arrayBuffer()).byteLength;
      return [isSecureContext, size, await posted.text(), start.responseText, answer];
    })()`;
    const size = 20 * 1024 * 1024;
    assert.deepEqual(await run(script), [true, size, "5000000 bytes", "started", "there and back"]);
    // Waits until the page's abort has reached the handler's signal.
    await stopped.promise;
  });

  await t.test("requests that are held open hold up no other", async () => {
    // Two streams that nobody reads and 70 requests that are never answered are many more than the
    // six connections a browser opens to one host over HTTP/1.1, yet `/file` has to be answered.
    // `no-store` keeps the cache out of it, and `allSettled` takes the rejections that the abort
    // causes.
    const script = `(async () => {
      const stop = new AbortController();
      const options = { signal: stop.signal, cache: "no-store" };
      const media = new URL(document.links[0]);
      for (const path of ["/endless?1", "/endless?2"]) await fetch(new URL(path, media), options);
      const held = Array.from({ length: 70 }, (_, at) => fetch("/held?" + at, options));
      const answer = await fetch("/file", options);
      stop.abort();
      await Promise.allSettled(held);
      return answer.status;
    })()`;
    assert.equal(await run(script), 200);
  });

  await t.test("a new window begins on an admitted document", async () => {
    // Drops what earlier subtests noted. The list has to stay empty, as the admitted document is
    // shown without asking a handler for it.
    asked.splice(0);
    const address = proxy.admit(new URL(cookie.url).host, "<p>Studio</p>");
    const runFirst = await openPage(browser, proxy, address);
    assert.equal(await runFirst("document.body.innerText"), "Studio");
    assert.deepEqual(asked.splice(0), []);
  });

  await t.test("other sites get nothing of the guarded host", async (t) => {
    const site = createServer((_request, response) => {
      response.setHeader("content-type", "text/html").end("<p>Site</p>");
    });
    t.after(() => {
      // Closing only stops new connections; those the browser still holds open are ended by the
      // next call.
      site.close();
      site.closeAllConnections();
    });
    site.listen(0, "127.0.0.1");
    await once(site, "listening");
    const { port } = site.address() as AddressInfo;
    // Each attempt settles whether it gets through or is blocked, so the script ends once all were
    // tried. What counts is `asked`, not these results.
    const script = `(async () => {
      const ui = ${JSON.stringify(cookie.url)};
      const opened = (element, address) => new Promise((resolve) => {
        element.onload = element.onerror = (event) => resolve(event.type);
        element.src = address;
        document.body.append(element);
      });
      const socket = new WebSocket(ui + "/channel");
      return Promise.all([
        fetch(ui + "/", { mode: "no-cors", credentials: "include" }).catch(() => {}),
        fetch(ui + "/channel", { mode: "no-cors", credentials: "include" }).catch(() => {}),
        opened(document.createElement("script"), ui + "/script.js"),
        opened(document.createElement("iframe"), ui + "/"),
        new Promise((resolve) => {
          socket.onopen = socket.onerror = (event) => resolve(event.type);
        }),
      ]);
    })()`;
    const runElsewhere = await openPage(browser, proxy, `http://127.0.0.1:${port}/`);
    asked.splice(0);
    await runElsewhere(script);
    assert.deepEqual(asked.splice(0), []);

    // To the browser, another host of the scheme is the same site: the cookie comes along.
    const runBeside = await openPage(browser, proxy, toBrowserText("own-app://files/"));
    await runBeside(script);
    // Opening this page and trying the other paths may well be noted, so only the reserved path is
    // checked, not an empty list.
    assert.equal(asked.includes("channel"), false);
  });
});
