import { createHash } from "node:crypto";
import { existsSync, rmSync } from "node:fs";
import { utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { messageOf } from "../../../platform/because.ts";
import { makeFolders } from "../../../platform/files/new-files.ts";
import { writeAtomic } from "../../../platform/files/write-file.ts";
import { RecentlyUsed } from "../../../platform/recently-used.ts";
import { stateOf } from "../../runtime/films/file-state.ts";
import type { PortraitReading } from "../../runtime/portrait/look.ts";
import { PortraitChunk } from "./portrait-chunk.ts";
import { PORTRAIT_CHUNK_SEC, type PortraitTools, readAhead } from "./read-ahead.ts";

export type PortraitAt = { reading: PortraitReading } | { pending: true } | { unknown: true };

/** Ten seconds of a film from `base` on, and the file of their readings. */
type Piece = { id: string; key: string; base: number; file: string };
/** Where a film is, and what its file was like when that was said. */
type Source = { path: string; state: string | null };

const AHEAD = 2;
const YIELD_MS = 15;
const QUIET_MS = 250;
const KEPT_CHUNKS = 12;
const KEPT_FRAMES = 64;
/** A disk that was away may be back. */
const TRY_AGAIN_MS = 60_000;

/**
 * What the portrait effects have to know of films while they play. It takes longer to read a frame
 * than it is shown, so films are read ahead, piece by piece, and the readings are kept on the disk.
 */
export class PortraitTracks {
  #folder: string | null;
  #tools: () => PortraitTools;
  #sources = new Map<string, Source>();
  #chunks = new RecentlyUsed<PortraitChunk>(KEPT_CHUNKS);
  #readings = new RecentlyUsed<PortraitReading>(KEPT_FRAMES);
  /** The latest wish comes first. */
  #wanted: Piece[] = [];
  #running: string | null = null;
  #failedAt = new Map<string, number>();
  #live = 0;
  #liveUntil = Number.NEGATIVE_INFINITY;

  constructor(folder: string | null | undefined, tools: () => PortraitTools) {
    this.#folder = folder ?? null;
    this.#tools = tools;
  }

  /** Runs what somebody waits for. Meanwhile, and a moment longer, no film is read ahead. */
  async first<T>(read: () => Promise<T>): Promise<T> {
    this.#live++;
    try {
      return await read();
    } finally {
      this.#live--;
      this.#liveUntil = performance.now();
    }
  }

  /** Says where a film is. */
  source(key: string, path: string) {
    const known = this.#sources.get(key);
    this.#sources.set(key, { path, state: stateOf(path) });
    if (known?.path === path) return;
    const film = `${key}/`;
    this.#chunks.drop(film);
    this.#readings.drop(film);
    for (const id of this.#failedAt.keys()) if (id.startsWith(film)) this.#failedAt.delete(id);
  }

  /** What is known of the frame at a time of a film, which is read from there on. */
  at(key: string, time: number): PortraitAt {
    if (!this.#folder || !this.#sources.has(key) || !Number.isFinite(time)) {
      return { unknown: true };
    }
    const index = Math.max(0, Math.floor(time / PORTRAIT_CHUNK_SEC));
    const pieces = Array.from({ length: 1 + AHEAD }, (_, ahead) =>
      pieceOf(this.#folder as string, key, index + ahead),
    );
    const [piece, ...ahead] = pieces as [Piece, ...Piece[]];
    const reading = this.#readingAt(piece, time);
    // What is wanted last is read first: the piece itself, or else the one that follows it.
    for (const wanted of reading ? ahead.reverse() : [...ahead, piece]) this.#want(wanted);
    if (!this.#running) void this.#next();
    return reading ? { reading } : { pending: true };
  }

  #readingAt(piece: Piece, time: number): PortraitReading | null {
    try {
      const chunk = this.#chunks.get(piece.id) ?? this.#load(piece);
      if (!chunk) return null;
      const frame = chunk.frameAt(time);
      const name = `${piece.id}${frame}`;
      return this.#readings.get(name) ?? this.#readings.keep(name, chunk.read(frame));
    } catch {
      this.#discard(piece);
      return null;
    }
  }

  #load({ id, base, file }: Piece): PortraitChunk | null {
    if (this.#hasFailed(id) || !existsSync(file)) return null;
    const chunk = this.#chunks.keep(id, PortraitChunk.open(file, base));
    const now = new Date();
    utimes(file, now, now).catch(() => {}); // what is used isn't tidied away
    return chunk;
  }

  /** A damaged file makes room for a new one. */
  #discard({ id, file }: Piece) {
    this.#chunks.drop(id);
    this.#readings.drop(id);
    try {
      rmSync(file, { force: true });
    } catch {
      this.#failedAt.set(id, performance.now());
    }
  }

  #want(piece: Piece) {
    const { id, file } = piece;
    const isThere = this.#chunks.has(id) || existsSync(file);
    if (isThere || id === this.#running || this.#hasFailed(id)) return;
    this.#wanted = [piece, ...this.#wanted.filter((other) => other.id !== id)];
  }

  async #next() {
    for (let piece = this.#wanted.shift(); piece; piece = this.#wanted.shift()) {
      this.#running = piece.id;
      const path = this.#sources.get(piece.key)?.path;
      const isRead = await this.#analyse(piece).catch((error) => {
        console.error(`portrait: could not read 10 s of a video ahead (${messageOf(error)})`);
      });
      // Where the film is said to be elsewhere by now, nothing has failed yet.
      const isSame = this.#sources.get(piece.key)?.path === path;
      if (!isRead && isSame) this.#failedAt.set(piece.id, performance.now());
    }
    this.#running = null;
  }

  async #analyse({ id, key, base, file }: Piece): Promise<boolean> {
    const source = this.#sources.get(key);
    if (!source) return false;
    const before = pieceOf(this.#folder as string, key, base / PORTRAIT_CHUNK_SEC - 1);
    const face = this.#readingAt(before, base)?.face ?? null;
    const part = { path: source.path, base, before: face };
    const bytes = await readAhead(this.#tools(), part, () => this.#quiet());
    if (!bytes) return false;
    if (stateOf(source.path) !== source.state) {
      // It is another film by now. Whoever asks has to say anew where this one is.
      if (this.#sources.get(key) === source) this.#sources.delete(key);
      return false;
    }
    try {
      await makeFolders(dirname(file));
      await writeAtomic(file, bytes, { sync: false });
    } catch (error) {
      // What was read is good all the same, on a full disk too.
      console.error(`portrait: 10 s of a video are only kept in memory (${messageOf(error)})`);
      this.#chunks.keep(id, PortraitChunk.in(bytes, base));
    }
    return true;
  }

  async #quiet() {
    while (this.#live > 0 || performance.now() - this.#liveUntil < QUIET_MS) await wait(YIELD_MS);
  }

  #hasFailed(id: string): boolean {
    const failedAt = this.#failedAt.get(id);
    return failedAt !== undefined && performance.now() - failedAt < TRY_AGAIN_MS;
  }
}

function pieceOf(folder: string, key: string, index: number): Piece {
  const digest = createHash("sha256").update(key).digest("hex").slice(0, 32);
  return {
    id: `${key}/${index}/`,
    key,
    base: index * PORTRAIT_CHUNK_SEC,
    file: join(folder, `${digest}-${index}.portrait`),
  };
}
