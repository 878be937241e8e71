/*
 * Runs followRedirects against a small local server whose first answer redirects to a path in raw
 * UTF-8 bytes.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import test from "node:test";
import { followRedirects } from "./redirects.ts";

test("a redirect leads to a file with a Korean name, also when the server writes it as it is", async () => {
  // Node writes header text as one byte per character, so latin1 puts the UTF-8 bytes on the wire
  // unescaped; 영 travels as ec 98 81.
  const location = Buffer.from("/영상/가을.mp4").toString("latin1");
  const server = createServer(({ url }, answer) => {
    if (url === "/") answer.writeHead(302, { location });
    answer.end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  try {
    const { url } = await followRedirects(
      `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      {
        check: async (address) => new URL(address),
        ask: (address) => fetch(address, { redirect: "manual" }),
        maxRequests: 2,
      },
    );
    assert.equal(decodeURI(url.pathname), "/영상/가을.mp4");
  } finally {
    // fetch may keep its connection open, which would hold up the closing.
    server.closeAllConnections();
    server.close();
  }
});
