/*
 * Writes a skill's text and its companion files as a ZIP. Slug and paths are checked and filtered
 * first, then sorted; `zip` goes through them once, collecting headers with data in one list and
 * directory records in another, and joins both with an end record.
 */
import { crc32, deflateRawSync } from "node:zlib";
import { isIgnoredPath, validateRelativePackagePath } from "./package-files.ts";
import { stripTavrenMetadataForExport } from "./skill-markdown.ts";

const VALID_EXPORT_SLUG_RE = /^[a-z0-9][a-z0-9-]{0,63}$/;
const NESTED_ARCHIVE_EXT_RE = /\.(?:zip|skill|tar\.gz|tgz)$/i;
/** The studio writes these anew wherever a skill comes in. */
const OWN_FILES = new Set(["skill.md", "agents/openai.yaml"]);

/**
 * Written little-endian, so 0x04034b50 comes out as "PK", 3, 4.
 */
const [LOCAL, CENTRAL, END] = [0x04034b50, 0x02014b50, 0x06054b50];
const VERSION = 20;
/**
 * The high byte, 3, stands for Unix and lets readers take the file mode from the upper half of the
 * attributes.
 */
const MADE_BY_UNIX = 0x0314;
const UTF8_NAMES = 0x0800;
const [STORED, DEFLATED] = [0, 8];
/** 1 January 2026, always: the same files give the same bytes. */
const DATE = 0x5c21;
/**
 * The mode 0o100644, shifted left by 16 bits.
 */
const PLAIN_FILE = 0x81a40000;
const MAX_ENTRIES = 0xffff;
const MAX_SIZE = 0xffffffff;

/** An installed skill as one file that other agent programs take. */
export function buildSkillArchiveZip(
  givenSlug: string,
  skillMd: string,
  files: Map<string, string | Uint8Array> = new Map(),
): Buffer {
  const slug = givenSlug.trim().toLowerCase();
  if (!VALID_EXPORT_SLUG_RE.test(slug))
    throw new Error(`invalid skill slug for export: ${givenSlug}`);
  const entries = new Map<string, Uint8Array>([
    [`${slug}/SKILL.md`, Buffer.from(stripTavrenMetadataForExport(skillMd))],
  ]);
  for (const [given, content] of files) {
    if (isIgnoredPath(given)) continue;
    const checked = validateRelativePackagePath(given);
    if (!checked.ok) throw new Error(`unsafe file path in skill export: ${checked.reason}`);
    const { path } = checked;
    if (OWN_FILES.has(path.toLowerCase()) || NESTED_ARCHIVE_EXT_RE.test(path)) continue;
    entries.set(`${slug}/${path}`, typeof content === "string" ? Buffer.from(content) : content);
  }
  // Compared by code unit and not by locale, so the order is the same on any machine. Map keys are
  // unique, so no tie can occur.
  return zip([...entries].sort(([a], [b]) => (a < b ? -1 : 1)));
}

function zip(entries: [path: string, bytes: Uint8Array][]): Buffer {
  if (entries.length > MAX_ENTRIES) throw new Error("too many files for one skill archive");
  const content: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [path, bytes] of entries) {
    const name = Buffer.from(path);
    const packed = deflateRawSync(bytes);
    // Deflating an empty file still yields some bytes, so it is stored as it is, like anything
    // that doesn't shrink.
    const isSmaller = packed.length < bytes.length;
    const stored = isSmaller ? packed : Buffer.from(bytes);
    if (offset + bytes.length > MAX_SIZE) throw new Error("the skill is too large for one archive");

    // The part that both headers share. The time at 6 and the extra length at 24 stay zero.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(VERSION, 0);
    common.writeUInt16LE(UTF8_NAMES, 2);
    common.writeUInt16LE(isSmaller ? DEFLATED : STORED, 4);
    common.writeUInt16LE(DATE, 8);
    common.writeUInt32LE(crc32(bytes), 10);
    common.writeUInt32LE(stored.length, 14);
    common.writeUInt32LE(bytes.length, 18);
    common.writeUInt16LE(name.length, 22);
    const local = Buffer.concat([uint32(LOCAL), common, name, stored]);

    const rest = Buffer.alloc(14);
    rest.writeUInt32LE(PLAIN_FILE, 6);
    rest.writeUInt32LE(offset, 10);
    const madeBy = Buffer.alloc(2);
    madeBy.writeUInt16LE(MADE_BY_UNIX);
    directory.push(uint32(CENTRAL), madeBy, common, rest, name);
    content.push(local);
    // Where the next local header begins; after the loop, where the directory begins.
    offset += local.length;
  }
  const listed = Buffer.concat(directory);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(END, 0);
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(listed.length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...content, listed, end]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
