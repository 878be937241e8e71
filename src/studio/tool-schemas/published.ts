import type { Schema } from "./builders.ts";

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

function saysNothing(keyword: string, value: unknown): boolean {
  if (keyword === "legacyEnum") return true;
  if (keyword === "additionalProperties") return value === false;
  if (keyword === "description") return value === "";
  return keyword === "required" && Array.isArray(value) && value.length === 0;
}

const eachValue = (record: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, published(value)]));

/** A schema as agents get it: without what would only cost them reading. */
export function published<T = Schema>(schema: T): T;
export function published(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map((item) => published(item));
  if (!isRecord(schema)) return schema;
  const kept = Object.entries(schema).filter(([keyword, value]) => !saysNothing(keyword, value));
  return Object.fromEntries(
    kept.map(([keyword, value]) => [
      keyword,
      // Below "properties" the keys are names of fields, whatever they are called.
      keyword === "properties" && isRecord(value) ? eachValue(value) : published(value),
    ]),
  );
}
