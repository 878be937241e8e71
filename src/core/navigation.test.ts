import assert from "node:assert/strict";
import { test } from "node:test";
import { browserUrl, isDeepLinkTarget, navigationVerdict, originOf } from "./navigation.ts";
import { SITE_ORIGIN, UI_ORIGIN } from "./origins.ts";

const addresses: { address: string; verdict: string; browser?: string; deepLink?: true }[] = [
  { address: `${UI_ORIGIN}/ja/studio/p1?x=1`, verdict: "allow", deepLink: true },
  { address: `${UI_ORIGIN}/auth/callback?code=1`, verdict: "allow" },
  {
    address: `${UI_ORIGIN}/en/pricing?from=app#plans`,
    verdict: "browser",
    browser: `${SITE_ORIGIN}/en/pricing?from=app#plans`,
  },
  {
    address: `${UI_ORIGIN}//evil.example/x`,
    verdict: "browser",
    browser: `${SITE_ORIGIN}//evil.example/x`,
  },
  {
    address: "https://other.example/studio",
    verdict: "browser",
    browser: "https://other.example/studio",
  },
  { address: "tavren-app://site/studio", verdict: "block" },
  { address: "tavren-app://app.example/studio", verdict: "block" },
  { address: "file:///etc/passwd", verdict: "block" },
  { address: "javascript:alert(1)", verdict: "block" },
  { address: "/en/studio", verdict: "block" },
];
for (const { address, verdict, browser, deepLink = false } of addresses) {
  test(`an own window going to ${address}: ${verdict}`, () => {
    assert.equal(navigationVerdict(address, true), verdict);
    assert.equal(navigationVerdict(address, false), "allow");
    assert.equal(isDeepLinkTarget(address), deepLink);
    if (verdict !== "allow") assert.equal(browserUrl(address), browser ?? null);
  });
}

test("the application's own schemes have origins", () => {
  assert.equal(originOf("tavren-media://local/0123"), "tavren-media://local");
  assert.equal(originOf("tavren-work:/index.html"), null);
  assert.equal(originOf("data:text/html,hello"), null);
  assert.equal(originOf("no address"), null);
});
