/*
 * Holds the rules for the files of a skill package: limits, kinds of file, path checks, text
 * decoding and digests. A package is a map from relative path to bytes, and the functions work on
 * such paths and bytes without touching the disk. Both digests end in the same hashing code; one
 * of them first leaves some files out.
 */
import { createHash } from "node:crypto";
import { hasDisallowedControlChars } from "./clean-characters.ts";

export const MAX_EXTERNAL_PACKAGE_FILES = 50;
export const MAX_EXTERNAL_PACKAGE_BYTES = 1024 * 1024;
export const MAX_EXTERNAL_PATH_DEPTH = 6;

export const ALLOWED_TEXT_EXTENSIONS = new Set([".md", ".txt", ".json", ".yaml", ".yml", ".csv"]);
export const SCRIPT_EXTENSIONS = new Set(
  [
    [".sh", ".bash", ".zsh", ".fish", ".py", ".js", ".mjs", ".cjs", ".ts", ".mts", ".cts"],
    [".ps1", ".bat", ".cmd", ".rb", ".pl", ".php", ".applescript", ".scpt"],
  ].flat(),
);
export const BLOCKED_BINARY_EXTENSIONS = new Set(
  [
    [".exe", ".dll", ".so", ".dylib", ".wasm", ".jar", ".crx", ".xpi", ".dmg", ".pkg", ".zip"],
    [".tgz", ".gz", ".tar", ".7z", ".rar", ".bin", ".app", ".msi", ".deb", ".rpm", ".node"],
  ].flat(),
);
export const IGNORED_ENTRY_SEGMENTS = new Set([
  "__MACOSX",
  ".DS_Store",
  "Thumbs.db",
  ".git",
  "node_modules",
  "__pycache__",
  "__pypackages__",
]);
/** These never count for what a package holds. */
const UNCOUNTED_SEGMENTS = new Set([".git", "__pycache__", "__pypackages__"]);
/**
 * The name must end or go on with a dot: "con" and "con.txt" match, "console.md" doesn't.
 */
const WINDOWS_RESERVED_BASENAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/**
 * Lower-case hex, compared as prefixes of the first four bytes, so entries of three bytes work
 * too.
 */
const BINARY_MAGIC = [
  "7f454c46",
  "0061736d",
  "feedface",
  "feedfacf",
  "cefaedfe",
  "cffaedfe",
  "cafebabe",
  "bebafeca",
  "504b03",
  "504b05",
  "504b07",
  "43723234",
];
const SHORT_BINARY_MAGIC = ["4d5a", "1f8b"];

export type PackageFiles = Map<string, Uint8Array>;

export type CheckedPath = { ok: true; path: string } | { ok: false; reason: string };

/** Whether a path of a package leads into its folder, on every computer. */
export function validateRelativePackagePath(path: string): CheckedPath {
  const refused = (why: string): CheckedPath => ({ ok: false, reason: `${why}: ${path}` });
  if (path === "" || /[\0\\]/.test(path)) return refused("unsafe path characters");
  if (/^(?:\/|[a-z]:)/i.test(path)) return refused("absolute path not allowed");
  const segments = path.split("/");
  // The file's own name counts: "a/b/c/d/e/f.md" has six segments and is just allowed.
  if (segments.length > MAX_EXTERNAL_PATH_DEPTH) {
    return refused(`path depth exceeds limit (${MAX_EXTERNAL_PATH_DEPTH})`);
  }
  for (const segment of segments) {
    if (["", ".", ".."].includes(segment)) return refused("path traversal segment");
    // Windows drops a dot or blank at the end of a name, so two different paths could meet in one
    // file there.
    if (/[. ]$/.test(segment) || WINDOWS_RESERVED_BASENAME.test(segment)) {
      return refused("invalid filename segment");
    }
    if (hasDisallowedControlChars(segment)) return refused("control character in path");
  }
  // The checks look at the path as given; the path handed back is composed Unicode, so the two may
  // differ in their code units.
  return { ok: true, path: path.normalize("NFC") };
}

export const isIgnoredPath = (path: string) =>
  path.split("/").some((segment) => IGNORED_ENTRY_SEGMENTS.has(segment));

/** With its dot, in lower case. A name that only begins with a dot has none. */
export function extensionOf(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  // Only the last dot counts: "a/B.TAR.GZ" gives ".gz". For ".env" the dot is at 0, so there is no
  // extension.
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot).toLowerCase() : "";
}

export function looksLikeScript(path: string, text: string): boolean {
  // Only a scripts folder at the top counts here; deeper files are judged by extension or first
  // characters.
  if (path.toLowerCase().startsWith("scripts/")) return true;
  return SCRIPT_EXTENSIONS.has(extensionOf(path)) || text.startsWith("#!");
}

export function hasBinaryMagic(bytes: Uint8Array): boolean {
  const head = Buffer.from(bytes.subarray(0, 4)).toString("hex");
  const isAmong = (magic: string[]) => magic.some((one) => head.startsWith(one));
  // The short signatures need two bytes, so they are also tried on files with fewer than four.
  return (bytes.length >= 4 && isAmong(BINARY_MAGIC)) || isAmong(SHORT_BINARY_MAGIC);
}

/** Null for what is no text. */
export function decodeStrictUtf8Text(bytes: Uint8Array): string | null {
  // A zero byte is valid UTF-8 and would pass the decoder, so it is looked for separately.
  if (hasBinaryMagic(bytes) || bytes.includes(0)) return null;
  try {
    // With fatal set, a malformed sequence throws instead of turning into replacement characters.
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** By this an installed copy is known again. The order of the files makes no difference. */
export function computePackageSha256(files: PackageFiles): string {
  // Whole segments are compared, so ".github/a.md" counts although ".git/a" doesn't.
  const counted = [...files].filter(([path]) => {
    const segments = path.split("/");
    const isNote = segments.at(-1) === "metadata.json";
    return !isNote && !segments.some((one) => UNCOUNTED_SEGMENTS.has(one));
  });
  return filesSha256(new Map(counted));
}

/** The same for all files, whatever they are. */
export function filesSha256(files: PackageFiles): string {
  const digest = createHash("sha256");
  // Separators are unified and leading slashes removed before sorting, so "\a\b" and "a/b" give
  // the same digest.
  const named = [...files].map(([path, bytes]) => ({
    path: path.replaceAll("\\", "/").replace(/^\/+/, ""),
    bytes,
  }));
  // Plain string comparison doesn't depend on the computer's language, which keeps the digest the
  // same everywhere.
  for (const { path, bytes } of named.sort((a, b) => (a.path < b.path ? -1 : 1))) {
    // Path and length go in before the bytes, so moving bytes from one file to the next changes
    // the digest even if the joined content is equal.
    if (path) digest.update(`${path}\0${bytes.length}\0`).update(bytes);
  }
  return digest.digest("hex");
}
