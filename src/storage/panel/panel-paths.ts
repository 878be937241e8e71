import { dirname } from "node:path";
import {
  GENERATED_DIR,
  groupIn,
  LIBRARY_DIR,
  LUTS_DIR,
  leadsInto,
  MEDIA_DIR,
  placeOf,
  RENDERS_DIR,
} from "../project/project-layout.ts";

/** What the media panel shows, in its order. */
export const TOP_FOLDERS = [MEDIA_DIR, GENERATED_DIR, LIBRARY_DIR, RENDERS_DIR, LUTS_DIR];

const REFUSAL = "not a file of the media panel";

/** A panel path as the media book has it. Fails for any other path. */
export function checkPanelPath(text: string, minSegments = 2): string {
  const path = text.normalize("NFC");
  const names = path.split("/");
  const isPanelPath =
    names.length >= minSegments &&
    names.every((name) => name !== "" && !name.startsWith(".") && !/[\\\0]/.test(name)) &&
    TOP_FOLDERS.includes(names[0] ?? "");
  if (!isPanelPath) throw new Error(REFUSAL);
  return path;
}

/** The full path of what a panel path names. */
export function insideProject(folder: string, path: string): Promise<string> {
  return placeOf(folder, checkPanelPath(path, 1));
}

/** Checks the path of one of the panel's files, and tells where on disk that is. */
export async function ownPath(folder: string, text: string) {
  const path = checkPanelPath(text);
  const place = await placeOf(folder, path);
  if (!(await leadsInto(folder, dirname(place)))) throw new Error(REFUSAL);
  return { path, place };
}

/** The media group that a panel path names. Null when none can be there. */
export async function groupAt(folder: string, path: string): Promise<string | null> {
  const isMedia = path === MEDIA_DIR || path.startsWith(`${MEDIA_DIR}/`);
  return isMedia ? groupIn(folder, path.slice(MEDIA_DIR.length + 1)) : null;
}
