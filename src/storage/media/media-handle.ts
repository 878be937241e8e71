import { randomBytes } from "node:crypto";
import { hexId } from "../../core/payloads/fields.ts";

/** A name that nobody can guess: of a registered file, or of a write to the media keep. */
export function newHandle(): string {
  return randomBytes(16).toString("hex");
}

export function isHandle(value: unknown): value is string {
  return hexId.safeParse(value).success;
}
