import { canonicalMatteJob } from "../src/core/canonical-matte-job.ts";

type Track = NonNullable<typeof window.tavrenDesktop.objectMatte>["track"];
/** The work of following things through a film. */
export type MatteJob = Parameters<Track>[1];

/** The key that the masks will have: the studio tells it only when all are there. */
export async function matteKey(sig: string, job: MatteJob): Promise<string> {
  const text = new TextEncoder().encode(canonicalMatteJob(sig, job));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", text));
  return Array.from(digest.subarray(0, 16), (byte) => byte.toString(16).padStart(2, "0")).join("");
}
