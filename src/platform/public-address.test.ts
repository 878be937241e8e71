/*
 * Checks the address rules on text alone first, then with a made-up resolver, so that no real name
 * is looked up. Two word lists feed the test of single addresses and a table feeds the one of
 * requests. The resolver answers both isPublicRequest and checkPublicUrl and notes each name it is
 * asked for. The last test stands apart and covers deadline.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deadline } from "./deadline.ts";
import {
  checkPublicUrl,
  isAllowedRequest,
  isPrivateAddress,
  isPublicRequest,
} from "./public-address.ts";

const PRIVATE =
  "0.0.0.0 10.1.2.3 127.0.0.1 169.254.1.1 172.31.255.255 192.168.0.1 100.64.0.1 224.0.0.1 " +
  "255.255.255.255 :: ::1 ::7f00:1 ::ffff:10.0.0.1 ::ffff:0:10.0.0.1 64:ff9b::10.0.0.1 " +
  "64:ff9b:1::808:808 2002:c0a8:101:: 2001:0:a00:1::f7f7:f7f7 2001:0:808:808::f5ff:fffe " +
  "fd00::1 fe80::1%eth0 [fe80::1] fec0::1 ff02::1";
const PUBLIC =
  "8.8.8.8 100.128.0.1 172.32.0.1 198.18.0.1 192.0.0.1 ::ffff:8.8.8.8 ::ffff:0:8.8.8.8 " +
  "64:ff9b::8.8.8.8 2002:808:808:: 2001:0:808:808::f7f7:f7f7 2606:4700::1111 example.org";

test("private and public addresses", () => {
  for (const address of PRIVATE.split(" ")) assert.ok(isPrivateAddress(address), address);
  for (const address of PUBLIC.split(" ")) assert.ok(!isPrivateAddress(address), address);
});

/**
 * The URL parser turns 127.1, 0x7f000001 and 2130706433 all into 127.0.0.1. Local endings count at
 * the end of a host alone, so corp.example.org passes.
 */
const requests: [address: string, isAllowed: boolean][] = [
  ["data:text/plain,x", true],
  ["blob:null/1234", true],
  ["blob:https://example.org/1234", true],
  ["blob:http://localhost/1234", false],
  ["own-work://token/page.html", true],
  ["own-media://local/1", false],
  ["file:///etc/passwd", false],
  ["https://example.org/", true],
  ["https://corp.example.org/", true],
  ["http://127.1/", false],
  ["http://0x7f000001/", false],
  ["http://2130706433/", false],
  ["http://[::1]/", false],
  ["ws://LOCALHOST./", false],
  ["wss://printer.lan/", false],
  ["https://a.b.corp../", false],
  ["https://intranet/", false],
  ["nonsense", false],
];
test("requests that may leave", () => {
  for (const [address, isAllowed] of requests) {
    assert.equal(isAllowedRequest(address, ["own-work"]), isAllowed, address);
  }
});

test("a name counts by all of its addresses", async () => {
  const names: Record<string, string[]> = {
    "good.example": ["93.184.216.34", "2606:4700::1111"],
    "mixed.example": ["93.184.216.34", "10.0.0.1"],
    "odd.example": ["elsewhere"],
    "none.example": [],
  };
  const asked: string[] = [];
  // A name missing from the table rejects, as a failed lookup does.
  const resolve = async (name: string) => {
    asked.push(name);
    return names[name] ?? Promise.reject(new Error("not found"));
  };
  // The final dot has to go before the lookup, since the table knows the name without it.
  assert.equal(await isPublicRequest("wss://good.example./", resolve), true);
  for (const name of ["mixed", "odd", "none", "lost"]) {
    assert.equal(await isPublicRequest(`https://${name}.example/`, resolve), false, name);
  }
  // Forgets the earlier lookups, so that the list shows whether an IP address or a data URL asks
  // for one.
  asked.splice(0);
  assert.equal(await isPublicRequest("http://8.8.8.8/", resolve), true);
  assert.equal(await isPublicRequest("data:,x", resolve), true);
  assert.deepEqual(asked, []);

  const { href } = await checkPublicUrl(" GOOD.example ", resolve);
  assert.equal(href, "https://good.example/");
  const local = "only public web pages can be opened, not this computer or its local network";
  const inside = "points into the local network; only public web pages can be opened";
  for (const [raw, message] of [
    [" ", "`url` is required"],
    [7, "`url` is required"],
    ["http://a b/", "not a web address: http://a b/"],
    ["example.org:8080", "only http and https pages can be opened"],
    ["file:///etc", "only http and https pages can be opened"],
    ["http://127.1", local],
    ["lost.example", "could not find lost.example: check the address"],
    ["none.example", "could not find none.example: check the address"],
    ["mixed.example", `mixed.example ${inside}`],
  ] as const) {
    await assert.rejects(checkPublicUrl(raw, resolve), { message }, String(raw));
  }
});

test("a deadline tells the work's own end, or that the time is over", async () => {
  assert.equal(await deadline(Promise.resolve(1), 60_000, "late"), 1);
  // The work rejects with a bare string, yet the caller must get an object with that text as its
  // message.
  await assert.rejects(deadline(Promise.reject("torn"), 60_000, "late"), { message: "torn" });
  const endless = new Promise(() => {});
  const alive = setTimeout(() => {}, 60_000); // the timer alone keeps nothing running
  await assert.rejects(deadline(endless, 10, "late"), { message: "late" });
  // Left alone, this timer would keep the process running for the rest of its minute.
  clearTimeout(alive);
});
