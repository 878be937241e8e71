import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { parse, readText } from "../platform/files/read-files.ts";
import { writeAtomic } from "../platform/files/write-file.ts";

const Entry = z.object({
  version: z.string(),
  sha256: z.string(),
  /** The archive, beside the index. */
  file: z.string().regex(/^[\w-][\w.-]*$/),
});
const StoredIndex = z.object({
  version: z.literal(1),
  syncedAt: z.number().nullable().catch(null),
  packages: z.record(z.string(), Entry.nullable().catch(null)),
});

export type PackageEntry = z.infer<typeof Entry>;
/** The packages that are stored here, and when the site's list was last followed to its end. */
export type PackageIndex = { syncedAt: number | null; packages: Map<string, PackageEntry> };

/** What can't be understood reads as nothing: it is fetched again. */
export async function readIndex(path: string): Promise<PackageIndex> {
  const { data } = StoredIndex.safeParse(parse(await readText(path)));
  const entries = Object.entries(data?.packages ?? {});
  const packages = entries.flatMap(([name, entry]) => (entry ? [[name, entry] as const] : []));
  return { syncedAt: data?.syncedAt ?? null, packages: new Map(packages) };
}

export async function saveIndex(path: string, { syncedAt, packages }: PackageIndex) {
  const index = { version: 1, syncedAt, packages: Object.fromEntries(packages) };
  await mkdir(dirname(path), { recursive: true });
  await writeAtomic(path, JSON.stringify(index, null, 2));
}
