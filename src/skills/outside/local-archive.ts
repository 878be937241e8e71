/*
 * Reads one local file into memory once its type and size have been checked.
 */
import { lstat, readFile } from "node:fs/promises";
import { SkillSourceError } from "./skill-source-error.ts";

/** Reads an archive that the creator picked. */
export async function readLocalArchiveBounded(path: string, maxBytes: number): Promise<Buffer> {
  const refused = (message: string) => new SkillSourceError("archive_unsafe", message);
  // lstat describes a symbolic link itself, so a link is refused. A file of exactly maxBytes
  // passes.
  const entry = await lstat(path);
  if (!entry.isFile()) throw refused("Selected archive is not a regular file.");
  if (entry.size > maxBytes) throw refused(`Archive exceeds maximum size (${maxBytes} bytes).`);
  return readFile(path);
}
