import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import type { BeatAnalysis } from "../core/answers/analysis.ts";
import type { GroupsView, ListedAsset } from "../core/answers/panel.ts";
import { isRecord } from "../core/payloads/fields.ts";
import { ProjectPartRef } from "../core/payloads/projects.ts";
import { folderSegment } from "../platform/files/file-names.ts";
import { cloneInto } from "../platform/files/new-files.ts";
import { namesIn, nullIfGone } from "../platform/files/read-files.ts";
import { writeAtomic } from "../platform/files/write-file.ts";
import { queueByKey } from "../platform/queue.ts";
import type { SoundScan } from "./media/sound-note.ts";
import {
  type Checkpoint,
  HISTORY_DIR,
  keepCheckpoint,
  listCheckpoints,
  MAX_CHECKPOINTS,
  pruneCheckpoints,
  readCheckpoint,
} from "./project/checkpoints.ts";
import { isId, isThere, MOVING_MS, ProjectIndex } from "./project/project-index.ts";
import {
  diskIsAway,
  isWithin,
  MEDIA_DIR,
  normalizeGroup,
  pathInside,
} from "./project/project-layout.ts";
import type { Project } from "./project/project-manifest.ts";
import {
  fullAt,
  LISTING_FILE,
  metaOf,
  splitTimeline,
  store,
  storedTimeline,
  type Timeline,
  writeTranscripts,
} from "./project/project-parts.ts";
import { readTimeline } from "./project/project-timeline.ts";
import {
  type NotePatch,
  type NoteSources,
  type RecordedFilm,
  withBeats,
  withPointer,
  withShots,
  withSound,
  withTranscript,
} from "./project-media/asset-notes.ts";
import { LargeCopies } from "./project-media/large-copies.ts";
import { takeLinked, usesMediaOf } from "./project-media/leaving-media.ts";
import type { MediaDeps, MediaSources } from "./project-media/media-deps.ts";
import { findDrops } from "./project-media/media-drops.ts";
import { follow } from "./project-media/media-follow.ts";
import {
  createGroup,
  type Placement,
  place,
  removeGroup,
  renameGroup,
  view,
} from "./project-media/media-groups.ts";
import { removeMade } from "./project-media/media-links.ts";
import { MediaLooks, PutOff } from "./project-media/media-looks.ts";
import { copiesIn, mediaUsedBy, originalsIn } from "./project-media/media-lookups.ts";
import { NoteKeeper } from "./project-media/note-keeper.ts";
import { leaveUnlisted, takeUp, tidy, withoutFile } from "./project-media/tidy-project.ts";
import { panelEntries, wantedOf } from "./project-media/wanted-media.ts";

export const PROJECT_PARTS = ProjectPartRef.shape.part.options;
const MAX_PART_BYTES = 16 * 1024 * 1024;
/** By then agents' editors have let go of a project that was removed. */
const LATE_SAVES_MS = 60_000;

type Options = Partial<Omit<MediaSources, "probe" | "trash">> & {
  /** Where the creator sees a folder for each project. */
  root: string;
  /** Where the system keeps a state folder for each project, named by its id. */
  dataRoot: string;
  /** Folders of the system: no project links to a file in them. */
  appDirs?: string[];
  /** Where asset notes get their facts from. Without it there are none. */
  sidecars?: NoteSources;
  trash: MediaSources["trash"];
  log: (line: string) => void;
  newId?: () => string;
  /** Hears of a project's folder that has another name now. */
  moved?: (from: string, to: string) => Promise<void>;
};

type Events = {
  /** More is known of the files in a project's folder: its media panel has them. */
  known: [id: string];
  /** A file outside holds something else now, and projects may link to it. */
  replaced: [];
  /** A project's folder has another name now. */
  moved: [id: string, folder: string];
  /** Somebody begins or ends to work by the paths of a project. */
  entered: [id: string];
  left: [id: string];
};

