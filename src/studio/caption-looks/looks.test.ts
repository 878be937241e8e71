/*
 * Checks that the built-in looks fit the schema for agents, and that partial layers are merged
 * with their base.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Ajv } from "ajv";
import { BUILTIN_CAPTION_LOOKS } from "./built-in-looks.ts";
import { CAPTION_LOOK_IDS } from "./look-ids.ts";
import { CAPTION_LOOK_OBJECT } from "./look-schemas.ts";
import { layoutOf, surfaceOf } from "./looks.ts";

test("an agent can send every built-in look back as it is", () => {
  const check = new Ajv().compile(CAPTION_LOOK_OBJECT);
  // Compares the order too, not only the set of ids.
  assert.deepEqual(Object.keys(BUILTIN_CAPTION_LOOKS), CAPTION_LOOK_IDS);
  for (const look of Object.values(BUILTIN_CAPTION_LOOKS)) {
    // Ajv puts the errors of the latest call on the function itself, so they belong to this look.
    assert.ok(check(look), `${look.id}: ${JSON.stringify(check.errors)}`);
  }
});

test("a look's own values replace the base, in glass and translation line one by one", () => {
  const { glass, shape } = surfaceOf({ glass: { blurScale: 12 } });
  assert.equal(shape, "none");
  assert.deepEqual(glass, { ...surfaceOf().glass, blurScale: 12 });
  assert.deepEqual(layoutOf({ sub: { scale: 0.8 } }).sub, { scale: 0.8, color: null, gap: 0.25 });
  assert.equal(layoutOf().sub.scale, 0.6);
});
