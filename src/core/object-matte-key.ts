import { createHash } from "node:crypto";
import { canonicalMatteJob } from "./canonical-matte-job.ts";
import type { ObjectsTrack } from "./payloads/scans.ts";

const KEY_BYTES = 16;

/** Names the matte of the things chosen in a film: who chooses the same gets the same. */
export function objectMatteKey(sig: string, job: ObjectsTrack["job"]): string {
  const digest = createHash("sha256").update(canonicalMatteJob(sig, job)).digest();
  return digest.toString("hex", 0, KEY_BYTES);
}
