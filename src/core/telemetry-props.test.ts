/*
 * Checks the telemetry filter with keys and values on both sides of its rules, then its limits on
 * size, then the edges of the duration buckets. Most samples are near misses: they differ from a
 * refused form in one detail.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { durationBucket, sanitizeTelemetryProps } from "./telemetry-props.ts";

test("telemetry keeps harmless properties only", () => {
  // "ipad" stays because "ip" is refused only as a whole word, while "clientIP" splits into
  // "client" and "ip". A key of 48 characters is the longest that passes.
  const keys = {
    kept: [
      "format",
      "export_ms",
      "duration_bucket",
      "plan",
      "ipad",
      "$os",
      "a:b-c",
      "k".repeat(48),
    ],
    dropped: [
      ...["fileCount", "projectDir", "user_ip", "clientIP", "titleLength", "userName", "ipv4Used"],
      ...["constructor", "prototype", "__proto__", "", "a b", "größe", "k".repeat(49)],
    ],
  };
  // "a@b" has no dot after its at sign, and in "desk_organisation" a letter stands before "sk_",
  // so neither pattern matches.
  const values = {
    kept: [null, true, 0, "", "ask/users", "1.5:1", "a@b", "desk_organisation", "eyJ"],
    dropped: [
      ...[Number.NaN, Number.POSITIVE_INFINITY, undefined, {}, [1]],
      ...["in /Users/ann", "FILE://x", "c:/a", "(D:\\a", "mail ann@home.org", "HTTPS://x.org"],
      "bearer  x",
      `token=eyJ${"a".repeat(8)}.${"b".repeat(8)}`,
      ...["sk_live_", "pk_test_", "phc_", "phx_", "ghp_", "gho_"].map((key) => `${key}0123456789`),
      ...["xoxb-", "xoxp-", "xoxa-", "xoxr-", "xoxs_"].map((key) => `key ${key}0123456789`),
    ],
  };
  for (const key of [...keys.kept, ...keys.dropped]) {
    // `JSON.parse` makes "__proto__" a property of the object's own, so `Object.entries` hands it
    // to the key check.
    const props = JSON.parse(`{${JSON.stringify(key)}: 1}`);
    assert.deepEqual(sanitizeTelemetryProps(props), keys.kept.includes(key) ? props : {}, key);
  }
  for (const value of values.kept)
    assert.deepEqual(sanitizeTelemetryProps({ a: value }), { a: value });
  for (const value of values.dropped) {
    assert.deepEqual(sanitizeTelemetryProps({ a: value }), {}, String(value));
  }
});

test("telemetry is cut to size", () => {
  const many = Object.fromEntries(Array.from({ length: 30 }, (_, i) => [`p${i}`, i]));
  // The refused "email" takes none of the 24 places, so p0 to p23 remain.
  const kept = sanitizeTelemetryProps({ email: 1, ...many });
  assert.deepEqual(Object.keys(kept), Object.keys(many).slice(0, 24));
  assert.deepEqual(sanitizeTelemetryProps({ a: "x".repeat(100) }), { a: "x".repeat(80) });
  for (const other of [null, [1], 5, "text"]) assert.deepEqual(sanitizeTelemetryProps(other), {});
});

test("durations fall into buckets", () => {
  const buckets = [Number.NaN, 29.9, 30, 120, 600, 1800].map(durationBucket);
  assert.deepEqual(buckets, ["lt_30s", "lt_30s", "30s_2m", "2m_10m", "10m_30m", "gt_30m"]);
});
