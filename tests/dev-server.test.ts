/*
 * Runs a small HTTP and WebSocket server on localhost, points a studio at it through
 * TAVREN_UI_DEV_URL, and checks that the page gets the desktop bridge, a live socket and its
 * cookies. Requests and socket connections go into one list in order of arrival, which the test
 * compares whole. It then stops the server, waits for a page with one link, and starts another
 * server for that link to reach.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { WebSocketServer } from "ws";
import { home } from "./own-home.ts";
import { Studio } from "./studio.ts";

/** A development server with a page and a socket, which keeps what it is asked. */
async function startDevServer(port = 0) {
  const asked: { url?: string; cookie?: string }[] = [];
  const note = ({ url, headers: { cookie } }: IncomingMessage) => asked.push({ url, cookie });
  const server = createServer((request, response) => {
    note(request);
    response.setHeader("content-type", "text/html");
    // The icon is a data URL, so the browser doesn't ask for one and add an entry to `asked`.
    response.end('<title>Dev</title><link rel="icon" href="data:,"><p>In development');
  });
  const sockets = new WebSocketServer({ server });
  sockets.on("connection", (socket, request) => {
    note(request);
    socket.on("message", (text) => socket.send(`${text} and back`));
  });
  server.listen(port, "localhost");
  await once(server, "listening");
  return {
    asked,
    port: (server.address() as AddressInfo).port,
    [Symbol.dispose]() {
      // `closeAllConnections` leaves out connections upgraded to WebSockets, so these are ended
      // here. The test disposes by hand and again through `using`; a second `close` without a
      // callback throws nothing.
      for (const socket of sockets.clients) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}

const hasBridge = `document.title === "Dev" && tavrenDesktop.preventSleep("test")
  .then((id) => tavrenDesktop.allowSleep(id)).then(() => true)`;

test("the editor comes from a development server", async () => {
  using server = await startDevServer();
  const { asked, port } = server;
  await using studio = new Studio(home, { TAVREN_UI_DEV_URL: `http://localhost:${port}` });
  await studio.until(hasBridge);

  const live = `new Promise((resolve, reject) => {
    document.cookie = "own=1; path=/";
    const socket = new WebSocket("/live");
    socket.onopen = () => socket.send("there");
    socket.onmessage = ({ data }) => resolve(data);
    socket.onerror = reject;
  })`;
  assert.equal(await studio.run(live), "there and back");
  await studio.run("window.isOld = true; location.reload()");
  // The title and the bridge hold on the old page too, so the mark on its `window` tells when a
  // new document has replaced it.
  await studio.until(`!window.isOld && ${hasBridge}`);
  assert.deepEqual(asked, [
    { url: "/en/studio", cookie: undefined },
    { url: "/live", cookie: "own=1" },
    { url: "/en/studio", cookie: "own=1" },
  ]);

  server[Symbol.dispose]();
  await studio.run("location.reload()");
  await studio.until("location.protocol === 'data:' && document.links.length === 1");
  // The studio was given its address once, at the start, so the second server has to take the same
  // port.
  using _again = await startDevServer(port);
  await studio.run("document.links[0].click()");
  await studio.until(hasBridge);
});
