import { hash } from "node:crypto";
import { asText } from "../agents/runtimes/loosely.ts";
import { isRecord } from "../core/payloads/fields.ts";

const KEY_CHARS = 200;

type Args = Record<string, unknown>;

/** The key by which the site knows a generation again. Where the result is placed makes no other one. */
export function deriveJobKey(tool: string, args: Args): string {
  const { idempotencyKey, place: _, ...rest } = args;
  const given = asText(idempotencyKey).trim();
  if (given) return `key:${given.slice(0, KEY_CHARS)}`;
  return `args:${hash("sha256", JSON.stringify([tool, inOrder(rest)]))}`;
}

/** The same arguments in one order of their names: an agent that calls again may write them in another. */
export function inOrder(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inOrder);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  return Object.fromEntries(names.map((name) => [name, inOrder(value[name])]));
}
