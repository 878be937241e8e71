/*
 * Lists the fonts installed on this computer and hands out single faces as font files. A look
 * walks the font folders, takes the faces of unchanged files from a cache file and reads the
 * others by a few of their tables, then writes the cache and gives each face a token. Callers get
 * tokens in place of paths: read resolves them through the map that the last look left, and starts
 * a look itself when that map is empty.
 */
import { createHash } from "node:crypto";
import { type FileHandle, mkdir, open, readdir, readFile, stat } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { z } from "zod";
import type { ComputerFont } from "../../core/answers/system.ts";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { folder } from "../../platform/identity.ts";
import { FontFileError, FontReader } from "./font-reader.ts";
import {
  assembleFace,
  collectionFace,
  loadableFont,
  MAX_FACES,
  readFontFile,
  recordsAt,
} from "./sfnt.ts";

const FONT_EXTENSIONS = [".ttf", ".otf", ".ttc", ".otc"];
/**
 * These are the tables that readFontFile asks for. The outlines, by far the largest part of many
 * fonts, are not read for the list.
 */
const NEEDED_TABLES = ["name", "OS/2", "head", "cmap", "fvar"];
/**
 * A larger table is left out as if the font had none; without its cmap a face has no scripts and
 * is not listed.
 */
const MAX_TABLE_BYTES = 8 * 1024 * 1024;
const MAX_FILES = 4000;
const MAX_DEPTH = 6;
const KEPT_MS = 60_000;
const FILES_AT_ONCE = 8;
const MAC_FONT_ASSET = "com_apple_MobileAsset_Font";

const ComputerFace = z.object({
  family: z.string(),
  localizedFamily: z.string().optional(),
  style: z.string(),
  weight: z.number(),
  italic: z.boolean(),
  scripts: z.array(z.string()),
  path: z.string(),
  index: z.number(),
});
type ComputerFace = z.infer<typeof ComputerFace>;

const CacheFile = z.object({
  version: z.literal(1),
  files: z.record(
    z.string(),
    z.object({ size: z.number(), mtimeMs: z.number(), faces: z.array(ComputerFace) }),
  ),
});
type Files = z.infer<typeof CacheFile>["files"];

export function computerFontToken({ path, index }: { path: string; index: number }): string {
  // The zero byte keeps the parts apart: without it, path "a1" with index 2 and path "a" with
  // index 12 would share a token. The same face keeps its token from one look to the next.
  return createHash("sha256").update(`${path}\0${index}`).digest("hex").slice(0, 32);
}

/** The fonts installed on this computer. A file is read again only when it has changed. */
export class ComputerFontList {
  #dirs: string[];
  #cacheFile: string;
  #faces = new Map<string, ComputerFace>();
  #scan?: Promise<ComputerFont[]>;

  constructor(dirs: string[], cacheFile: string) {
    this.#dirs = dirs;
    this.#cacheFile = cacheFile;
  }

