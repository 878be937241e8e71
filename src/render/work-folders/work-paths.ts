import { lstat, realpath, stat } from "node:fs/promises";
import { join, normalize, relative, sep } from "node:path";
import { BASE_PACKAGE, NATIVE_SKILL_DIRS, THEME_PREFIX } from "../../core/skill-names.ts";

export const SESSION_SKILLS = ".tavren/skills";
export const SESSION_SKILL_PREFIXES = [SESSION_SKILLS, ...NATIVE_SKILL_DIRS];
/** Its links may lead to the creator's footage, wherever that lies. */
export const LINKED_MEDIA_DIR = "media";

/** A page may name a skill's script as if the package lay beside it. */
const SKILL_SCRIPT = new RegExp(`/(${BASE_PACKAGE}|${THEME_PREFIX}[a-z0-9-]+)/scripts/(.+)$`);

/** The file that an address's path means inside a folder; null when it is none of the folder's. */
export function workFilePath(root: string, urlPath: string): string | null {
  let path: string;
  try {
    path = decodeURIComponent(urlPath);
  } catch {
    return null;
  }
  if (path.includes("\0")) return null;
  const whole = normalize(root);
  const base = whole.length > 1 && whole.endsWith(sep) ? whole.slice(0, -1) : whole;
  const file = join(base, insideBase(path, base));
  return isWithin(base, file) ? file : null;
}

const isWithin = (base: string, path: string) =>
  path === base || path.startsWith(base.endsWith(sep) ? base : base + sep);

function insideBase(path: string, base: string): string {
  if (path === base || path.startsWith(`${base}/`)) return path.slice(base.length);
  if (SESSION_SKILL_PREFIXES.some((prefix) => path.startsWith(`/${prefix}/`))) return path;
  if (path.startsWith("/skills/")) return join(SESSION_SKILLS, path.slice("/skills/".length));
  const [, name, rest] = SKILL_SCRIPT.exec(path) ?? [];
  return name && rest ? join(SESSION_SKILLS, name, "scripts", rest) : path;
}

/** A skill's file as its package names it; null for any other. */
export function sessionSkillPath(root: string, file: string): string | null {
  const path = relative(root, file).split(sep).join("/");
  const prefix = SESSION_SKILL_PREFIXES.find((one) => path.startsWith(`${one}/`));
  return prefix ? path.slice(prefix.length + 1) : null;
}

/** Whether a file lies in a folder, wherever the links on the way to both lead. */
export async function staysInside(root: string, file: string): Promise<boolean> {
  try {
    const [base, path] = await Promise.all([realpath(root), realpath(file)]);
    return isWithin(base, path);
  } catch {
    return false;
  }
}

/** Whether a file of a folder may be read: its own ones, and footage that is linked into it. */
export async function readableIn(root: string, file: string): Promise<boolean> {
  if (await staysInside(root, file)) return true;
  const segments = relative(root, file).split(sep);
  if (segments.length < 2 || segments[0] !== LINKED_MEDIA_DIR || segments.includes("..")) {
    return false;
  }
  try {
    for (let depth = 1; depth < segments.length; depth++) {
      const folder = await lstat(join(root, ...segments.slice(0, depth)));
      if (!folder.isDirectory()) return false;
    }
    return (await lstat(file)).isSymbolicLink() && (await stat(file)).isFile();
  } catch {
    return false;
  }
}
