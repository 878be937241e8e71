import { lstat, realpath, rm, rmdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { projectId } from "../../core/payloads/fields.ts";
import { isWrittenInto } from "../../platform/files/being-written.ts";
import { isInUse } from "../../platform/files/disk-faults.ts";
import { folderSegment, freeFolder } from "../../platform/files/file-names.ts";
import { move } from "../../platform/files/move.ts";
import { makeFolders } from "../../platform/files/new-files.ts";
import { namesIn, nullIfGone } from "../../platform/files/read-files.ts";
import { queueByKey } from "../../platform/queue.ts";
import { reach } from "../media/reach-file.ts";
import { FormerNames } from "./former-names.ts";
import { migrateLegacy } from "./legacy-projects.ts";
import { diskIsAway, MEDIA_DIR, placeOf } from "./project-layout.ts";
import {
  keepOldManifest,
  MANIFEST_FILE,
  type MediaEntry,
  manifestAt,
  type Project,
  type ProjectManifest,
  writeManifest,
} from "./project-manifest.ts";
import {
  hasFiles,
  isBeside,
  isCopy,
  isInPlace,
  markOf,
  renamedFolder,
  takeRest,
  withLinks,
} from "./renamed-folder.ts";

/** The queue of folder names. */
const NAMING = "folder names";
/** How old the index may be for a look across all projects: one pass asks for thousands of media. */
const RECENT_MS = 1000;
/** For so long a folder that is moved file by file may lose no more of them. */
export const MOVING_MS = 10_000;
/** What a state folder is called while its project is removed. No project has such an id. */
const LEAVING = ".removed";

type Needs = {
  /** Where the creator sees a folder for each project. */
  root: string;
  /** Where the system keeps a state folder for each project, named by its id. */
  dataRoot: string;
  trash: (path: string) => Promise<void>;
  log: (line: string) => void;
  now: () => number;
  newId: () => string;
  /** Hears of a project's folder that has another name now. */
  moved: (id: string, from: string, to: string) => Promise<void>;
};

/** Which projects there are, each with its folder and its manifest. */
export class ProjectIndex {
  readonly formerNames: FormerNames;
  #needs: Needs;
  #inTurn = queueByKey();
  /** Also the projects whose folder was deleted or is on a volume that is away. */
  #projects = new Map<string, Project>();
  #scanning: Promise<string[]> | null = null;
  #scannedAt = Number.NEGATIVE_INFINITY;
  #isCleared = false;
  /** How many files each project's folder lacked when that was last another number. */
  #leaving = new Map<string, { count: number; since: number }>();
  /** The projects whose folder another computer has renamed, and that still have something in the former one. */
  #left = new Set<string>();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.formerNames = new FormerNames(needs.root);
  }

  get ids(): string[] {
    return [...this.#projects.keys()];
  }

  /** Makes the index anew and answers the ids of the projects whose manifest can't be read. */
  scan(): Promise<string[]> {
    this.#scanning ??= this.#rescan().finally(() => {
      this.#scanning = null;
    });
    return this.#scanning;
  }

  /** All projects, as they were a moment ago at the earliest. */
  async recent(): Promise<Project[]> {
    if (performance.now() - this.#scannedAt > RECENT_MS) await this.scan();
    return [...this.#projects.values()];
  }

  /** Finds a project by its manifest, for a job in the project's queue. */
  async locate(id: string): Promise<Project | null> {
    const known = this.#projects.has(id) ? await this.#open(id) : null;
    if (known) return known;
    await this.scan();
    return this.#open(id);
  }

  async create(id: string, title: unknown): Promise<Project> {
    return this.#inTurn(NAMING, async () => {
      const folder = await this.#freeFolder(id, title);
      const stateFolder = join(this.#needs.dataRoot, id);
      const manifest: ProjectManifest = {
        format: "tavren-project",
        version: 1,
        id,
        kind: "studio",
        createdAt: this.#needs.now(),
        folder: basename(folder),
        media: [],
        removed: [],
      };
      await this.#makeRoot(); // first: a project without it seems to be on a disk that is away
      await keepOldManifest(stateFolder, this.#needs.now());
      const project = { id, folder, stateFolder, manifest };
      await this.save(project);
      try {
        await makeFolders(join(folder, MEDIA_DIR));
      } catch (error) {
        await this.forget(id); // or a project that nobody can see would keep the name
        await rm(join(stateFolder, MANIFEST_FILE), { force: true });
        for (const made of [stateFolder, folder]) await rmdir(made).catch(() => {});
        throw error;
      }
      return project;
    });
  }

  /** Where a disk would be connected, nothing can be made, or there isn't even a place. */
  async #makeRoot() {
    const { root } = this.#needs;
    await makeFolders(root).catch(async (error) => {
      const isRefused = error.code === "EACCES" && !(await isThere(dirname(root)));
      if (isRefused || error.code === "ENOENT") diskIsAway(error);
      throw error;
    });
  }

  /** Gives a project's folder the name that goes with a title. */
  async retitle(project: Project, title: string): Promise<Project> {
    return this.#inTurn(NAMING, async () => {
      const folder = await this.#freeFolder(project.id, title, project.folder);
      const { folder: name, movedFrom = name } = project.manifest;
      if (basename(folder) === name) return project;
      const manifest = { ...project.manifest, folder: basename(folder), movedFrom };
      await this.save({ ...project, folder, manifest });
      try {
        const isFree =
          !isWrittenInto(project.folder) &&
          !(await this.#isAway()) &&
          (await isThere(project.folder));
        if (isFree) await this.formerNames.move(project.id, project.folder, folder);
      } catch (error) {
        if (!isInUse(error)) {
          await this.save(project); // or it would keep a name that it hasn't got
          throw error;
        }
      }
      return this.#finishMove({ ...project, folder, manifest });
    });
  }

  /**
   * The real path of a project's folder. One that was deleted or emptied, or that a cloud hasn't brought yet,
   * is made anew with nothing but its links. Null while its volume is away: then nothing tells which files
   * there are.
   */
  async visit(project: Project): Promise<string | null> {
    if (await this.#isAway(project)) return null;
    const found = await realpath(project.folder).catch(nullIfGone);
    if (found && (await isThere(join(found, MEDIA_DIR)))) {
      await this.#markFolder(project, found);
      return found;
    }
    const isLink = !found && (await isThere(project.folder));
    if (isLink) return null;
    const links = project.manifest.media.filter(({ kind }) => kind === "link");
    if (project.manifest.media.length) {
      await keepOldManifest(project.stateFolder, this.#needs.now());
      project.manifest.media = [];
      await this.save(project); // first, or the new folder would say that every asset was deleted
    }
    await makeFolders(join(project.folder, MEDIA_DIR));
    if (links.length) {
      project.manifest.media = await withLinks(project.folder, links);
      await this.save(project);
    }
    return realpath(project.folder);
  }

  /**
   * Fails while the disk with the projects' folders, or the one that a project's own leads to, doesn't answer:
   * a job there would hold up all others.
   */
  async reachDisk({ folder = this.#needs.root }: Partial<Project> = {}) {
    await reach(folder).catch(nullIfGone);
  }

  /** Whether that disk is gone or doesn't answer, as when the network fails. */
  async #isAway(project?: Project): Promise<boolean> {
    return Promise.all([reach(this.#needs.root), this.reachDisk(project)]).then(
      () => false,
      () => true,
    );
  }

  /**
   * Whether files that have gone from a project's folder are on their way with it: another computer that has
   * it too gave it another name, and they come there one by one.
   */
  async isMoving(project: Project, gone: MediaEntry[]): Promise<boolean> {
    const { id, manifest } = project;
    const areBeside = await isBeside(this.#needs.root, gone, this.#takenBesides(id));
    const now = this.#needs.now();
    const known = this.#leaving.get(id);
    const since = known?.count === gone.length ? known.since : now;
    if (areBeside && Math.abs(now - since) < MOVING_MS) {
      this.#leaving.set(id, { count: gone.length, since });
      return true;
    }
    this.#leaving.delete(id);
    // A few that were deleted tell little: whatever is synchronised everywhere has to have left.
    const areFew = gone.length <= manifest.media.length / 2;
    const areLinks = gone.every(({ kind }) => kind === "link");
    if (areFew && (areLinks || (await hasFiles(project.folder)))) return false;
    // Nothing takes the rest along: it came here since, or that program doesn't know links.
    const renamed = await this.#renamedFolder(project);
    const rest = manifest.media.filter((entry) => !gone.includes(entry));
    const isLeft = renamed !== null && !(await isCopy(renamed, rest));
    if (isLeft) this.#left.add(id);
    return isLeft;
  }

  #renamedFolder({ id, folder, manifest }: Project): Promise<string | null> {
    const isTaken = this.#takenBesides(id);
    return renamedFolder(this.#needs.root, manifest, (path) => path === folder || isTaken(path));
  }

  /** Tells the folders that other projects have, or wait for. */
  #takenBesides(id: string) {
    const others = [...this.#projects.values()].filter((one) => one.id !== id);
    return (path: string) =>
      others.some((one) => one.folder === path || one.manifest.movedFrom === basename(path));
  }

  async #markFolder(project: Project, folder: string) {
    const folderMark = await markOf(folder);
    const { folderMark: formerMark, media } = project.manifest;
    if (isDeepStrictEqual(folderMark, formerMark)) return;
    project.manifest.folderMark = folderMark;
    if (formerMark) project.manifest.media = await withLinks(folder, media);
    // It was copied as a whole, as to another disk: what the creator removed before is no new file there.
    for (const entry of project.manifest.media.filter(({ hidden }) => hidden)) {
      const place = await placeOf(folder, entry.path).catch(() => "");
      const file = await stat(place).catch(() => null);
      entry.entryIno = file?.ino ?? entry.entryIno;
    }
    await this.save(project).catch(() => {}); // on a full disk it comes later
  }

  /** Stores a project's manifest. */
  async save(project: Project) {
    await writeManifest(project.stateFolder, project.manifest);
    await this.#settled();
    this.#projects.set(project.id, project);
  }

  /** Removes a project with its folder. What a killed process leaves of it goes at the next start. */
  async remove(project: Project) {
    const { id, folder, stateFolder } = project;
    const leaving = `${stateFolder}.${this.#needs.now()}${LEAVING}`;
    await move(stateFolder, leaving);
    try {
      if (await isThere(folder)) await this.#needs.trash(folder);
    } catch (error) {
      await move(leaving, stateFolder);
      throw error;
    }
    await this.formerNames.close(id);
    await this.forget(id);
    await this.#clear(leaving);
  }

  async forget(id: string) {
    await this.#settled();
    this.#projects.delete(id);
  }

  /** A scan under way would bring back what was before. */
  async #settled() {
    await this.#scanning?.catch(() => {});
  }

  /** A killed process, a folder in use or a volume that is away may have cut a move short. */
  async #finishMove(project: Project): Promise<Project> {
    const { movedFrom, ...manifest } = project.manifest;
    if (movedFrom === undefined || (await this.#isAway())) return project;
    const former = join(this.#needs.root, movedFrom);
    // Without "media", what has the new name is not the project's folder.
    const isMoved =
      (await isThere(join(project.folder, MEDIA_DIR))) &&
      !(await this.formerNames.isLink(project.folder));
    if (!isMoved && (await isThere(former))) {
      if (isWrittenInto(former)) return { ...project, folder: former, isHeld: true };
      try {
        await this.formerNames.move(project.id, former, project.folder);
      } catch (error) {
        return { ...project, folder: former, isHeld: isInUse(error) };
      }
    }
    await this.#needs.moved(project.id, former, project.folder);
    await writeManifest(project.stateFolder, manifest);
    return { ...project, manifest };
  }

  /** The manifest goes first: as long as it is there, the project's folder may be, too. */
  async #clear(leaving: string) {
    await rm(join(leaving, MANIFEST_FILE), { force: true });
    await rm(leaving, { recursive: true, force: true });
  }

  async #clearLeaving() {
    const { dataRoot, root, trash, log } = this.#needs;
    for (const name of await namesIn(dataRoot)) {
      if (!name.endsWith(LEAVING)) continue;
      const stateFolder = join(dataRoot, name);
      try {
        const manifest = await manifestAt(stateFolder);
        if (manifest?.folder !== undefined && !(await this.#isReused(manifest))) {
          const { id } = manifest;
          const at = { id, folder: join(root, manifest.folder), stateFolder, manifest };
          const { folder } = await this.#finishMove(at);
          if (await isThere(join(folder, MEDIA_DIR))) await trash(folder);
        }
        await this.#clear(stateFolder);
      } catch (error) {
        log(`a removed project is still in ${stateFolder}: ${(error as Error).message}`);
      }
    }
  }

  /** Whether a project made since has the folder of one that was removed. */
  async #isReused({ folder, movedFrom }: ProjectManifest): Promise<boolean> {
    for (const id of (await namesIn(this.#needs.dataRoot)).filter(isId)) {
      const manifest = await manifestAt(join(this.#needs.dataRoot, id));
      const names = [manifest?.folder, manifest?.movedFrom];
      if (names.some((name) => name !== undefined && [folder, movedFrom].includes(name)))
        return true;
    }
    return false;
  }

  async #freeFolder(id: string, title: unknown, own?: string): Promise<string> {
    await this.reachDisk();
    const name = folderSegment(typeof title === "string" ? title : "", "project");
    const others = [...this.#projects.values()].filter((project) => project.id !== id);
    const isTaken = (path: string) =>
      // A folder that couldn't be moved yet keeps its next name, too.
      others.some(({ folder, manifest }) => path === folder || basename(path) === manifest.folder);
    const isOwn = (path: string) => this.formerNames.leadsTo(id, path);
    return freeFolder(this.#needs.root, name, { own, isTaken, isOwn });
  }

  async #open(id: string): Promise<Project | null> {
    const project = await this.#projectAt(id);
    if (!project || (await this.#isAway(project))) return project;
    return this.#followFolder(await this.#finishMove(project));
  }

  /** Somebody may have given the folder another name, here or on a computer that shares it. */
  async #followFolder(project: Project): Promise<Project> {
    const { id, folder, manifest } = project;
    const isLeft = this.#left.delete(id);
    if (!isLeft && (await isInPlace(folder, manifest.media))) return project;
    // Where links aren't synchronised, none has come with the name that another computer gave the folder: those
    // in its former one don't tell that it is the project's.
    const areLinks = !isLeft && manifest.media.every(({ kind }) => kind === "link");
    const media = areLinks && (await lstat(folder).catch(() => null)) ? [] : manifest.media;
    const renamed = await this.#renamedFolder({ ...project, manifest: { ...manifest, media } });
    if (renamed === null) return project;
    this.#leaving.delete(id);
    if (isLeft) await takeRest(folder, renamed, manifest.media);
    const name = basename(renamed);
    const followed = { ...project, folder: renamed, manifest: { ...manifest, folder: name } };
    await this.formerNames.moved(id, folder, renamed);
    await this.#needs.moved(id, folder, renamed);
    await this.save(followed);
    return followed;
  }

  async #projectAt(id: string): Promise<Project | null> {
    const stateFolder = join(this.#needs.dataRoot, id);
    const manifest = await manifestAt(stateFolder);
    if (manifest?.id !== id || manifest.folder === undefined) return null;
    return { id, folder: join(this.#needs.root, manifest.folder), stateFolder, manifest };
  }

  async #tidyRoot() {
    if (!this.#isCleared) {
      await this.formerNames.clear();
      await this.#clearLeaving();
    }
    await migrateLegacy(this.#needs).catch((error: Error) =>
      this.#needs.log(`legacy projects were not moved into app data: ${error.message}`),
    );
  }

  async #rescan(): Promise<string[]> {
    if (!(await this.#isAway())) await this.#tidyRoot();
    this.#isCleared = true; // also while the disk is away: later somebody works by such names
    const projects = new Map<string, Project>();
    const unreadable: string[] = [];
    for (const id of await namesIn(this.#needs.dataRoot)) {
      if (!isId(id)) continue;
      try {
        const project = await this.#projectAt(id);
        if (project) projects.set(id, project);
      } catch (error) {
        this.#needs.log(`project ${id} cannot be read: ${(error as Error).message}`);
        unreadable.push(id);
      }
    }
    this.#projects = projects;
    this.#scannedAt = performance.now();
    return unreadable;
  }
}

export function isId(id: string): boolean {
  return projectId.safeParse(id).success;
}

export async function isThere(path: string): Promise<boolean> {
  return (await lstat(path).catch(nullIfGone)) !== null;
}
