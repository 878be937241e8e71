/*
 * Checks that texts and whole reports lose the home folder, tokens and media handles, and that of
 * the user only the account's id stays. Each pair in the table becomes a test of its own. The home
 * folder is passed in, so the results don't depend on the computer that runs them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { registerSchemes } from "../platform/addresses.ts";
import { accountOnly, scrubDeep } from "./scrub.ts";

const HOME = "/home/ann";
/**
 * 32 hex digits in both cases, as the patterns ignore case.
 */
const TOKEN = "0123456789abcdef0123456789ABCDEF";
// Comes before any scrubbing: the second pair expects a `.localhost` address to return under its
// scheme.
registerSchemes([{ scheme: "tavren-work" }, { scheme: "tavren-media" }]);

const texts: [string, string][] = [
  [`at TAVREN-WORK://${TOKEN}/a/b.js:1`, "at tavren-work://<token>/a/b.js:1"],
  [`http://${TOKEN.toLowerCase()}.tavren-work.localhost/a`, "tavren-work://<token>/a"],
  [`tavren-media://local/${TOKEN} `, "tavren-media://local/<handle> "],
  [`${HOME}/Videos, file://${HOME}`, "~/Videos, file://~"],
  ["authorization: bearer eyJ.a-b_c~d+e/f== x", "authorization: Bearer <token> x"],
  [`Bearer ${HOME}`, "Bearer <token>"],
];
for (const [text, clean] of texts) {
  test(`reported: ${clean}`, () => assert.equal(scrubDeep(text, HOME), clean));
}

test("a home folder isn't told by the addresses in an error's stack either", () => {
  // The folder is percent-encoded here, so only its form as a file address matches, not the plain
  // path.
  const stack = "Error: x\n    at file:///home/J%C3%BCrgen%20M/studio/main.ts:3:9";
  const clean = "Error: x\n    at file://~/studio/main.ts:3:9";
  assert.equal(scrubDeep(stack, "/home/Jürgen M"), clean);
});

test("a whole report is cleaned, whatever it is made of", () => {
  const at = new Date();
  const cause = { [HOME]: HOME };
  const error = Object.assign(new TypeError(`no ${HOME}/x`, { cause }), { stack: HOME, code: 5 });
  const report = { error, at, form: /\/home\/ann\/x/gi, none: undefined, list: [HOME, null, 1] };
  // `JSON.parse` makes "__proto__" a member of its own; in an object literal it would set the
  // prototype.
  const loop = Object.assign(JSON.parse(`{"__proto__": "${HOME}"}`), { report });
  loop.self = loop;

  const clean = scrubDeep(loop, HOME);
  // The loop must close within the copy, not lead back to the original.
  assert.equal(clean.self, clean);
  assert.deepEqual(Object.getOwnPropertyDescriptor(clean, "__proto__")?.value, "~");
  assert.deepEqual(clean.report, {
    error: { name: "TypeError", message: "no ~/x", stack: "~", cause: { "~": "~" }, code: 5 },
    at,
    form: "/~/x/gi",
    list: ["~", null, 1],
  });
  assert.equal(error.message, `no ${HOME}/x`);
  // A home of "/" is skipped, or each slash would become "~".
  assert.equal(scrubDeep("/a/b", "/"), "/a/b");
});

test("a report says of the user only the account", () => {
  const user = { id: "a1", email: "ann@site.example", ip_address: "10.0.0.1" };
  assert.deepEqual(accountOnly({ level: "info", user }), { level: "info", user: { id: "a1" } });
  assert.deepEqual(accountOnly({ user: { ...user, id: "" } }), {});
});
