import { asText } from "../../agents/runtimes/loosely.ts";
import { CodedError } from "../fault.ts";

export type Args = Record<string, unknown>;

export const trimmed = (value: unknown) => asText(value).trim();

/** A whole number within bounds; `absent` for what is no number. */
export function wholeWithin(value: unknown, min: number, max: number, absent: number): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return absent;
  return Math.min(max, Math.max(min, Math.trunc(value)));
}

/** As agent-desktop takes numbers: whole, and halves go up. */
export const rounded = (value: unknown) => String(Math.round(Number(value)));

/** A text that stands by itself on agent-desktop's command line would be read as an option. */
export function refuseOption(value: unknown, field: string) {
  if (!/^--[a-z]/i.test(asText(value))) return;
  const why = `\`${field}\` can't begin with "--" and a letter.`;
  throw new CodedError("INVALID_ARGS", why);
}
