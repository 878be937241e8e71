/*
 * Measures how fast pages in headless Chromium fetch, send and receive, and prints the figures
 * without judging them. The same script runs three times: against the scheme server through the
 * proxy, against a plain HTTP server through the same proxy, and against that server directly. The
 * differences show what the proxy and the scheme server cost.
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

/**
 * An answer carries the `id` of its command, with a `result` or an `error`. An event has a
 * `method` and no `id`.
 */
type Message = {
  id?: number;
  method?: string;
  params: any;
  sessionId?: string;
  result?: any;
  error?: object;
};

/** Headless Chromium behind a proxy, spoken to over its debugging pipe. */
async function startBrowser(proxy: Proxy, profile: string, direct = false) {
  // Chromium normally goes around a proxy for loopback addresses. `<-loopback>` takes that
  // exception away, without which the second measurement would not pass through the proxy. As
  // root, Chromium doesn't start with its sandbox.
  const child = spawn(
    "chromium",
    [
      "--headless=new",
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      ...(direct ? [] : [`--proxy-server=127.0.0.1:${proxy.port}`]),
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
  // With --remote-debugging-pipe the browser reads commands from descriptor 3 and writes messages
  // to descriptor 4.
  const [, , , commands, messages] = child.stdio as unknown as [0, 0, 0, Writable, Readable];
  const waiting = new Map<number, (message: Message) => void>();
  const listeners = new Set<(message: Message) => void>();
  let lastId = 0;
  let text = "";
  messages.setEncoding("utf8").on("data", (piece) => {
    // Each message ends with a NUL, but a piece may end anywhere. From `{..}\0{"i` the first part
    // is parsed, and `{"i` waits in `text` for the next piece.
    const parts = (text + piece).split("\0");
    text = parts.pop() ?? "";
    for (const part of parts) {
      const message: Message = JSON.parse(part);
      if (message.id) waiting.get(message.id)?.(message);
      else for (const listener of listeners) listener(message);
    }
  });
  async function send(method: string, params: object = {}, sessionId?: string): Promise<any> {
    // The first id is 1, so the check for an id above never takes an answer for an event.
    const id = ++lastId;
    const answered = new Promise<Message>((resolve) => waiting.set(id, resolve));
    commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    const { result, error } = await answered;
    if (error) throw new Error(`${method}: ${JSON.stringify(error)}`);
    return result;
  }
  async function openPage(url: string) {
    const { targetId } = await send("Target.createTarget", { url });
    // A flattened session shares the one pipe: its messages are told apart by `sessionId` alone.
    const { sessionId } = await send("Target.attachToTarget", { targetId, flatten: true });
    return {
      send: (method: string, params?: object) => send(method, params, sessionId),
      /** The value of a script in the page; promises are awaited. */
      async run(script: string) {
        const how = { expression: script, awaitPromise: true, returnByValue: true };
        const { result, exceptionDetails } = await send("Runtime.evaluate", how, sessionId);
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
      // The listener has to be there before Fetch is enabled, since from then on every request of
      // the page stands still until it is continued.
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
      // Otherwise each measured request would still take a detour over the pipe.
      await page.send("Fetch.disable");
    },
    async [Symbol.asyncDispose]() {
      if (child.exitCode === null) {
        child.kill("SIGKILL");
        await once(child, "close");
      }
    },
  };
}

test("bench", async () => {
  registerSchemes([{ scheme: "own-media" }, { scheme: "own-app" }]);
  await using folder = await mkdtempDisposable(join(tmpdir(), "network-"));
  const socket = join(folder.path, "socket");
  await using server = new SchemeServer({ socket });
  await server.listen();
  await using proxy = await openProxy({ ownHosts: [".own-app.localhost"], socket });
  // PIECE sets the size of the chunks in bytes, to compare how it affects the throughput.
  const piece = new Uint8Array(+process.env.PIECE! || 65536);
  server.handle("own-app", async ({ method, url, body }) => {
    if (method === "POST") {
      // The body is read to its end, so that the time of an upload covers all of it.
      let n = 0;
      if (body) for await (const p of body) n += p.length;
      return new Response(String(n));
    }
    if (url.endsWith("/big")) {
      // 256e6 / 65536 is 3906.25, which makes 3907 chunks, or 256,049,152 bytes. The page counts
      // what really arrives.
      let n = 256e6 / piece.length;
      return new Response(
        new ReadableStream({
          // Called only when the stream has room, so a slow reader holds the sender back instead
          // of filling the memory.
          pull(c) {
            c.enqueue(piece);
            if (--n <= 0) c.close();
          },
        }),
        { headers: { "cache-control": "no-store" } },
      );
    }
    return new Response("hi", {
      headers: { "content-type": "text/html", "cache-control": "no-store" },
    });
  });
  const plain = createServer((req, res) => {
    res.setHeader("cache-control", "no-store");
    if (req.url === "/big") {
      let n = 256e6 / piece.length;
      const go = () => {
        // When `write` returns false, its piece is still accepted, and the loop goes on at the
        // next "drain". The count comes to 3907 pieces here too.
        while (n-- > 0) if (!res.write(piece)) return;
        res.end();
      };
      res.on("drain", go);
      go();
    } else if (req.method === "POST") {
      // Without a reader for the data, "end" would never come.
      req.on("data", () => {});
      req.on("end", () => res.end("ok"));
    } else {
      res.setHeader("content-type", "text/html");
      res.end("hi");
    }
  });
  // Longer than the default of a few seconds, so that an idle connection isn't closed between two
  // measurements.
  plain.keepAliveTimeout = 60000;
  plain.listen(0, "127.0.0.1");
  await once(plain, "listening");
  const port = (plain.address() as AddressInfo).port;
  await using browser = await startBrowser(proxy, join(folder.path, "profile"));
  const page = await browser.openPage("about:blank");
  await browser.logIn(page, proxy, toBrowserText(`${UI}/`));
  // The addresses are relative, so the script measures whichever server its page came from. `get`
  // and `post` are the medians of 300 requests in milliseconds. The others are megabytes per
  // second, as bytes / 1000 / milliseconds: 200e6 bytes in 500 ms give 400. `down` reads chunk by
  // chunk and `down2` all at once; `up` sends an array and `up2` a Blob.
  const script = `(async () => {
    const q=async(f,n=300)=>{const t=[];for(let i=0;i<n;i++){const a=performance.now();await f();t.push(performance.now()-a)}t.sort((a,b)=>a-b);return t[n>>1].toFixed(2)+"ms"};
    const get=await q(()=>fetch("/x").then(r=>r.text()));
    const post=await q(()=>fetch("/x",{method:"POST",body:"x"}).then(r=>r.text()));
    const a=performance.now(); let n=0; const r=(await fetch("/big")).body.getReader(); for(;;){const {done,value}=await r.read(); if(done)break; n+=value.length}
    const down=n/1e3/(performance.now()-a);
    const a2=performance.now(); n=(await (await fetch("/big")).arrayBuffer()).byteLength;
    const down2=n/1e3/(performance.now()-a2);
    const big=new Uint8Array(200e6);
    const b=performance.now(); await fetch("/sink",{method:"POST",body:big}).then(r=>r.text()); const up=200e3/(performance.now()-b);
    const bb=new Blob([big]);
    const b2=performance.now(); await fetch("/sink",{method:"POST",body:bb}).then(r=>r.text()); const up2=200e3/(performance.now()-b2);
    return {get,post,down,down2,up,up2};
  })()`;
  console.log("own", await page.run(script));
  await page.send("Page.navigate", { url: `http://127.0.0.1:${port}/` });
  console.log("outside through proxy", await page.run(script));
  await browser[Symbol.asyncDispose]();
  // Without a proxy there are no credentials to teach, so this browser needs no `logIn`.
  await using b2 = await startBrowser(proxy, join(folder.path, "profile2"), true);
  const p2 = await b2.openPage(`http://127.0.0.1:${port}/`);
  // The target is there before its page has loaded, and a script begun too early would be lost
  // with the document that it ran in.
  await new Promise((r) => setTimeout(r, 500));
  console.log("no proxy", await p2.run(script));
  await b2[Symbol.asyncDispose]();
  plain.close();
  // Connections that are kept alive could otherwise hold the server open.
  plain.closeAllConnections();
});
