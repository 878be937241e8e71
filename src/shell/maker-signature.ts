import { createPublicKey, type KeyObject, verify } from "node:crypto";

const SPKI_ED25519_PREFIX = Buffer.from("302a300506032b6570032100", "hex");
const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;

/** A key from the base64 text of its 32 bytes. */
export function publicKeyFrom(text: string): KeyObject | null {
  const raw = Buffer.from(text.trim(), "base64");
  if (raw.length !== KEY_BYTES) return null;
  try {
    const key = Buffer.concat([SPKI_ED25519_PREFIX, raw]);
    return createPublicKey({ key, format: "der", type: "spki" });
  } catch {
    return null;
  }
}

/** Whether one of the keys has signed a text. */
export function isSignedBy(keys: KeyObject[], text: string, base64: string): boolean {
  const signature = Buffer.from(base64, "base64");
  if (signature.length !== SIGNATURE_BYTES) return false;
  return keys.some((key) => {
    try {
      return verify(null, Buffer.from(text), key, signature);
    } catch {
      return false;
    }
  });
}
