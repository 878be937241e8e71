import { createHash } from "node:crypto";
import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { entriesIn } from "../platform/files/read-files.ts";
import { frontmatter, parseSkillFrontmatter, withoutMark } from "./front-matter.ts";

export const SKILL_FILE = "SKILL.md";
const MAX_SKILL_BYTES = 256 * 1024;
const MAX_FILES = 2000;
const MAX_FOLDER_BYTES = 200 * 1024 * 1024;
const LEFT_OUT = [".git", "node_modules", ".DS_Store"];
/** Other than tabs and line ends. */
const CONTROL_CHARACTER = /[^\P{Cc}\t\n\r\x80-\x9F]/u;

/** A skill of the creator's own: a folder of theirs with instructions in it. */
export type OwnSkill = {
  id: string;
  name: string;
  description: string;
  /** Where the folder really lies. */
  path: string;
  /** Whether it was added by hand, and not found where the creator's agents look. */
  added: boolean;
};

type Refusal = "not-a-skill" | "skill-too-large" | "invalid-skill" | "empty-skill";

/** A skill's text can't be used. */
export class SkillFolderError extends Error {
  override name = "SkillFolderError";
  code: Refusal;

  constructor(code: Refusal, message: string) {
    super(message);
    this.code = code;
  }
}

/** A folder can't be added as a skill. */
export class NotASkill extends Error {
  override name = "NotASkill";
  reason: Refusal;

  constructor(reason: Refusal = "not-a-skill", message?: string) {
    super(message ?? (reason === "not-a-skill" ? "the folder has no SKILL.md" : reason));
    this.reason = reason;
  }
}

/** The name of a skill's instructions as the folder has it, however that is written. */
export async function findRootSkillFile(folder: string): Promise<string | null> {
  const names = (await readdir(folder)).filter((name) => name.toLowerCase() === "skill.md");
  const isExact = (name: string) => name === SKILL_FILE;
  for (const name of [...names.filter(isExact), ...names]) {
    const found = await stat(join(folder, name)).catch(() => null);
    if (found?.isFile()) return name;
  }
  return null;
}

/** Reads a skill as it is, without checks. */
export async function readSkill(path: string, added: boolean): Promise<OwnSkill | null> {
  try {
    const folder = await realpath(path);
    const file = await findRootSkillFile(folder);
    if (!file) return null;
    return asSkill(folder, added, frontmatter(await readFile(join(folder, file), "utf8")));
  } catch {
    return null;
  }
}

function asSkill(path: string, added: boolean, said: { name: string; description: string }) {
  const digest = createHash("sha256").update(path).digest("hex");
  const { name, description } = said;
  return {
    id: `own:${digest.slice(0, 16)}`,
    name: name || basename(path),
    description,
    path,
    added,
  };
}

/** Reads a folder that the creator wants to add; fails when it can't be a skill. */
export async function validateSkillDir(path: string): Promise<OwnSkill> {
  const folder = await realpath(path).catch(() => path);
  const file = await findRootSkillFile(folder).catch(() => null);
  if (!file) throw new NotASkill();
  const skillPath = join(folder, file);
  if ((await stat(skillPath)).size > MAX_SKILL_BYTES) throw new NotASkill("skill-too-large");
  const bytes = await readFile(skillPath).catch(() => {
    throw new NotASkill("invalid-skill");
  });
  let said: { name: string; description: string };
  try {
    said = validateSkillMarkdown(decode(bytes), basename(folder));
  } catch (error) {
    if (!(error instanceof SkillFolderError)) throw error;
    throw new NotASkill(error.code, error.message);
  }
  if (!(await listSkillFiles(folder))) throw new NotASkill("skill-too-large");
  return asSkill(folder, true, said);
}

function decode(bytes: Buffer): string {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new SkillFolderError("invalid-skill", "SKILL.md is not valid UTF-8 text");
  }
}

export function validateSkillMarkdown(text: string, fallbackName: string) {
  if (Buffer.byteLength(text) > MAX_SKILL_BYTES) {
    throw new SkillFolderError("skill-too-large", "SKILL.md is too large");
  }
  if (CONTROL_CHARACTER.test(text)) {
    throw new SkillFolderError("invalid-skill", "SKILL.md contains invalid control characters");
  }
  if (!text.trim()) throw new SkillFolderError("empty-skill", "SKILL.md is empty");
  const { closed, name, description, defaultPrompt, body } = parseSkillFrontmatter(text);
  return closed
    ? { name: name || fallbackName, description, defaultPrompt, body }
    : { name: fallbackName, description: "", defaultPrompt: "", body: withoutMark(text).trim() };
}

export type SkillFiles = { folders: string[]; files: string[] };

/** All that belongs to a skill, by paths inside its folder; null when that is too much to hand on. */
export async function listSkillFiles(folder: string): Promise<SkillFiles | null> {
  const found: SkillFiles = { folders: [""], files: [] };
  let sizeBytes = 0;
  for (const inner of found.folders) {
    for (const entry of await entriesIn(join(folder, inner))) {
      if (LEFT_OUT.includes(entry.name)) continue;
      const path = join(inner, entry.name);
      if (entry.isDirectory()) found.folders.push(path);
      if (!entry.isFile()) continue;
      found.files.push(path);
      sizeBytes += (await stat(join(folder, path))).size;
      if (found.files.length > MAX_FILES || sizeBytes > MAX_FOLDER_BYTES) return null;
    }
  }
  return found;
}
