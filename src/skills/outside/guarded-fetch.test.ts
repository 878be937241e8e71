/*
 * Runs the same addresses through both clients and compares what each returns or throws. The pages
 * form a small web of redirects, and the table gives the wanted outcome for either client. The
 * cases lie right at the limits for redirects and size as well as beyond them.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { skillWeb } from "../../../tests/skill-web.ts";
import { guardedFetch, guardedPageFetch } from "./guarded-fetch.ts";

const to = (location?: string) => ({ status: 302, location });
/**
 * From `0` it takes six requests to reach `5`, just as many as are allowed; `more` adds a seventh.
 * The body `here` fills the limit of 4 bytes exactly, and `12345` is one too long.
 */
const PAGES = {
  "https://a.example/0": to("1"),
  "https://a.example/1": to("/2"),
  "https://a.example/2": to("https://b.example/3"),
  "https://b.example/3": to("4"),
  "https://b.example/4": to("5"),
  "https://b.example/5": "here",
  "https://a.example/more": to("0"),
  "https://a.example/plain": to("http://b.example/5"),
  "https://a.example/lost": to(),
  "https://a.example/kept": { status: 304 },
  "https://a.example/inside": to("https://router.lan/"),
  "https://a.example/large": "12345",
};
/**
 * A string has to equal the whole outcome, while an expression has to match only a part of it.
 */
const asked: [path: string, source: RegExp | string, page: RegExp | string][] = [
  ["0", "200 https://b.example/5 here", "200 https://b.example/5 here"],
  ["none", "404 https://a.example/none ", "404 https://a.example/none "],
  ["more", /fetch_failed Exceeded maximum redirect hops \(5\)/, /too many redirects/],
  ["plain", /ssrf_blocked Blocked non-HTTPS protocol: http:/, /ssrf.* \(http:\)/],
  ["lost", /fetch_failed Redirect \(302\) missing Location/, /location \(302\)/],
  ["kept", /fetch_failed Redirect \(304\) missing Location/, /location \(304\)/],
  ["inside", /ssrf_blocked it leads inside/, /ssrf_blocked it leads inside/],
  ["large", /fetch_failed .*size \(4 bytes\)/, /page exceeded 4 bytes/],
];
for (const [path, source, page] of asked) {
  test(`what comes of a request for ${path}`, async () => {
    for (const [get, wanted] of [
      [guardedFetch, source],
      [guardedPageFetch, page],
    ] as const) {
      // Made anew for each client, so that the list of requests holds those of one run only.
      const web = skillWeb(PAGES);
      const checkUrl = async (address: string) => {
        if (address.includes("router.lan")) throw new Error("it leads inside");
        return new URL(address);
      };
      const deps = { ...web.deps, checkUrl };
      const got = await get(`https://a.example/${path}`, { maxBytes: 4 }, deps).then(
        ({ status, finalUrl, body }) => `${status} ${finalUrl} ${body}`,
        (error) => `${error.code} ${error.message}`,
      );
      if (typeof wanted === "string") assert.equal(got, wanted);
      else assert.match(got, wanted);
      // The refusal has to come before the request: the inner address must not have been asked at
      // all.
      assert.ok(!web.asked.some((url) => url.includes("router.lan")));
    }
  });
}
