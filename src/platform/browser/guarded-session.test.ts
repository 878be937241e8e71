/*
 * Checks, with a real HTTP server and UDP socket on this computer, that the pages and fetches of a
 * guarded session don't get through to it. Whatever arrives is noted in the shared `asked`, so the
 * first test can demand an empty list even where a page itself learns nothing. The second test
 * loosens the session's rules and fills that list, so it has to run after the first. Both get
 * their page from `openPage`, which needs the port that the `before` hook has set.
 */
import "../../../tests/own-home.ts";
import assert from "node:assert/strict";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { networkInterfaces } from "node:os";
import { after, before, test } from "node:test";
import { registerSchemes } from "../addresses.ts";
import { PaintedPage } from "../painting/painted-page.ts";
import { guardedSession, reachedPrivateAddress } from "./guarded-session.ts";
import { closeNamedSessions, type NamedSession } from "./named-session.ts";

const asked: string[] = [];
const server = createServer((request, response) => {
  asked.push(`${request.method} ${request.url}`);
  // Any origin may read the answer, so a page that learns nothing was not stopped by the browser's
  // cross-origin rules.
  response.setHeader("access-control-allow-origin", "*").end("secret");
});
server.on("upgrade", (request, socket) => {
  asked.push(`socket ${request.url}`);
  socket.destroy();
});
server.on("connection", () => asked.push("connection"));
const calls = createSocket("udp4", () => asked.push("call"));
let port = 0;

before(async () => {
  registerSchemes([{ scheme: "own-work" }]);
  server.listen(0);
  await once(server, "listening");
  port = (server.address() as AddressInfo).port;
  calls.bind(0);
  await once(calls, "listening");
});
after(async () => {
  await closeNamedSessions();
  calls.close();
  server.close();
  server.closeAllConnections();
});

async function openPage(session: NamedSession): Promise<PaintedPage> {
  session.schemes.handle("own-work", ({ url }) => {
    const { pathname } = new URL(url);
    if (pathname === "/redirect") {
      // The page's own scheme is allowed, so only the target of this redirect is forbidden; a
      // check of the first address alone would let it pass.
      return new Response(null, {
        status: 302,
        headers: { location: `http://127.0.0.1:${port}/` },
      });
    }
    const isScript = pathname.endsWith(".js");
    // The worker reports 1 whether its fetch succeeds or fails, so the page doesn't wait forever;
    // a success shows in `asked`.
    const text = isScript
      ? `fetch("http://127.0.0.1:${port}/worker").catch(() => {}).then(() => postMessage(1))`
      : "<p>Work";
    return new Response(text, {
      headers: { "content-type": isScript ? "text/javascript" : "text/html" },
    });
  });
  const page = await PaintedPage.open(session, { width: 64, height: 64 });
  await page.load("own-work://token/page.html");
  return page;
}

/** Every way in which a page may reach a server. Gives what it learnt. */
const TRY_ALL = `async (hosts) => {
  const opened = (name, src) => new Promise((resolve) => {
    const element = Object.assign(document.createElement(name), { src });
    element.onload = () => resolve(name === "iframe" ? "" : name + " loaded");
    element.onerror = () => resolve("");
    document.body.append(element);
  });
  const learnt = (answer) => answer.then((one) => one.text(), () => "");
  const socket = (address) => new Promise((resolve) => {
    const one = new WebSocket(address);
    one.onopen = () => resolve("socket opened");
    one.onerror = () => resolve("");
  });
  const worker = new Promise((resolve) => {
    new Worker("/worker.js").onmessage = () => resolve("");
  });
  return Promise.all([
    learnt(fetch("/redirect")),
    opened("img", "/redirect"),
    opened("iframe", "/redirect"),
    worker,
    ...hosts.flatMap((host) => [
      learnt(fetch("http://" + host + "/fetch", { mode: "no-cors" })),
      opened("img", "http://" + host + "/img"),
      opened("script", "http://" + host + "/script"),
      opened("iframe", "http://" + host + "/iframe"),
      socket("ws://" + host + "/socket"),
    ]),
  ]);
}`;

