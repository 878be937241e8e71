import { join } from "node:path";
import type { Page } from "../../platform/browser/pages.ts";
import { windowOf } from "../../platform/browser/windows.ts";
import { type FileFilter, saveDialog } from "../../platform/dialogs.ts";
import { folder } from "../../platform/identity.ts";

/** Asks the creator where to save something; gives nothing when they cancel. */
export async function askSavePath(
  page: Page,
  name: string,
  filter: FileFilter,
  inFolder = folder("downloads"),
): Promise<string | undefined> {
  const defaultPath = join(inFolder, sanitizeFileName(name));
  const path = await saveDialog({ parent: windowOf(page), defaultPath, filter });
  return path || undefined;
}

/** A name that says nothing of folders and that every system takes. */
export function sanitizeFileName(name: string): string {
  const own = name.split(/[/\\]/).at(-1) ?? "";
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may hold them
  return own.replace(/[<>:"|?*\u0000-\u001f]/g, "_").replace(/^\.+/, "") || "export";
}
