/*
 * Decides whether a bundle of platform documents may be used. The envelope's shape is checked
 * first, then the shell level, the digest of the text, the signature, and last the documents
 * inside. The first failed check ends it with a reason, and the payload is not parsed before its
 * digest and signature have held.
 */
import { createHash, type KeyObject } from "node:crypto";
import { z } from "zod";
import { isSignedBy } from "../../shell/maker-signature.ts";
import { DESKTOP_SHELL_LEVEL } from "../../shell/update-rule.ts";
import { DeclarativePlatformAdapterSchema } from "./adapter-document.ts";

/** How newer documents reach the studio: as a text with its digest, and a signature over that. */
export const SignedAdapterEnvelopeSchema = z.object({
  version: z.int().min(1),
  issuedAt: z.string().min(1).max(64),
  minShellLevel: z.int().min(1),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  signature: z.string().regex(/^[A-Za-z0-9+/]{86}==$/),
  payloadJson: z.string().min(2),
});
export type SignedAdapterEnvelope = z.infer<typeof SignedAdapterEnvelopeSchema>;

export const AdapterBundlePayloadSchema = z.object({
  publishPlatforms: z.record(z.string(), DeclarativePlatformAdapterSchema).default({}),
  webProviders: z.record(z.string(), z.unknown()).optional(),
});
export type AdapterBundlePayload = z.infer<typeof AdapterBundlePayloadSchema>;

type Verdict =
  | { ok: true; envelope: SignedAdapterEnvelope; payload: AdapterBundlePayload }
  | { ok: false; reason: string };

const SIGNED_FORMAT = ["tavren-browser-adapters", 1];

/** What the maker signs. The documents are bound to it by their digest. */
export function adapterBundleSignedText(
  meta: Pick<SignedAdapterEnvelope, "version" | "issuedAt" | "minShellLevel" | "sha256">,
): string {
  const { version, issuedAt, minShellLevel, sha256 } = meta;
  // The order and the line breaks are part of what is signed: changing either makes existing
  // signatures fail. `payloadJson` is absent here, so its digest must be compared separately.
  return [...SIGNED_FORMAT, version, issuedAt, minShellLevel, sha256].join("\n");
}

const refused = (reason: string): Verdict => ({ ok: false, reason });
const firstProblem = ({ issues }: z.ZodError) => issues[0]?.message || "malformed";

export function verifySignedAdapterEnvelope(
  raw: unknown,
  keys: KeyObject[],
  currentShellLevel: number = DESKTOP_SHELL_LEVEL,
): Verdict {
  // Fields that the schema doesn't know are dropped here, so they neither spoil the envelope nor
  // reach the caller.
  const read = SignedAdapterEnvelopeSchema.safeParse(raw);
  if (!read.success) return refused(`invalid_envelope: ${firstProblem(read.error)}`);
  const envelope = read.data;
  const { minShellLevel, payloadJson, sha256, signature } = envelope;
  // An equal level is enough: a bundle that requires 13 is refused by a shell at 12 and taken by
  // one at 13.
  if (minShellLevel > currentShellLevel) {
    const needed = `requires ${minShellLevel}, have ${currentShellLevel}`;
    return refused(`shell_level_too_low: ${needed}`);
  }
  // The digest is taken over the text exactly as it came. Parsing and writing it again could
  // change blanks or order and so the digest.
  if (createHash("sha256").update(payloadJson).digest("hex") !== sha256) {
    return refused("sha256_mismatch");
  }
  if (!isSignedBy(keys, adapterBundleSignedText(envelope), signature)) {
    return refused("ed25519_signature_rejected");
  }
  let told: unknown;
  try {
    told = JSON.parse(payloadJson);
  } catch {
    return refused("invalid_payload_json");
  }
  // One document that breaks the schema refuses the whole bundle, including its good ones.
  const payload = AdapterBundlePayloadSchema.safeParse(told);
  return payload.success
    ? { ok: true, envelope, payload: payload.data }
    : refused(`invalid_payload_schema: ${firstProblem(payload.error)}`);
}
