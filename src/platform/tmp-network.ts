/*
 * Drives a real headless browser against a server for own schemes, with a proxy between them, and
 * times WebSockets in its pages. The server's handlers, the proxy and the guard's cookie are in
 * place before the first page opens. `openPage` answers the proxy's challenge and gives back a
 * function that runs scripts in that page. The same timing script then runs twice, against a path
 * reserved on the own server and against a plain server on the loopback address, and both results
 * are printed.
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
import { registerSchemes, toBrowserText } from "./addresses.ts";
import { type Browser, startBrowser } from "./browser.ts";
import { openProxy, type Proxy } from "./proxy.ts";
import { SchemeServer } from "./schemes.ts";

const UI = "own-app://ui";

/** A page of a browser, which learns the proxy's credentials with its first address. */
async function openPage({ root, session }: Browser, { username, password }: Proxy, url: string) {
  // The page starts empty, so that the listeners below are in place before the real address is
  // asked for.
  const { targetId } = await root.call("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await root.call("Target.attachToTarget", { targetId, flatten: true });
  const page = session(sessionId);
  // While `Fetch` is enabled, requests wait here until they are continued, so without this the
  // page would never load.
  page.on("Fetch.requestPaused", ({ requestId }) => {
    page.call("Fetch.continueRequest", { requestId });
  });
  page.on("Fetch.authRequired", ({ requestId }) => {
    const authChallengeResponse = { response: "ProvideCredentials", username, password } as const;
    page.call("Fetch.continueWithAuth", { requestId, authChallengeResponse });
  });
  // This has to come before the navigation, or the proxy's challenge would find nobody to answer
  // it. After `Fetch.disable` requests run without a pause.
  await page.call("Fetch.enable", { handleAuthRequests: true });
  await page.call("Page.navigate", { url });
  await page.call("Fetch.disable");

  /** The value of a script in the page; promises are awaited. */
  async function run(expression: string) {
    const how = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await page.call("Runtime.evaluate", how);
    // A script that throws doesn't make the call fail: its error comes as a part of the answer.
    if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
    return result.value;
  }
  // Waits until the page shows some text. The body may not exist yet, and a page that stays
  // without text would keep this waiting.
  while (!(await run("document.body?.innerText"))) await wait(20);
  return run;
}

test("a real browser lives on own schemes", { timeout: 60_000 }, async (t) => {
  registerSchemes([{ scheme: "own-media" }, { scheme: "own-app" }]);
  // What `await using` holds is undone in reverse order: first the browser, then the proxy and the
  // server, and last this folder, which has the profile and the socket in it.
  await using folder = await mkdtempDisposable(join(tmpdir(), "network-"));
  const socket = join(folder.path, "socket");
  await using server = new SchemeServer({ socket });
  await server.listen();
  const ownHosts = [".own-media.localhost", ".own-app.localhost"];
  await using proxy = await openProxy({ ownHosts, socket });

  const asked: string[] = [];
  const policy = "default-src 'none'; connect-src own-media://local";
  server.handle("own-app", async ({ method, url, body }) => {
    if (url.endsWith("/favicon.ico")) return new Response(null, { status: 404 }); // at any time
    asked.push(`${method} ${url}`);
    if (body) return new Response(`${(await new Response(body).bytes()).length} bytes`);
    const headers = new Headers({ "content-type": "text/html" });
    if (url.startsWith(UI)) headers.set("content-security-policy", policy);
    return new Response('<a href="own-media://local/clip">clip</a>', { headers });
  });
  const stopped = Promise.withResolvers<void>();
  server.handle("own-media", ({ url, headers, signal }) => {
    // An ordinary clip counts down from 20 pieces of 1 MiB and closes at 20 MiB. Infinity less one
    // is still Infinity, so the endless one never closes. Pieces are made only as the reader pulls
    // them.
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
    proxyPort: proxy.port,
    switches: ["--headless=new"],
  });
  await using _ending = { [Symbol.asyncDispose]: () => browser.close() };
  // Set before the first page is opened, so that its very first request can carry it.
  const cookies = [{ ...cookie, httpOnly: true, sameSite: "Strict" as const }];
  await browser.root.call("Storage.setCookies", { cookies });
  const run = await openPage(browser, proxy, toBrowserText(`${UI}/`));


  const { WebSocketServer: W2 } = await import("ws");
  const site = new W2({ port: 0, host: "127.0.0.1", maxPayload: 3e8 });
  const big = new Uint8Array(6e7);
  // The length is looked at first, so a message of 60 million bytes is not turned into text just
  // to compare it. Such a message is answered with its length, and `big` with 60 million bytes.
  const serve=(c:any)=>c.on("message",(m:any,bin:boolean)=>{ if(m.length<10&&String(m)==="big") c.send(big); else c.send(String(m.length)); });
  site.on("connection", serve);
  const port = (site.address() as AddressInfo).port;
  const s2 = new W2({ noServer: true, maxPayload: 3e8 });
  server.reserve("/ws2", { upgrade: (r, c, h) => s2.handleUpgrade(r, c, h, serve) });
  // Each `ask` replaces `onmessage` and is awaited, so one message is under way at a time. `rt` is
  // the middle of 300 sorted round trips in milliseconds. The rest are megabytes per second: 6e7
  // bytes in 200 ms give 6e4 / 200 = 300.
  const script = (u: string) => `(async()=>{const c=new WebSocket("${u}");c.binaryType="arraybuffer";await new Promise((r,j)=>{c.onopen=r;c.onerror=()=>j("x")});
   const ask=(m)=>new Promise(r=>{c.onmessage=r;c.send(m)});
   const t=[];for(let i=0;i<300;i++){const a=performance.now();await ask("x");t.push(performance.now()-a)}t.sort((a,b)=>a-b);
   const out={rt:t[150]};
   for(const k of [1,2]){let a=performance.now();await ask(new Uint8Array(6e7));out["up"+k]=6e4/(performance.now()-a);
   a=performance.now();await ask("y".repeat(6e7));out["upText"+k]=6e4/(performance.now()-a);
   a=performance.now();await ask("big");out["down"+k]=6e4/(performance.now()-a);}
   return out})()`;
  console.log("own", await run(script("/ws2")));
  const r2 = await openPage(browser, proxy, toBrowserText("own-app://files/"));
  console.log("outside tunnel", await r2(script(`ws://127.0.0.1:${port}/`)));
  // Closing a `ws` server leaves its open connections alone, and the script never closes its own,
  // so they are ended here.
  for (const c of site.clients) c.terminate(); site.close();
});
