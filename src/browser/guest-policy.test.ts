import assert from "node:assert/strict";
import { test } from "node:test";
import {
  guestMayNavigate,
  isAllowedAuthenticatedSessionUrl,
  safeProfileSegment,
  schemeOf,
} from "./guest-policy.ts";

const addresses: [string, scheme: string, mayShow: boolean, mayRequest: boolean][] = [
  ["about:blank", "about", true, true],
  ["about:blank#there", "about", false, true],
  ["HTTPS://films.example/a", "https", true, true],
  ["wss://films.example/", "wss", false, true],
  ["data:text/plain,a", "data", false, true],
  ["https://mara:secret@films.example/", "https", true, false],
  ["https://LOCALHOST./", "https", true, false],
  ["http://studio.localhost/", "http", true, false],
  ["http://[::1]/", "http", true, false],
  ["http://10.1.2.3/", "http", true, false],
  ["https://files.intranet/", "https", true, true],
  ["file:///etc/passwd", "file", false, false],
  ["tavren-app://app/", "tavren-app", false, false],
  ["mailto:mara@films.example", "mailto", false, false],
  ["films", "unreadable", false, false],
  ["", "empty", false, false],
];
for (const [address, scheme, mayShow, mayRequest] of addresses) {
  test(`a page of an outside site and "${address}"`, () => {
    assert.equal(schemeOf(address), scheme);
    assert.equal(guestMayNavigate(address), mayShow);
    assert.equal(isAllowedAuthenticatedSessionUrl(address), mayRequest);
  });
}

test("a name from outside leads out of no folder", () => {
  const names = ["../../etc", "a/b:c", "", "x".repeat(100), "acc_1-2.b"];
  const safe = ["_/../etc".replaceAll("/", "_"), "a_b_c", "default", "x".repeat(80), "acc_1-2.b"];
  assert.deepEqual(names.map(safeProfileSegment), safe);
});
