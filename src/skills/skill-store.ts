import { createHash } from "node:crypto";
import { lstat, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join, normalize, posix, sep } from "node:path";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { faultMessage } from "../core/log.ts";
import { sideBySide } from "../platform/files/side-by-side.ts";
import { untar } from "../platform/files/untar.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import type { Logger } from "../platform/log.ts";
import { queueByKey } from "../platform/queue.ts";
import { type PackageEntry, type PackageIndex, readIndex, saveIndex } from "./package-index.ts";
import { type ListedPackage, parseManifest } from "./package-list.ts";
import { makeRealFolder } from "./plain-path.ts";
import type { SiteGet } from "./site-get.ts";

const LIST_PATH = "/api/desktop/skills";
/** Each takes several steps of the system, between which the others go on. */
const FILES_AT_ONCE = 64;
/** A disk's answers that mean a package has to be fetched again. */
const GONE = ["ENOENT", "ENOTDIR", "EISDIR"];

/** The decompressor's own size makes many small pieces of a package. */
const CHUNK_BYTES = 256 * 1024;
const unzip = (archive: Buffer) => promisify(gunzip)(archive, { chunkSize: CHUNK_BYTES });

/** By their paths, which begin with the package's name. */
type PackageFiles = Map<string, Buffer<ArrayBuffer>>;

export type SyncOutcome =
  | { status: "signed-out" }
  | { status: "offline"; error: string }
  | { status: "updated" | "current"; updated: string[] };

type Needs = {
  dir: string;
  get: SiteGet;
  /** The tools that this build has. A package that needs another one waits for it. */
  tools: ReadonlySet<string>;
  log: Pick<Logger, "info" | "warn">;
  now?: () => number;
};

/** There are no packages at all, and none can be fetched. */
export class SkillsUnavailable extends Error {
  override name = "SkillsUnavailable";
  reason: "signed-out" | "offline";

  constructor(reason: "signed-out" | "offline") {
    super(
      reason === "signed-out"
        ? "sign in to Tavren in the app to fetch the creative skills"
        : "the creative skills could not be fetched and none are stored yet",
    );
    this.reason = reason;
  }
}

export class SkillMissing extends Error {
  override name = "SkillMissing";
  skill: string;

  constructor(skill: string) {
    super(`the skill ${skill} could not be read from Tavren`);
    this.skill = skill;
  }
}

/** The maker's packages of skills and themes, kept on this computer as the site has them. */
export class SkillStore {
  #needs: Needs;
  #index: Promise<PackageIndex> | undefined;
  #inTurn = queueByKey();
  #syncing: Promise<SyncOutcome> | undefined;
  #opened = new Map<string, { entry: PackageEntry; files: Promise<PackageFiles> }>();
  /** Packages that were asked for and weren't there. The site is asked once for each. */
  #checkedMissing = new Set<string>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  get #indexPath(): string {
    return join(this.#needs.dir, "index.json");
  }

