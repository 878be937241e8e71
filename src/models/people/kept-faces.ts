import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, utimes } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { parse } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import type { FaceScan } from "../host/faces/scan-faces.ts";
import { FACE_SIZE } from "../runtime/faces/align-face.ts";
import { thousandths } from "../runtime/rounded.ts";
import { SharedRuns } from "../shared-runs.ts";

/** A film or photo in which people are looked for. */
export type PeopleSource = {
  sig: string;
  path: string;
  label: string;
  still: boolean;
  assetId?: string;
};
export type Progress = (fraction: number) => void;

const FACES_REV = "1";

/** Floats as base64, in the order that all of today's processors have them in. */
const vector = z.base64().transform((text, context) => {
  const bytes = new Uint8Array(Buffer.from(text, "base64")); // a buffer may begin anywhere
  const floats = bytes.length % 4 === 0 ? new Float32Array(bytes.buffer) : new Float32Array();
  if (floats.length > 0 && floats.every(Number.isFinite)) return floats;
  context.addIssue("not a vector");
  return z.NEVER;
});
const box = z.tuple([z.number(), z.number(), z.number(), z.number(), z.number()]);
const FacesFile = z.object({
  rev: z.literal(FACES_REV),
  sig: z.string(),
  durationSec: z.number(),
  stepSec: z.number(),
  tracks: z.array(
    z.object({
      id: z.int(),
      from: z.number(),
      to: z.number(),
      /** Seconds, then a place in shares of the frame. */
      boxes: z.array(box),
      embedding: vector,
      quality: z.number(),
      /** A JPEG, as base64. */
      face: z.string(),
    }),
  ),
});
export type Faces = z.infer<typeof FacesFile>;
export type Track = Faces["tracks"][number];

export type FaceNeeds = {
  available: () => boolean;
  pathForSig(sig: string): Promise<string | null>;
  scan(
    path: string,
    still: boolean,
    progress: Progress,
    signal: AbortSignal,
  ): Promise<FaceScan | null>;
  facesDir: string;
  jpeg(rgb: Uint8Array, size: number): Promise<Uint8Array>;
  log(text: string): void;
};

/** The faces of media files, each looked through once and then kept by its signature. */
export class KeptFaces {
  #needs: FaceNeeds;
  #scans = new SharedRuns();
  #inTurn = queueByKey();
  #watching = new Map<string, Set<Progress>>();
  /** Media whose faces could be read. */
  #isKept = new Set<string>();

  constructor(needs: FaceNeeds) {
    this.#needs = needs;
  }

  /** Null for a file that wasn't looked through yet, or whose faces can't be read any more. */
  async kept(sig: string): Promise<Faces | null> {
    const file = this.#fileOf(sig);
    const text = await readFile(file, "utf8").catch(() => null);
    const { data } = FacesFile.safeParse(parse(text));
    if (data?.sig !== sig) {
      this.#isKept.delete(sig);
      return null;
    }
    this.#isKept.add(sig);
    const now = new Date();
    await utimes(file, now, now).catch(() => {});
    return data;
  }

  /** Whether a file was looked through. */
  async has(sig: string): Promise<boolean> {
    if (!this.#isKept.has(sig)) return (await this.kept(sig)) !== null;
    return existsSync(this.#fileOf(sig));
  }

  /** Whoever wants the same file's faces meanwhile waits for the same scan. */
  async of(source: PeopleSource, progress: Progress, signal: AbortSignal): Promise<Faces | null> {
    const kept = await this.kept(source.sig);
    if (kept) return kept;
    const { sig } = source;
    const watching = this.#watching.get(sig) ?? new Set();
    this.#watching.set(sig, watching.add(progress));
    try {
      return await this.#scans.run(sig, (signal) => this.#scan(source, signal), signal);
    } finally {
      watching.delete(progress);
      if (watching.size === 0 && this.#watching.get(sig) === watching) this.#watching.delete(sig);
    }
  }

  forget(sig: string): Promise<void> {
    return this.#inTurn(sig, () => rm(this.#fileOf(sig), { force: true }));
  }

  async #scan({ sig, still, ...source }: PeopleSource, signal: AbortSignal): Promise<Faces | null> {
    const { available, scan, facesDir, jpeg, log } = this.#needs;
    if (!available()) throw new Error("face identity is not available on this computer");
    const startedAt = Date.now();
    const tell = (fraction: number) => {
      for (const progress of this.#watching.get(sig) ?? []) progress(fraction);
    };
    // Its folder may have got another name while others were looked through.
    const path = (await this.#needs.pathForSig(sig)) ?? source.path;
    const found = await readUnchanged([{ sig, path }], () => scan(path, still, tell, signal));
    if (!found) return null;
    const { durationSec, stepSec, frames } = found;
    const tracks = await Promise.all(
      found.tracks.map(async ({ id, from, to, boxes, embedding, quality, face }) => ({
        id,
        from,
        to,
        boxes,
        quality: thousandths(quality),
        embedding: Buffer.from(Float32Array.from(embedding).buffer).toString("base64"),
        face: Buffer.from(await jpeg(face, FACE_SIZE)).toString("base64"),
      })),
    );
    const file = { rev: FACES_REV, sig, durationSec, stepSec, tracks };
    await this.#inTurn(sig, async () => {
      signal.throwIfAborted(); // the faces may have been forgotten meanwhile
      await mkdir(facesDir, { recursive: true });
      await writeAtomic(this.#fileOf(sig), JSON.stringify(file), { sync: false });
    });
    log(
      `[people] ${frames} frame(s), ${tracks.length} face track(s) in ${Date.now() - startedAt} ms`,
    );
    return FacesFile.parse(file);
  }

  #fileOf(sig: string): string {
    const digest = createHash("sha256").update(`${FACES_REV}:${sig}`).digest("hex");
    return join(this.#needs.facesDir, `${digest.slice(0, 32)}.json`);
  }
}
