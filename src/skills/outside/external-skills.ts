import { join } from "node:path";
import type { InvocationPolicy } from "../../core/answers/skills.ts";
import { faultMessage } from "../../core/log.ts";
import { isExternalSkillId } from "../../core/skill-names.ts";
import { removeEntrySafe } from "../../platform/files/remove-entry.ts";
import type { Logger } from "../../platform/log.ts";
import { queueByKey } from "../../platform/queue.ts";
import {
  type ExternalSkillRecord,
  externalSkillDirName,
  isAccessibleInProject,
  originLabelFor,
} from "./external-record.ts";
import { computePackageSha256, type PackageFiles } from "./package-files.ts";
import { writeFilesReadOnly } from "./package-tree.ts";
import { buildSkillArchiveZip } from "./skill-archive.ts";
import { rewriteInvocationPolicy, wrapExternalSkillForModel } from "./skill-markdown.ts";
import { type Records, SkillShelf } from "./skill-shelf.ts";

const OWN_FILES = new Set(["skill.md", "agents/openai.yaml"]);

type Needs = { dir: string; now?: () => number; log: Pick<Logger, "warn"> };
/** What a skill becomes when it is installed; `known` is what it was. */
type Made = (known: ExternalSkillRecord | undefined, now: string) => ExternalSkillRecord;

/** The skills from outside that are installed. A package that somebody has changed reaches nobody. */
export class ExternalSkills {
  #shelf: SkillShelf;
  #now: () => number;
  #log: Needs["log"];
  #listeners = new Set<() => void>();
  /** Changes happen one after the other. */
  #serialized = queueByKey();

  constructor({ dir, now = Date.now, log }: Needs) {
    this.#shelf = new SkillShelf(dir);
    this.#now = now;
    this.#log = log;
  }

  async listAll(): Promise<ExternalSkillRecord[]> {
    const records = await this.#shelf.records();
    return [...records.values()].sort((a, b) => a.name.localeCompare(b.name));
  }

  /** Without a project only those that are for all of them. */
  async listForProject(projectId?: string): Promise<ExternalSkillRecord[]> {
    return (await this.listAll()).filter((skill) => isAccessibleInProject(skill, projectId));
  }