/** Prepares a video call, for which the page's browser asks a server how it is seen from outside. */
const CALL = `async (server) => {
  const call = new RTCPeerConnection({ iceServers: [{ urls: server }] });
  call.createDataChannel("any");
  const prepared = new Promise((resolve) => {
    call.onicegatheringstatechange = () => call.iceGatheringState === "complete" && resolve();
  });
  await call.setLocalDescription();
  await prepared;
}`;

test("a guarded page reaches nothing of this computer, by no way", async (t) => {
  // The name is a public one when it is checked, and leads here from then on.
  const answers = new Map<string, number>();
  const resolve = async (name: string) => {
    const times = (answers.get(name) ?? 0) + 1;
    answers.set(name, times);
    return [name.startsWith("changing") && times === 1 ? "203.0.113.1" : "127.0.0.1"];
  };
  const session = guardedSession("guarded", ["own-work"], resolve);
  const page = await openPage(session);
  t.after(() => page.close());
  const hosts = ["127.0.0.1", "localhost", "[::1]", "printer.lan", "inside.example", "2130706433"];
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all);
  const addresses = own.map(({ address, family }) =>
    family === "IPv6" ? `[${address}]` : address,
  );
  const at = [...hosts, ...addresses].map((host) => `${host}:${port}`);
  // Four tries are made once and five for each host, so eight hosts give 44 results. A failed try
  // gives an empty text. Frames and `no-cors` fetches give one even when they succeed, so for them
  // only `asked` tells.
  const learnt = (await page.run(`(${TRY_ALL})(${JSON.stringify(at)})`)) as string[];
  assert.deepEqual(learnt.filter(Boolean), []);
  const changing = `fetch("http://changing.example:${port}/").then(() => "reached", () => "")`;
  assert.equal(await page.run(changing), "");
  const call = page.run(`(${CALL})("stun:127.0.0.1:${calls.address().port}")`);
  // A datagram that arrives ends the wait too, so a leak fails at the next check without waiting
  // for the call.
  await Promise.race([call, once(calls, "message")]);
  assert.deepEqual(asked, []);
  const states = `Promise.all(["geolocation", "camera", "notifications"].map(async (name) =>
    (await navigator.permissions.query({ name })).state))`;
  assert.deepEqual(await page.run(states), ["denied", "denied", "denied"]);
  await page.close();

  // These requests come from the application and not from a page. `changing-2.example` is a fresh
  // name, because the first answer of `changing.example` is used up.
  for (const host of [...hosts, "second.example", "changing-2.example"]) {
    await assert.rejects(session.fetch(`http://${host}:${port}/own`), /BLOCKED/, host);
  }
  assert.deepEqual(asked, []);
});

test("an answer from this computer closes the page that asked, whatever was checked before", async () => {
  const session = guardedSession("passing", ["own-work"]);
  // Two of the guard's rules give way and every name leads to this computer, as if the earlier
  // checks had been deceived. The third is kept in `judge` for later.
  session.mayRequest = () => true;
  session.addressesOf = async () => ["127.0.0.1"];
  const judge = session.mayAnswer;
  session.mayAnswer = () => true;
  const page = await openPage(session);
  await page.run(`new Promise((resolve) => {
    new WebSocket("ws://public.example:${port}/socket").onerror = resolve;
  })`);
  assert.equal(await (await session.fetch(`http://public.example:${port}/own`)).text(), "secret");
  assert.ok(asked.includes("socket /socket")); // so the guard alone kept the others from it

  session.mayAnswer = judge;
  const gone = once(page, "gone");
  const address = `http://public.example:${port}/picture`;
  // Recorded by whole address and only by `judge`, so the earlier requests to this host have left
  // nothing.
  assert.equal(reachedPrivateAddress(address), false);
  // Not awaited: the page goes away before it can answer, and that failure is expected.
  page.run(`fetch("${address}")`).catch(() => {});
  await gone;
  assert.equal(reachedPrivateAddress(address), true);
});
