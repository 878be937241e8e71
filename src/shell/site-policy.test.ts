/*
 * Exercises the reading of update data from the site, from version order and policy parsing to a
 * pack's signature, archive and address. One well-formed reference, `unsigned`, feeds the policy,
 * reference and signature cases, which spread it and change a field, so that a different result
 * comes from that field alone. The policy and address tables make one test per row, while the
 * signature case generates its own key pair and passes the public half through the environment.
 */
import assert from "node:assert/strict";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { publicKeyFrom } from "./maker-signature.ts";
import {
  archiveMatches,
  packUrlAllowed,
  signatureOk,
  uiPackKeys,
  uiPackSignedText,
} from "./packs/ui-pack-signature.ts";
import {
  compareVersions,
  readDesktopPolicy,
  readUiPackRef,
  readUpdateRequired,
  type UiPackRef,
} from "./site-policy.ts";

const archive = Buffer.from("a packed editor");
/**
 * The signature has the right shape, 86 base64 characters and two of padding, so the reader
 * accepts it although it signs nothing. Size and digest come from `archive` and must stay derived
 * from it.
 */
const unsigned = {
  number: 7,
  commit: "0a".repeat(20),
  shellLevel: 12,
  size: archive.length,
  unpackedSize: 1000,
  files: 3,
  sha256: createHash("sha256").update(archive).digest("hex"),
  signature: `${"A".repeat(86)}==`,
  url: "https://packages.tavren.example/desktop/ui/7.tgz",
  required: true,
};

/**
 * In the first row 10 - 9 decides at the second number, where comparing text would put 1.9.9
 * first. A missing number counts as 0, so 1.0.1 beats 1.0, and beta.10 follows beta.9 because
 * digits in the suffix compare as numbers.
 */
const versions: [newer: string, older: string][] = [
  ["1.10", "1.9.9"],
  ["1.0.1", "1.0"],
  ["2.0", "2.0-beta.2"],
  ["2.0-beta.10", "2.0-beta.9"],
];
test("versions have an order", () => {
  for (const [newer, older] of versions) {
    assert.ok(compareVersions(newer, older) > 0, `${newer} ${older}`);
    assert.ok(compareVersions(older, newer) < 0, `${older} ${newer}`);
  }
  assert.equal(compareVersions("1.2", "1.2.0"), 0);
});

/**
 * A bad download turns into an empty string and a bad pack into null, but a bad `latest` voids the
 * whole policy.
 */
const policies: [body: unknown, policy: object | null][] = [
  [{}, { latest: null, download: "", pack: null }],
  [
    { latest: "1.2", download: "ftp://a", more: 1 },
    { latest: "1.2", download: "", pack: null },
  ],
  [{ latest: 1.2 }, null],
  [{ latest: "v1.2" }, null],
  ["1.2", null],
  [{ pack: unsigned }, { latest: null, download: "", pack: unsigned }],
  [
    { latest: "1.2", pack: { ...unsigned, files: 0 } },
    { latest: "1.2", download: "", pack: null },
  ],
];
for (const [body, policy] of policies) {
  test(`the policy ${JSON.stringify(body).slice(0, 60)}`, () => {
    assert.deepEqual(readDesktopPolicy(body), policy);
  });
}

// Status and error word must both match. `latest` and `download` fall back when malformed, but
// `min` has no fallback, and "2" fails because a version needs at least two numbers.
test("only the site's own words are a refusal", () => {
  const refusal = { error: "app_update_required", min: "2.0", latest: 3, download: "?" };
  const read = { ...refusal, latest: null, download: "" };
  assert.deepEqual(readUpdateRequired(426, refusal), read);
  assert.equal(readUpdateRequired(403, refusal), null);
  assert.equal(readUpdateRequired(426, { ...refusal, min: "2" }), null);
  assert.equal(readUpdateRequired(426, { ...refusal, error: "upgrade" }), null);
});

/**
 * Each entry breaks one rule: 1,000,001 is one above the highest level, and 87 characters with a
 * single "=" keep the length of 88 but not the padding.
 */
const unfit: Partial<Record<keyof UiPackRef, unknown>>[] = [
  { number: 3.5 },
  { number: "7" },
  { number: -1 },
  { shellLevel: 1_000_001 },
  { commit: "0A".repeat(20) },
  { signature: `${"A".repeat(87)}=` },
  { url: "file:///a" },
  { size: undefined },
];
test("a pack's reference counts only when every field does", () => {
  // Only a real boolean makes a pack required, so the string "true" reads as false, and the
  // unknown field is dropped.
  assert.deepEqual(readUiPackRef({ ...unsigned, required: "true", more: 1 }), {
    ...unsigned,
    required: false,
  });
  for (const fields of unfit) {
    assert.equal(readUiPackRef({ ...unsigned, ...fields }), null, JSON.stringify(fields));
  }
});

test("a signature holds for what was signed, wherever it lies", async () => {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  // The DER form of an Ed25519 public key ends with its 32 raw bytes.
  const text = publicKey.export({ type: "spki", format: "der" }).subarray(-32).toString("base64");
  // Must be set before `uiPackKeys` is called. The line break at the end must not spoil the key.
  process.env.TAVREN_UI_PACK_KEY = `${text}\n`;
  const keys = uiPackKeys();
  assert.equal(keys.length, 2);
  assert.equal(publicKeyFrom(Buffer.alloc(33).toString("base64")), null);

  // Ed25519 hashes by itself, so no digest is named.
  const signature = sign(null, Buffer.from(uiPackSignedText(unsigned)), privateKey);
  const pack = { ...unsigned, signature: signature.toString("base64") };
  // Address and `required` may change after signing, but the unpacked size may not.
  assert.ok(signatureOk({ ...pack, url: "https://other.example/", required: false }, keys));
  assert.ok(!signatureOk({ ...pack, unpackedSize: 1001 }, keys));
  // The first key alone fails, so it was the key from the environment that matched above.
  assert.ok(!signatureOk(pack, keys.slice(0, 1)));

  await using temp = await mkdtempDisposable(join(tmpdir(), "tavren-pack-"));
  const file = join(temp.path, "pack.tgz");
  await writeFile(file, archive);
  assert.ok(await archiveMatches(file, pack));
  // Both texts are 15 bytes long, so the size can't tell them apart and the digest has to.
  await writeFile(file, "a packed edit0r");
  assert.ok(!(await archiveMatches(file, pack)));
  // A folder in place of the archive must give false, not a rejection.
  assert.ok(!(await archiveMatches(temp.path, pack)));
});

const places: [address: string, inDevelopment: boolean, packaged: boolean][] = [
  ["https://packages.tavren.example:8443/desktop/ui/7.tgz", true, true],
  ["https://cdn.tavren.example/desktop/ui/7.tgz", true, true],
  ["https://packages.tavren.example/desktop/uix/7.tgz", false, false],
  ["https://a@packages.tavren.example/desktop/ui/7.tgz", false, false],
  ["https://more.packages.tavren.example/desktop/ui/7.tgz", false, false],
  ["http://packages.tavren.example/desktop/ui/7.tgz", false, false],
  ["http://localhost:3005/7.tgz", true, false],
  ["file://localhost/7.tgz", false, false],
  ["7.tgz", false, false],
];
for (const [address, inDevelopment, packaged] of places) {
  test(`a pack from ${address}`, () => {
    // The second argument is false for development and true for a packaged application, in the
    // order of the table's columns.
    const allowed = [packUrlAllowed(address, false), packUrlAllowed(address, true)];
    assert.deepEqual(allowed, [inDevelopment, packaged]);
  });
}
