import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeAtomicNow } from "../platform/files/write-file.ts";
import { folder } from "../platform/identity.ts";

/**
 * The folder in the creator's Videos that holds a folder for each project. With another language the
 * desktop makes a new, empty "Vídeos" beside the old "Videos": the projects stay in use where they lie,
 * unless somebody has moved them there.
 */
export function projectsRoot(): string {
  const note = join(folder("userData"), "projects-root.json");
  const usual = join(folder("videos"), "Tavren");
  const former = readNote(note);
  if (former === usual) return usual;
  if (former && existsSync(former) && !existsSync(usual)) return former;
  try {
    writeAtomicNow(note, JSON.stringify(usual));
  } catch {
    // a full disk: the next start notes it
  }
  return usual;
}

function readNote(note: string): string | undefined {
  try {
    const root: unknown = JSON.parse(readFileSync(note, "utf8"));
    return typeof root === "string" ? root : undefined;
  } catch {
    return;
  }
}
