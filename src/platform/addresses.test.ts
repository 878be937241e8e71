/*
 * Checks the translation between own addresses and the browser's localhost names, in both
 * directions, in whole texts and in streamed pages. The patterns are state of the module, set once
 * by the registration below, and every later test relies on them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  fromBrowserText,
  isOwnHost,
  registerSchemes,
  rewriteBody,
  toBrowserText,
} from "./addresses.ts";

registerSchemes([{ scheme: "own-media" }, { scheme: "own-app", codeCache: true }]);

/**
 * In the JSON case the newline is written as \n, so the letter n stands directly before the
 * scheme, and the address must be found all the same. The last pair has a host of 63 letters, the
 * longest allowed.
 */
const bothWays: [string, string][] = [
  ["own-app://ui", "http://ui.own-app.localhost"],
  [
    JSON.stringify({
      text: "\nown-app://ui\n",
      list: ["own-media://local/é?a=b@c", "own-app://ui"],
    }),
    JSON.stringify({
      text: "\nhttp://ui.own-app.localhost\n",
      list: ["http://local.own-media.localhost/é?a=b@c", "http://ui.own-app.localhost"],
    }),
  ],
  [
    "See own-app://ui. Or (own-app://ui), own-app://ui:",
    "See http://ui.own-app.localhost. Or (http://ui.own-app.localhost), http://ui.own-app.localhost:",
  ],
  [`own-app://${"a".repeat(63)}/`, `http://${"a".repeat(63)}.own-app.localhost/`],
];
for (const [own, browser] of bothWays) {
  test(`'${own}' is '${browser}' in the browser`, () => {
    assert.equal(toBrowserText(own), browser);
    assert.equal(fromBrowserText(browser), own);
  });
}

// Taken for an address of ours, each would lead to another place.
const elsewhere = [
  "own-app://ui.example.com/",
  "own-app://ui@example.com/",
  "own-app://ui,x@example.com/",
  "own-app://ui:x@example.com/",
  "own-app://ui:8080/",
  `own-app://${"a".repeat(64)}/`,
  "own-other://ui/",
  "http://ui.own-app.localhost.example.com/",
  "http://ui.own-app.localhost@example.com/",
  "http://ui.own-app.localhost,x@example.com/",
  "http://ui.own-app.localhost:8080/",
  "https://ui.own-app.localhost/",
  "http://a.ui.own-app.localhost/",
  "http://ui.own-other.localhost/",
];
for (const text of elsewhere) {
  test(`'${text}' stays as it is`, () => {
    assert.equal(toBrowserText(text), text);
    assert.equal(fromBrowserText(text), text);
    assert.equal(isOwnHost(text.slice("http://".length, -1)), false);
  });
}

test("a page is rewritten wherever its pieces are cut", async () => {
  const page = "<p>é 世 own-app://ui/a own-media://x.y/ own-app://ui</p>own-app://".repeat(5);
  const whole = Buffer.from(page);
  for (let cut = 0; cut <= whole.length; cut++) {
    const pieces = [whole.subarray(0, cut), whole.subarray(cut, cut + 1), whole.subarray(cut + 1)];
    const rewritten = new Response(rewriteBody(ReadableStream.from(pieces)));
    assert.equal(await rewritten.text(), toBrowserText(page), `cut at ${cut}`);
  }
});

test("a scheme's name can't break out of a host name", () => {
  for (const scheme of ["Own", "1own", "own.app", "own+app", ""]) {
    // The names are checked before any pattern is replaced, so these failures leave the registered
    // schemes in force.
    assert.throws(() => registerSchemes([{ scheme }]), /can't be a scheme's name/);
  }
});
