/*
 * Checks how ticket addresses are read back into model files, and how long a ticket goes on being
 * used. The second test drives the fetcher with a hand-moved clock, status and ticket counter that
 * its fake fetches share, so its steps build on each other and must keep their order.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  createTicketModelFetcher,
  parseTicketRequestUrl,
  ticketRequestUrl,
} from "./model-tickets.ts";

/**
 * A missing file, an empty rev, a broken escape and a foreign scheme each give null.
 */
const addresses: [address: string, file: object | null][] = [
  [ticketRequestUrl("dfn3", "1", "a b/c.onnx"), { id: "dfn3", rev: "1", file: "a b/c.onnx" }],
  ["tavren-model-ticket://x/1", null],
  ["tavren-model-ticket://x//y", null],
  ["tavren-model-ticket://x/1/%", null],
  ["https://x/1/y", null],
];
for (const [address, file] of addresses) {
  test(`what ${address} stands for`, () => assert.deepEqual(parseTicketRequestUrl(address), file));
}

test("a ticket is used until it has nearly run out or is refused", async () => {
  let now = 1_000_000;
  let status = 200;
  let tickets = 0;
  let answer: unknown = null;
  const fetched: string[] = [];
  const fetcher = createTicketModelFetcher({
    siteOrigin: "https://site/",
    version: "1.0.0",
    platform: "linux",
    shellLevel: 12,
    secret: "5".repeat(64),
    nowMs: () => now,
    async ticketFetch(url) {
      assert.equal(url, "https://site/api/desktop/model-ticket");
      return Response.json(answer ?? { url: `file-${++tickets}`, expiresAt: now + 61_000 });
    },
    async downloadFetch(url) {
      fetched.push(url);
      return new Response(null, { status });
    },
  });
  const get = async () => (await fetcher(ticketRequestUrl("dfn3", "1", "enc.onnx"), {})).status;

  await get();
  now += 30_000; // 31 s are left
  await get();
  now += 1000; // 30 s
  await get();
  assert.deepEqual(fetched.splice(0), ["file-1", "file-1", "file-2"]);
  // The kept file-2 still has 61 s, so its refusal brings one new ticket; the 403 for file-3 is
  // then handed back.
  status = 403;
  assert.equal(await get(), 403);
  assert.deepEqual(fetched.splice(0), ["file-2", "file-3"]);
  // file-3 has 1 s left and is replaced unused. The refused file-4 was just given, so nothing is
  // tried again.
  now += 60_000;
  assert.equal(await get(), 403);
  assert.deepEqual(fetched.splice(0), ["file-4"]);
  now += 60_000;
  answer = { url: "file", expiresAt: "tomorrow" };
  assert.equal(await get(), 502);
  await fetcher("https://elsewhere/file", {});
  assert.deepEqual(fetched, ["https://elsewhere/file"]);
});
