import { hash } from "node:crypto";
import type { Stats } from "node:fs";
import { access, constants, lstat, readFile, rename, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { ListedDocument, ProjectDocument, WriteResult } from "../../core/answers/documents.ts";
import { folderSegment } from "../../platform/files/file-names.ts";
import { makeUnderFreeName } from "../../platform/files/new-files.ts";
import { entriesIn, nullIfGone } from "../../platform/files/read-files.ts";
import { buildFile } from "../../platform/files/write-file.ts";
import { DOCS_DIR, leadsInto, makeFolder, placeOf } from "../project/project-layout.ts";
import { DOCUMENT_EXTENSION, documentPath } from "./document-path.ts";

const MAX_DOCUMENT_BYTES = 1024 * 1024;
/** Folders of listed documents have at most this many names in their path. */
const MAX_LIST_SEGMENTS = 4;
const DOCUMENT_BASE_NAME = "Untitled";

export const KINDS = {
  doc: { extension: ".md", content: "" },
  table: { extension: ".table", content: '{"table":1}\n' },
};
export type Kind = keyof typeof KINDS;

export const FAILED: WriteResult = { ok: false, reason: "failed" };

/** Names a content, such as a version of a document, by its bytes. */
export function shortHash(content: string | Uint8Array): string {
  return hash("sha256", content).slice(0, 16);
}

/** `entry` is null where nothing is yet. */
type Place = { path: string; file: string; entry: Stats | null };

/** Where a document lies or would lie. Null where none may be, as behind a link out of the project. */
export async function findDocument(folder: string, name: string): Promise<Place | null> {
  const path = documentPath(name);
  if (!path) return null;
  try {
    const file = await placeOf(folder, path);
    if (!(await leadsInto(folder, dirname(file)))) return null;
    const entry = await lstat(file).catch(nullIfGone);
    return entry && !(await stat(file)).isFile() ? null : { path, file, entry };
  } catch {
    return null;
  }
}

export async function readDocument(folder: string, path: string): Promise<ProjectDocument | null> {
  const place = await findDocument(folder, path);
  return place && readAt(place);
}

async function readAt({ path, file, entry }: Place): Promise<ProjectDocument | null> {
  try {
    if ((await stat(file)).size > MAX_DOCUMENT_BYTES) return null;
    const bytes = await readFile(file);
    if (bytes.length > MAX_DOCUMENT_BYTES) return null;
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    const readOnly = entry?.isSymbolicLink() || !(await isWritable(file));
    return { path, text, version: shortHash(bytes), readOnly };
  } catch {
    return null;
  }
}

async function isWritable(file: string): Promise<boolean> {
  const looks = [file, dirname(file)].map((path) => access(path, constants.W_OK));
  return (await Promise.allSettled(looks)).every(({ status }) => status === "fulfilled");
}

/** Replaces a document if it still has the version `base`; null stands for no document. */
export async function writeDocument(
  folder: string,
  path: string,
  text: string,
  base: string | null,
): Promise<WriteResult> {
  const bytes = Buffer.from(text);
  const place = await findDocument(folder, path);
  if (!place || bytes.length > MAX_DOCUMENT_BYTES) return FAILED;
  const { file, entry } = place;
  const write = (part: string) => writeFile(part, bytes, { flush: true, mode: entry?.mode });
  try {
    await buildFile(file, write, async (part) => {
      // Only now, so that no other program has the time to change it before it is replaced.
      if (await refusal(folder, path, base)) throw new Error("not the document to replace");
      await rename(part, file);
    });
    return { ok: true, version: shortHash(bytes) };
  } catch {
    // Also on a full disk, what others have written comes first.
    return (await refusal(folder, path, base)) ?? FAILED;
  }
}

async function refusal(
  folder: string,
  path: string,
  base: string | null,
): Promise<WriteResult | null> {
  const place = await findDocument(folder, path);
  const current = place && (await readAt(place));
  if (!place || (place.entry && !current)) return FAILED;
  if ((current?.version ?? null) !== base) return { ok: false, reason: "changed", current };
  return current?.readOnly ? FAILED : null;
}

/** Makes a document under the first free name for its title. */
export async function createDocument(
  folder: string,
  title = "",
  kind: Kind = "doc",
): Promise<{ path: string } | null> {
  const { extension, content } = KINDS[kind];
  const name = `${documentStem(title, DOCUMENT_BASE_NAME)}${extension}`;
  try {
    const docs = await makeFolder(folder, DOCS_DIR);
    if (!(await leadsInto(folder, docs))) return null;
    return await makeUnderFreeName(docs, name, async (file) => {
      await writeFile(file, content, { flag: "wx" });
      return { path: `${DOCS_DIR}/${basename(file)}` };
    });
  } catch {
    return null;
  }
}

/** The name that a title gives a document, without an extension that the creator typed too. */
export function documentStem(title: string, fallback: string): string {
  const name = folderSegment(title, fallback);
  return name.replace(DOCUMENT_EXTENSION, "").trim() || fallback;
}

type ListedFile = Pick<ListedDocument, "path" | "updatedAt" | "size">;

export async function listDocuments(folder: string): Promise<ListedFile[]> {
  const docs = join(folder, DOCS_DIR);
  const isOurs = await leadsInto(folder, docs).catch(() => false);
  return isOurs ? listIn(docs, DOCS_DIR) : [];
}

async function listIn(folder: string, parent: string): Promise<ListedFile[]> {
  const listed: ListedFile[] = [];
  for (const entry of await entriesIn(folder).catch(() => [])) {
    const file = join(folder, entry.name);
    const path = `${parent}/${entry.name.normalize("NFC")}`;
    if (entry.isDirectory()) {
      const isTooDeep = path.split("/").length > MAX_LIST_SEGMENTS;
      if (!isTooDeep && !entry.name.startsWith(".")) listed.push(...(await listIn(file, path)));
    } else if (documentPath(path)) {
      const found = await stat(file).catch(() => null);
      if (!found?.isFile() || found.size > MAX_DOCUMENT_BYTES) continue;
      listed.push({ path, updatedAt: Math.round(found.mtimeMs), size: found.size });
    }
  }
  return listed;
}
