import { constants } from "node:fs";
import { copyFile, mkdir, readdir, realpath, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { BASE_PACKAGE, isTavrenSkill } from "../core/skill-names.ts";
import { sliceUtf16Safe } from "../platform/files/file-names.ts";
import { keepDamaged } from "../platform/files/keep-damaged.ts";
import { parse, readText } from "../platform/files/read-files.ts";
import { sideBySide } from "../platform/files/side-by-side.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { queueByKey } from "../platform/queue.ts";
import { makeRealFolder } from "./plain-path.ts";
import {
  findRootSkillFile,
  listSkillFiles,
  NotASkill,
  type OwnSkill,
  readSkill,
  SKILL_FILE,
  validateSkillDir,
} from "./skill-folder.ts";

const MAX_NAME_LENGTH = 80;
const FILES_AT_ONCE = 16;

const Added = z.object({ paths: z.array(z.unknown()) });

type Needs = {
  /** Keeps the folders that the creator added. */
  file: string;
  /** Where the creator's agents look for skills. */
  searchRoots: string[];
};

/** The creator's own skills: folders that they added, and those of their agents. */
export class OwnSkills {
  #needs: Needs;
  #inTurn = queueByKey();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async list(): Promise<OwnSkill[]> {
    const added = await sideBySide(await this.added(), FILES_AT_ONCE, (path) =>
      readSkill(path, true),
    );
    const kept = new Map(added.flatMap((skill) => (skill ? [[skill.id, skill]] : [])));
    const names = new Set(Array.from(kept.values(), ({ name }) => name));
    for (const skill of await this.#found()) {
      if (!skill || kept.has(skill.id) || names.has(skill.name)) continue;
      kept.set(skill.id, skill);
      names.add(skill.name);
    }
    return [...kept.values()].sort((a, b) => a.name.localeCompare(b.name));
  }

  async #found(): Promise<(OwnSkill | null)[]> {
    const found = this.#needs.searchRoots.map(async (root) => {
      const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
      const folders = entries.filter(
        (entry) =>
          (entry.isDirectory() || entry.isSymbolicLink()) &&
          !/^(\.|creative-)/.test(entry.name) &&
          entry.name !== BASE_PACKAGE,
      );
      return sideBySide(folders, FILES_AT_ONCE, ({ name }) => readSkill(join(root, name), false));
    });
    return (await Promise.all(found)).flat();
  }

  async find(id: string): Promise<OwnSkill | null> {
    return (await this.list()).find((skill) => skill.id === id) ?? null;
  }

  async add(path: string): Promise<OwnSkill> {
    const skill = await validateSkillDir(path);
    await this.#change((paths) => (paths.includes(skill.path) ? paths : [...paths, skill.path]));
    return skill;
  }

  /** Keeps a skill that was found for good. */
  async adopt(id: string): Promise<OwnSkill> {
    const skill = await this.find(id);
    if (!skill) throw new NotASkill();
    return this.add(skill.path);
  }

  /** A folder that can't be read now stays. */
  async forget(id: string): Promise<void> {
    await this.#change(async (paths) => {
      const skills = await Promise.all(paths.map((path) => readSkill(path, true)));
      return paths.filter((_, at) => skills[at]?.id !== id);
    });
  }

  /** The folders that were added; none when that can't be read. */
  async added(): Promise<string[]> {
    const text = await readText(this.#needs.file).catch(() => null);
    return pathsIn(text).paths;
  }

  /** Changes overlap, and none may lose another's. */
  #change(change: (paths: string[]) => string[] | Promise<string[]>): Promise<void> {
    const { file } = this.#needs;
    return this.#inTurn(file, async () => {
      const text = await readText(file);
      const { paths, isDamaged } = pathsIn(text);
      const next = await change(paths);
      if (next.length === paths.length && next.every((path, at) => path === paths[at])) return;
      await mkdir(dirname(file), { recursive: true });
      if (isDamaged) await keepDamaged(file);
      await writeAtomic(file, JSON.stringify({ paths: next }, null, 2));
    });
  }

  /** Copies a skill into a folder, and gives the name that it has there. */
  async copyInto(skill: OwnSkill, target: string): Promise<string> {
    const source = await realpath(skill.path);
    const name = safeName(skill.path);
    // The instructions may be a link or be written otherwise: agents want a file of this one name.
    const instructions = await findRootSkillFile(source);
    if (!instructions) throw new NotASkill();
    const found = await listSkillFiles(source);
    if (!found) throw new Error(`the skill ${skill.name} is too big to hand an agent`);
    const files = found.files.filter((path) => path.toLowerCase() !== "skill.md");

    await makeRealFolder(target);
    const place = join(target, name);
    await rm(place, { recursive: true, force: true });
    for (const folder of found.folders) await mkdir(join(place, folder), { recursive: true });
    const copy = (from: string, to: string) =>
      copyFile(join(source, from), join(place, to), constants.COPYFILE_FICLONE);
    await copy(instructions, SKILL_FILE);
    await sideBySide(files, FILES_AT_ONCE, (path) => copy(path, path));
    return name;
  }
}

function pathsIn(text: string | null): { paths: string[]; isDamaged: boolean } {
  const stored = Added.safeParse(parse(text)).data?.paths;
  const paths = stored?.filter((path) => typeof path === "string") ?? [];
  return { paths, isDamaged: text !== null && paths.length !== stored?.length };
}

/** The name of a skill's folder among those of an agent, which calls it by letters in one piece. */
function safeName(path: string): string {
  const plain = basename(path)
    .normalize("NFC")
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, "-")
    .replace(/^\.+/, "");
  const name = sliceUtf16Safe(plain, MAX_NAME_LENGTH) || "skill";
  return isTavrenSkill(name) ? `own-${name}` : name;
}
