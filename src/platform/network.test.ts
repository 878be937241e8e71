/*
 * Drives a real headless Chromium through the proxy to pages on two own schemes, and prints what a
 * script in the page measured. Commands go out as JSON with a number, and the reply with that
 * number settles the call; messages without one are events for the listeners. The scheme server
 * and the proxy meet at one socket path in a temporary folder. The cookie and the proxy's
 * credentials must be in the browser before the page's script runs, as its requests build on both.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { test } from "node:test";
import { WebSocketServer } from "ws";
import { registerSchemes, toBrowserText } from "./addresses.ts";
import { openProxy, type Proxy } from "./proxy.ts";
import { SchemeServer } from "./schemes.ts";

const UI = "own-app://ui";

type Message = {
  id?: number;
  method?: string;
  params: any;
  sessionId?: string;
  result?: any;
  error?: object;
};

/** Headless Chromium behind a proxy, spoken to over its debugging pipe. */
async function startBrowser(proxy: Proxy, profile: string) {
  // With this switch Chromium reads commands from descriptor 3 and writes messages to 4, hence the
  // five stdio entries. By default it goes past a proxy for loopback names, `*.localhost` among
  // them; `<-loopback>` takes that exception away. Run as root, it refuses to start with its
  // sandbox on.
  const child = spawn(
    "chromium",
    [
      "--headless=new",
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      `--proxy-server=127.0.0.1:${proxy.port}`,
      "--proxy-bypass-list=<-loopback>",
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--disable-quic",
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  const [, , , commands, messages] = child.stdio as unknown as [0, 0, 0, Writable, Readable];
  const waiting = new Map<number, (message: Message) => void>();
  const listeners = new Set<(message: Message) => void>();
  // Counted up before use, so the first id is 1: no reply has an id of 0, which would pass for an
  // event.
  let lastId = 0;
  let text = "";
  messages.setEncoding("utf8").on("data", (piece) => {
    // A chunk may end in the middle of a message. From `{"id":1}\0{"me` the first part is parsed
    // now, and `{"me` stays in `text` until the next chunk completes it.
    const parts = (text + piece).split("\0");
    text = parts.pop() ?? "";
    for (const part of parts) {
      const message: Message = JSON.parse(part);
      if (message.id) waiting.get(message.id)?.(message);
      else for (const listener of listeners) listener(message);
    }
  });
  async function send(method: string, params: object = {}, sessionId?: string): Promise<any> {
    const id = ++lastId;
    // Registered before the command is written, so that the reply always finds its resolver.
    const answered = new Promise<Message>((resolve) => waiting.set(id, resolve));
    // Without a `sessionId` JSON leaves the key out, and the command goes to the browser as a
    // whole instead of one page.
    commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    const { result, error } = await answered;
    if (error) throw new Error(`${method}: ${JSON.stringify(error)}`);
    return result;
  }
  async function openPage(url: string) {
    const { targetId } = await send("Target.createTarget", { url });
    // Flattened, the page's messages come over the same pipe, marked with their `sessionId`, and
    // not wrapped in events of another session.
    const { sessionId } = await send("Target.attachToTarget", { targetId, flatten: true });
    return {
      send: (method: string, params?: object) => send(method, params, sessionId),
      /** The value of a script in the page; promises are awaited. */
      async run(script: string) {
        const how = { expression: script, awaitPromise: true, returnByValue: true };
        const { result, exceptionDetails } = await send("Runtime.evaluate", how, sessionId);
        // A script that throws still gets a regular reply, so the check for `error` in `send`
        // doesn't notice it.
        if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
        return result.value;
      },
    };
  }
  type Page = Awaited<ReturnType<typeof openPage>>;
  return {
    send,
    openPage,
    /** Loads a first page, which teaches the browser the proxy's credentials. */
    async logIn(page: Page, { username, password }: Proxy, url: string) {
      const credentials = { response: "ProvideCredentials", username, password };
      // Must be listening before the navigation: while `Fetch` is enabled, each request of the
      // page pauses until it is answered here, and so does the proxy's demand for a password.
      listeners.add(({ method, params, sessionId }) => {
        const { requestId } = params;
        if (method === "Fetch.requestPaused") {
          send("Fetch.continueRequest", { requestId }, sessionId);
        } else if (method === "Fetch.authRequired") {
          const answer = { requestId, authChallengeResponse: credentials };
          send("Fetch.continueWithAuth", answer, sessionId);
        }
      });
      await page.send("Fetch.enable", { handleAuthRequests: true });
      await page.send("Page.navigate", { url });
      // From here on requests run without a pause; the browser remembers the credentials for this
      // proxy.
      await page.send("Fetch.disable");
    },
    async [Symbol.asyncDispose]() {
      if (child.exitCode === null) {
        child.kill("SIGKILL");
        // "close" comes once the process has ended and its pipes are closed, so nothing writes to
        // the profile any more.
        await once(child, "close");
      }
    },
  };
}

test("pages on own schemes, in a real browser", async (t) => {
  registerSchemes([{ scheme: "own-media" }, { scheme: "own-app" }]);
  // `await using` disposes in reverse order: browser, proxy, server, and the folder last, when
  // nobody needs the socket or the profile in it.
  await using folder = await mkdtempDisposable(join(tmpdir(), "network-"));
  const socket = join(folder.path, "socket");
  await using server = new SchemeServer({ socket });
  await server.listen();
  const ownHosts = [".own-media.localhost", ".own-app.localhost"];
  await using proxy = await openProxy({ ownHosts, socket });

  const asked: string[] = [];
  const policy = "default-src 'none'; script-src 'unsafe-inline'; connect-src own-media://local";
  server.handle("own-app", async ({ method, url, body }) => {
    asked.push(`${method} ${url}`);
    // Sends the body back as it came, so the page can compare lengths: 3e6 characters posted
    // should return as 3000000.
    if (method === "POST") return new Response(body);
    const headers = { "content-type": "text/html", "content-security-policy": policy };
    return new Response('<a href="own-media://local/clip">clip</a>', { headers });
  });
  const stopped = Promise.withResolvers<void>();
  server.handle("own-media", ({ url, headers, signal }) => {
    signal.addEventListener("abort", () => stopped.resolve());
    // 64 pieces of 1 MiB make 67108864 bytes. Infinity less one stays Infinity, so the endless
    // body never reaches the zero that closes it.
    let pieces = url.endsWith("/endless") ? Number.POSITIVE_INFINITY : 64;
    const body = new ReadableStream({
      pull(stream) {
        stream.enqueue(new Uint8Array(1024 * 1024));
        if (--pieces === 0) stream.close();
      },
    });
    // The page's origin is on the other scheme: unless this header names it, the browser keeps the
    // body from `fetch`.
    return new Response(body, {
      headers: { "access-control-allow-origin": headers.get("origin") ?? "" },
    });
  });
  // Opens no port of its own; it only takes over connections that the reserved path hands it. The
  // page's "there and" returns as "there and back".
  const sockets = new WebSocketServer({ noServer: true });
  server.reserve("/channel", {
    request: (_request, response) => response.end("started"),
    upgrade: (request, connection, head) =>
      sockets.handleUpgrade(request, connection, head, (channel) =>
        channel.on("message", (text) => channel.send(`${text} back`)),
      ),
  });

  await using browser = await startBrowser(proxy, join(folder.path, "profile"));
  const { cookie } = server.guard(UI);
  const cookies = [{ ...cookie, httpOnly: true, sameSite: "Strict" }];
  await browser.send("Storage.setCookies", { cookies });
  // A blank page first, so that `logIn` can listen before anything is asked of the proxy.
  const page = await browser.openPage("about:blank");
  await browser.logIn(page, proxy, toBrowserText(`${UI}/`));

  // Of 200 sorted times, `times[100]` is about the median, in milliseconds. Bytes / 1000 /
  // milliseconds is MB/s: eight clips are 536870912 bytes, which in 1000 ms gives about 537. The
  // figure for `up` includes the way back, as the posted body is returned.
  for (const p of [1])
    console.log(
      await page.run(`(async () => {
    const clip = await fetch(document.links[0].href).then((answer) => answer.arrayBuffer());
    const posted = await fetch("/", { method: "POST", body: "x".repeat(3e6) });
    const request = new XMLHttpRequest();
    request.open("GET", "/channel", false);
    request.send();
    const channel = new WebSocket("/channel");
    channel.onopen = () => channel.send("there and");
    const { data } = await new Promise((resolve, reject) => {
      channel.onmessage = resolve;
      channel.onerror = reject;
    });
    const times=[]; for (let i=0;i<200;i++){const a=performance.now(); await fetch("/",{method:"POST",body:"x"}).then(r=>r.text()); times.push(performance.now()-a)}
    times.sort((a,b)=>a-b);
    const a=performance.now(); let n=0; for(let i=0;i<8;i++){ const r=(await fetch(document.links[0].href)).body.getReader(); for(;;){const {done,value}=await r.read(); if(done)break; n+=value.length}}
    const down=n/1e3/(performance.now()-a);
    const big=new Uint8Array(200e6);
    const b=performance.now(); await fetch("/sink",{method:"POST",body:big}).then(r=>r.arrayBuffer()); const up=200e3/(performance.now()-b);
    return [isSecureContext, clip.byteLength, (await posted.text()).length, request.responseText, data, times[100], down, up];
  })()`),
    );
  console.log(asked.length);
  const first = await browser.openPage(proxy.admit("ui.own-app.localhost", "<p>new</p>"));
  // `openPage` returns once it is attached, which may be before the document has loaded.
  await new Promise((r) => setTimeout(r, 500));
  console.log(await first.run("document.documentElement.outerHTML+location+document.compatMode"));
  void stopped;
});
