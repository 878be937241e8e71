import { randomBytes } from "node:crypto";
import { lstat, mkdir, readFile, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isRecord, projectId } from "../core/payloads/fields.ts";
import { ProjectPartRef } from "../core/payloads/projects.ts";
import { queueByKey } from "../platform/queue.ts";
import { writeFileWhole } from "../platform/write-file.ts";
import {
  type Checkpoint,
  HISTORY_DIR,
  keepCheckpoint,
  listCheckpoints,
  MAX_CHECKPOINTS,
  pruneCheckpoints,
  readCheckpoint,
} from "./checkpoints.ts";
import { folderSegment, freeFolder } from "./file-names.ts";
import { migrateLegacy } from "./legacy-projects.ts";
import { MEDIA_DIR } from "./project-layout.ts";
import {
  keepOldManifest,
  manifestAt,
  type Project,
  type ProjectManifest,
  writeManifest,
} from "./project-manifest.ts";
import {
  fullAt,
  LISTING_FILE,
  mergeTimeline,
  metaOf,
  splitTimeline,
  store,
  storedTimeline,
  TIMELINE_FILE,
  type Timeline,
  withoutRetired,
  writeTranscripts,
} from "./project-parts.ts";
import { namesIn, nullIfGone, parse, readText } from "./read-files.ts";

export const PROJECT_PARTS = ProjectPartRef.shape.part.options;
const MAX_PART_BYTES = 16 * 1024 * 1024;
const UNREADABLE_SETTLE_MS = 300;

/** The queue of folder names. It has a space, so no project has this id. */
const NAMING = "folder names";

type Options = {
  /** Where the creator sees a folder for each project. */
  root: string;
  /** Where the system keeps a state folder for each project, named by its id. */
  dataRoot: string;
  trash: (path: string) => Promise<void>;
  log: (line: string) => void;
  now?: () => number;
  newId?: () => string;
};

/**
 * The creator's projects. What is asked of one project runs in that project's queue, so a job must
 * never await a public operation on its own project.
 */
export class ProjectFolders {
  #root: string;
  #dataRoot: string;
  #trash: Options["trash"];
  #log: Options["log"];
  #now: () => number;
  #newId: () => string;

  #serial = queueByKey();
  /** The folder of every project, also of those that were deleted or are on a volume that is away. */
  #index = new Map<string, string>();
  #scanning: Promise<string[]> | null = null;

  constructor({ root, dataRoot, trash, log, now = Date.now, newId }: Options) {
    this.#root = root;
    this.#dataRoot = dataRoot;
    this.#trash = trash;
    this.#log = log;
    this.#now = now;
    this.#newId = newId ?? (() => `p${now().toString(36)}${randomBytes(3).toString("hex")}`);
  }

