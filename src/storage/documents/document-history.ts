import { randomBytes } from "node:crypto";
import { lstat, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { Author } from "../../core/answers/documents.ts";
import { isRecord } from "../../core/payloads/fields.ts";
import { move } from "../../platform/files/move.ts";
import { namesIn, nullIfGone, parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { shortHash } from "./document-files.ts";

/** The folder of a project's state folder that keeps a folder for each document. */
const DOCUMENT_HISTORY_DIR = "docs";
const INDEX = "index.json";
const REVIEW = "review.txt";
const MAX_DOCUMENT_VERSIONS = 50;
const COALESCE_MS = 10 * 60_000;
/** Whoever takes out so much at once, as by going back to a former text, may want it again. */
const MISSED_CHARS = 100;
/** Of the newest versions none goes before an older one. */
const SPARED_VERSIONS = 10;

const AUTHORS: Author[] = ["you", "agent", "outside"];

const Version = z.object({
  id: z.string().regex(/^\d{1,16}-[0-9a-f]{8}$/),
  at: z.number(),
  by: z.enum(AUTHORS),
  size: z.number(),
  hash: z.string().regex(/^[0-9a-f]{16}$/),
});
type Version = z.infer<typeof Version>;

type History = {
  path: string;
  /** Whether the creator has yet to look at an agent's changes. */
  review: boolean;
  /** Oldest first. */
  versions: Version[];
};

// Each function takes the project's state folder and the path of a listed document.

function placeOf(folder: string, path: string, ...names: string[]): string {
  return join(folder, DOCUMENT_HISTORY_DIR, shortHash(path), ...names);
}

/** Empty when there is none yet. What merely can't be read now fails: it must not be written over. */
export async function readHistory(folder: string, path: string): Promise<History> {
  const kept = parse(await readText(placeOf(folder, path, INDEX)));
  if (
    !isRecord(kept) ||
    ![kept.path, kept.movesTo].includes(path) ||
    !Array.isArray(kept.versions)
  ) {
    return { path, review: false, versions: [] };
  }
  const versions = kept.versions.flatMap((entry) => Version.safeParse(entry).data ?? []);
  return { path, review: kept.review === true, versions };
}

async function saveHistory(folder: string, path: string, history: History & { movesTo?: string }) {
  await save(folder, path, INDEX, JSON.stringify(history));
}

async function save(folder: string, path: string, name: string, content: string | Uint8Array) {
  await mkdir(placeOf(folder, path), { recursive: true });
  await writeAtomic(placeOf(folder, path, name), content);
}

/** Keeps a text as the newest version. With `merges` it may take the place of the author's last. */
export async function recordVersion(
  folder: string,
  path: string,
  text: string,
  { by, at, merges = false }: { by: Author; at: number; merges?: boolean },
) {
  const history = await readHistory(folder, path);
  const { versions } = history;
  const bytes = Buffer.from(text);
  const hash = shortHash(bytes);
  const newest = versions.at(-1);
  if (newest ? newest.hash === hash : text === "") return;

  const mayMerge = merges && isWrittenOn(newest, { by, at });
  const before = mayMerge && (await readText(placeOf(folder, path, `${newest?.id}.txt`)));
  const isMerged = mayMerge && takenOut(before || "", text) < MISSED_CHARS;
  const dropped = isMerged ? versions.splice(-1) : [];
  if (versions.at(-1)?.hash !== hash) {
    const id = `${Math.floor(at)}-${randomBytes(4).toString("hex")}`;
    await save(folder, path, `${id}.txt`, bytes);
    versions.push({ id, at, by, size: bytes.length, hash });
  }
  while (versions.length > MAX_DOCUMENT_VERSIONS) {
    // Programs that save every few seconds would soon leave nothing of what others wrote before.
    const passing = versions
      .slice(0, -SPARED_VERSIONS)
      .findIndex((version, i) => isWrittenOn(version, versions[i + 1]));
    dropped.push(...versions.splice(Math.max(passing, 0), 1));
  }
  await saveHistory(folder, path, history);
  for (const { id } of dropped) await rm(placeOf(folder, path, `${id}.txt`), { force: true });
}

/** Whether the author of a version wrote the next one soon after. */
function isWrittenOn(version?: Pick<Version, "by" | "at">, next?: Pick<Version, "by" | "at">) {
  if (!version || !next) return false;
  return version.by === next.by && Math.abs(next.at - version.at) < COALESCE_MS;
}

/** How many characters of a text went as it became another one, in one piece. */
function takenOut(before: string, after: string): number {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return before.length - start - end;
}

export async function readVersionText(folder: string, path: string, id: string) {
  const { versions } = await readHistory(folder, path);
  return versions.some((version) => version.id === id)
    ? readText(placeOf(folder, path, `${id}.txt`))
    : null;
}

/** The text before an agent's changes that the creator has yet to look at; null without such. */
export async function readReviewBase(folder: string, path: string): Promise<string | null> {
  const { review } = await readHistory(folder, path);
  return review ? readText(placeOf(folder, path, REVIEW)) : null;
}

/** Null ends the review. */
export async function writeReviewBase(folder: string, path: string, base: string | null) {
  if (base !== null) await save(folder, path, REVIEW, base);
  const history = await readHistory(folder, path);
  if (base === null && !history.review) return;
  await saveHistory(folder, path, { ...history, review: base !== null });
  if (base === null) await rm(placeOf(folder, path, REVIEW), { force: true });
}

/**
 * Notes that a document is about to get a new path, or with null that it stays. Until its history has
 * followed, that is found under both paths, whenever this process may die.
 */
export async function noteMove(folder: string, from: string, to: string | null) {
  if (!(await lstat(placeOf(folder, from)).catch(nullIfGone))) return;
  const history = await readHistory(folder, from);
  await saveHistory(folder, from, to === null ? history : { ...history, movesTo: to });
}

/** The document has got its new path; whatever history another had there goes. */
export async function moveHistory(folder: string, from: string, to: string) {
  const source = placeOf(folder, from);
  if (from === to || !(await lstat(source).catch(nullIfGone))) return;
  const history = await readHistory(folder, from);
  await rm(placeOf(folder, to), { recursive: true, force: true });
  await move(source, placeOf(folder, to));
  await saveHistory(folder, to, { ...history, path: to });
}

/** The moves that were noted and whose history hasn't followed. */
export async function openMoves(folder: string): Promise<{ from: string; to: string }[]> {
  const moves = [];
  for (const name of await namesIn(join(folder, DOCUMENT_HISTORY_DIR))) {
    const kept = parse(await readText(join(folder, DOCUMENT_HISTORY_DIR, name, INDEX)));
    if (!isRecord(kept)) continue;
    const { path: from, movesTo: to } = kept;
    if (typeof from !== "string" || typeof to !== "string") continue;
    if (shortHash(from) === name) moves.push({ from, to });
  }
  return moves;
}
