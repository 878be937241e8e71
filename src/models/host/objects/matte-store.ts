import { existsSync } from "node:fs";
import { readFile, utimes } from "node:fs/promises";
import { join } from "node:path";
import type { MaskReading, ObjectTracks } from "../../../core/answers/scans.ts";
import { messageOf } from "../../../platform/because.ts";
import { makeFolders } from "../../../platform/files/new-files.ts";
import { writeAtomic } from "../../../platform/files/write-file.ts";
import { type MediaFile, readUnchanged } from "../../../storage/media/read-unchanged.ts";
import { breather } from "../../runtime/breather.ts";
import { INSIDE, maskAt, readMask, unionMask } from "./masks.ts";
import { decodeMattes, encodeMattes, frameIndex, type MattePack, maskOf } from "./matte-pack.ts";
import type { TrackJob } from "./plan-track.ts";
import { summarize } from "./summarize.ts";
import { type TrackTools, trackObjects } from "./track-objects.ts";
import { type FoundFrame, TrackingRun } from "./tracking-run.ts";

const MATTE_KEY = /^[0-9a-f]{32}$/;
const KEPT = 4;
const KEPT_UNIONS = 64;

export type MatteState = { count: number; done: number; finished: boolean };

/**
 * The masks of things that are followed through films, by the key of the job. Each job runs once,
 * whoever asks, and its masks can be looked up while it runs: who is ahead of it waits.
 */
export class MatteStore {
  #folder: string | null;
  #tools: TrackTools;
  #runs = new Map<string, TrackingRun>();
  #packs = new Map<string, MattePack>();
  /** By key and frame, the one that was used last at the end. */
  #unions = new Map<string, Uint8Array>();
  /** Keys of packs in which a mask turned out to be broken. */
  #damaged = new Set<string>();

  constructor(folder: string | null | undefined, tools: TrackTools) {
    this.#folder = folder ?? null;
    this.#tools = tools;
  }

  /** Stopping it stops it for all who wait for it. */
  async track(
    key: string,
    film: MediaFile,
    job: TrackJob,
    progress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<ObjectTracks> {
    if (!this.#folder || !MATTE_KEY.test(key)) throw new Error("object mattes are not available");
    const running = this.#runs.get(key);
    if (running && !running.isStopped) return running.result; // who comes after a stop begins anew
    const run = new TrackingRun(signal, async (run) => {
      try {
        return await this.#follow(run, key, film, job, progress, signal);
      } finally {
        if (this.#runs.get(key) === run) this.#runs.delete(key);
      }
    });
    this.#runs.set(key, run);
    return run.result;
  }

  /** Null for what nobody follows. Of what is only on the disk, the number of frames isn't known. */
  async state(key: string): Promise<MatteState | null> {
    const run = this.#runs.get(key);
    if (run) return run.state;
    const count = this.#packs.get(key)?.count;
    if (count) return { count, done: count, finished: true };
    const file = this.#fileOf(key);
    return file !== null && existsSync(file) ? { count: 0, done: 0, finished: true } : null;
  }

  /** What any of the things covers at a time of the film. */
  async frame(key: string, t: number): Promise<Uint8Array | null> {
    const found = await this.#find(key, t);
    if (!found) return null;
    const name = `${key} ${found.frame}`;
    const union = this.#unions.get(name) ?? unionMask(this.#masksOf(key, found));
    this.#unions.delete(name);
    this.#unions.set(name, union);
    const [oldest = ""] = this.#unions.keys();
    if (this.#unions.size > KEPT_UNIONS) this.#unions.delete(oldest);
    return union;
  }

  /** Each thing's place at each time. */
  async readings(key: string, times: readonly number[]): Promise<MaskReading[][] | null> {
    const readings: MaskReading[][] = [];
    const breathe = breather();
    for (const t of times) {
      const found = await this.#find(key, t);
      if (!found) return null;
      readings.push(this.#masksOf(key, found).map((mask) => readMask(mask)));
      await breathe();
    }
    return readings;
  }

  /** The first thing at a point of the picture, or −1. */
  async objectAt(key: string, t: number, x: number, y: number): Promise<number> {
    const found = await this.#find(key, t);
    if (!found) return -1;
    return this.#masksOf(key, found).findIndex((mask) => maskAt(mask, x, y) >= INSIDE);
  }

  async #follow(
    run: TrackingRun,
    key: string,
    film: MediaFile,
    job: TrackJob,
    progress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<ObjectTracks> {
    const stored = await this.#load(key);
    const known = stored && !this.#damaged.has(key) && summaryOf(stored, job);
    if (known) return known;
    const settle = (frame: number, pack: MattePack) => run.settle(frame, pack);
    const pack = await readUnchanged([film], () =>
      trackObjects(this.#tools, film.path, job, settle, progress, signal),
    ).catch((error) => {
      this.#drop(key); // who was ahead may have seen masks of another film
      throw error;
    });
    const summary = summarize(pack, job);
    this.#keep(key, pack);
    this.#damaged.delete(key);
    try {
      await makeFolders(this.#folder as string);
      await writeAtomic(this.#fileOf(key) as string, encodeMattes(pack));
    } catch (error) {
      // What was found is good all the same, on a full disk too.
      console.error(`object matte ${key} is only kept in memory: ${messageOf(error)}`);
    }
    return summary;
  }

  async #find(key: string, t: number): Promise<FoundFrame | null> {
    if (!MATTE_KEY.test(key) || !Number.isFinite(t)) return null;
    for (let run = this.#runs.get(key); run; run = this.#runs.get(key)) {
      const found = await run.at(t);
      if (found) return found;
    }
    const pack = await this.#load(key);
    return pack && { pack, frame: frameIndex(pack, t) };
  }

  #masksOf(key: string, { pack, frame }: FoundFrame) {
    try {
      return pack.packed.map((_, object) => maskOf(pack, object, frame));
    } catch (error) {
      this.#damaged.add(key);
      throw error;
    }
  }

  /** A file that can't be read counts as none. */
  async #load(key: string): Promise<MattePack | null> {
    const kept = this.#packs.get(key);
    const file = this.#fileOf(key);
    if (kept || !file) return kept ?? null;
    try {
      const bytes = await readFile(file);
      const now = new Date();
      utimes(file, now, now).catch(() => {}); // what is used isn't tidied away
      if (!this.#packs.has(key)) this.#keep(key, decodeMattes(bytes));
      return this.#packs.get(key) ?? null;
    } catch {
      return null;
    }
  }

  #keep(key: string, pack: MattePack) {
    this.#drop(key);
    this.#packs.set(key, pack);
    const [oldest = ""] = this.#packs.keys();
    if (this.#packs.size > KEPT) this.#drop(oldest);
  }

  #drop(key: string) {
    this.#packs.delete(key);
    for (const name of this.#unions.keys()) if (name.startsWith(key)) this.#unions.delete(name);
  }

  #fileOf(key: string): string | null {
    return this.#folder && MATTE_KEY.test(key) ? join(this.#folder, `${key}.matte`) : null;
  }
}

/** Null for a pack that is damaged or isn't the job's. */
function summaryOf(pack: MattePack, job: TrackJob): ObjectTracks | null {
  if (pack.objects !== job.objects.length) return null;
  try {
    return summarize(pack, job);
  } catch {
    return null;
  }
}
