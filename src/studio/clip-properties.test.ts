/*
 * Holds the table of clip properties to the full list of clip kinds and to the schema fields, so
 * that neither can gain or lose an entry alone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CLIP_PROPERTIES, clipPropertiesFor, clipPropertySummary } from "./clip-properties.ts";
import { CLIP_PROPERTY_FIELD_SCHEMAS } from "./tool-schemas/clip-property-item.ts";

const KINDS = ["narrative", "media", "graphic", "codeStage", "audio"];

test("each kind of clip takes a property or says what to use instead", () => {
  for (const { key, kinds, elsewhere } of CLIP_PROPERTIES) {
    const answers = [...kinds, ...Object.keys(elsewhere)];
    assert.deepEqual(answers.sort(), [...KINDS].sort(), key);
  }
  assert.deepEqual(clipPropertiesFor("codeStage"), ["durationFrames", "enabled"]);
  // Plain objects inherit this name, so a bare lookup by kind could find something.
  assert.deepEqual(clipPropertiesFor("constructor"), []);
  assert.match(clipPropertySummary(), /; code stage clips take durationFrames, enabled; audio/);
});

test("every property can be set", () => {
  const keys = CLIP_PROPERTIES.map(({ key }) => key);
  // Arrays are compared by position, so the order must match too.
  assert.deepEqual(Object.keys(CLIP_PROPERTY_FIELD_SCHEMAS), keys);
});
