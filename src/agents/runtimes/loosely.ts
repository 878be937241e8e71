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

/** The same arguments in one order of their names: an agent that calls again may write them in another. */
export function inOrder(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inOrder);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  return Object.fromEntries(names.map((name) => [name, inOrder(value[name])]));
}
