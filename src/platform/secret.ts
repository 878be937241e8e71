import { randomBytes, timingSafeEqual } from "node:crypto";

/** A text that can't be guessed, safe in addresses, headers and cookies. */
export function newSecret(): string {
  return randomBytes(32).toString("base64url");
}

/** Compares without telling, by the time it takes, how much of the secret was right. */
export function isSecret(given: string | undefined, secret: string): boolean {
  const bytes = Buffer.from(given ?? "");
  const expected = Buffer.from(secret);
  return bytes.length === expected.length && timingSafeEqual(bytes, expected);
}
