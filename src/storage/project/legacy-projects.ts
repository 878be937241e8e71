/*
 * Moves projects whose state lies in the creator's folders into a state folder per id below
 * `dataRoot`. It gathers the candidates, settles which of them keep their ids, and then takes one
 * project at a time: merge a timeline saved elsewhere, copy what the state folder lacks, write the
 * manifest, delete the old files. Each step can be repeated, because copies already made are
 * recognised and left alone. An error in moving one project is logged, and the next one has its
 * turn.
 */
import { lstat, mkdir, readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import { basename, join } from "node:path";
import { isRecord } from "../../core/payloads/fields.ts";
import {
  entriesIn,
  namesIn,
  nullIfGone,
  parse,
  readText,
} from "../../platform/files/read-files.ts";
import { sideBySide } from "../../platform/files/side-by-side.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { HISTORY_DIR, keepCheckpoint } from "./checkpoints.ts";
import { STAT_BATCH } from "./project-layout.ts";
import {
  keepOldManifest,
  MANIFEST_FILE,
  manifestAt,
  type Project,
  type ProjectManifest,
  writeManifest,
} from "./project-manifest.ts";
import {
  fullAt,
  LISTING_FILE,
  splitTimeline,
  store,
  TIMELINE_FILE,
  withoutRetired,
} from "./project-parts.ts";

const HIDDEN_DIR = ".tavren";
const CHATS_DIR = "chats";

type LegacyProject = { folder: string; manifest: ProjectManifest };
type Needs = {
  root: string;
  dataRoot: string;
  now: () => number;
  newId: () => string;
  log: (line: string) => void;
};

/**
 * Earlier versions kept a project's state in the creator's own folder. Moves it out of there. What
 * was interrupted goes on at the next call: the old files go last.
 */
export async function migrateLegacy(needs: Needs) {
  const projects = await legacyProjects(needs);
  if (projects.length === 0) return;
  await mkdir(needs.dataRoot, { recursive: true });
  // Starts with the names in `dataRoot`. The loop adds each id as it is settled, so that `freshId`
  // passes over it.
  const takenIds = new Set(await readdir(needs.dataRoot));

  const freshId = () => {
    for (;;) {
      const id = needs.newId();
      if (!takenIds.has(id)) return id;
    }
  };

  for (const claimants of Map.groupBy(projects, ({ manifest }) => manifest.id).values()) {
    // Of two folders with the id "trip", the one born first has index 0 and may keep it; the other
    // gets a fresh id.
    for (const [index, project] of (await oldestFirst(claimants)).entries()) {
      const name = basename(project.folder);
      try {
        const { id } = project.manifest;
        // Even the oldest needs another id when the state folder of that id belongs to a project
        // folder of another name.
        if (index > 0 || (await isOfAnother(join(needs.dataRoot, id), name))) {
          // Written down first: a second attempt must not make a second project of it.
          project.manifest = { ...project.manifest, id: freshId() };
          await writeManifest(project.folder, project.manifest);
        }
        takenIds.add(project.manifest.id);
        await migrateOne(project, join(needs.dataRoot, project.manifest.id), needs);
      } catch (error) {
        const { message } = error as Error;
        needs.log(`legacy project ${name} was not moved into app data: ${message}`);
      }
    }
  }
}

async function legacyProjects({ root, dataRoot }: Needs): Promise<LegacyProject[]> {
  const found: LegacyProject[] = [];
  // Folders with a timeline but no usable manifest. They count only if a project that has moved
  // out already lacks its timeline.
  const late: string[] = [];
  const items = (await entriesIn(root).catch(nullIfGone)) ?? [];
  const folders = items.filter((item) => item.isDirectory() && !item.name.startsWith("."));
  await sideBySide(folders, STAT_BATCH, async ({ name }) => {
    const folder = join(root, name);
    const manifest = await manifestAt(folder).catch(() => null);
    if (manifest) found.push({ folder, manifest });
    else if (await lstat(join(folder, TIMELINE_FILE)).catch(() => null)) late.push(folder);
  });
  return late.length ? [...found, ...(await withoutTimeline(late, dataRoot))] : found;
}

/** Where a folder is filled from another computer, a timeline may come when its project has moved out. */
async function withoutTimeline(folders: string[], dataRoot: string): Promise<LegacyProject[]> {
  const found: LegacyProject[] = [];
  for (const id of await namesIn(dataRoot)) {
    const manifest = await manifestAt(join(dataRoot, id)).catch(() => null);
    const folder = folders.find((one) => basename(one) === manifest?.folder);
    if (!manifest || !folder) continue;
    const timeline = await lstat(join(dataRoot, id, TIMELINE_FILE)).catch(nullIfGone);
    // A project that has a timeline is left out, so a lone file in the creator's folder can't
    // replace it.
    if (!timeline) found.push({ folder, manifest });
  }
  return found;
}

async function oldestFirst(projects: LegacyProject[]): Promise<LegacyProject[]> {
  const born = projects.map(async (project) => {
    const found = await stat(project.folder).catch(() => null);
    // A folder that can't be read sorts last and so doesn't take the id from a readable one. Two
    // of them subtract to NaN, which is falsy, so their paths decide, as for equal times.
    return { project, bornMs: found?.birthtimeMs ?? Number.POSITIVE_INFINITY };
  });
  return (await Promise.all(born))
    .sort((a, b) => a.bornMs - b.bornMs || a.project.folder.localeCompare(b.project.folder))
    .map(({ project }) => project);
}

async function isOfAnother(stateFolder: string, name: string): Promise<boolean> {
  // No manifest means that the id is free or that an earlier move stopped before writing one. This
  // project may use the folder in both cases.
  const manifest = await manifestAt(stateFolder);
  return manifest !== null && manifest.folder !== name;
}

async function migrateOne(project: LegacyProject, stateFolder: string, { now, log }: Needs) {
  const { folder, manifest } = project;
  await mkdir(stateFolder, { recursive: true });
  // Must come before the copying: `copyMissing` leaves a whole timeline in the state folder alone,
  // so a newer one gets in only here.
  await mergeLater({ ...project, id: manifest.id, stateFolder }, now(), log);
  for (const name of await namesIn(join(folder, HIDDEN_DIR))) {
    if (name === "captions.json") continue;
    await copyMissing(join(folder, HIDDEN_DIR, name), join(stateFolder, name));
  }
  await copyMissing(join(folder, CHATS_DIR), join(stateFolder, CHATS_DIR));
  await copyMissing(join(folder, TIMELINE_FILE), join(stateFolder, TIMELINE_FILE));
  // The copied files still carry the former id if the project was given a fresh one.
  await giveId(join(stateFolder, TIMELINE_FILE), manifest.id);
  await giveId(join(stateFolder, LISTING_FILE), manifest.id);

  const stored = await manifestAt(stateFolder);
  if (!stored) await keepOldManifest(stateFolder, now());
  const names = { id: manifest.id, folder: basename(folder) };
  // A manifest already in the state folder wins over the old one, but id and folder name are set
  // anew either way.
  await writeManifest(stateFolder, { ...(stored ?? manifest), ...names });

  // The order counts: as long as the manifest is there, a move killed during the removal is found
  // again and finished. `captions.json`, which wasn't copied, goes with the hidden folder.
  for (const name of [TIMELINE_FILE, CHATS_DIR, HIDDEN_DIR, MANIFEST_FILE]) {
    await rm(join(folder, name), { recursive: true, force: true });
  }
}

/**
 * Another computer that still has an earlier version may have gone on with a project. What was saved last
 * counts, and the other timeline is kept among the earlier ones.
 */
async function mergeLater(project: Project, now: number, log: Needs["log"]) {
  const theirs = parse(await readText(join(project.folder, TIMELINE_FILE)));
  const own = await fullAt(project, log);
  // Equal times mean the same save, as after an interrupted move, and there is nothing to merge.
  if (!isRecord(theirs) || !own || theirs.updatedAt === own.updatedAt) return;
  // Without a usable time, `theirs` becomes NaN, which is never greater, so the own timeline
  // stays.
  const isNewer = Number(theirs.updatedAt) > Number(own.updatedAt ?? 0);
  const mark = { at: now, turnAt: 0 };
  // The losing timeline is kept first, so a failure here leaves the stored one as it was. With own
  // 1 and theirs 3, own is kept as a checkpoint and theirs is stored.
  await keepCheckpoint(join(project.stateFolder, HISTORY_DIR), isNewer ? own : theirs, mark);
  if (isNewer) await store(project, splitTimeline(theirs), log);
}

async function copyMissing(source: string, target: string) {
  const entry = await lstat(source).catch(nullIfGone);
  if (entry?.isDirectory()) {
    await mkdir(target, { recursive: true });
    for (const name of await readdir(source)) {
      await copyMissing(join(source, name), join(target, name));
    }
  }
  // Ends quietly for a source that is gone, for a folder just handled, and for links, which
  // `lstat` doesn't follow.
  if (!entry?.isFile()) return;
  const whole = await readFile(source);
  const there = await readFile(target).catch(nullIfGone);
  // Earlier versions copied in place: the beginning of a file is what a killed copy left.
  const isCut =
    there !== null && there.length < whole.length && whole.subarray(0, there.length).equals(there);
  // With "chat 1" as the source, a target of "cha" or an empty one is written again. One that
  // differs, or is as long or longer, stays, since it may hold later work.
  if (there !== null && !isCut) return;
  await writeAtomic(target, whole);
  await utimes(target, entry.atime, entry.mtime); // chats are listed by it
}

async function giveId(file: string, id: string) {
  const value = parse(await readText(file));
  // A value that is no record, has no id or already has this one is left as it is, so a repeated
  // move doesn't rewrite it.
  if (!isRecord(value) || value.id === undefined || value.id === id) return;
  await writeAtomic(file, JSON.stringify({ ...withoutRetired(value), id }));
}
