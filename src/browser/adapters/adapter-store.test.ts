/*
 * Tests first which signed bundles are accepted, and then how the store chooses between built-in,
 * fetched and cached documents. The second test is one long story: its stores share a cache file,
 * a clock and a count of requests, so each step rests on those before it.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { document, signedManifest, siteKey } from "../../../tests/upload-site.ts";
import { publicKeyFrom } from "../../shell/maker-signature.ts";
import { verifySignedAdapterEnvelope } from "./adapter-bundle.ts";
import { Ed25519AdapterStore } from "./adapter-store.ts";

const keys = [publicKeyFrom(siteKey) ?? assert.fail()];
const made = signedManifest();
/**
 * One candidate more than a locator may have, which makes `crowded` break the schema.
 */
const locators = Array(17).fill({ kind: "css", selector: "a" });
const crowded = { ...document, submit: { publishButton: { candidates: locators } } };

/**
 * Each row has a title, an envelope and the start of the expected reason, or undefined when it
 * must be accepted. The row for a newer studio isn't signed anew, and still reports the level
 * because that is checked before the signature.
 */
const envelopes: [string, unknown, string | undefined][] = [
  ["as it was signed", { ...made, extra: 1 }, undefined],
  ["with another date", { ...made, issuedAt: "2027" }, "ed25519_signature_rejected"],
  ["with another text", { ...made, payloadJson: "{}" }, "sha256_mismatch"],
  [
    "for a newer studio",
    { ...made, minShellLevel: 13 },
    "shell_level_too_low: requires 13, have 12",
  ],
  [
    "with one bad document",
    signedManifest(1, { a: document, b: crowded }),
    "invalid_payload_schema",
  ],
  ["that is none", null, "invalid_envelope"],
];
for (const [how, envelope, reason] of envelopes) {
  test(`a bundle of documents ${how}`, () => {
    const verdict = verifySignedAdapterEnvelope(envelope, keys);
    if (reason)
      assert.ok(!verdict.ok && verdict.reason.startsWith(reason), JSON.stringify(verdict));
    else assert.ok(verdict.ok && !("extra" in verdict.envelope));
  });
}

test("newer documents take the place of the built-in ones, and older ones never do", async () => {
  await using temp = await mkdtempDisposable(join(tmpdir(), "adapters-"));
  const cachePath = join(temp.path, "connectors", "cache.json");
  const warnings: string[] = [];
  let answer = signedManifest(5, {
    douyin: { ...document, platform: "douyin" },
    made_films: document,
  });
  let asked = 0;
  // Far enough from zero that the first question already starts a fetch.
  let now = 1e9;
  const options = {
    keys,
    cachePath,
    now: () => now,
    log: { warn: (text: string) => warnings.push(text) },
    async fetchImpl() {
      asked++;
      return Response.json(answer);
    },
  };
  const store = new Ed25519AdapterStore(options);
  assert.equal(
    (await store.getPublishAdapter("douyin"))?.urls.loginUrl,
    "https://creator.douyin.com/",
  );
  assert.equal(await store.refreshNow(), true);
  // The first question had started a fetch in the background, and `refreshNow` joined it instead
  // of sending a second one.
  assert.equal(asked, 1);
  const listed = (await store.listPublishAdapters()).map(({ platform }) => platform);
  // A replaced document keeps its built-in place, and a new platform comes at the end.
  assert.deepEqual(listed, ["douyin", "xiaohongshu", "bilibili", "made_films"]);
  assert.equal((await store.getPublishAdapter("douyin"))?.urls.loginUrl, document.urls.loginUrl);
  // A name that every object inherits must not pass for a platform.
  assert.equal(await store.getPublishAdapter("constructor"), null);

  answer = signedManifest(4);
  // A second store stands for a restart: it knows version 5 from the cache file alone, and so
  // refuses version 4.
  const next = new Ed25519AdapterStore(options);
  assert.equal(await next.refreshNow(), false);
  assert.deepEqual(warnings, ["[adapters] ignored older remote manifest v4 < v5"]);
  assert.ok(await next.getPublishAdapter("made_films"));
  assert.equal(asked, 2);
  // Exactly the time to live, which is enough for another fetch.
  now += 15 * 60_000;
  await next.getPublishAdapter("made_films");
  assert.equal(asked, 3);

  const kept = await readFile(cachePath, "utf8");
  // The changed text no longer fits its digest. As the fetch fails too, neither source can give
  // the document.
  await writeFile(cachePath, kept.replace("films.example", "other.example"));
  const changed = new Ed25519AdapterStore({ ...options, fetchImpl: async () => Response.error() });
  assert.equal(await changed.getPublishAdapter("made_films"), null);
});
