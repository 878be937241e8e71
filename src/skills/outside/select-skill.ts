/*
 * Unpacks a skill archive into a map of paths to bytes and picks the one skill that is meant, or
 * lists the candidates. A top folder shared by the whole archive is cut off first, so subpaths
 * count from the root below it. A given subpath goes straight to its folder; without one, folders
 * with a SKILL.md are searched and narrowed by the selector, or by there being just one. The paths
 * of a selected skill are relative to its own folder.
 */
import { parseStrictFrontmatter } from "./front-matter.ts";
import {
  MAX_EXTERNAL_PACKAGE_FILES,
  type PackageFiles,
  validateRelativePackagePath,
} from "./package-files.ts";
import { extractSafeTarGz, extractSafeZip } from "./safe-archives.ts";
import { SkillSourceError } from "./skill-source-error.ts";

/** A file that lies deeper is no skill of its own. */
const MAX_SEGMENTS = 5;
/**
 * Discovery parses no more than this much of a SKILL.md, so a name further down isn't seen.
 */
const HEAD_BYTES = 4096;

type SkillDir = { slug: string; name: string; description: string; subpath: string };
/** A source that offers several skills, to choose one of. */
export type SkillCollection = {
  kind: "collection";
  source: string;
  canonicalUrl: string;
  skills: SkillDir[];
};
export type SelectedSkill = {
  kind: "selected";
  files: PackageFiles;
  /** Null for the top folder. */
  subpath: string | null;
  slug: string;
};

/** Unpacks a skill's archive. Only its first bytes say what it is. */
export function unpackArchiveBuffer(bytes: Uint8Array, label: string): PackageFiles {
  const [a, b, c = 0] = bytes;
  const limits = { maxFiles: 2 * MAX_EXTERNAL_PACKAGE_FILES };
  // After "PK", a 3 begins a first file entry and a 5 the end record of an archive without
  // entries. Empty input leaves `a` and `b` undefined and ends in the throw.
  if (bytes.length >= 4 && a === 0x50 && b === 0x4b && (c === 3 || c === 5)) {
    return stripCommonTopDir(extractSafeZip(bytes, limits));
  }
  if (a === 0x1f && b === 0x8b) return stripCommonTopDir(extractSafeTarGz(bytes, limits));
  throw new SkillSourceError(
    "archive_unsafe",
    `Unrecognized archive format (expected .zip/.skill or .tar.gz): ${label}`,
  );
}

/**
 * Takes the top folder from the first path: "repo/a.md" and "repo/b/c.md" become "a.md" and
 * "b/c.md". If the first path has no slash, indexOf gives -1, `top` is empty and the map stays as
 * it is.
 */
export function stripCommonTopDir(files: PackageFiles): PackageFiles {
  const [first = ""] = files.keys();
  const top = first.slice(0, first.indexOf("/") + 1);
  const isCommon = top !== "" && files.keys().every((path) => path.startsWith(top));
  return isCommon ? sliceSubpath(files, top) : files;
}

/** What lies in a folder, by paths inside it. */
export function sliceSubpath(files: PackageFiles, subpath: string): PackageFiles {
  const folder = withoutSlashes(subpath);
  // The caller gets the same map back here, not a copy.
  if (!folder) return files;
  const inside = [...files].filter(([path]) => path.startsWith(`${folder}/`));
  return new Map(inside.map(([path, bytes]) => [path.slice(folder.length + 1), bytes]));
}

const withoutSlashes = (path: string) => path.split("/").filter(Boolean).join("/");

const isSkillFile = (path: string) => path.toLowerCase() === "skill.md";

/** Every folder with a SKILL.md, by their paths. */
export function discoverSkillDirs(files: PackageFiles): SkillDir[] {
  const found = new Map<string, SkillDir>();
  for (const [path, bytes] of files) {
    const segments = path.split("/");
    const subpath = segments.slice(0, -1).join("/");
    // The file itself is one segment: a/b/c/d/SKILL.md still counts, one folder deeper doesn't.
    if (!isSkillFile(segments.at(-1) ?? "") || segments.length > MAX_SEGMENTS) continue;
    // SKILL.md and skill.md can lie side by side; the first in the map's order stands.
    if (found.has(subpath)) continue;
    const { fields } = parseStrictFrontmatter(Buffer.from(bytes.slice(0, HEAD_BYTES)).toString());
    // An empty name also falls back to the folder's, and at the top, where there is none, to
    // "skill".
    const name = fields.get("name") || (segments.at(-2) ?? "skill");
    const description = fields.get("description") ?? "";
    found.set(subpath, { slug: name.toLowerCase(), name, description, subpath });
  }
  return [...found.values()].sort((a, b) => a.subpath.localeCompare(b.subpath));
}

/** Finds the one skill that is meant, or tells which there are. */
export function selectSkillFromFiles(
  files: PackageFiles,
  {
    subpath,
    skillSelector,
    ...about
  }: {
    /** Null is the top folder, as long as there is a skill in it. */
    subpath?: string | null;
    skillSelector?: string;
    source: string;
    canonicalUrl: string;
  },
): SelectedSkill | SkillCollection {
  const folder = withoutSlashes(subpath ?? "");
  // A named folder skips discovery, and with it the selector and the depth limit.
  if (folder) return selectAt(files, folder);
  const skills = discoverSkillDirs(files);
  if (skills.length === 0) {
    throw new SkillSourceError("not_found", "No SKILL.md found in repository or archive.");
  }
  const wanted = skillSelector?.toLowerCase();
  // Null and undefined differ: null prefers a top skill even over the selector, undefined leaves
  // the choice to the selector or the count.
  const top = subpath === null && skills.find((one) => one.subpath === "");
  const chosen = top
    ? top
    : wanted
      ? (skills.find(({ slug }) => slug === wanted) ??
        skills.find((one) => one.subpath.split("/").at(-1)?.toLowerCase() === wanted) ??
        skills.find(({ name }) => name.toLowerCase() === wanted))
      : skills.length === 1 && skills[0];
  if (chosen) {
    const { slug, subpath: at } = chosen;
    return { kind: "selected", files: sliceSubpath(files, at), subpath: at || null, slug };
  }
  // A selector that matches nothing is an error, even if there is only one skill.
  if (!wanted) return { kind: "collection", ...about, skills };
  const missing = `Skill "${skillSelector}" not found in ${about.source}.`;
  throw new SkillSourceError("not_found", missing);
}

function selectAt(files: PackageFiles, folder: string): SelectedSkill {
  const checked = validateRelativePackagePath(folder);
  if (!checked.ok) throw new SkillSourceError("archive_unsafe", checked.reason);
  const { path: subpath } = checked;
  const sliced = sliceSubpath(files, subpath);
  // Only a file directly in the folder matches, since a deeper path still holds a slash.
  if (!sliced.keys().some(isSkillFile)) {
    throw new SkillSourceError("not_found", `No SKILL.md found at subpath "${folder}".`);
  }
  const slug = subpath.split("/").at(-1) ?? subpath;
  return { kind: "selected", files: sliced, subpath, slug };
}
