import { hash } from "node:crypto";
import { asText, inOrder } from "../agents/runtimes/loosely.ts";

const KEY_CHARS = 200;

type Args = Record<string, unknown>;

/** The key by which the site knows a generation again. Where the result is placed makes no other one. */
export function deriveJobKey(tool: string, args: Args): string {
  const { idempotencyKey, place: _, ...rest } = args;
  const given = asText(idempotencyKey).trim();
  if (given) return `key:${given.slice(0, KEY_CHARS)}`;
  return `args:${hash("sha256", JSON.stringify([tool, inOrder(rest)]))}`;
}
