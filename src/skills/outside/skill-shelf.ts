import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { keepDamaged } from "../../platform/files/keep-damaged.ts";
import { move } from "../../platform/files/move.ts";
import { namesIn, nullIfGone, parse, readText } from "../../platform/files/read-files.ts";
import { removeEntrySafe } from "../../platform/files/remove-entry.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { ExternalSkillRecord } from "./external-record.ts";
import { computePackageSha256, isIgnoredPath, type PackageFiles } from "./package-files.ts";
import { readTreeVerified, writeFilesReadOnly } from "./package-tree.ts";

const STAGE = ".stage-";
const REPLACED = ".old-";

const ExternalSkillIndex = z.object({
  schemaVersion: z.literal(1),
  skills: z.record(z.string(), z.unknown()),
});

export type Records = ReadonlyMap<string, ExternalSkillRecord>;

/**
 * Where installed skills lie: a folder for each, and the index that says which of them count. Who
 * changes anything here does so one after the other.
 */
export class SkillShelf {
  #dir: string;
  #records: Promise<Records> | undefined;
  #isDamaged = false;
  #staged = 0;

  constructor(dir: string) {
    this.#dir = dir;
  }

  /** The installed skills by their ids. */
  records(): Promise<Records> {
    this.#records ??= this.#loadIndex().catch((error) => {
      this.#records = undefined; // what can't be read now must not be taken for gone
      throw error;
    });
    return this.#records;
  }

  async saveIndex(next: Records) {
    await mkdir(this.#dir, { recursive: true, mode: 0o700 });
    if (this.#isDamaged) await keepDamaged(this.#indexPath);
    this.#isDamaged = false;
    const index = { schemaVersion: 1, skills: Object.fromEntries(next) };
    const text = `${JSON.stringify(index, null, 2)}\n`;
    await buildFile(this.#indexPath, (part) => writeFile(part, text, { mode: 0o600, flush: true }));
    this.#records = Promise.resolve(next);
  }

  /** Null for a package that isn't as it was installed. */
  async read({
    dirName,
    contentSha256,
  }: Pick<ExternalSkillRecord, "dirName" | "contentSha256">): Promise<PackageFiles | null> {
    return this.#readAt(dirName, contentSha256);
  }

  /** Puts a package in its place, and `next` into the index. If either fails, all is as it was. */
  async replace(dirName: string, files: PackageFiles, next: Records) {
    const [place, old] = [this.#place(dirName), this.#place(REPLACED + dirName)];
    const stage = this.#place(`${STAGE}${process.pid}-${++this.#staged}`);
    try {
      await writeFilesReadOnly(stage, files, { flush: true });
      await removeEntrySafe(old);
      await move(place, old).catch(nullIfGone);
      try {
        await move(stage, place);
        await this.saveIndex(next);
      } catch (error) {
        await removeEntrySafe(place);
        await move(old, place).catch(nullIfGone);
        throw error;
      }
    } finally {
      await removeEntrySafe(stage).catch(() => {});
    }
    await removeEntrySafe(old).catch(() => {}); // the next start tries again
  }

  /** Only for what the index doesn't name any more. */
  remove(dirName: string): Promise<void> {
    return removeEntrySafe(this.#place(dirName));
  }

  get #indexPath(): string {
    return join(this.#dir, "index.json");
  }

  #place(name: string): string {
    return join(this.#dir, "packages", name);
  }

  async #readAt(name: string, contentSha256: string): Promise<PackageFiles | null> {
    const found = await readTreeVerified(this.#place(name));
    // What no package may hold isn't handed on either: systems and programs leave it behind.
    const files = found && new Map([...found].filter(([path]) => !isIgnoredPath(path)));
    const isWhole = files?.has("SKILL.md") && computePackageSha256(files) === contentSha256;
    return isWhole ? files : null;
  }

  async #loadIndex(): Promise<Records> {
    const text = await readText(this.#indexPath);
    const index = ExternalSkillIndex.safeParse(parse(text)).data;
    const listed = Object.entries(index?.skills ?? {});
    const records = new Map<string, ExternalSkillRecord>();
    for (const [id, stored] of listed) {
      const { data } = ExternalSkillRecord.safeParse(stored);
      if (data?.id === id && data.dirName === id.replace(":", "_")) records.set(id, data);
    }
    this.#isDamaged = text !== null && (!index || records.size !== listed.length);
    await this.#finishReplacing(records);
    return records;
  }

  /** A kill may have come between a package and its place in the index. */
  async #finishReplacing(records: Records) {
    const clear = (name: string) => this.remove(name).catch(() => {}); // the next start tries again
    for (const name of await namesIn(this.#place(""))) {
      if (name.startsWith(STAGE)) await clear(name);
      if (!name.startsWith(REPLACED)) continue;
      const dirName = name.slice(REPLACED.length);
      const record = records.values().find((one) => one.dirName === dirName);
      if (!record && this.#isDamaged) continue; // nobody knows what it was for
      const isMeant =
        record &&
        !(await this.read(record)) &&
        (await this.#readAt(name, record.contentSha256)) !== null;
      if (isMeant) {
        await this.remove(dirName);
        await move(this.#place(name), this.#place(dirName));
      } else {
        await clear(name);
      }
    }
  }
}
