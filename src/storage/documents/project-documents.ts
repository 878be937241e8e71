import { lstat, stat } from "node:fs/promises";
import { basename, dirname, extname, join, parse } from "node:path";
import type {
  DocumentVersion,
  ListedDocument,
  ProjectDocument,
  WriteResult,
} from "../../core/answers/documents.ts";
import { move } from "../../platform/files/move.ts";
import { makeUnderFreeName, moveToNew } from "../../platform/files/new-files.ts";
import { isOwnName } from "../../platform/files/own-name.ts";
import { nullIfGone } from "../../platform/files/read-files.ts";
import { queueByKey } from "../../platform/queue.ts";
import { partTwins } from "../project/name-twins.ts";
import { DOCS_DIR } from "../project/project-layout.ts";
import {
  createDocument,
  documentStem,
  FAILED,
  findDocument,
  KINDS,
  type Kind,
  listDocuments,
  readDocument,
  shortHash,
  writeDocument,
} from "./document-files.ts";
import {
  moveHistory,
  noteMove,
  openMoves,
  readHistory,
  readReviewBase,
  readVersionText,
  recordVersion,
  writeReviewBase,
} from "./document-history.ts";
import { listedPath } from "./document-path.ts";

type Needs = {
  /**
   * Runs a job with a project's folder and the one where the system keeps what belongs to it, such as the
   * history. They stay where they are meanwhile. Null for no such project.
   */
  inPlace: <T>(
    id: string,
    job: (folder: string, history: string) => Promise<T>,
  ) => Promise<T | null>;
  /** Whether an agent is at work on the project. */
  turnActive?: (id: string) => boolean;
  trash: (path: string) => Promise<void>;
  log: (line: string) => void;
  now?: () => number;
};

type Seen = Pick<ProjectDocument, "version" | "text">;

type Project = {
  id: string;
  folder: string;
  history: string;
  /** The documents as they were last seen, by path. Only while the project is watched. */
  seen?: Map<string, Seen>;
};

/**
 * The written material of projects, with who changed what. The creator writes through here; a change
 * by anybody else is told by its difference from the text last seen.
 */
