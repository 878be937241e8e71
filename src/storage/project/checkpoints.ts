import { randomBytes } from "node:crypto";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { isRecord } from "../../core/payloads/fields.ts";
import { parse, readText } from "../../platform/files/read-files.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";

/** The folder of a project's state folder that keeps them. */
export const HISTORY_DIR = "history";
export const MAX_CHECKPOINTS = 20;
const MAX_HISTORY_BYTES = 64 * 1024 * 1024;
const FORMAT = "tavren-checkpoint";

const ID = /^(\d{1,16})-(\d{1,16})-[0-9a-f]{8}$/;

/** `at` is when it was kept, `turnAt` when the agent's turn that it precedes began. */
type Mark = { at: number; turnAt: number };
export type Checkpoint = Mark & { id: string };

/** Keeps a copy of a whole timeline. */
export async function keepCheckpoint(
  folder: string,
  timeline: Record<string, unknown>,
  mark: Mark,
): Promise<Checkpoint> {
  await mkdir(folder, { recursive: true });
  const at = safeStamp(mark.at);
  const turnAt = safeStamp(mark.turnAt);
  const id = `${at}-${turnAt}-${randomBytes(4).toString("hex")}`;
  const text = JSON.stringify({ format: FORMAT, version: 1, turnAt, at, timeline });
  await writeAtomic(join(folder, `${id}.json`), text);
  return { id, at, turnAt };
}

function safeStamp(time: unknown): number {
  if (typeof time !== "number" || !Number.isFinite(time) || time <= 0) return 0;
  return Math.min(Math.floor(time), Number.MAX_SAFE_INTEGER);
}

/** The timeline kept under an id, or null when there is none that can be used. */
export async function readCheckpoint(
  folder: string,
  id: string,
): Promise<Record<string, unknown> | null> {
  if (!ID.test(id)) return null;
  const kept = parse(await readText(join(folder, `${id}.json`)).catch(() => null));
  if (!isRecord(kept) || kept.format !== FORMAT) return null;
  return isRecord(kept.timeline) && isRecord(kept.timeline.comp) ? kept.timeline : null;
}

/** Oldest first. */
export async function listCheckpoints(folder: string): Promise<Checkpoint[]> {
  const names = await readdir(folder).catch(() => []);
  return names
    .flatMap((name) => (name.endsWith(".json") ? (checkpointOf(name.slice(0, -5)) ?? []) : []))
    .sort((a, b) => a.at - b.at || (a.id < b.id ? -1 : 1));
}

function checkpointOf(id: string): Checkpoint | null {
  const [, at, turnAt] = ID.exec(id) ?? [];
  return at && turnAt ? { id, at: Number(at), turnAt: Number(turnAt) } : null;
}

/** Removes the oldest above the limits, but never the newest one. Answers their ids. */
export async function pruneCheckpoints(
  folder: string,
  maxCount = MAX_CHECKPOINTS,
  maxBytes = MAX_HISTORY_BYTES,
): Promise<string[]> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (name.endsWith(".tmp")) await rm(join(folder, name), { force: true });
  }

  const kept = [];
  for (const { id } of await listCheckpoints(folder)) {
    const file = join(folder, `${id}.json`);
    const found = await stat(file).catch(() => null);
    kept.push({ id, file, sizeBytes: found?.size ?? 0 });
  }

  let totalBytes = kept.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  const removed: string[] = [];
  for (const { id, file, sizeBytes } of kept.slice(0, -1)) {
    if (kept.length - removed.length <= maxCount && totalBytes <= maxBytes) break;
    await rm(file, { force: true });
    totalBytes -= sizeBytes;
    removed.push(id);
  }
  return removed;
}
