/*
 * Checks which differences between two calls leave the job key alone and which change it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deriveJobKey } from "./job-key.ts";

const call = { prompt: "sea", firstFrame: { image: "file:1", atSec: 2 } };
/**
 * Written out rather than derived, so a change to what is hashed fails here even if the calls
 * still agree among themselves.
 */
const KEY = "args:726167bd5707e709c5e5a2a822ffd9bca7549d96f6759e4847ddcabaadb5f89f";
const same: [what: string, args: Record<string, unknown>][] = [
  ["in another order", { firstFrame: { atSec: 2, image: "file:1" }, prompt: "sea" }],
  ["placed elsewhere", { ...call, place: { atSec: 3 } }],
  ["with a blank key", { ...call, idempotencyKey: "  " }],
  ["with nothing more", { ...call, size: undefined }],
];
for (const [what, args] of same) {
  test(`a call ${what} is the same`, () => assert.equal(deriveJobKey("generate_video", args), KEY));
}

test("another file or tool makes another key, and a given one is taken", () => {
  const keys = [
    deriveJobKey("generate_video", { ...call, firstFrame: { image: "file:2", atSec: 2 } }),
    deriveJobKey("generate_image", call),
  ];
  assert.equal(keys.includes(KEY), false);
  // The leading blank is trimmed, 200 of the 300 letters are kept, and "key:" adds 4.
  assert.equal(deriveJobKey("lip_sync", { idempotencyKey: ` ${"a".repeat(300)}` }).length, 204);
});
