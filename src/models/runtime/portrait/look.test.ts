/*
 * Runs a table of raw values through `normalizePortrait`, passes each look it finds to
 * `describePortrait`, and checks for which effects `portraitWantsFace` is true.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { describePortrait, normalizePortrait, portraitWantsFace } from "./look.ts";

/**
 * A share outside 0 to 1 or of another type is dropped alone, not the whole look; 0.005 survives
 * as 0.01, while 0.004 rounds to 0 and is left out.
 */
const looks: [value: unknown, look: object | null, words?: string][] = [
  [
    { smooth: 0.3, blur: 0.6, glow: 1 },
    { blur: 0.6, smooth: 0.3 },
    "background blur 0.6, skin smoothing 0.3",
  ],
  [
    { smooth: 0.333, blemish: 1 },
    { smooth: 0.33, blemish: 1 },
    "skin smoothing 0.33, blemish removal 1",
  ],
  [{ blur: 1.2, smooth: "1", blemish: 0.005 }, { blemish: 0.01 }, "blemish removal 0.01"],
  [{ blur: 0.004, smooth: Number.NaN, blemish: -0.1 }, null],
  [[0.5], null],
  [null, null],
];
for (const [value, look, words] of looks) {
  test(`a look from ${JSON.stringify(value)}`, () => {
    const found = normalizePortrait(value);
    assert.deepEqual(found, look);
    if (found) assert.equal(describePortrait(found), words);
  });
}

test("only the skin's effects need a face", () => {
  assert.deepEqual([{ blur: 1 }, { smooth: 0.1 }, { blemish: 0.1 }].map(portraitWantsFace), [
    false,
    true,
    true,
  ]);
});
