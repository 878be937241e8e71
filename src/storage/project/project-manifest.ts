import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { projectId } from "../../core/payloads/fields.ts";
import { isSafeFolderName } from "../../platform/files/file-names.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { kindAt } from "./project-layout.ts";

export const MANIFEST_FILE = "project.json";

const nfc = (text: string) => text.normalize("NFC");

/** One file of a project's media book, its fields in the order in which they are stored. */
const MediaEntry = z
  .looseObject({
    assetId: z.string(),
    /** "link", "file", "copy", "generated", "library" or "render". */
    kind: z.string().catch("link"),
    path: z.string().refine(isMediaPath).transform(nfc),
    /** The file's name as last seen: another one in `path` was given outside. */
    name: z.string().transform(nfc).catch(""),
    label: z.string().catch(""),
    /** The label before its file got another name, until a stored timeline has the new one. */
    labelBefore: z.string().optional().catch(undefined),
    sig: z.string(),
    /** Links only: where the creator's file lies. */
    original: z.string().optional().catch(undefined),
    /** The web address that it came from. */
    source: z.string().optional().catch(undefined),
    /** Of the original for a link, like the next three. */
    size: z.number().catch(0),
    mtimeMs: z.number().catch(0),
    dev: z.number().optional().catch(undefined),
    ino: z.number().optional().catch(undefined),
    /** The inode of the entry itself: by it a file is found again under another name. */
    entryIno: z.number().nullable().catch(null),
    /** Whether the editor lists the asset. If not, a timeline or document names it. */
    inIndex: z.boolean().catch(true),
    addedAt: z.number().catch(0),
    /** No longer of the project, though the file stays. */
    hidden: z.literal(true).optional().catch(undefined),
    /** No stored timeline has taken it up yet. */
    confirmed: z.literal(false).optional().catch(undefined),
    /** The same, and it came into the folder from outside: it stays, to be found again. */
    found: z.literal(true).optional().catch(undefined),
  })
  .refine((entry) => entry.kind !== "link" || entry.original !== undefined);

const GoneAsset = z.object({
  assetId: z.string().min(1),
  sig: z.string().min(1),
  /** Where its file was deleted, until another one has been there. */
  path: z.string().optional().catch(undefined),
});

const Swap = z
  .object({ from: z.string().min(1), to: z.string().min(1) })
  .refine(({ from, to }) => from !== to);

/** The items of a list that pass, whatever else it holds; none when it is no list. */
function listOf<T>(item: z.ZodType<T>) {
  return z
    .array(z.unknown())
    .catch([])
    .transform((items) => items.flatMap((one) => item.safeParse(one).data ?? []));
}

function unlessEmpty<T>(list: z.ZodType<T[]>) {
  return list.transform((items) => (items.length ? items : undefined)).optional();
}

const Manifest = z.looseObject({
  format: z.literal("tavren-project"),
  version: z.literal(1).catch(1),
  id: projectId,
  kind: z
    .literal("studio")
    .nullish()
    .transform(() => "studio" as const),
  createdAt: z.number().catch(0),
  /** The name of the project's folder. */
  folder: z.string().refine(isSafeFolderName).optional(),
  /** By this the folder is known again under another name. */
  folderMark: z.object({ ino: z.number(), bornMs: z.number() }).optional().catch(undefined),
  /** The folder's former name, while it is being moved. */
  movedFrom: z.string().refine(isSafeFolderName).optional().catch(undefined),
  media: listOf(MediaEntry),
  /** What must not come back: asset ids, and "sig:" with a signature; oldest first. */
  removed: listOf(z.string()),
  /** Assets whose file got new content, and the assets that took their place. */
  replaced: unlessEmpty(listOf(Swap)),
  /** The same, when no timeline waited for it any more: an undo may bring the old asset back. */
  settled: unlessEmpty(listOf(Swap)),
  /** Assets that went with their files. Clips that show them go on when the same content is there again. */
  gone: unlessEmpty(listOf(GoneAsset)),
});

export type MediaEntry = z.infer<typeof MediaEntry>;
export type GoneAsset = z.infer<typeof GoneAsset>;
export type ProjectManifest = z.infer<typeof Manifest>;
export type MediaBook = Pick<ProjectManifest, "media" | "removed" | "gone">;

export type Project = {
  id: string;
  /** The creator's folder. It may be missing. */
  folder: string;
  /** A program has something open in there: the folder gets its new name later. */
  isHeld?: boolean;
  /** Where the system keeps what it knows about the project. */
  stateFolder: string;
  manifest: ProjectManifest;
};

/**
 * The name of the project's folder, or the one that it gets when nobody needs it where it is. Disks and archives of
 * Macs give it with its letters in parts, by which nobody finds it.
 */
export function titleOf({ folder, isHeld, manifest }: Project): string {
  return (isHeld && manifest.folder) || nfc(basename(folder));
}

function isMediaPath(path: string): boolean {
  const segments = path.split("/");
  return (
    segments.length > 1 &&
    segments.every((segment) => !["", ".", ".."].includes(segment) && !/[\\\0]/.test(segment)) &&
    kindAt(path) !== null
  );
}

/** Null when there is none or it isn't valid. One that can't be read is a failure: it may be there. */
export async function manifestAt(folder: string): Promise<ProjectManifest | null> {
  const value = parse(await readText(join(folder, MANIFEST_FILE)));
  return Manifest.safeParse(value).data ?? null;
}

export async function writeManifest(stateFolder: string, manifest: ProjectManifest) {
  await mkdir(stateFolder, { recursive: true });
  const text = `${JSON.stringify(manifest, null, 2)}\n`;
  await writeAtomic(join(stateFolder, MANIFEST_FILE), text);
}

/** Keeps a copy of the manifest that lies there, whatever it holds, before a new one takes its place. */
export async function keepOldManifest(stateFolder: string, now: number) {
  const text = await readText(join(stateFolder, MANIFEST_FILE));
  if (text !== null) await writeAtomic(join(stateFolder, `project.kept-${now}.json`), text);
}