  /** Every project with the text that a project list shows of it. */
  async list(): Promise<{ id: string; meta: string }[]> {
    await this.#scan();
    const listed = [];
    for (const id of [...this.#index.keys()]) {
      const meta = await this.read(id, "meta").catch((error: Error) => {
        this.#log(`project ${id} is not listed: ${error.message}`);
        return null;
      });
      if (meta !== null) listed.push({ id, meta });
    }
    return listed;
  }

  /** One part of a project as JSON text, or null. */
  async read(id: string, part: string): Promise<string | null> {
    checkId(id);
    checkPart(part);
    return this.#serial(id, async () => {
      const project = await this.#locate(id);
      if (!project) return null;
      if (part === "project") return this.#readTimeline(project);
      return part === "meta" ? metaOf(project) : null;
    });
  }

  /** Stores one part of a project. The first write of the part "project" makes the project. */
  async write(id: string, part: string, text: string): Promise<void> {
    checkId(id);
    checkPart(part);
    if (Buffer.byteLength(text) > MAX_PART_BYTES) throw new Error("project too large");
    const value: unknown = JSON.parse(text);
    if (part === "captions") {
      if (!Array.isArray(value)) throw new Error("captions are a list");
      return;
    }
    if (!isRecord(value)) {
      const what = { project: "a project is", transcripts: "transcripts are", meta: "meta is" };
      throw new Error(`${what[part]} an object`);
    }
    await this.#serial(id, async () => {
      const project = await this.#locate(id);
      if (part === "project") {
        await this.#writeTimeline(project ?? (await this.#create(id, value.title)), value, text);
      } else if (project && part === "transcripts") {
        await writeTranscripts(project, value);
      } else if (project) {
        await writeFileWhole(join(project.stateFolder, LISTING_FILE), text);
      }
    }).catch(explainFullDisk);
  }

  /** Moves a project's folder to the trash and forgets what the system kept about it. */
  async remove(id: string): Promise<void> {
    checkId(id);
    await this.#serial(id, async () => {
      const project = await this.#locate(id);
      if (!project) return;
      if (await isThere(project.folder)) await this.#trash(project.folder);
      await rm(project.stateFolder, { recursive: true, force: true });
      await this.#record(id, null);
    });
  }

  /** The folder that the creator sees. It may have been deleted. */
  async folderOf(id: string): Promise<string | null> {
    return (await this.#find(id))?.folder ?? null;
  }

  /** The folder of what the system keeps about a project. */
  async dataDirOf(id: string): Promise<string | null> {
    return (await this.#find(id))?.stateFolder ?? null;
  }

  /** The ids of all projects. Null when that can't be told, so that nobody clears up after them. */
  async known(): Promise<string[] | null> {
    try {
      const unreadable = await this.#scan();
      return (await isThere(this.#dataRoot)) ? [...this.#index.keys(), ...unreadable] : null;
    } catch {
      return null;
    }
  }

  /** Keeps the timeline as it is before an agent's turn changes it. */
  async checkpoint(id: string, turnAt: number): Promise<Checkpoint | null> {
    checkId(id);
    return this.#serial(id, async () => {
      const project = await this.#locate(id);
      const timeline = project && (await fullAt(project, this.#log));
      if (!timeline) return null;
      const history = join(project.stateFolder, HISTORY_DIR);
      const kept = await keepCheckpoint(history, timeline, { at: this.#now(), turnAt });
      await pruneCheckpoints(history).catch((error: Error) =>
        this.#log(`the older history of ${id} stays: ${error.message}`),
      );
      return kept;
    });
  }

  /** The compositions of the kept timelines, oldest first. */
  async checkpoints(id: string): Promise<unknown[]> {
    const stateFolder = await this.dataDirOf(id);
    if (!stateFolder) return [];
    const history = join(stateFolder, HISTORY_DIR);
    const compositions = [];
    for (const kept of (await listCheckpoints(history)).slice(-MAX_CHECKPOINTS)) {
      const timeline = await readCheckpoint(history, kept.id);
      if (timeline) compositions.push(timeline.comp);
    }
    return compositions;
  }

  // Projects have no media book yet. Until they do, none has media of its own to offer, none waits
  // for any, and which media are in use can't be told.

  /** The paths of the files with a content signature that projects link to or hold. */
  async originalsFor(_sig: string): Promise<string[]> {
    return [];
  }

  /** The copies with a content signature that lie in project folders. */
  async copiesFor(_sig: string): Promise<{ path: string; name: string }[]> {
    return [];
  }

  /** Tells that the media keep now has a file of this signature. */
  stored(_sig: string) {}

  /** The signatures that projects use, or null when that can't be told. */
  async mediaInUse(): Promise<Set<string> | null> {
    return null;
  }

  /** Brings a project's folder, its media book and its timeline into agreement. */
  async #tidy(
    _project: Project,
    timeline: Timeline,
    _when: { opening: boolean },
  ): Promise<{ timeline: Timeline; patched: boolean }> {
    return { timeline, patched: false };
  }

  async #writeTimeline(project: Project, timeline: Timeline, text: string) {
    const { title } = timeline;
    const isRetitled = await hasNewTitle(project, title);
    const split = splitTimeline(timeline);
    try {
      const titled = isRetitled ? await this.#retitle(project, String(title)) : project;
      await this.#tidy(titled, split.lean, { opening: false });
    } finally {
      // The folder may be in use, or its volume full or away: the work is stored all the same.
      await store(project, split, this.#log, text);
    }
  }

  async #readTimeline(project: Project, isRecovery = false): Promise<string | null> {
    const text = await readText(join(project.stateFolder, TIMELINE_FILE));
    if (text === null) return null;
    const stored = parse(text);
    if (!isRecord(stored)) return isRecovery ? text : this.#recoverTimeline(project, text);

    const full = await mergeTimeline(project, stored, this.#log);
    const { timeline, patched } = await this.#tidy(project, full, { opening: true });
    const split = splitTimeline(patched ? { ...stored, context: timeline.context } : stored);
    const title = basename(project.folder);
    if (patched || split.inline) {
      await store(project, split, this.#log).catch((error: Error) => {
        if (patched) throw error;
        const what = `${TIMELINE_FILE} of ${title}`;
        this.#log(`${what} keeps its transcripts and captions inside: ${error.message}`);
      });
    }
    return JSON.stringify({ ...withoutRetired(timeline), id: project.id, title });
  }

  /** Some other program may be writing it. If not, the newest checkpoint takes its place. */
  async #recoverTimeline(project: Project, unreadable: string): Promise<string | null> {
    await sleep(UNREADABLE_SETTLE_MS);
    const file = join(project.stateFolder, TIMELINE_FILE);
    const bytes = await readFile(file).catch(nullIfGone);
    if (!bytes || isRecord(parse(bytes.toString()))) return this.#readTimeline(project, true);

    const keptAs = `timeline.unreadable-${this.#now()}.json`;
    await writeFileWhole(join(project.stateFolder, keptAs), bytes);
    const history = join(project.stateFolder, HISTORY_DIR);
    const newest = (await listCheckpoints(history)).at(-1);
    const timeline = newest && (await readCheckpoint(history, newest.id));
    const what = `${TIMELINE_FILE} of ${basename(project.folder)}`;
    if (!timeline) {
      this.#log(`${what} cannot be read and has no earlier version; it is kept as ${keptAs}`);
      return unreadable;
    }
    await store(project, splitTimeline(timeline), this.#log);
    const outcome = "and the project opens at its last kept version";
    this.#log(`${what} could not be read; it is kept as ${keptAs} ${outcome}`);
    return this.#readTimeline(project, true);
  }

  async #create(id: string, title: unknown): Promise<Project> {
    return this.#serial(NAMING, async () => {
      const folder = await this.#freeFolder(id, title);
      const stateFolder = join(this.#dataRoot, id);
      const manifest: ProjectManifest = {
        format: "tavren-project",
        version: 1,
        id,
        kind: "studio",
        createdAt: this.#now(),
        folder: basename(folder),
        media: [],
        removed: [],
      };
      await keepOldManifest(stateFolder, this.#now());
      await writeManifest(stateFolder, manifest);
      await this.#record(id, folder);
      await mkdir(join(folder, MEDIA_DIR), { recursive: true });
      return { id, folder, stateFolder, manifest };
    });
  }

  async #retitle(project: Project, title: string): Promise<Project> {
    return this.#serial(NAMING, async () => {
      const folder = await this.#freeFolder(project.id, title, project.folder);
      const { folder: name, movedFrom = name } = project.manifest;
      if (basename(folder) === name) return project;
      const manifest = { ...project.manifest, folder: basename(folder), movedFrom };
      await writeManifest(project.stateFolder, manifest);
      await this.#record(project.id, folder);
      if (await isThere(project.folder)) await rename(project.folder, folder);
      else if (await isThere(this.#root)) await mkdir(join(folder, MEDIA_DIR), { recursive: true });
      return this.#finishMove({ ...project, folder, manifest });
    });
  }

  /** A killed process, a folder in use or a volume that is away may have cut a move short. */
  async #finishMove(project: Project): Promise<Project> {
    const { movedFrom, ...manifest } = project.manifest;
    if (movedFrom === undefined || !(await isThere(this.#root))) return project;
    const former = join(this.#root, movedFrom);
    if (!(await isThere(project.folder)) && (await isThere(former))) {
      try {
        await rename(former, project.folder);
      } catch {
        return { ...project, folder: former };
      }
    }
    await writeManifest(project.stateFolder, manifest);
    return { ...project, manifest };
  }

  #freeFolder(id: string, title: unknown, own?: string): Promise<string> {
    const name = folderSegment(typeof title === "string" ? title : "", "project");
    const isTaken = (folder: string) =>
      this.#index.entries().some(([other, taken]) => other !== id && taken === folder);
    return freeFolder(this.#root, name, { own, isTaken });
  }

  async #find(id: string): Promise<Project | null> {
    return isId(id) ? this.#serial(id, () => this.#locate(id)) : null;
  }

  /** Finds a project by its manifest, for a job in the project's queue. */
  async #locate(id: string): Promise<Project | null> {
    const known = this.#index.has(id) ? await this.#open(id) : null;
    if (known) return known;
    await this.#scan();
    return this.#open(id);
  }

  async #open(id: string): Promise<Project | null> {
    const stateFolder = join(this.#dataRoot, id);
    const manifest = await manifestAt(stateFolder);
    if (manifest?.id !== id || manifest.folder === undefined) return null;
    const folder = join(this.#root, manifest.folder);
    return this.#finishMove({ id, folder, stateFolder, manifest });
  }

  /** Notes a project's folder, or that it has gone. A scan under way would bring back the old state. */
  async #record(id: string, folder: string | null) {
    await this.#scanning?.catch(() => {});
    if (folder === null) this.#index.delete(id);
    else this.#index.set(id, folder);
  }

  /** Makes the index anew and answers the ids of the projects whose manifest can't be read. */
  #scan(): Promise<string[]> {
    this.#scanning ??= this.#rescan().finally(() => {
      this.#scanning = null;
    });
    return this.#scanning;
  }

  async #rescan(): Promise<string[]> {
    await migrateLegacy({
      root: this.#root,
      dataRoot: this.#dataRoot,
      log: this.#log,
      now: this.#now,
      newId: this.#newId,
    }).catch((error: Error) =>
      this.#log(`legacy projects were not moved into app data: ${error.message}`),
    );
    const index = new Map<string, string>();
    const unreadable: string[] = [];
    for (const id of await namesIn(this.#dataRoot)) {
      if (!isId(id)) continue;
      try {
        const manifest = await manifestAt(join(this.#dataRoot, id));
        if (manifest?.id === id && manifest.folder !== undefined) {
          index.set(id, join(this.#root, manifest.folder));
        }
      } catch (error) {
        this.#log(`project ${id} cannot be read: ${(error as Error).message}`);
        unreadable.push(id);
      }
    }
    this.#index = index;
    return unreadable;
  }
}

type ProjectPart = (typeof PROJECT_PARTS)[number];

function isId(id: string): boolean {
  return projectId.safeParse(id).success;
}

function checkId(id: string) {
  if (!isId(id)) throw new Error("invalid project id");
}

function checkPart(part: string): asserts part is ProjectPart {
  if (!(PROJECT_PARTS as string[]).includes(part)) throw new Error("invalid project part");
}

async function isThere(path: string): Promise<boolean> {
  return (await lstat(path).catch(nullIfGone)) !== null;
}

/** A project whose name was taken got a number, so its folder says less than its stored title. */
async function hasNewTitle(project: Project, title: unknown): Promise<boolean> {
  if (typeof title !== "string" || !title.trim()) return false;
  if (folderSegment(title, "project") === project.manifest.folder) return false;
  return (await storedTimeline(project))?.title !== title;
}

function explainFullDisk(error: NodeJS.ErrnoException): never {
  if (error.code !== "ENOSPC" && error.code !== "EDQUOT") throw error;
  throw new Error("the disk is full: free some space, then save the project again", {
    cause: error,
  });
}
