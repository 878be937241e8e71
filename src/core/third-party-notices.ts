import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Notice, ThirdPartyNotices } from "./answers/notices.ts";
import { handle } from "./handle.ts";
import { IPC } from "./ipc-table.ts";

/** Licences whose texts lie beside the sources. That of the HarmonyOS Sans fonts is still missing. */
const BUNDLED_TEXTS = [
  "Apache-2.0",
  "MIT",
  "BSD-3-Clause",
  "Unicode-3.0",
  "OFL-1.1",
  "MiSans",
  "Free-commercial",
];
/** Licences that come with a program, in the folder of the application's tools. */
const SHIPPED_TEXTS = new Map([
  ["GPL-3.0-or-later", join("licenses", "ffmpeg-COPYING.GPLv3")],
  ["LGPL-2.1-or-later", join("media", "FFMPEG-LICENSE.md")],
]);

type Manifest = { models: Notice[]; libraries: Notice[]; fonts?: Notice[] };

/** Answers pages that show whose work the studio uses. */
export function registerNotices(manifest: Manifest, toolsDir: string) {
  handle(IPC.thirdPartyNotices, () => thirdPartyNotices(manifest, toolsDir));
}

export function thirdPartyNotices(manifest: Manifest, toolsDir: string): ThirdPartyNotices {
  return noticesOf(manifest, (licence) => {
    const shipped = SHIPPED_TEXTS.get(licence);
    if (shipped !== undefined) return readTextFile(join(toolsDir, shipped));
    const isBundled = BUNDLED_TEXTS.includes(licence);
    return isBundled ? readTextFile(join(import.meta.dirname, "licences", `${licence}.txt`)) : null;
  });
}

/** A licence without a text is left out: the entries still name it. */
export function noticesOf(
  manifest: Manifest,
  textOf: (licence: string) => string | null,
): ThirdPartyNotices {
  const models = manifest.models.map(noticeOf);
  const libraries = manifest.libraries.map(noticeOf);
  const fonts = (manifest.fonts ?? []).map(noticeOf);
  const named = [...models, ...libraries, ...fonts].flatMap(({ licence }) => licenceParts(licence));
  const licences = [...new Set(named)].flatMap((licence) => {
    const text = textOf(licence);
    return text === null ? [] : [{ licence, text }];
  });
  return { models, libraries, fonts, licences };
}

function noticeOf(entry: Notice): Notice {
  const { name, licence, licenceUrl, source, revision, authors, notice } = entry;
  return { name, licence, licenceUrl, source, ...(revision && { revision }), authors, notice };
}

export function licenceParts(licence: string): string[] {
  const parts = licence.split(/\s+OR\s+/).map((part) => part.trim());
  return parts.filter((part) => part !== "");
}

function readTextFile(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}