  list(): Promise<ComputerFont[]> {
    // Calls during a look, and for a minute after it, share one promise, so the folders are not
    // walked twice at once.
    if (!this.#scan) {
      const scan = this.#look();
      const forget = () => {
        if (this.#scan === scan) this.#scan = undefined;
      };
      this.#scan = scan;
      // The minute counts from the end of the look, while a failed look is forgotten at once and
      // the next call tries again. Without unref the timer would keep the process alive.
      scan.then(() => setTimeout(forget, KEPT_MS).unref(), forget);
    }
    return this.#scan;
  }

  /** A face as a font file of its own. */
  async read(token: string): Promise<{ bytes: Uint8Array; fileName: string } | null> {
    // An empty map usually means that no look has finished yet, as when a token was kept from an
    // earlier run.
    if (this.#faces.size === 0) await this.list();
    const face = this.#faces.get(token);
    if (!face) return null;
    const { path, index } = face;
    const file = await readFile(path);
    // The first bytes decide, not the extension.
    const isCollection = file.toString("latin1", 0, 4) === "ttcf";
    const bytes = isCollection ? collectionFace(file, index) : loadableFont(file);
    // Face 2 of Sans.ttc becomes Sans-2.otf if it begins with OTTO, otherwise Sans-2.ttf.
    const name = basename(path, extname(path)) + (index > 0 ? `-${index}` : "");
    const isOpenType = Buffer.from(bytes.subarray(0, 4)).toString("latin1") === "OTTO";
    return { bytes, fileName: name + (isOpenType ? ".otf" : ".ttf") };
  }

  async #look(): Promise<ComputerFont[]> {
    const text = await readText(this.#cacheFile).catch(() => null);
    // A missing, broken or outdated cache counts as an empty one, and every file is read again.
    const before = CacheFile.safeParse(parse(text)).data?.files ?? {};
    const files = await readFiles(await fontFiles(this.#dirs), before);
    const next = JSON.stringify({ version: 1, files });
    // The record holds only files found this time, so those that are gone drop out of the cache.
    // If nothing changed, nothing is written.
    if (next !== text) {
      await mkdir(dirname(this.#cacheFile), { recursive: true })
        .then(() => writeAtomic(this.#cacheFile, next, { sync: false }))
        .catch(() => {}); // the next look takes longer
    }

    // Of several faces with the same family and style the first is kept, so the order of the
    // folders decides.
    const seen = new Set<string>();
    const faces = Object.values(files)
      .flatMap(({ faces }) => faces)
      .filter(({ family, style }) => {
        // As JSON, the family "A B" with style "C" differs from "A" with "B C", which plain
        // joining would mix up.
        const name = JSON.stringify([family, style]);
        return !seen.has(name) && seen.add(name);
      });
    const listed = faces.map((face) => ({ face, token: computerFontToken(face) }));
    // The map is replaced as a whole, so tokens of faces that are gone stop working.
    this.#faces = new Map(listed.map(({ face, token }) => [token, face]));
    return listed.map(({ face: { path: _, index: __, ...face }, token }) => ({ ...face, token }));
  }
}

async function readFiles(paths: string[], before: Files): Promise<Files> {
  const read = await sideBySide(paths, FILES_AT_ONCE, async (path) => {
    const found = await stat(path).catch(() => null);
    // The file may have gone since the folder was read; then it gets no entry.
    if (!found) return [];
    const { size, mtimeMs } = found;
    const known = Object.hasOwn(before, path) ? before[path] : undefined;
    const isUnchanged = known?.size === size && known.mtimeMs === mtimeMs;
    // A file that cannot be read is noted with no faces, so it is not tried again until its size
    // or time changes.
    const faces = isUnchanged ? known.faces : await readFontFaces(path).catch(() => []);
    return [[path, { size, mtimeMs, faces }] as const];
  });
  return Object.fromEntries(read.flat());
}

async function fontFiles(dirs: string[]): Promise<string[]> {
  const files: string[] = [];

  async function walk(dir: string, depth: number) {
    const entries = await readdir(dir, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      // The limit is checked at every depth, so a full list also ends the outer walks.
      if (files.length >= MAX_FILES) return;
      const path = join(dir, entry.name);
      // Only directly inside a folder named AssetsV2 do names matter; there, folders of other
      // assets are passed over.
      const isAsset = !dir.endsWith("AssetsV2") || entry.name.startsWith(MAC_FONT_ASSET);
      // A link to a folder is not a directory here, so it is not followed and cannot lead the walk
      // in circles.
      if (entry.isDirectory()) {
        if (depth < MAX_DEPTH && isAsset) await walk(path, depth + 1);
      } else if (FONT_EXTENSIONS.includes(extname(entry.name).toLowerCase())) files.push(path);
    }
  }

  for (const dir of dirs) await walk(dir, 0);
  return files;
}

/** The faces of a file that can write something, from the few tables that tell of them. */
async function readFontFaces(path: string): Promise<ComputerFace[]> {
  await using file = await open(path);
  const start = await readAt(file, 0, 12);
  const reader = new FontReader(start);
  let offsets = [0];
  if (reader.tag(0) === "ttcf") {
    // A collection has its number of faces at byte 8 and their offsets from byte 12 on.
    const count = Math.min(reader.u32(8), MAX_FACES);
    const list = new FontReader(await readAt(file, 12, count * 4));
    offsets = Array.from({ length: count }, (_, number) => list.u32(number * 4));
  }
  const faces: ComputerFace[] = [];
  // The index is the face's place in the collection even when earlier faces are skipped, because
  // read needs it to find the face again. One broken face does not cost the others.
  for (const [index, offset] of offsets.entries()) {
    const face = await sparseFace(file, offset)
      .then((bytes) => readFontFile(bytes).faces[0])
      .catch(() => undefined);
    if (!face || face.scripts.length === 0 || /^(\.|LastResort)/.test(face.family)) continue;
    const { family, localizedFamily, subfamily: style, weight, italic, scripts } = face;
    // The key is left out and not set to null, which the cache's schema would refuse.
    const localized = localizedFamily === null ? {} : { localizedFamily };
    faces.push({ family, ...localized, style, weight, italic, scripts, path, index });
  }
  return faces;
}

async function sparseFace(file: FileHandle, offset: number): Promise<Uint8Array> {
  const header = await readAt(file, offset, 12);
  const count = new FontReader(header).u16(4);
  // The count has 16 bits, so this reads at most about a megabyte before recordsAt checks it.
  const directory = Buffer.concat([header, await readAt(file, offset + 12, count * 16)]);
  // Offsets in the records count from the start of the file, also in a collection, so the face's
  // own offset is not added below.
  const records = recordsAt(new FontReader(directory), 0).filter(
    ({ tag, length }) => NEEDED_TABLES.includes(tag) && length <= MAX_TABLE_BYTES,
  );
  const tables = await Promise.all(
    records.map(async (record) => ({
      ...record,
      data: await readAt(file, record.offset, record.length),
    })),
  );
  return assembleFace(header, tables);
}

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  // A read past the end of a file gives fewer bytes and no error, so the rest of the buffer would
  // pass for zeros.
  if (bytesRead < length) throw new FontFileError("damaged_font");
  return buffer;
}

function computerFontDirs(): string[] {
  const home = folder("home");
  if (process.platform === "darwin") {
    const own = join(home, "Library/Fonts");
    return ["/System/Library/Fonts", "/Library/Fonts", own, "/System/Library/AssetsV2"];
  }
  if (process.platform === "win32") {
    const { WINDIR, SystemRoot, LOCALAPPDATA } = process.env;
    const own = LOCALAPPDATA ? [join(LOCALAPPDATA, "Microsoft", "Windows", "Fonts")] : [];
    return [join(WINDIR || SystemRoot || "C:\\Windows", "Fonts"), ...own];
  }
  const own = [join(home, ".local/share/fonts"), join(home, ".fonts")];
  return ["/usr/share/fonts", "/usr/local/share/fonts", ...own];
}

export function registerFontHandlers() {
  // Both handlers need the same list, since read knows only the tokens that its own looks gave
  // out.
  const fonts = new ComputerFontList(
    computerFontDirs(),
    join(folder("userData"), "fonts", "computer.json"),
  );
  handle(IPC.fontsComputerList, () => fonts.list());
  handle(IPC.fontsComputerRead, (_call, { token }) => fonts.read(token));
}
