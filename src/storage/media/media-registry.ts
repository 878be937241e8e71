import { readFileSync } from "node:fs";
import { mkdir, realpath, stat } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { setImmediate } from "node:timers/promises";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { queueByKey } from "../../platform/queue.ts";
import { RecentlyUsed } from "../../platform/recently-used.ts";
import { CONTENT_SIG_PREFIX, contentSigForFile, sigSize } from "./content-signature.ts";
import { isHandle, newHandle } from "./media-handle.ts";
import type { FoundMedia } from "./media-keep.ts";
import { mimeFor } from "./media-kinds.ts";
import { MovedFiles } from "./moved-files.ts";
import { whenReached } from "./reach-file.ts";
import { RenamedFiles } from "./renamed-files.ts";

const FILE_VERSION = 1;
const WRITE_DELAY_MS = 500;
const ROWS_PER_TURN = 500;
const SIGNED_AT_ONCE = 4;
const MOST_FORMER = 1000;

export type LocalMediaEntry = {
  handle: string;
  contentSig?: string;
  /** Absolute, with links resolved. */
  path: string;
  name: string;
  size: number;
  mtimeMs: number;
  mime: string;
  /** The bytes belong to the media keep, and the signature is the one they are kept under. */
  kept?: true;
  addedAt: number;
  lastAccessAt: number;
};

export type KeepLookup = (sig: string) => Promise<FoundMedia | null>;
export type OriginalsLookup = (sig: string) => Promise<string[]>;

/** Every media file of this computer that was ever used: where it is, and by which name pages see it. */
export class LocalMediaRegistry {
  #file: string;
  #findKept: KeepLookup;
  #originalsFor: OriginalsLookup;
  #replaced: () => void;
  #entries = new Map<string, LocalMediaEntry>();
  #byPath = new Map<string, string>();
  /** Handles by signature, the one last put at the end. Unsigned entries are under "". */
  #bySig = new Map<string, Set<string>>();
  #movedFiles = new MovedFiles();
  #renamedFiles = new RenamedFiles();
  /** Handles by the signatures that their files had before: what was replaced may be put back. */
  #formerly = new RecentlyUsed<string>(MOST_FORMER);
  /** One look at a file at a time, so that no look undoes what a later one saw. */
  #inTurn = queueByKey();
  #timer: NodeJS.Timeout | undefined;

  constructor(
    file: string,
    findKept: KeepLookup = async () => null,
    originalsFor: OriginalsLookup = async () => [],
    /** Hears that a file holds something else than before. */
    replaced = () => {},
  ) {
    this.#file = file;
    this.#findKept = findKept;
    this.#originalsFor = originalsFor;
    this.#replaced = replaced;
    for (const entry of savedEntries(file)) this.#index(entry);
  }

  get size(): number {
    return this.#entries.size;
  }

