/*
 * Checks that published drops empty keywords while fields that share a keyword's name survive.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { arr, bool, currentOf, int, num, obj, str } from "./builders.ts";
import { published } from "./published.ts";

test("agents get a schema without its empty words, but with every field", () => {
  // Each field here is named like a keyword that published can drop; the inner
  // additionalProperties is a schema, not false, so it stays.
  const full = obj({
    description: str("Kept."),
    required: arr(int("", 1), { minItems: 2 }),
    legacyEnum: currentOf(["source", "auto", "portrait"], ["source", "portrait"]),
    additionalProperties: { ...obj({ on: bool() }, ["on"]), additionalProperties: num("", {}) },
  });
  // Comparing JSON text makes key order count too, which deepEqual would ignore.
  assert.equal(
    JSON.stringify(published(full)),
    JSON.stringify({
      type: "object",
      properties: {
        description: { type: "string", description: "Kept." },
        required: { type: "array", items: { type: "integer", minimum: 1 }, minItems: 2 },
        legacyEnum: { type: "string", enum: ["source", "portrait"] },
        additionalProperties: {
          type: "object",
          additionalProperties: { type: "number" },
          properties: { on: { type: "boolean" } },
          required: ["on"],
        },
      },
    }),
  );
});