type Work = {
  mayPutOff?: boolean;
  /** Waits for copies however large they are: their sources are about to go. */
  atOnce?: boolean;
  /** Hears what went wrong with single media. */
  failed?: (error: Error) => void;
};

/**
 * The creator's projects. What is asked of one project runs in that project's queue, so a job must
 * never await a public operation on its own project.
 */
export class ProjectFolders extends EventEmitter<Events> {
  #dataRoot: string;
  /** No project links to a file in these folders. */
  #closed: string[];
  #sources: MediaSources;
  #log: Options["log"];
  #index: ProjectIndex;
  #notes: NoteKeeper;
  #serial = queueByKey();
  #copies = new LargeCopies();
  #looks = new Map<string, MediaLooks>();
  /** The signatures of the media that each project wants and that aren't on this computer yet. */
  #awaited = new Map<string, Set<string>>();
  /** Projects in which media that have come are about to land. */
  #landing = new Set<string>();
  /** Projects and when they were removed: an agent's editor may still save one, which must not bring it back. */
  #removed = new Map<string, number>();
  /** The assets that each project's editor still lists although their files have gone. */
  #unheard = new Map<string, string[]>();

  constructor(options: Options) {
    super();
    const { root, dataRoot, trash, log, sidecars, now = Date.now } = options;
    const none = async () => null;
    const { original = none, kept = none, register = none } = options;
    const random = (bytes: number) => randomBytes(bytes).toString("hex");
    const { newId = () => `p${now().toString(36)}${random(3)}` } = options;
    const { newAssetId = () => `local_${random(5)}` } = options;
    const moved = async (id: string, from: string, to: string) => {
      this.emit("moved", id, to);
      await options.moved?.(from, to);
    };
    const probe = sidecars?.probe ?? none;
    this.#sources = { original, kept, register, probe, trash, newAssetId, now };
    this.#closed = [dataRoot, ...(options.appDirs ?? [])];
    this.#dataRoot = dataRoot;
    this.#log = log;
    this.#index = new ProjectIndex({ root, dataRoot, trash, log, now, newId, moved });
    this.#notes = new NoteKeeper({
      sources: sidecars,
      find: (id) => this.#find(id),
      foundBroken: (id) => this.emit("known", id),
      log,
      now,
    });
  }

  /** Every project with the text that a project list shows of it. */
  async list(): Promise<{ id: string; meta: string }[]> {
    await this.#index.scan();
    const listed = [];
    for (const id of this.#index.ids) {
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
    return this.#inTurns(id, async (mayPutOff) => {
      const project = await this.#index.locate(id);
      if (!project) return null;
      if (part === "project") return this.#readTimeline(project, mayPutOff);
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
      const project = await this.#index.locate(id);
      if (part === "project") {
        const removedAt = this.#removed.get(id) ?? -Infinity;
        if (!project && Math.abs(this.#sources.now() - removedAt) < LATE_SAVES_MS) {
          throw new Error("this project was removed");
        }
        const written = project ?? (await this.#index.create(id, value.title));
        await this.#writeTimeline(written, value, text);
      } else if (project && part === "transcripts") {
        await writeTranscripts(project, value);
      } else if (project) {
        await writeAtomic(join(project.stateFolder, LISTING_FILE), text);
      }
    });
  }

  /**
   * Moves a project's folder to the trash and forgets what the system kept about it. Projects that link
   * to media in there get the files themselves.
   */
  async remove(id: string): Promise<void> {
    checkId(id);
    await this.#leaveMedia(id);
    const job = async () => {
      const project = await this.#index.locate(id);
      if (project) {
        await this.#looks.get(id)?.stop();
        this.#looks.delete(id);
        await this.#index.remove(project);
      }
      this.#removed.set(id, this.#sources.now());
      this.#awaited.delete(id);
      this.#unheard.delete(id);
    };
    await this.#notes.hold(id, () => this.#serial(id, job));
  }

  /** The folder that the creator sees. It may have been deleted. */
  async folderOf(id: string): Promise<string | null> {
    return (await this.#find(id))?.folder ?? null;
  }

  /** The folder of what the system keeps about a project. */
  async dataDirOf(id: string): Promise<string | null> {
    return (await this.#find(id))?.stateFolder ?? null;
  }

  /**
   * Somebody works by the paths of a project until this is disposed of. Its folder may get another name:
   * then the old one leads there.
   */
  usePaths(id: string): Disposable {
    const use = this.#index.formerNames.use(id);
    this.emit("entered", id);
    return {
      [Symbol.dispose]: () => {
        use[Symbol.dispose]();
        this.emit("left", id);
      },
    };
  }

  /** Runs a job with both folders of a project, which stay where they are meanwhile. */
  async inPlace<T>(
    id: string,
    job: (folder: string, stateFolder: string) => Promise<T>,
  ): Promise<T | null> {
    if (!isId(id)) return null;
    return this.#serial(id, async () => {
      const project = await this.#index.locate(id);
      if (!project) return null;
      await this.#index.reachDisk(project);
      return job(project.folder, project.stateFolder);
    });
  }

  /**
   * The ids of all projects, damaged ones too. Null when that can't be told, so that nobody clears up
   * after them.
   */
  async known(): Promise<string[] | null> {
    try {
      await this.#index.scan();
      const isListed = await isThere(this.#dataRoot);
      return isListed ? (await namesIn(this.#dataRoot)).filter(isId) : null;
    } catch {
      return null;
    }
  }

  /** Keeps the timeline as it is before an agent's turn changes it. */
  async checkpoint(id: string, turnAt: number): Promise<Checkpoint | null> {
    checkId(id);
    return this.#serial(id, async () => {
      const project = await this.#index.locate(id);
      const timeline = project && (await fullAt(project, this.#log));
      if (!timeline) return null;
      const history = join(project.stateFolder, HISTORY_DIR);
      const former = (await listCheckpoints(history)).at(-1)?.at ?? 0;
      const now = this.#sources.now();
      // After the clock was set back, the newest is the newest all the same.
      const at = now < former ? former + 1 : now;
      const kept = await keepCheckpoint(history, timeline, { at, turnAt });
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

  /** The paths of the files with a content signature that projects link to or hold. */
  async originalsFor(sig: string): Promise<string[]> {
    return originalsIn(await this.#index.recent(), sig);
  }

  /** The copies with a content signature that lie in project folders. */
  async copiesFor(sig: string): Promise<{ path: string; name: string }[]> {
    return copiesIn(await this.#index.recent(), sig);
  }

  /** The signatures that projects use, or null when that can't be told. */
  async mediaInUse(): Promise<Set<string> | null> {
    try {
      const unreadable = await this.#index.scan();
      return unreadable.length ? null : await mediaUsedBy(await this.#index.recent());
    } catch {
      return null;
    }
  }

  /** Tells that the media keep now has a file of this signature. */
  stored(sig: string) {
    for (const [id, sigs] of this.#awaited) {
      if (!sigs.delete(sig) || this.#landing.has(id)) continue;
      this.#landing.add(id);
      const land = async () => {
        this.#landing.delete(id); // what comes from now on may be too late for this time
        const project = await this.#index.locate(id);
        const timeline = project && (await fullAt(project, this.#log));
        if (timeline) await this.#tidy(project, timeline, { opening: false });
      };
      this.#serial(id, land).catch((error: Error) =>
        this.#log(`${sig} did not land in ${id}: ${error.message}`),
      );
    }
  }

  // What was found out about a medium goes into its notes in every project.

  noteTranscript(sig: string, segments: unknown[]): Promise<void> {
    return this.#withSig(sig, withTranscript(segments));
  }

  noteShots(sig: string, cutsSec: number[]): Promise<void> {
    return this.#withSig(sig, withShots(cutsSec));
  }

  noteSound(sig: string, scan: SoundScan): Promise<void> {
    return this.#withSig(sig, withSound(scan));
  }

  noteBeats(sig: string, analysis: BeatAnalysis): Promise<void> {
    return this.#withSig(sig, withBeats(analysis));
  }

  /** Notes what the pointer did in a film that was recorded into a project. Its book may not have it yet. */
  async notePointer(id: string, film: RecordedFilm, pointer: object): Promise<void> {
    const project = await this.#find(id);
    if (!project) return;
    const { facts, ...known } = film;
    const name = basename(film.path);
    const now = this.#sources.now();
    const coming = {
      ...known,
      kind: "generated",
      name,
      label: name,
      size: 0,
      mtimeMs: now,
      entryIno: null,
      inIndex: true,
      addedAt: now,
    };
    await this.#notes.patch(project, film.sig, withPointer(pointer, facts), coming);
  }

  /** The media groups, with the assets made of files that came into the folder meanwhile. */
  async groups(id: string): Promise<(GroupsView & { added?: ListedAsset[] }) | null> {
    return this.#inTurns(id, async (mayPutOff) => {
      const project = await this.#index.locate(id);
      if (!project) return null;
      const job = async (deps: MediaDeps) => {
        const { seen } = await follow(deps); // a renamed file is no new one
        const waiting = async () => withoutFile(deps.book, (await storedTimeline(project)) ?? {});
        return findDrops(seen, deps, { waiting });
      };
      const added = await this.#work(project, job, { mayPutOff });
      await this.#index.reachDisk(project);
      const groups = await view({ folder: project.folder, book: project.manifest });
      return added?.length ? { ...groups, added } : groups;
    });
  }

  async createGroup(id: string, group: string): Promise<GroupsView> {
    return (await this.#changeMedia(id, (deps) => createGroup(group, deps))).view;
  }

  async renameGroup(id: string, from: string, to: string): Promise<GroupsView> {
    return (await this.#changeMedia(id, (deps) => renameGroup(from, to, deps))).view;
  }

  /** Moves the group's folder to the trash. Answers also the assets that went with it. */
  async removeGroup(id: string, group: string): Promise<{ view: GroupsView; removed: string[] }> {
    await this.leaveToLinks(id, [`${MEDIA_DIR}/${normalizeGroup(group)}`]);
    const { view, result } = await this.#changeMedia(id, (deps) => removeGroup(group, deps));
    return { view, removed: result };
  }

  /** Puts assets of the editor into media groups. */
  async placeMedia(id: string, items: Placement[]): Promise<GroupsView> {
    return (await this.#changeMedia(id, (deps) => place(items, deps))).view;
  }

  async #changeMedia<T>(
    id: string,
    change: (deps: MediaDeps) => Promise<T>,
  ): Promise<{ view: GroupsView; result: T }> {
    const done = await this.workOnMedia(id, async (deps) => {
      await follow(deps);
      const result = await change(deps);
      return { view: await view(deps), result };
    });
    return done ?? noSuchProject();
  }

  /**
   * Runs a job on a project's media in the project's queue and stores the book that it leaves. Null for
   * no such project.
   */
  workOnMedia<T>(
    id: string,
    job: (deps: MediaDeps, project: Project) => Promise<T>,
  ): Promise<T | null> {
    return this.#inTurns(id, async (mayPutOff) => {
      const project = await this.#index.locate(id);
      if (!project) return null;
      const work = async (deps: MediaDeps) => ({ result: await job(deps, project) });
      const done = await this.#work(project, work, { mayPutOff });
      if (!done) diskIsAway();
      return done.result;
    });
  }

  /**
   * Runs a job in the project's queue. New files that it meets are looked at outside of it: for a moment
   * the job is put off for them, and then does with what is known. For large copies it is put off until
   * all are made.
   */
  async #inTurns<T>(id: string, job: (mayPutOff: boolean) => Promise<T>): Promise<T> {
    for (let isFirst = true; ; isFirst = false) {
      try {
        return await this.#serial(id, () => job(isFirst));
      } catch (error) {
        if (!(error instanceof PutOff)) throw error;
        await error.until.catch(() => {}); // what went wrong keeps nothing else away, and is told then
      }
    }
  }

  /** Puts files of a project in the place of all links to them, also of other projects, before they go. */
  async leaveToLinks(id: string, paths: string[]) {
    const leaving = await this.#find(id);
    const folder = leaving && (await realpath(leaving.folder).catch(nullIfGone));
    if (!folder) return;
    const isLeaving = (file: string) => {
      const inside = pathInside(folder, file);
      return inside !== null && paths.some((path) => `${inside}/`.startsWith(`${path}/`));
    };
    for (const { id, manifest } of await this.#index.recent()) {
      const isLinked = manifest.media.some(({ original = "" }) => isLeaving(original));
      if (isLinked) await this.workOnMedia(id, (deps) => takeLinked(isLeaving, deps));
    }
  }

  /** In the others' queues and in none of its own, or two that are removed together would wait for ever. */
  async #leaveMedia(id: string) {
    const leaving = await this.#find(id);
    const folder = leaving && (await realpath(leaving.folder).catch(nullIfGone));
    if (!folder) return;
    const { register } = this.#sources;
    const failed = ({ message }: Error) => this.#log(`a medium stays away: ${message}`);
    for (const other of (await this.#index.recent()).filter((one) => one.id !== id)) {
      await this.#serial(other.id, async () => {
        const project = await this.#index.locate(other.id);
        const timeline = project && (await storedTimeline(project).catch(() => null));
        if (!timeline) return;
        const uses = { book: project.manifest, wanted: wantedOf(timeline) };
        if (!(await usesMediaOf({ folder, book: leaving.manifest }, uses, register))) return;
        await this.#tidy(project, timeline, { opening: false, atOnce: true, failed });
        await this.#work(project, (deps) => takeLinked((file) => isWithin(folder, file), deps));
      });
    }
  }

  async #withSig(sig: string, patch: NotePatch) {
    for (const project of await this.#index.recent()) {
      const hasIt = project.manifest.media.some((entry) => entry.sig === sig);
      if (hasIt) await this.#notes.patch(project, sig, patch);
    }
  }

  async #writeTimeline(project: Project, timeline: Timeline, text: string) {
    const { title } = timeline;
    const isRetitled = await hasNewTitle(project, title);
    const split = splitTimeline(timeline);
    const former = replacedIn(project);
    let titled = project;
    try {
      if (isRetitled) titled = await this.#index.retitle(project, String(title));
      await this.#tidy(titled, split.lean, { opening: false });
    } finally {
      // The folder may be in use, or its volume full or away: the work is stored all the same.
      await store(project, split, this.#log, text);
    }
    const removed = new Set(titled.manifest.removed);
    const listed = panelEntries(timeline).map(({ assetId }) => assetId);
    this.#unheard.set(
      project.id,
      listed.filter((assetId) => removed.has(assetId)),
    );
    await this.#takeUp(titled, timeline, former);
  }

  /** `former` are the assets that pages have been told to replace already. */
  async #takeUp(project: Project, timeline: Timeline, former: ReadonlySet<string>) {
    const { manifest, id } = project;
    if (takeUp(manifest, timeline)) await this.#index.save(project);
    // An undo brought old assets back, there were too many to hear of at once, or new versions have just come.
    if (manifest.replaced?.some(({ from }) => !former.has(from))) this.emit("known", id);
  }

  #readTimeline(project: Project, mayPutOff: boolean): Promise<string | null> {
    const failed = ({ message }: Error) =>
      this.#log(`not all media of ${basename(project.folder)} are in order: ${message}`);
    const open = (timeline: Timeline) =>
      this.#tidy(project, timeline, { opening: true, mayPutOff, failed }).catch((error) => {
        if (error instanceof PutOff) throw error;
        failed(error);
        return timeline;
      });
    const former = replacedIn(project);
    const stored = (timeline: Timeline) => this.#takeUp(project, timeline, former);
    const goBack = async (earlier: Timeline) => {
      leaveUnlisted(project.manifest, earlier);
      await this.#index.save(project);
    };
    const { now } = this.#sources;
    this.#unheard.delete(project.id);
    return readTimeline(project, { tidy: open, goBack, stored, log: this.#log, now });
  }

  /** Brings a project's folder, its media book and its timeline into agreement. */
  async #tidy(
    project: Project,
    timeline: Timeline,
    { opening, ...work }: Work & { opening: boolean },
  ): Promise<Timeline> {
    const job = (deps: MediaDeps) => {
      this.#awaited.set(project.id, deps.awaited);
      return tidy(timeline, opening, deps);
    };
    return (await this.#work(project, job, work)) ?? timeline;
  }

  /**
   * Runs a job on a project's media and stores the book that it leaves. Null while the project's disk is
   * away: then nothing is touched.
   */
  async #work<T>(
    project: Project,
    job: (deps: MediaDeps) => Promise<T>,
    { mayPutOff = false, atOnce = false, failed }: Work = {},
  ): Promise<T | null> {
    const folder = await this.#index.visit(project);
    if (folder === null) return null;
    const closed = await Promise.all(this.#closed.map((path) => realpath(path).catch(() => path)));
    const place = { id: project.id, folder: join(folder, MEDIA_DIR) };
    const linkable = (path: string) => ![folder, ...closed].some((one) => isWithin(one, path));
    let stored = JSON.stringify(project.manifest);
    const save = async () => {
      const book = JSON.stringify(project.manifest);
      if (book === stored) return;
      await this.#index.save(project);
      stored = book;
      deps.made = [];
      this.#notes.refreshSoon(project.id);
    };
    const deps: MediaDeps = {
      ...this.#sources,
      folder,
      book: project.manifest,
      looks: this.#looksAt(project.id),
      mayPutOff,
      isBroken: (sig) => this.#notes.isBroken(project.id, sig),
      linkable,
      copy: atOnce ? cloneInto : (...files) => this.#copies.put(...files, place),
      landed: (sig) => this.stored(sig),
      isMoving: async (gone) => {
        const isMoving = await this.#index.isMoving(project, gone);
        if (isMoving) setTimeout(() => this.emit("known", project.id), MOVING_MS).unref();
        return isMoving;
      },
      save,
      made: [],
      awaited: new Set(),
      unheard: this.#unheard.get(project.id) ?? [],
      failures: [],
    };
    let result: T;
    try {
      result = await job(deps);
      await save();
    } catch (error) {
      await removeMade(deps);
      throw error;
    }
    for (const error of deps.failures) {
      if (!failed) throw error;
      failed(error as Error);
    }
    return result;
  }

  #looksAt(id: string): MediaLooks {
    const known = () => this.emit("known", id);
    const looks = this.#looks.get(id) ?? new MediaLooks({ ...this.#sources, known });
    this.#looks.set(id, looks);
    return looks;
  }

  async #find(id: string): Promise<Project | null> {
    return isId(id) ? this.#serial(id, () => this.#index.locate(id)) : null;
  }
}

const replacedIn = ({ manifest }: Project) => new Set(manifest.replaced?.map(({ from }) => from));

export function noSuchProject(): never {
  throw new Error("no such project on this computer");
}

type ProjectPart = (typeof PROJECT_PARTS)[number];

function checkId(id: string) {
  if (!isId(id)) throw new Error("invalid project id");
}

function checkPart(part: string): asserts part is ProjectPart {
  if (!(PROJECT_PARTS as string[]).includes(part)) throw new Error("invalid project part");
}

/** A project whose name was taken got a number, so its folder says less than its stored title. */
async function hasNewTitle(project: Project, title: unknown): Promise<boolean> {
  if (typeof title !== "string" || !title.trim()) return false;
  if (folderSegment(title, "project") === project.manifest.folder) return false;
  return (await storedTimeline(project))?.title !== title;
}
