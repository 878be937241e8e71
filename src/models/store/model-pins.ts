import { readFileSync } from "node:fs";
import { z } from "zod";
import { devEnv } from "../../core/dev-env.ts";
import table from "../third-party.json" with { type: "json" };

/** By path: the SHA-256 that the file must have, where this build knows it, and its size. */
export type PinnedFiles = Record<string, readonly [digest: string | null, size: number]>;

/** Exactly which model package this version uses. */
export type ModelPin = {
  id: string;
  name: string;
  rev: string;
  files: PinnedFiles;
  bundled: boolean;
};

type Entry = {
  folder: string;
  name: string;
  rev?: string;
  revConstant?: string;
  prefetch?: number;
  bundled?: boolean;
  files: PinnedFiles;
};

/** Revisions that the code of a feature depends on. */
const REVISIONS: Record<string, string> = { DFN3_MODEL_REV: "1", FRAME_SEARCH_REV: "1" };

const OwnFiles = z.record(
  z.string(),
  z.record(z.string(), z.tuple([z.string().regex(/^[0-9a-f]{64}$/), z.int().min(0)])),
);

/** Every model, library and font of others, with the licence facts that the notices show. */
export { table };

export const MODEL_PINS: readonly ModelPin[] = pinsOf(
  table.models as unknown as Entry[],
  ownFiles(),
);

/** The packages that a creator's first session needs. */
export const PREFETCH_ORDER: readonly string[] = prefetchOrder(table.models as unknown as Entry[]);

export function pinsOf(entries: Entry[], own: Record<string, PinnedFiles> = {}): ModelPin[] {
  return entries.map((entry) => ({
    id: entry.folder,
    name: entry.name,
    rev: revisionOf(entry),
    files: own[entry.folder] ?? entry.files,
    bundled: entry.bundled === true,
  }));
}

export function prefetchOrder(entries: Entry[]): string[] {
  return entries
    .filter(({ prefetch, bundled }) => prefetch !== undefined && !bundled)
    .sort((a, b) => (a.prefetch ?? 0) - (b.prefetch ?? 0))
    .map(({ folder }) => folder);
}

function revisionOf({ folder, rev, revConstant }: Entry): string {
  const revision = revConstant ? REVISIONS[revConstant] : rev;
  if (!revision) throw new Error(`third-party.json: ${folder} has no revision`);
  if (!/^[A-Za-z0-9._-]+$/.test(revision) || /^\.+$/.test(revision)) {
    throw new Error(
      `third-party.json: the revision of ${folder} names a folder, so it holds only letters, ` +
        `digits, dots, dashes and underscores: ${revision}`,
    );
  }
  return revision;
}

/** The digests belong to a build. A development build may have other files altogether. */
function ownFiles(): Record<string, PinnedFiles> {
  const path = devEnv("TAVREN_MODEL_PINS");
  return path ? OwnFiles.parse(JSON.parse(readFileSync(path, "utf8"))) : {};
}

/** A package whose files couldn't be checked is never fetched. */
export function hasDigests({ files }: ModelPin): boolean {
  return Object.values(files).every(([digest]) => digest);
}

export function modelKey({ id, rev }: ModelPin, file: string): string {
  return `${id}/${rev}/${file}`;
}

/** Where a download server of one's own may have a file. */
export function modelUrl(base: string) {
  const root = base.replace(/\/+$/, "");
  return (pin: ModelPin, file: string): string[] => [
    `${root}/${modelKey(pin, file)}`,
    `${root}/${pin.id}/${file}?v=${encodeURIComponent(pin.rev)}`,
  ];
}