  /** Read once. Where the disk fails, the next one who asks tries again. */
  #loadIndex(): Promise<PackageIndex> {
    this.#index ??= readIndex(this.#indexPath).catch((error) => {
      this.#index = undefined;
      throw error;
    });
    return this.#index;
  }

  /** What others read is always what is on disk, whatever happens to the process. */
  #change(edit: (index: PackageIndex) => Partial<PackageIndex>): Promise<void> {
    return this.#inTurn("index", async () => {
      const index = await this.#loadIndex();
      const next = { ...index, ...edit({ ...index, packages: new Map(index.packages) }) };
      await saveIndex(this.#indexPath, next);
      this.#index = Promise.resolve(next);
    });
  }

  async packages(): Promise<{ name: string; version: string; sha256: string }[]> {
    const { packages } = await this.#loadIndex();
    return Array.from(packages, ([name, { version, sha256 }]) => ({ name, version, sha256 }));
  }

  // Keeping up with the site

  /** Brings the packages up to date. Whoever asks meanwhile gets the same run. */
  sync(): Promise<SyncOutcome> {
    this.#syncing ??= this.#runSync().finally(() => {
      this.#syncing = undefined;
    });
    return this.#syncing;
  }

  async #runSync(): Promise<SyncOutcome> {
    const { get, log } = this.#needs;
    let listed: ListedPackage[];
    try {
      const answer = await get(LIST_PATH);
      if (answer.status === 401) return { status: "signed-out" };
      if (!answer.ok) return { status: "offline", error: `manifest: HTTP ${answer.status}` };
      listed = parseManifest(await answer.json());
    } catch (error) {
      return { status: "offline", error: faultMessage(error) };
    }
    try {
      return await this.#take(listed);
    } catch (error) {
      const message = faultMessage(error);
      log.warn(`[skills] sync stopped: ${message}`);
      return { status: "offline", error: message };
    } finally {
      await this.#removeUnnamed().catch(() => {}); // the next run tries again
    }
  }

  async #take(listed: ListedPackage[]): Promise<SyncOutcome> {
    const { get, tools, log, now = Date.now } = this.#needs;
    const updated: string[] = [];
    const heldBack: string[] = [];
    for (const one of listed) {
      const { name, version, sha256, needs } = one;
      const kept = (await this.#loadIndex()).packages.get(name);
      if (kept?.version === version && kept.sha256 === sha256) continue;
      const missing = needs.filter((tool) => !tools.has(tool));
      if (missing.length > 0) {
        const installed = kept ? "" : " (not installed)";
        heldBack.push(`${name}${installed} needs ${missing.join(", ")}`);
        continue;
      }
      const answer = await get(`${LIST_PATH}/${encodeURIComponent(name)}`);
      if (answer.status === 401) return { status: "signed-out" };
      if (!answer.ok) throw new Error(`${name}: HTTP ${answer.status}`);
      await this.#writePackage(one, Buffer.from(await answer.arrayBuffer()));
      updated.push(name);
    }
    const names = new Set(listed.map(({ name }) => name));
    await this.#change(({ packages }) => ({
      syncedAt: now(),
      packages: new Map([...packages].filter(([name]) => names.has(name))),
    }));
    if (updated.length > 0) log.info(`[skills] updated ${updated.join(", ")}`);
    if (heldBack.length > 0) {
      const why = "they name tools this version of the app does not have";
      log.info(`[skills] left as installed, ${why}: ${heldBack.join("; ")}`);
    }
    return { status: updated.length > 0 ? "updated" : "current", updated };
  }

  async #writePackage({ name, version, sha256 }: ListedPackage, archive: Buffer) {
    const tar = await unzip(archive).catch(() => null);
    if (!tar || digestOf(tar) !== sha256) {
      throw new Error(`${name}: the download does not match its checksum`);
    }
    const file = archiveName(await this.#loadIndex(), { name, version, sha256 });
    const path = join(this.#needs.dir, file);
    await mkdir(this.#needs.dir, { recursive: true });
    if (!(await lstat(path).catch(() => null))?.isFile()) {
      await rm(path, { recursive: true, force: true });
    }
    await writeAtomic(path, archive);
    await this.#change(({ packages }) => ({
      packages: packages.set(name, { version, sha256, file }),
    }));
  }

  /** Archives go when the index on disk doesn't need them any more: a kill may come at any time. */
  async #removeUnnamed() {
    const { packages } = await this.#loadIndex();
    for (const name of this.#opened.keys()) {
      if (!packages.has(name)) this.#opened.delete(name);
    }
    const named = new Set(Array.from(packages.values(), ({ file }) => file));
    for (const name of await readdir(this.#needs.dir)) {
      if (name.endsWith(".tgz") && !named.has(name)) await rm(join(this.#needs.dir, name));
    }
  }

  /**
   * Makes sure that there are packages, no older than `maxAgeMs`. Those that are `required` are looked
   * for once, since the site may not have them.
   */
  async ensure(maxAgeMs: number, required: readonly string[] = []): Promise<void> {
    const { now = Date.now } = this.#needs;
    const { syncedAt, packages } = await this.#loadIndex();
    // The clock may have been ahead then.
    const isFresh = syncedAt !== null && Math.abs(now() - syncedAt) < maxAgeMs;
    const missing = required.filter((name) => !packages.has(name));
    const isLookedFor = missing.every((name) => this.#checkedMissing.has(name));
    if (isFresh && packages.size > 0 && isLookedFor) return;
    for (const name of missing) this.#checkedMissing.add(name);
    const { status } = await this.sync();
    if ((await this.#loadIndex()).packages.size > 0) return;
    throw new SkillsUnavailable(status === "signed-out" ? "signed-out" : "offline");
  }

  // Reading

  /** The paths of a package's files, in their order. */
  async files(name: string): Promise<string[]> {
    return [...((await this.open(name))?.keys() ?? [])].sort();
  }

  /** A file by its package and its path in there. */
  async read(path: string): Promise<Buffer<ArrayBuffer> | null> {
    const place = posix.normalize(path.split(sep).join("/"));
    const [name = ""] = place.split("/");
    return (name && (await this.open(name))?.get(place)) || null;
  }

  /** A package that is damaged or has gone is forgotten, so that it is fetched again. */
  async open(name: string): Promise<PackageFiles | null> {
    const entry = (await this.#loadIndex()).packages.get(name);
    if (!entry) return null;
    let opened = this.#opened.get(name);
    if (opened?.entry !== entry) {
      opened = { entry, files: unpack(join(this.#needs.dir, entry.file), entry.sha256) };
      this.#opened.set(name, opened);
    }
    try {
      return await opened.files;
    } catch (error) {
      if (this.#opened.get(name) === opened) this.#opened.delete(name);
      const current = (await this.#loadIndex()).packages.get(name);
      if (current !== entry) return this.open(name); // another has come meanwhile
      const { syscall, code = "" } = error as NodeJS.ErrnoException;
      const isPassing = syscall !== undefined && !GONE.includes(code);
      const next = isPassing ? "it stays" : "it will be fetched again";
      const why = faultMessage(error);
      this.#needs.log.warn(`[skills] ${name} would not open (${why}); ${next}`);
      if (isPassing) return null;
      await this.#change(({ packages }) => {
        if (packages.get(name) === entry) packages.delete(name);
        return { packages, syncedAt: null };
      }).catch(() => {}); // then it is found damaged again
      return null;
    }
  }

  /** Sets packages out in a folder: those that are named, all of them, or else whatever is there. */
  async writeTo(target: string, names?: readonly string[]): Promise<void> {
    await makeRealFolder(target);

    const wanted = names ?? (await this.packages()).map(({ name }) => name);
    let packages = await Promise.all(wanted.map((name) => this.open(name)));
    if (names && packages.includes(null)) {
      await this.sync();
      packages = await Promise.all(wanted.map((name) => this.open(name)));
      const missing = wanted[packages.indexOf(null)];
      if (missing !== undefined) throw new SkillMissing(missing);
    }

    const before = wanted.filter((_, at) => packages[at]).map((name) => join(target, name));
    await sideBySide(before, FILES_AT_ONCE, (path) => rm(path, { recursive: true, force: true }));
    const files: { path: string; bytes: Buffer }[] = [];
    for (const [at, name] of wanted.entries()) {
      const own = packages[at];
      if (!own) continue;
      for (const [inner, bytes] of own) {
        const path = join(target, inner);
        if (inner.startsWith(`${name}/`) && inside(target, path)) files.push({ path, bytes });
      }
    }
    const folders = new Set(files.map(({ path }) => dirname(path)));
    await sideBySide(folders, FILES_AT_ONCE, (folder) => mkdir(folder, { recursive: true }));
    await sideBySide(files, FILES_AT_ONCE, ({ path, bytes }) => writeFile(path, bytes));
  }
}

const digestOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

async function unpack(path: string, sha256: string): Promise<PackageFiles> {
  const tar = await unzip(await readFile(path));
  if (digestOf(tar) !== sha256) throw new Error("checksum mismatch");
  return untar(tar);
}

/** A name that no stored archive has, also where the disk takes "A" and "a" for one. */
function archiveName(
  { packages }: PackageIndex,
  { name, version, sha256 }: Pick<ListedPackage, "name" | "version" | "sha256">,
): string {
  const taken = new Set(Array.from(packages.values(), ({ file }) => file.toLowerCase()));
  const usual = `${name}-${version}.tgz`;
  if (!taken.has(usual.toLowerCase())) return usual;
  return `${name}-${version}-${sha256.slice(0, 8)}.tgz`;
}

function inside(folder: string, path: string): boolean {
  return normalize(path).startsWith(normalize(folder + sep));
}