  async get(id: string): Promise<ExternalSkillRecord | null> {
    if (!isExternalSkillId(id)) return null;
    return (await this.#shelf.records()).get(id) ?? null;
  }

  /** A skill that a project may use. */
  async getForProject(id: string, projectId?: string): Promise<ExternalSkillRecord | null> {
    const skill = await this.get(id);
    return skill && isAccessibleInProject(skill, projectId) ? skill : null;
  }

  /** The installed files, or null when they aren't as they were installed. */
  async verifyPackage({ id }: { id: string }): Promise<PackageFiles | null> {
    const read = async () => {
      const skill = await this.get(id);
      return { skill, files: skill && (await this.#shelf.read(skill)) };
    };
    const found = await read().catch(() => null);
    // Another version may be taking its place.
    const isSettled = found && (found.files || !found.skill);
    const { skill, files } = isSettled ? found : await this.#serialized("", read);
    if (skill && !files) {
      const which = `${id} (${skill.slug})`;
      this.#log.warn(`[external-skills] integrity mismatch for ${which}; refusing to load`);
    }
    return files;
  }

  /** Gives what takes the listener away again. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Puts a package in, in place of the one of that id. */
  install(id: string, files: PackageFiles, made: Made): Promise<ExternalSkillRecord> {
    return this.#change(async (records) => {
      const skill = made(records.get(id), this.#time());
      await this.#shelf.replace(skill.dirName, files, new Map(records).set(id, skill));
      return skill;
    });
  }

  /** Gives a project's skill to all projects. */
  promote(id: string): Promise<ExternalSkillRecord> {
    return this.#change(async (records) => {
      const known = recordOf(records, id);
      const skill = { ...known, scope: "app" as const, projectIds: [], updatedAt: this.#time() };
      await this.#shelf.saveIndex(new Map(records).set(id, skill));
      return skill;
    });
  }

  setInvocationPolicy(id: string, policy: InvocationPolicy): Promise<ExternalSkillRecord> {
    return this.#change(async (records) => {
      const known = recordOf(records, id);
      const files = await this.#shelf.read(known);
      if (!files) throw failedCheck(id);
      const { skillMd, openAiYaml } = rewriteInvocationPolicy(textOf(files), policy);
      const next = new Map(files)
        .set("SKILL.md", Buffer.from(skillMd))
        .set("agents/openai.yaml", Buffer.from(openAiYaml));
      const skill = {
        ...known,
        invocationPolicy: policy,
        contentSha256: computePackageSha256(next),
        updatedAt: this.#time(),
      };
      await this.#shelf.replace(skill.dirName, next, new Map(records).set(id, skill));
      return skill;
    });
  }

  async remove(id: string): Promise<boolean> {
    return (await this.#take((skill) => (skill.id === id ? null : skill))).length > 0;
  }

  /** A skill for all projects goes as a whole. Tells whether anything has changed. */
  async removeFromProject(id: string, projectId: string): Promise<boolean> {
    const changed = await this.#take((skill) => {
      if (skill.id !== id) return skill;
      if (skill.scope === "app") return null;
      const without = withoutProject(skill, projectId);
      return without && without !== skill ? { ...without, updatedAt: this.#time() } : without;
    });
    return changed.length > 0;
  }

  /** Lets go what only a deleted project had. Gives the ids of the skills that went. */
  async removeForProject(projectId: string): Promise<string[]> {
    const changed = await this.#take((skill) => withoutProject(skill, projectId));
    return changed.filter(({ isGone }) => isGone).map(({ id }) => id);
  }

  /** Puts a copy into a folder, and gives the name that it has there. */
  async copyInto(
    skill: Pick<ExternalSkillRecord, "id" | "slug">,
    target: string,
    name = skill.slug,
  ): Promise<string> {
    const files = await this.verifyPackage(skill);
    if (!files) throw new Error(`external skill ${skill.slug} failed integrity verification`);
    await removeEntrySafe(join(target, name));
    await writeFilesReadOnly(join(target, name), files);
    return name;
  }

  /** What a model may read. Without a project id any skill; with an empty one only those for all projects. */
  async readSkill(id: string, reference?: string, projectId?: string) {
    const record = await (projectId === undefined
      ? this.get(id)
      : this.getForProject(id, projectId));
    const found = record && (await this.verifyPackage(record));
    if (!found) return null;
    const companions = [...found.keys()]
      .filter((path) => !OWN_FILES.has(path.toLowerCase()))
      .sort();
    const isReference = (path: string) => path.startsWith("references/") && /\.md$/i.test(path);
    const references = companions.filter(isReference);
    const isOwn = record.sourceType === "authored";
    const files = isOwn ? companions : references;
    const { name, description } = record;
    const about = { id, description, sourceLabel: originLabelFor(record) };
    if (!reference) {
      const markdown = textOf(found);
      const content = wrapExternalSkillForModel({ ...about, name, references: files, markdown });
      return { record, content, references, files };
    }
    const path = findReference(reference, references, isOwn ? companions : []);
    if (path === undefined) return null;
    const markdown = textOf(found, path);
    const content = wrapExternalSkillForModel({ ...about, name: `${name} (${path})`, markdown });
    return { record, content, references, files };
  }

  /** As one file that other agent programs take, too. */
  async exportPackage(id: string, projectId?: string) {
    externalSkillDirName(id);
    const skill = await (projectId === undefined
      ? this.get(id)
      : this.getForProject(id, projectId));
    if (!skill) throw notFound(id);
    const files = await this.verifyPackage(skill);
    if (!files) throw failedCheck(id);
    const { slug } = skill;
    const zipBuffer = buildSkillArchiveZip(slug, textOf(files), files);
    return { slug, fileName: `${slug}.skill`, zipBuffer };
  }

  #time = () => new Date(this.#now()).toISOString();

  async #change<T>(change: (records: Records) => Promise<T>): Promise<T> {
    const made = await this.#serialized("", async () => change(await this.#shelf.records()));
    this.#emitChange();
    return made;
  }

  /** Asks for every skill what becomes of it, and gives those that are not as they were. */
  async #take(next: (skill: ExternalSkillRecord) => ExternalSkillRecord | null) {
    const changed = await this.#serialized("", async () => {
      const records = await this.#shelf.records();
      const kept = new Map(records);
      const found: { id: string; dirName: string; isGone: boolean }[] = [];
      for (const [id, skill] of records) {
        const left = next(skill);
        if (left === skill) continue;
        if (left) kept.set(id, left);
        else kept.delete(id);
        found.push({ id, dirName: skill.dirName, isGone: left === null });
      }
      if (found.length === 0) return found;
      await this.#shelf.saveIndex(kept);
      for (const { id, dirName, isGone } of found) {
        // The index alone says what there is: a folder that stays is nobody's.
        const left = (error: unknown) =>
          this.#log.warn(`[external-skills] the files of ${id} stay: ${faultMessage(error)}`);
        if (isGone) await this.#shelf.remove(dirName).catch(left);
      }
      return found;
    });
    if (changed.length > 0) this.#emitChange();
    return changed;
  }

  #emitChange() {
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        const why = faultMessage(error);
        this.#log.warn(`[external-skills] change listener error: ${why}`);
      }
    }
  }
}

export const notFound = (id: string) => new Error(`external skill not found: ${id}`);
export const failedCheck = (id: string) =>
  new Error(`external skill package failed integrity check: ${id}`);

function recordOf(records: Records, id: string): ExternalSkillRecord {
  externalSkillDirName(id);
  const record = records.get(id);
  if (!record) throw notFound(id);
  return record;
}

export const textOf = (files: PackageFiles, path = "SKILL.md") =>
  Buffer.from(files.get(path) ?? []).toString();

/** Null when no other project has it. */
function withoutProject(skill: ExternalSkillRecord, projectId: string): ExternalSkillRecord | null {
  if (skill.scope === "app" || !skill.projectIds.includes(projectId)) return skill;
  const projectIds = skill.projectIds.filter((id) => id !== projectId);
  return projectIds.length > 0 ? { ...skill, projectIds } : null;
}

/** Models leave out the folder or the extension. */
function findReference(given: string, references: string[], companions: string[]) {
  const asked = given.replaceAll("\\", "/").replace(/^\/+/, "");
  if (companions.includes(asked)) return asked;
  const path = asked.startsWith("references/") ? asked : `references/${asked}`;
  return [path, `${path}.md`].find((one) => references.includes(one));
}
