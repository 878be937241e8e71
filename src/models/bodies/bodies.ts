import { createHash } from "node:crypto";
import { mkdir, readFile, utimes } from "node:fs/promises";
import { join } from "node:path";
import { faultMessage } from "../../core/log.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import { readUnchanged } from "../../storage/media/read-unchanged.ts";
import {
  BODY_SCAN_REV,
  type BodyFrame,
  type BodyScanChunk,
  chunkFrames,
  decodeChunk,
  encodeChunk,
} from "../body-scan-chunk.ts";
import type { BodyJob } from "../host/bodies/scan-body.ts";

type Source = { sig: string; path: string; still: boolean; durationSec: number };
type Progress = (fraction: number) => void;
type Needs = {
  available: () => boolean;
  scan(
    path: string,
    job: BodyJob,
    progress: Progress,
    signal: AbortSignal,
  ): Promise<BodyScanChunk | null>;
  dir: string;
  log(text: string): void;
};
export type BodyReadings = { frames: BodyFrame[]; step: number; width: number; height: number };

const BODY_CHUNK_SEC = 10;
const BODY_STEP = 1 / 30;
const FRAMES_PER_CHUNK = Math.round(BODY_CHUNK_SEC / BODY_STEP);
/** Times are rounded, and still belong to a range that ends with them. */
const SLACK = 1e-6;

/** How people move in films and photos. Each piece of a film is read once and then kept. */
export class Bodies {
  #needs: Needs;
  #inTurn = queueByKey();
  #reading = new Map<string, number>();
  #stop = new AbortController();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  get available(): boolean {
    return this.#needs.available();
  }

  /** The numbers of the pieces that a range needs. */
  chunksFor({ still, durationSec }: Source, from: number, to: number): number[] {
    if (still) return [0];
    const first = Math.floor(Math.max(0, from) / BODY_CHUNK_SEC);
    const last = Math.max(0, Math.ceil(Math.min(to, durationSec) / BODY_CHUNK_SEC) - 1);
    return Array.from({ length: Math.max(0, last - first + 1) }, (_, at) => first + at);
  }

  /** How many pieces of a range would have to be read. */
  async missing(source: Source, from: number, to: number): Promise<number> {
    let missing = 0;
    for (const index of this.chunksFor(source, from, to)) {
      if (!(await this.kept(source.sig, index))) missing++;
    }
    return missing;
  }

  /** How much of a film's range is done that is being read, from 0 to 1. */
  progress(sig: string): number | null {
    return this.#reading.get(sig) ?? null;
  }

  async read(
    source: Source,
    from: number,
    to: number,
    signal: AbortSignal,
  ): Promise<BodyReadings | null> {
    const { sig, still } = source;
    const wanted = this.chunksFor(source, from, to);
    const isWanted = ({ t }: BodyFrame) => still || (t >= from - SLACK && t <= to + SLACK);
    let first: BodyScanChunk | null = null;
    const frames: BodyFrame[] = [];
    try {
      for (const [done, index] of wanted.entries()) {
        signal.throwIfAborted();
        const tell = (fraction: number) =>
          this.#reading.set(sig, (done + fraction) / wanted.length);
        const chunk =
          (await this.kept(sig, index)) ?? (await this.scanOne(source, index, tell, signal));
        first ??= chunk;
        // Piece by piece: all windows wait meanwhile.
        if (chunk) frames.push(...chunkFrames(chunk).filter(isWanted));
        tell(1);
      }
    } finally {
      this.#reading.delete(sig);
    }
    if (!first) return null;
    const { step, width, height } = first;
    return { frames, step, width, height };
  }

  /** A piece that was read before, unless its file is damaged. */
  async kept(sig: string, index: number): Promise<BodyScanChunk | null> {
    const file = this.#fileOf(sig, index);
    const bytes = await readFile(file).catch(() => null);
    const chunk = bytes && decodeChunk(bytes);
    const now = new Date();
    if (chunk) await utimes(file, now, now).catch(() => {});
    return chunk;
  }

  /** Reads a piece of a film. The pieces of one film are read one after another. */
  scanOne(
    source: Source,
    index: number,
    progress: Progress,
    signal: AbortSignal,
  ): Promise<BodyScanChunk | null> {
    const { sig, path, still, durationSec } = source;
    const { available, scan, dir, log } = this.#needs;
    const stop = AbortSignal.any([signal, this.#stop.signal]);
    return this.#inTurn(sig, async () => {
      const kept = await this.kept(sig, index);
      if (kept) return kept;
      stop.throwIfAborted();
      if (!available()) {
        throw new Error("hand and body tracking is not installed in this copy of the app");
      }
      const startedAt = Date.now();
      const from = index * BODY_CHUNK_SEC;
      const left = Math.ceil((durationSec - from) / BODY_STEP - SLACK);
      const count = still ? 1 : Math.min(FRAMES_PER_CHUNK, Math.max(1, left));
      const job = { from, step: BODY_STEP, count, ...(still && { still }) };
      const chunk = await readUnchanged([{ sig, path }], () => scan(path, job, progress, stop));
      if (!chunk) return null;
      try {
        await mkdir(dir, { recursive: true });
        await writeAtomic(this.#fileOf(sig, index), encodeChunk(chunk), { sync: false });
      } catch (error) {
        // What was read is good all the same, on a full disk too.
        log(`[body] ${sig}:${index} is not kept: ${faultMessage(error)}`);
      }
      log(`[body] ${sig}:${index}: ${chunk.count} frames in ${Date.now() - startedAt} ms`);
      return chunk;
    });
  }

  /** Stops every scan that is running. */
  cancelAll() {
    this.#stop.abort(new Error("the body scan was stopped"));
    this.#stop = new AbortController();
  }

  #fileOf(sig: string, index: number): string {
    const digest = createHash("sha256").update(`${BODY_SCAN_REV}:${sig}`).digest("hex");
    return join(this.#needs.dir, `${digest.slice(0, 32)}-${index}.body`);
  }
}
