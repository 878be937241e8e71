/*
 * Checks the real table of pinned packages against the features that need them, and tries the
 * rules for prefetch order, revisions and download addresses on small made-up entries.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { FEATURE_MODELS } from "../features.ts";
import { MODEL_PINS, modelUrl, PREFETCH_ORDER, pinsOf, prefetchOrder } from "./model-pins.ts";

/**
 * Has no revision, so each test that needs one adds its own.
 */
const entry = { folder: "beats", name: "Beats", files: {} };

test("every feature's packages are pinned, and the first session's come in order", () => {
  const pinned = MODEL_PINS.map(({ id }) => id);
  assert.equal(pinned.length, 18);
  // Compares the ids that lack a pin with an empty list, so a failure names them.
  assert.deepEqual(
    Object.values(FEATURE_MODELS)
      .flat()
      .filter((id) => !pinned.includes(id)),
    [],
  );
  assert.deepEqual(PREFETCH_ORDER, ["portrait", "dfn3"]);
  // The bundled package is left out, and a and b, which share a rank, keep the order they came in.
  const order = prefetchOrder([
    { ...entry, folder: "c", prefetch: 2 },
    { ...entry, folder: "shipped", prefetch: 1, bundled: true },
    { ...entry, folder: "a", prefetch: 1 },
    { ...entry, folder: "b", prefetch: 1 },
  ]);
  assert.deepEqual(order, ["a", "b", "c"]);
});

/**
 * ".." consists of permitted characters and is refused for being dots alone, while "1/2" fails
 * because of the slash.
 */
const revisions: [rev: string | undefined, fault: RegExp | null][] = [
  ["v1.2_b-3", null],
  [undefined, /^Error: third-party\.json: beats has no revision$/],
  ["..", /the revision of beats names a folder/],
  ["1/2", /the revision of beats names a folder/],
];
for (const [rev, fault] of revisions) {
  test(`a package's revision may${fault ? " not" : ""} be ${rev}`, () => {
    if (fault) assert.throws(() => pinsOf([{ ...entry, rev }]), fault);
    else assert.equal(pinsOf([{ ...entry, rev }])[0]?.rev, rev);
  });
}

test("where a download server of one's own has a file", () => {
  const [pin] = pinsOf([{ ...entry, rev: "2" }]);
  assert.ok(pin);
  // The slashes at the end of the base are dropped. The second address has the revision in its
  // query instead of its path.
  assert.deepEqual(modelUrl("http://x/m//")(pin, "a/b.onnx"), [
    "http://x/m/beats/2/a/b.onnx",
    "http://x/m/beats/a/b.onnx?v=2",
  ]);
});
