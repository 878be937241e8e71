import { hash, randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { lstat, mkdir, readdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { move } from "../../platform/files/move.ts";
import { overLimits, type PruneLimits, removeEntries } from "../../platform/files/prune-files.ts";
import { CLOCK_SLACK_MS } from "../../platform/files/unfinished.ts";
import { flush } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import {
  CONTENT_SIG_PREFIX,
  contentSigForFile,
  isContentSig,
  sigSize,
} from "./content-signature.ts";
import { mimeFor } from "./media-kinds.ts";
import { SaveStreams } from "./save-streams.ts";

const NEXT_NOTES = ".json.next";

const KeptMeta = z.object({
  sig: z.string(),
  name: z.string(),
  type: z.string(),
  lastModified: z.number(),
  origin: z.enum(["library", "generated"]).optional(),
  source: z.string().optional(),
  size: z.number(),
});

/** They name the very file that they are about: the one before it may have had the same size. */
const Notes = KeptMeta.extend({ ino: z.number().optional() });

/** What is known of a kept item. */
export type KeptMeta = z.infer<typeof KeptMeta>;
export type NewMeta = Omit<KeptMeta, "size">;

export type FoundMedia = {
  path: string;
  name: string;
  mime: string;
  meta: KeptMeta;
  /** The file belongs to a project, where the creator may change it. */
  mutable?: true;
};

type Callbacks = {
  /** The projects' own files of a signature. */
  copies?: (sig: string) => Promise<{ path: string; name?: string }[]>;
  stored?: (sig: string) => void;
};

type PendingWrite = { ownerId: number; meta: NewMeta; expectedSize: number | null };

/** Media that exists nowhere else on this computer, each item under a key made of its signature. */
export class MediaStore {
  #folder: string;
  #callbacks: Callbacks;
  #streams = new SaveStreams();
  #pending = new Map<string, PendingWrite>();
  /** An item is two files: whoever changes or reads them both does so in turn. */
  #inTurn = queueByKey();

  constructor(folder: string, callbacks: Callbacks = {}) {
    this.#folder = folder;
    this.#callbacks = callbacks;
  }

  async open(ownerId: number, meta: NewMeta, expectedSize: number | null = null): Promise<string> {
    // Without a wait, so that a page that goes away meanwhile leaves no stream behind.
    mkdirSync(this.#folder, { recursive: true });
    const id = await this.#streams.open(ownerId, this.#fileOf(meta.sig), this.#partOf(meta.sig));
    this.#pending.set(id, {
      ownerId,
      meta,
      expectedSize: expectedSize ?? promisedSize(meta.sig),
    });
    return id;
  }

  write(ownerId: number, id: string, chunk: Uint8Array): Promise<void> {
    return this.#streams.write(ownerId, id, chunk);
  }

  /** Null when the size is not the one expected: then nothing is stored. */
  async finish(ownerId: number, id: string): Promise<KeptMeta | null> {
    const write = this.#pending.get(id);
    if (write?.ownerId !== ownerId) throw new Error("unknown media write");
    this.#pending.delete(id);
    const size = this.#streams.bytesOf(ownerId, id);
    if (write.expectedSize !== null && write.expectedSize !== size) {
      await this.#streams.abort(ownerId, id);
      return null;
    }
    const meta = { ...write.meta, size };
    await this.#streams.finish(ownerId, id, (part) => this.#land(part, meta));
    this.#callbacks.stored?.(meta.sig);
    return meta;
  }

  async abort(ownerId: number, id: string): Promise<void> {
    if (this.#pending.get(id)?.ownerId === ownerId) this.#pending.delete(id);
    await this.#streams.abort(ownerId, id);
  }

  abortAllFor(ownerId: number) {
    for (const id of this.#streams.abortAllFor(ownerId)) this.#pending.delete(id);
  }

  /** A path for a program to write to. What it wrote is kept by `place`, or deleted by the caller. */
  async reserve(sig: string): Promise<string> {
    await mkdir(this.#folder, { recursive: true });
    return this.#partOf(sig);
  }

  async place(reserved: string, given: NewMeta): Promise<KeptMeta> {
    const { size } = await stat(reserved);
    const meta = { ...given, size };
    await this.#land(reserved, meta);
    this.#callbacks.stored?.(meta.sig);
    return meta;
  }

  async find(sig: string): Promise<FoundMedia | null> {
    const path = this.#fileOf(sig);
    const meta = await this.#inTurn(path, () => metaOf(path));
    if (meta?.sig === sig) {
      return { path, name: meta.name, mime: meta.type || "application/octet-stream", meta };
    }
    return this.#findCopy(sig);
  }

  /** Answers the path of the file that went. */
  remove(sig: string): Promise<string | null> {
    const path = this.#fileOf(sig);
    return this.#inTurn(path, async () => {
      const file = await stat(path).catch(() => null);
      await Promise.all(filesOf(path).map((name) => rm(name, { force: true })));
      return file && path;
    });
  }

  /** Clears away what was begun before `time` and never finished. */
  removeLeftovers(time: number): Promise<number> {
    return removeLeftoverParts(this.#folder, time, this.#inTurn);
  }

  /** Counts an item as used, for `prune`. */
  async touch(sig: string, time = Date.now()): Promise<void> {
    const date = new Date(time);
    await utimes(this.#fileOf(sig), date, date).catch(() => {});
  }

  /** Removes what is over the limits among the items that `isPrunable` names. */
  async prune(isPrunable: (meta: KeptMeta) => boolean, limits: PruneLimits): Promise<number> {
    const entries = [];
    for (const name of await readdir(this.#folder).catch(() => [])) {
      if (!name.endsWith(".json")) continue;
      const notes = join(this.#folder, name);
      const path = notes.slice(0, -".json".length);
      const meta = await readNotes(notes);
      if (!meta || !isPrunable(meta)) continue;
      entries.push({ path, paths: filesOf(path), ...(await sizeAndUse(path)) });
    }
    let removed = 0;
    for (const entry of overLimits(entries, limits)) {
      removed += await this.#inTurn(entry.path, async () => {
        const { usedAt } = await sizeAndUse(entry.path);
        return usedAt === entry.usedAt ? removeEntries([entry]) : 0; // used or replaced since
      });
    }
    return removed;
  }

  /**
   * Puts a complete file and its notes in place as one step. Both are on disk before the old item
   * goes, so a full disk or a power cut loses neither, and `metaOf` ends what was left half done.
   */
  #land(part: string, meta: KeptMeta): Promise<void> {
    const path = this.#fileOf(meta.sig);
    const [, notes, nextNotes] = filesOf(path);
    return this.#inTurn(path, async () => {
      try {
        const { ino } = await stat(part);
        if (await stat(path).catch(() => null)) await flush(part);
        await writeFile(nextNotes, JSON.stringify({ ...meta, ino }), { flush: true });
        await move(part, path);
      } catch (error) {
        await rm(nextNotes, { force: true }).catch(() => {});
        throw error;
      }
      await move(nextNotes, notes);
    });
  }

  async #findCopy(sig: string): Promise<FoundMedia | null> {
    const copies = (await this.#callbacks.copies?.(sig).catch(() => null)) ?? [];
    for (const { path, name = basename(path) } of copies) {
      const file = await stat(path).catch(() => null);
      if (!file?.isFile() || !(await mayBe(sig, path, file.size))) continue;
      const mime = mimeFor(path);
      const lastModified = file.mtime.getTime();
      const meta = { sig, name, type: mime, lastModified, size: file.size };
      return { path, name, mime, mutable: true, meta };
    }
    return null;
  }

  #fileOf(sig: string): string {
    return join(this.#folder, hash("sha256", sig).slice(0, 32));
  }

  #partOf(sig: string): string {
    return `${this.#fileOf(sig)}.${randomBytes(6).toString("hex")}.part`;
  }
}