export class ProjectDocuments {
  #needs: Needs;
  #inTurn = queueByKey();
  #seen = new Map<string, Map<string, Seen>>();
  /** The projects in which no history has been left behind by its document. */
  #settled = new Set<string>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** The last changed first. */
  async list(id: string): Promise<ListedDocument[]> {
    const found = await this.#change(id, async ({ folder, history }) => {
      const listed = await listDocuments(folder);
      const names = new Set(listed.map(({ path }) => path));
      if (names.size === listed.length) return { history, listed };
      await partTwins(join(folder, DOCS_DIR));
      return { history, listed: await listDocuments(folder) };
    });
    if (!found) return [];
    const documents = found.listed.map(async (document) => {
      const history = await readHistory(found.history, document.path).catch(() => null);
      const title = parse(document.path).name;
      return { ...document, title, review: history?.review ?? false };
    });
    return (await Promise.all(documents)).sort(
      (a, b) => b.updatedAt - a.updatedAt || (a.path < b.path ? -1 : 1),
    );
  }

  read(id: string, path: string): Promise<ProjectDocument | null> {
    return this.#needs.inPlace(id, (folder) => readDocument(folder, path));
  }

  /** Writes the creator's text, if the document still has the version `base`. */
  async write(id: string, path: string, text: string, base: string | null): Promise<WriteResult> {
    const result = await this.#change(id, async (project) => {
      const listed = listedPath(path);
      if (listed) await this.#observe(project, listed);
      const written = await writeDocument(project.folder, path, text, base);
      if (listed && written.ok) {
        project.seen?.set(listed, { version: written.version, text });
        const mark = { by: "you", at: this.#now(), merges: true } as const;
        await recordVersion(project.history, listed, text, mark).catch(
          this.#warn(`the version of ${listed} was not kept`),
        );
      }
      return written;
    });
    return result ?? FAILED;
  }

  create(id: string, title?: string, kind: Kind = "doc"): Promise<{ path: string } | null> {
    return this.#change(id, async ({ folder, seen }) => {
      const created = await createDocument(folder, title, kind);
      const text = KINDS[kind].content;
      if (created) seen?.set(created.path, { version: shortHash(text), text });
      return created;
    });
  }

  /** Gives a document the name of a title; its kind stays. */
  rename(id: string, path: string, title: string): Promise<{ path: string } | null> {
    return this.#changeListed(id, path, async (project, listed) => {
      const place = await findDocument(project.folder, listed);
      const document = await readDocument(project.folder, listed);
      const stem = documentStem(title, "");
      if (!place || !document || document.readOnly || !stem) return null;
      await this.#observe(project, listed);
      const name = `${stem}${extname(listed)}`.normalize("NFC");
      if (name === basename(listed)) return { path: listed };
      const stays = this.#warn(`the history of ${listed} stays under its old name`);
      const pathOf = (file: string) => `${dirname(listed)}/${basename(file)}`;
      const file = await giveName(place.file, name, (next) =>
        noteMove(project.history, listed, pathOf(next)).catch(stays),
      ).catch(() => null);
      if (!file) return null;
      const renamed = pathOf(file);
      await moveHistory(project.history, listed, renamed).catch((error) => {
        stays(error);
        this.#settled.delete(id);
      });
      const seen = project.seen?.get(listed);
      project.seen?.delete(listed);
      if (seen) project.seen?.set(renamed, seen);
      return { path: renamed };
    });
  }

  /** Moves a document to the trash. Its history stays, in case it comes back. */
  async remove(id: string, path: string): Promise<boolean> {
    const isRemoved = await this.#changeListed(id, path, async (project, listed) => {
      const place = await findDocument(project.folder, listed);
      if (!place?.entry) return false;
      await this.#observe(project, listed);
      await this.#needs.trash(place.file).catch(this.#warn(`${listed} was not put in the Trash`));
      if (await lstat(place.file).catch(nullIfGone)) return false;
      project.seen?.delete(listed);
      await writeReviewBase(project.history, listed, null).catch(() => {});
      return true;
    });
    return isRemoved ?? false;
  }

  /** The text before an agent's changes, until the creator has settled them. */
  review(id: string, path: string): Promise<{ base: string } | null> {
    return this.#changeListed(id, path, async ({ history }, listed) => {
      const base = await readReviewBase(history, listed);
      return base === null ? null : { base };
    });
  }

  async setReview(id: string, path: string, base: string | null) {
    await this.#changeListed(id, path, async ({ folder, history }, listed) => {
      if (await readDocument(folder, listed)) await writeReviewBase(history, listed, base);
    });
  }

  /** The newest first. */
  async versions(id: string, path: string): Promise<DocumentVersion[]> {
    const versions = await this.#changeListed(id, path, async ({ history }, listed) =>
      (await readHistory(history, listed)).versions.map(({ hash: _, ...version }) => version),
    );
    return versions?.reverse() ?? [];
  }

  version(id: string, path: string, version: string): Promise<string | null> {
    return this.#changeListed(id, path, ({ history }, listed) =>
      readVersionText(history, listed, version),
    );
  }

  /** From now on the project's folder is watched, and `changed` tells of its documents. */
  async watching(id: string) {
    await this.#change(id, async ({ folder }) => {
      const seen = new Map<string, Seen>();
      for (const { path } of await listDocuments(folder)) {
        const document = await readDocument(folder, path);
        if (document) seen.set(path, document);
      }
      this.#seen.set(id, seen);
    });
  }

  async forget(id: string) {
    await this.#inTurn(id, async () => this.#seen.delete(id));
  }

  async changed(id: string, paths: string[]) {
    await this.#change(id, async (project) => {
      for (const path of paths) {
        const listed = listedPath(path);
        if (listed) await this.#observe(project, listed);
      }
    });
  }

  /** Keeps what others have made of a document since it was last seen. */
  async #observe(project: Project, path: string) {
    if (!project.seen) return;
    await this.#keepChange(project, project.seen, path).catch(
      this.#warn(`the change to ${path} was not kept`),
    );
  }

  async #keepChange({ id, folder, history }: Project, seen: Map<string, Seen>, path: string) {
    const known = seen.get(path);
    const document = await readDocument(folder, path);
    if (document?.version === known?.version) return;
    const at = this.#now();
    // A text from before the project was watched, of which there will soon be no other copy.
    if (known?.text) await recordVersion(history, path, known.text, { by: "you", at });
    if (!document) {
      seen.delete(path);
      return writeReviewBase(history, path, null);
    }
    const by = this.#needs.turnActive?.(id) ? "agent" : "outside";
    await recordVersion(history, path, document.text, { by, at });
    const base = known && (await readReviewBase(history, path));
    if (base === document.text) {
      await writeReviewBase(history, path, null);
    } else if (base === null && by === "agent" && known?.text) {
      await writeReviewBase(history, path, known.text);
    }
    seen.set(path, document);
  }

  /** Runs a job on a project after all earlier ones. Null when there is no such project. */
  #change<T>(id: string, job: (project: Project) => Promise<T>): Promise<T | null> {
    const work = async (folder: string, history: string) => {
      const project = { id, folder, history, seen: this.#seen.get(id) };
      if (!this.#settled.has(id)) await this.#settle(project);
      return job(project);
    };
    return this.#inTurn(id, () => this.#needs.inPlace(id, work));
  }

  /** A process that was killed while it renamed a document left its history behind. */
  async #settle({ id, folder, history }: Project) {
    if (!(await stat(folder).catch(() => null))) return; // its disk is away: nothing can be told
    try {
      for (const { from, to } of await openMoves(history)) {
        const [former, next] = [await findDocument(folder, from), await findDocument(folder, to)];
        if (next?.entry && !former?.entry) await moveHistory(history, from, to);
        else await noteMove(history, from, null);
      }
      this.#settled.add(id);
    } catch (error) {
      this.#warn(`not every history of ${id} is with its document`)(error as Error);
    }
  }

  async #changeListed<T>(
    id: string,
    path: string,
    job: (project: Project, listed: string) => Promise<T>,
  ): Promise<T | null> {
    const listed = listedPath(path);
    return listed === null ? null : this.#change(id, (project) => job(project, listed));
  }

  #now(): number {
    return (this.#needs.now ?? Date.now)();
  }

  #warn(what: string) {
    return (error: Error) => this.#needs.log(`${what}: ${error.message}`);
  }
}

/** Renames a file within its folder, to the first free name. `announce` hears it before. */
async function giveName(
  file: string,
  name: string,
  announce: (renamed: string) => Promise<void>,
): Promise<string> {
  if (await isOwnName(file, name)) {
    const renamed = join(dirname(file), name);
    await announce(renamed);
    await move(file, renamed);
    return renamed;
  }
  return makeUnderFreeName(dirname(file), name, async (free) => {
    await announce(free);
    await moveToNew(file, free);
    return free;
  });
}
