/*
 * Turns the source that a document names for a picture into a real file of the project. The source
 * yields a few spellings, each tried beside the document and then from the project's folder, and
 * the first that is an image file inside that folder wins. Whatever fails on the way gives null.
 */
import { realpath, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { asOnDisk } from "../../platform/files/file-names.ts";
import { kindFor } from "../media/media-kinds.ts";
import { inFolder, leadsInto } from "../project/project-layout.ts";
import { documentPath } from "./document-path.ts";

const MAX_SRC = 4096;
const DRIVE_PATH = /^[a-z]:[\\/]/i;

/** The picture in a project's folder that a document means by the source it names. */
export async function documentImageFile(
  folder: string,
  document: string,
  source: string,
): Promise<string | null> {
  const path = documentPath(document);
  if (!path) return null;
  const bases = [dirname(inFolder(folder, path)), folder];
  for (const name of spellings(source)) {
    for (const base of bases) {
      const file = await pictureAt(folder, resolve(base, name));
      if (file) return file;
    }
  }
  return null;
}

async function pictureAt(folder: string, path: string): Promise<string | null> {
  try {
    // Links are resolved first, so that kind and place are judged by the target: a link in `docs`
    // to a picture outside the project gives null.
    const file = await realpath(await asOnDisk(path));
    const isPicture = kindFor(file) === "image" && (await stat(file)).isFile();
    return isPicture && (await leadsInto(folder, file)) ? file : null;
  } catch {
    return null;
  }
}

/** The paths that a source may stand for: people write them with and without what addresses need. */
function spellings(source: string): string[] {
  const text = source.trim();
  if (text.length > MAX_SRC || text.includes("\0") || text.startsWith("//")) return [];
  if (/^file:\/\//i.test(text)) return unlessBroken(() => fileURLToPath(text));
  if (/^[a-z][a-z\d+.-]*:/i.test(text) && !DRIVE_PATH.test(text)) return [];
  const plain = text.replace(/[?#].*/s, "");
  // For `my%20pic.png` this gives that name and `my pic.png`; for `100%.png#top` decoding throws,
  // which leaves `100%.png` and the text as it came.
  return [...new Set([plain, text, ...unlessBroken(() => decodeURIComponent(plain))])];
}

function unlessBroken(read: () => string): string[] {
  try {
    return [read()];
  } catch {
    return [];
  }
}
