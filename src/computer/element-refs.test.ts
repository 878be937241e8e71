/*
 * Feeds a made-up tree to the bounded store of refs, and a picture drawn in memory to the scaler.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import sharp from "sharp";
import { downscalePng } from "./downscale-png.ts";
import { collectRefsFromPayload, type RefMeta } from "./element-refs.ts";

test("the last 2048 elements that a chat has seen are known, wherever they stood", () => {
  const refs = new Map<string, RefMeta>();
  const children = Array.from({ length: 2100 }, (_, i) => ({ ref: `@s:e${i}`, role: "button" }));
  const states = ["focused", 3, "enabled"];
  // Without a height the bounds are incomplete and must not be kept, while the number among the
  // states is dropped and the rest stay.
  const found = { ref: "@s:e9999", states, bounds: { x: 1, y: 1, width: 1 } };
  const tree = { ref: "e12", elements: [{ children }], matches: [found] };
  collectRefsFromPayload({ tree }, { appName: "Figma" }, refs);
  // The children and the match make 2101 refs, as "e12" isn't qualified. The 53 oldest, e0 to e52,
  // have gone, so e53 comes first.
  assert.deepEqual([refs.size, [...refs.keys()][0]], [2048, "@s:e53"]);
  assert.deepEqual(refs.get("@s:e9999")?.element, { states: ["focused", "enabled"] });
  assert.equal(refs.get("@s:e9999")?.bounds, undefined);
});

test("a screenshot comes no larger than an agent asked for", async () => {
  const create = { width: 4000, height: 1000, channels: 4, background: "#f008" } as const;
  const png = await sharp({ create }).png().toBuffer();
  const { png: scaled, ...size } = await downscalePng(png, 1000);
  assert.deepEqual(size, { width: 1000, height: 250 });
  assert.equal((await sharp(scaled).metadata()).width, 1000);
  // The longer side already fits, so the very same buffer comes back, not an encoded copy.
  assert.equal((await downscalePng(png, 4000)).png, png);
});