/** What a kept item is to a project that takes it in. */
export function keptClass({ sig, origin }: Pick<KeptMeta, "sig" | "origin">) {
  if (sig.startsWith("gen:")) return "generated";
  if (sig.startsWith("stock:")) return "library";
  if (sig.startsWith(CONTENT_SIG_PREFIX)) return "copy";
  return origin ?? "generated";
}

/** Clears a folder of unfinished files that were last written before `time`. */
export async function removeLeftoverParts(
  folder: string,
  time: number,
  inTurn = queueByKey(),
): Promise<number> {
  let removed = 0;
  for (const name of await readdir(folder).catch(() => [])) {
    const isNotes = name.endsWith(NEXT_NOTES);
    if (!isNotes && !name.endsWith(".part")) continue;
    const path = join(folder, name);
    const item = isNotes ? path.slice(0, -NEXT_NOTES.length) : path;
    try {
      // The item's next notes will have this name too.
      await inTurn(item, async () => {
        const file = await lstat(path);
        if (!file.isFile() || file.mtimeMs >= time - CLOCK_SLACK_MS) return;
        if (isNotes) await metaOf(item); // which still needs those of its file
        await rm(path);
        removed++;
      });
    } catch {
      // Gone already, or still held by another program: the next start tries again.
    }
  }
  return removed;
}

/** An item's bytes, its notes, and the notes on their way there. */
function filesOf(path: string): [path: string, notes: string, nextNotes: string] {
  return [path, `${path}.json`, `${path}${NEXT_NOTES}`];
}

/** The notes of an item that is whole. */
async function metaOf(path: string): Promise<KeptMeta | null> {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) return null;
  const [, notes, nextNotes] = filesOf(path);
  const next = await readNotes(nextNotes);
  const isNext = next?.ino === file.ino;
  if (isNext) await move(nextNotes, notes).catch(() => {});
  const kept = isNext ? next : await readNotes(notes);
  if (kept?.size !== file.size) return null;
  const { ino: _, ...meta } = kept;
  return meta;
}

async function readNotes(path: string): Promise<z.infer<typeof Notes> | null> {
  try {
    return Notes.parse(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return null;
  }
}

async function sizeAndUse(path: string): Promise<{ sizeBytes: number; usedAt: number }> {
  const file = await stat(path).catch(() => null);
  return { sizeBytes: file?.size ?? 0, usedAt: file?.mtimeMs ?? 0 };
}

/** The bytes that a signature promises; only content signatures do. */
function promisedSize(sig: string): number | null {
  return isContentSig(sig) ? sigSize(sig) : null;
}

/** Whether a file can be what a signature names, by all that the signature tells. */
async function mayBe(sig: string, path: string, size: number): Promise<boolean> {
  if (!isContentSig(sig)) return true;
  return size === sigSize(sig) && (await contentSigForFile(path).catch(() => null)) === sig;
}