  /** With `as`, the file is one of the media keep's, and its signature is taken on trust. */
  async register(
    path: string,
    as?: { contentSig: string; name: string; mime: string },
  ): Promise<LocalMediaEntry> {
    const absolute = resolve(path);
    const real = await realpath(absolute).catch(() => absolute);
    return this.#inTurn(real, async () => {
      const file = await stat(real);
      if (!file.isFile()) throw new Error(`not a file: ${absolute}`);
      const known = this.#at(real);
      const unchanged = known && isUnchanged(known, file) ? known : undefined;
      const now = Date.now();
      const contentSig = as?.contentSig ?? unchanged?.contentSig ?? (await contentSigForFile(real));
      if (!known && !as) await this.#noteMove(contentSig, real);
      return this.#put({
        handle: known?.handle ?? newHandle(),
        contentSig,
        path: real,
        name: as?.name ?? known?.name ?? basename(real),
        size: file.size,
        mtimeMs: file.mtimeMs,
        mime: as?.mime ?? known?.mime ?? mimeFor(real),
        kept: as ? true : unchanged?.kept,
        addedAt: known?.addedAt ?? now,
        lastAccessAt: now,
      });
    });
  }

  /** At once and without a look at the file: every request for a piece of a video asks this. */
  peek(handle: string): LocalMediaEntry | null {
    const entry = this.#entries.get(handle);
    if (!entry) return null;
    entry.lastAccessAt = Date.now();
    return entry;
  }

  /** The entry, brought up to date with its file. */
  resolve(handle: string): Promise<LocalMediaEntry | null> {
    return this.#look(handle, false);
  }

  async indexMissingSig(handle: string): Promise<string | null> {
    const known = this.#entries.get(handle)?.contentSig;
    return known ?? (await this.#look(handle, true))?.contentSig ?? null;
  }

  /** An entry whose file has the signature now, wherever on this computer it may be found. */
  async resolveBySig(sig: string): Promise<LocalMediaEntry | null> {
    return (
      (await this.#known(sig, () => true)) ??
      (await this.#putBack(sig)) ??
      (await this.#fromKeep(sig)) ??
      (await this.fromProjects(sig)) ??
      (await this.#fromUnsigned(sig)) ??
      (await this.#moved(sig))
    );
  }

  /** The creator's own file, not one of the media keep's. */
  async originalBySig(sig: string, askProjects = true): Promise<LocalMediaEntry | null> {
    return (
      (await this.#known(sig, (entry) => !entry.kept)) ??
      (askProjects ? await this.fromProjects(sig) : null) ??
      (await this.#moved(sig))
    );
  }

  /** One that lies in a folder, given by its real path. */
  originalIn(folder: string, sig: string): Promise<LocalMediaEntry | null> {
    return this.#known(sig, ({ path, kept }) => !kept && path.startsWith(folder + sep));
  }

  async fromProjects(sig: string): Promise<LocalMediaEntry | null> {
    for (const path of await this.#originalsFor(sig).catch(() => [])) {
      const entry = await this.register(path).catch(() => null);
      if (entry?.contentSig === sig && !entry.kept) return entry;
      if (!entry) this.#expect(sig, path);
    }
    return null;
  }

  /** Notes where another computer has a file, so that it is looked for here like one that was moved. */
  #expect(contentSig: string, path: string) {
    const size = sigSize(contentSig);
    if (size === null || this.#allWith(contentSig).length > 0 || this.#at(path)) return;
    const [name, mime, now] = [basename(path), mimeFor(path), Date.now()];
    const times = { mtimeMs: 0, addedAt: now, lastAccessAt: now };
    this.#put({ handle: newHandle(), contentSig, path, name, size, mime, ...times });
  }

  /** When the file that had this signature was written anew, if it was. */
  replacedAt(sig: string): number | undefined {
    return this.#entries.get(this.#formerly.get(sig) ?? "")?.mtimeMs;
  }

  forget(handles: string[]) {
    for (const handle of handles) this.#remove(handle);
  }

  /** The file itself may be gone. */
  async forgetPath(path: string): Promise<void> {
    const absolute = resolve(path);
    const folder = await realpath(dirname(absolute)).catch(() => dirname(absolute));
    const entry = this.#at(join(folder, basename(absolute))) ?? this.#at(absolute);
    if (entry) this.#remove(entry.handle);
  }

  /** The files in a folder keep their handles when it gets another name. */
  async folderMoved(from: string, to: string): Promise<void> {
    const root = await realpath(dirname(to)).catch(() => dirname(to));
    const former = join(root, basename(from)) + sep;
    for (const entry of [...this.#entries.values()]) {
      if (!entry.path.startsWith(former)) continue;
      this.#put({ ...entry, path: join(root, basename(to), entry.path.slice(former.length)) });
    }
  }

  /** Drops entries not used for long, except those whose signature is in use. */
  prune(maxAgeMs: number, inUse: ReadonlySet<string>, now = Date.now()): number {
    const stale = [...this.#entries.values()].filter(
      ({ contentSig, lastAccessAt }) =>
        contentSig !== undefined && !inUse.has(contentSig) && now - lastAccessAt > maxAgeMs,
    );
    this.forget(stale.map(({ handle }) => handle));
    return stale.length;
  }

  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    await this.#inTurn(this.#file, async () => {
      await mkdir(dirname(this.#file), { recursive: true });
      await writeAtomic(this.#file, await this.#text());
    }).catch(() => {}); // the entries are still here, and the next change writes them
  }

  async #look(handle: string, signMissing: boolean): Promise<LocalMediaEntry | null> {
    const path = this.#entries.get(handle)?.path;
    if (path === undefined) return null;
    const look = this.#inTurn(path, async () => {
      const entry = this.#entries.get(handle);
      if (!entry) return null;
      await whenReached(dirname(path));
      const file = await stat(path);
      if (!file.isFile()) return null;
      const mustSign = entry.contentSig ? !entry.kept && !isUnchanged(entry, file) : signMissing;
      const contentSig = mustSign ? await contentSigForFile(path) : entry.contentSig;
      const latest = this.#entries.get(handle);
      if (!latest) return null; // forgotten meanwhile
      const { size, mtimeMs } = file;
      return this.#put({ ...latest, contentSig, size, mtimeMs, lastAccessAt: Date.now() });
    });
    return look.catch(() => null);
  }

  async #known(
    sig: string,
    accepts: (entry: LocalMediaEntry) => boolean,
  ): Promise<LocalMediaEntry | null> {
    const latest = this.#latest(sig);
    const others = this.#allWith(sig).filter((entry) => entry !== latest);
    for (const entry of latest ? [latest, ...others] : []) {
      if (!accepts(entry)) continue;
      const now = await this.resolve(entry.handle);
      if (now?.contentSig === sig && accepts(now)) return now;
    }
    return null;
  }

  /** A file that got another name, or went with its folder: its entry leads there from now on. */
  async #moved(sig: string): Promise<LocalMediaEntry | null> {
    const size = sigSize(sig);
    if (size === null) return null;
    const isIt = async (path: string) =>
      (await stat(path)).size === size && (await contentSigForFile(path)) === sig;
    const near = (path: string, mostFolders?: number) =>
      this.#renamedFiles.find(path, size, isIt, mostFolders);
    // Where another film is now, this one may have been, and lie beside it.
    const replaced = this.#entries.get(this.#formerly.get(sig) ?? "");
    for (const { handle, kept, path: former } of [...this.#allWith(sig), replaced ?? []].flat()) {
      const found = kept
        ? null
        : ((await near(former)) ?? (await this.#movedFiles.find(former, isIt, near)));
      const entry = this.#entries.get(handle);
      if (!found || !entry) continue;
      const path = await realpath(found);
      if (this.#at(path) || entry.contentSig !== sig) return this.register(path);
      const { mtimeMs } = await stat(path);
      return this.#put({ ...entry, path, mtimeMs, lastAccessAt: Date.now() });
    }
    return null;
  }

  /** Where one film of many lies now tells where the others may be. */
  async #noteMove(sig: string, path: string) {
    for (const { path: former, kept } of this.#allWith(sig)) {
      if (kept || (await stat(former).catch(() => null))) continue;
      this.#movedFiles.hear(former, path);
    }
  }

  async #putBack(sig: string): Promise<LocalMediaEntry | null> {
    const entry = await this.resolve(this.#formerly.get(sig) ?? "");
    return entry?.contentSig === sig ? entry : null;
  }

  async #fromKeep(sig: string): Promise<LocalMediaEntry | null> {
    try {
      const found = await this.#findKept(sig);
      if (!found) return null;
      if (found.mutable && sig.startsWith(CONTENT_SIG_PREFIX)) {
        const entry = await this.register(found.path);
        return entry.contentSig === sig ? entry : null;
      }
      return await this.register(found.path, {
        contentSig: sig,
        name: found.name,
        mime: found.mime,
      });
    } catch {
      return null;
    }
  }

  async #fromUnsigned(sig: string): Promise<LocalMediaEntry | null> {
    const size = sigSize(sig);
    const unsigned = this.#allWith("").filter((entry) => size === null || entry.size === size);
    for (let next = 0; next < unsigned.length; next += SIGNED_AT_ONCE) {
      const group = unsigned.slice(next, next + SIGNED_AT_ONCE);
      const sigs = await Promise.all(group.map(({ handle }) => this.indexMissingSig(handle)));
      if (sigs.includes(sig)) return this.#latest(sig) ?? null;
    }
    return null;
  }

  #at(path: string): LocalMediaEntry | undefined {
    return this.#entries.get(this.#byPath.get(path) ?? "");
  }

  #latest(sig: string): LocalMediaEntry | undefined {
    return this.#entries.get([...(this.#bySig.get(sig) ?? [])].at(-1) ?? "");
  }

  /** Oldest first. */
  #allWith(sig: string): LocalMediaEntry[] {
    return [...(this.#bySig.get(sig) ?? [])]
      .flatMap((handle) => this.#entries.get(handle) ?? [])
      .sort((a, b) => a.addedAt - b.addedAt);
  }

  #put(entry: LocalMediaEntry): LocalMediaEntry {
    const former = this.#entries.get(entry.handle)?.contentSig;
    if (former && former !== entry.contentSig) {
      this.#formerly.keep(former, entry.handle);
      this.#replaced();
    }
    this.#unindex(entry.handle);
    this.#index(entry);
    this.#scheduleWrite();
    return entry;
  }

  #remove(handle: string) {
    this.#unindex(handle);
    if (this.#entries.delete(handle)) this.#scheduleWrite();
  }

  #index(entry: LocalMediaEntry) {
    const { handle, path, contentSig = "" } = entry;
    this.#entries.set(handle, entry);
    this.#byPath.set(path, handle);
    const twins = this.#bySig.get(contentSig);
    if (twins) twins.add(handle);
    else this.#bySig.set(contentSig, new Set([handle]));
  }

  #unindex(handle: string) {
    const entry = this.#entries.get(handle);
    if (!entry) return;
    const { path, contentSig = "" } = entry;
    if (this.#byPath.get(path) === handle) this.#byPath.delete(path);
    const twins = this.#bySig.get(contentSig);
    twins?.delete(handle);
    if (twins?.size === 0) this.#bySig.delete(contentSig);
  }

  #scheduleWrite() {
    this.#timer ??= setTimeout(() => this.flush(), WRITE_DELAY_MS).unref();
  }

  /** The file's text, made in pieces: a long list must not hold up everything else. */
  async #text(): Promise<string> {
    const rows: string[] = [];
    for (const entry of this.#entries.values()) {
      rows.push(`"${entry.handle}":${JSON.stringify(entry)}`);
      if (rows.length % ROWS_PER_TURN === 0) await setImmediate();
    }
    return `{"version":${FILE_VERSION},"entries":{${rows.join(",")}}}`;
  }
}

function isUnchanged(entry: LocalMediaEntry, file: { size: number; mtimeMs: number }): boolean {
  return entry.size === file.size && entry.mtimeMs === file.mtimeMs;
}

/** A file that can't be read, or of another version, holds nothing; unusable rows are left out. */
function savedEntries(file: string): LocalMediaEntry[] {
  try {
    const { version, entries } = JSON.parse(readFileSync(file, "utf8"));
    if (version !== FILE_VERSION) return [];
    return Object.entries<Partial<LocalMediaEntry> | null>(entries)
      .filter(([handle, entry]) => isHandle(handle) && typeof entry?.path === "string")
      .map(([handle, entry]) => ({ ...(entry as LocalMediaEntry), handle }));
  } catch {
    return [];
  }
}
