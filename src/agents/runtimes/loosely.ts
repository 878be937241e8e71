import { isRecord } from "../../core/payloads/fields.ts";

// Agents differ in what they send. What isn't as it should be reads as nothing.

export const asRecord = (value: unknown) => (isRecord(value) ? value : {});
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const asText = (value: unknown) => (typeof value === "string" ? value : "");

const MAX_DEPTH = 500;

/** What an agent sent, unless it is nested so deep that no page could take it over. */
export function notTooDeep(value: unknown): unknown {
  let level = [value];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > MAX_DEPTH) throw new Error("it is nested too deep");
    level = level.flatMap((one) => (one instanceof Object ? Object.values(one) : []));
  }
  return value;
}
