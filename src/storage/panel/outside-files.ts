import { lstat, realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Relinked } from "../../core/answers/panel.ts";
import { folderSegment, freeName } from "../../platform/files/file-names.ts";
import { makeUnderFreeName } from "../../platform/files/new-files.ts";
import { entriesIn, nullIfGone } from "../../platform/files/read-files.ts";
import { kindFor } from "../media/media-kinds.ts";
import { makeFolder, mediaPath } from "../project/project-layout.ts";
import { isPartialName } from "../project-media/media-book.ts";
import type { MediaDeps } from "../project-media/media-deps.ts";
import { aim, linkFileOrFallback } from "../project-media/media-links.ts";
import { shown } from "./media-panel.ts";
import { groupAt, ownPath } from "./panel-paths.ts";

const MAX_LINKED = 5000;
/** How deep folders are followed, the given one being the first. */
const MAX_LINK_DEPTH = 8;
/** Folders that Windows makes on each disk. What the creator deleted there lies in the first one. */
const WINDOWS_OWN = /^(\$RECYCLE\.BIN|System Volume Information)$/i;

/**
 * Links folders of this computer, and files that are no media, into a media group and answers the
 * paths of the links. Single media come into a project through the editor's own list.
 */
export async function linkFiles(
  given: string[],
  into: string,
  { folder, linkable, copy }: MediaDeps,
): Promise<string[]> {
  const top = await groupAt(folder, into);
  if (top === null) throw new Error("files are added only into the media folder");
  const linked: string[] = [];
  const isWelcome = (path: string) => {
    const name = basename(path);
    // Asked on every level: a given folder may hold the project itself.
    const isHidden = name.startsWith(".") || WINDOWS_OWN.test(name);
    return !isHidden && !isPartialName(name) && linkable(path);
  };

  async function linkFile(file: string, group: string) {
    const place = await makeFolder(folder, mediaPath(group, ""));
    await makeUnderFreeName(place, basename(file).normalize("NFC"), async (path) => {
      await linkFileOrFallback(file, path, { copy });
      linked.push(mediaPath(group, basename(path)));
    });
  }

  async function linkFolder(source: string, group: string, depth: number) {
    await makeFolder(folder, mediaPath(group, ""));
    for (const item of await entriesIn(source).catch(() => [])) {
      if (linked.length >= MAX_LINKED) return;
      const path = join(source, item.name);
      if (!isWelcome(path)) continue;
      if (item.isDirectory()) {
        const inner = `${group}/${item.name.normalize("NFC")}`;
        if (depth < MAX_LINK_DEPTH) await linkFolder(path, inner, depth + 1);
        continue;
      }
      const found = await lookAt(path);
      if (found?.file.isFile() && linkable(found.path)) await linkFile(found.path, group);
    }
  }

  for (const one of given) {
    const found = await lookAt(one);
    if (!found || !isWelcome(found.path) || linked.length >= MAX_LINKED) continue;
    const { path, file } = found;
    const name = folderSegment(basename(path) || path, ""); // a whole disk is only called "E:\\"
    if (file.isFile() && kindFor(path) === null) {
      await linkFile(path, top);
    } else if (file.isDirectory() && name) {
      const place = await makeFolder(folder, mediaPath(top, ""));
      const free = await freeName(place, name);
      await linkFolder(path, top ? `${top}/${free}` : free, 1);
    }
  }
  return linked;
}

/** Leads a link to where the creator says that its original lies now. Only the same content will do. */
export async function relinkFile(
  linkPath: string,
  chosen: string,
  { folder, book, linkable, register }: MediaDeps,
): Promise<Relinked> {
  const { path, place } = await ownPath(folder, linkPath);
  const entry = shown(book, path);
  const there = await lstat(place).catch(nullIfGone);
  // A file that has come in place of the link is the creator's.
  const isLink = entry?.kind === "link" && (there === null || there.isSymbolicLink());
  if (!isLink) return "not-linked";
  const found = await lookAt(chosen);
  const known = found && linkable(found.path) && (await register(found.path).catch(() => null));
  if (!known || known.contentSig !== entry.sig) return "different";
  const { size, mtimeMs, dev, ino } = found.file;
  await aim(folder, entry, place, { path: found.path, size, mtimeMs, dev, ino });
  return "relinked";
}

/** A file or folder with all links followed. Null when it can't be had. */
async function lookAt(path: string) {
  try {
    const real = await realpath(path);
    return { path: real, file: await stat(real) };
  } catch {
    return null;
  }
}
