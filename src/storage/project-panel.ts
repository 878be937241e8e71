/*
 * Answers the media panel's requests for one project at a time. Changes run through one helper,
 * which enters `projects.workOnMedia`, calls `follow` first, then the job, and builds a new view
 * from what `follow` saw. Opening the panel takes its own way there, because it also reports what
 * was added, renamed, removed or replaced. Searching and looking up a path don't enter
 * `workOnMedia`. Adding large files is split in two such pieces of work, with the long copying
 * between them.
 */
import { stat } from "node:fs/promises";
import type { PanelNews, PanelView } from "../core/answers/panel.ts";
import { cloneInto } from "../platform/files/new-files.ts";
import { panelView } from "./panel/media-panel.ts";
import { linkFiles, relinkFile } from "./panel/outside-files.ts";
import { moveFiles, removeFiles, renameFile, trashFiles } from "./panel/panel-changes.ts";
import { insideProject } from "./panel/panel-paths.ts";
import { MEDIA_DIR } from "./project/project-layout.ts";
import { manifestAt, type Project } from "./project/project-manifest.ts";
import { storedTimeline } from "./project/project-parts.ts";
import { noSuchProject, type ProjectFolders } from "./project-folders.ts";
import { copyLarge, LARGE_BYTES } from "./project-media/large-copies.ts";
import { namesFromFinder } from "./project-media/media-book.ts";
import type { MediaDeps } from "./project-media/media-deps.ts";
import { follow } from "./project-media/media-follow.ts";
import { leadOn, takeNewContent, withoutFile } from "./project-media/tidy-project.ts";
import { mediaShownBy } from "./project-media/wanted-media.ts";

/** The media panel: what lies in a project's folder, and what the creator does with it there. */
export function createPanel(projects: ProjectFolders) {
  /** What was done before a failure is stored too. */
  async function changePanel<T>(
    id: string,
    job: (deps: MediaDeps, project: Project) => Promise<T>,
  ): Promise<{ result: T; view: PanelView }> {
    const done = await projects.workOnMedia(id, async (deps, project) => {
      const { seen } = await follow(deps);
      try {
        const result = await job(deps, project);
        // Built after the job but with the `seen` from before it. A failure here is caught just as
        // one of the job would be.
        return { result, view: await panelView(deps, seen) };
      } catch (error) {
        // Returned as a value, not thrown, so that `workOnMedia` ends normally; the error is
        // thrown again once that has finished.
        return { error };
      }
    });
    if (!done) return noSuchProject();
    if ("error" in done) throw done.error;
    return done;
  }

  return {
    /** The panel, with what the creator did in the folder meanwhile. Null for no such project. */
    panel(id: string): Promise<(PanelView & PanelNews) | null> {
      return projects.workOnMedia(id, async (deps, project) => {
        const { book } = deps;
        const look = await follow(deps, deps.looks.areDone);
        const renamed = namesFromFinder(book);
        // A function, so the stored timeline is read only if `takeNewContent` asks for it. A
        // project without one counts as having an empty timeline.
        const waiting = async () => withoutFile(book, (await storedTimeline(project)) ?? {});
        const content = await takeNewContent(look, deps, { waiting });
        // The three sources may name the same thing; the set lets it through once.
        const removed = [...new Set([...look.removed, ...content.removed, ...deps.unheard])];
        // A count of 0 spreads to nothing, so a list without entries leaves out its key: with one
        // file added and none removed, the answer has `added` but no `removed`.
        return {
          ...(await panelView(deps, look.seen)),
          ...(content.added.length && { added: content.added }),
          ...(renamed.size && { renamed: Object.fromEntries(renamed) }),
          ...(removed.length && { removed }),
          ...(book.replaced && { replaced: book.replaced }),
        };
      });
    },

    async renameFile(id: string, path: string, name: string) {
      const { result, view } = await changePanel(id, (deps) => renameFile(path, name, deps));
      return { ...view, ...result };
    },

    async moveFiles(id: string, paths: string[], into: string) {
      return (await changePanel(id, (deps) => moveFiles(paths, into, deps))).view;
    },

    /** `inUse` are signatures that the editor still needs, beside those that the timeline shows. */
    async removeFiles(id: string, paths: string[], inUse: string[]) {
      // The slash is part of the test, so a folder whose name merely begins like `MEDIA_DIR` isn't
      // taken for it.
      const made = paths.filter((path) => !path.startsWith(`${MEDIA_DIR}/`)); // the creator's own files stay
      if (made.length > 0) await projects.leaveToLinks(id, made);
      const { result, view } = await changePanel(id, async (deps, project) => {
        // Read within the job, so it is the timeline stored at the time of the removal. `inUse`
        // adds what the editor needs beyond that.
        const timeline = (await storedTimeline(project)) ?? {};
        const needed = new Set([...inUse, ...mediaShownBy(timeline).keys()]);
        return removeFiles(paths, needed, deps);
      });
      return { ...view, ...result };
    },

    async trashFiles(id: string, paths: string[]) {
      await projects.leaveToLinks(id, paths);
      const { result, view } = await changePanel(id, (deps) => trashFiles(paths, deps));
      return { ...view, ...result };
    },

    async addFiles(id: string, paths: string[], into: string) {
      const large: [source: string, target: string][] = [];
      // Given to `linkFiles` as its way to copy. A file below `LARGE_BYTES` is cloned at once; one
      // of exactly that size or more is only noted for the loop below.
      const copy = async (source: string, target: string) => {
        if ((await stat(source)).size < LARGE_BYTES) await cloneInto(source, target);
        else large.push([source, target]);
      };
      const link = (deps: MediaDeps) => linkFiles(paths, into, { ...deps, copy });
      const { result: added, view } = await changePanel(id, link);
      if (large.length === 0) return { view, added };
      for (const [source, target] of large) await copyLarge(source, target); // the project is saved meanwhile
      // A job that does nothing still runs `follow` and builds a view, this time with the large
      // files in place.
      return { view: (await changePanel(id, async () => {})).view, added };
    },

    relinkFile(id: string, path: string, chosen: string) {
      return changePanel(id, async (deps) => {
        const result = await relinkFile(path, chosen, deps);
        // `changePanel` looked before the relinking, so `leadOn` needs a second look. Any other
        // result skips both.
        if (result === "relinked") await leadOn(await follow(deps), deps); // others may lie beside it
        return result;
      });
    },

    async searchFiles(id: string, query: string) {
      const stateFolder = await projects.dataDirOf(id);
      // An unknown project or one without a manifest gives an empty list, where a change would end
      // in `noSuchProject`.
      const manifest = stateFolder && (await manifestAt(stateFolder));
      const { searchTranscripts } = await import("./panel/transcript-search.ts"); // its letters take a moment
      return manifest ? searchTranscripts(stateFolder, manifest, query) : [];
    },

    /** Where a file of the panel lies, or would lie. Null for no such project. */
    async fileOf(id: string, path: string): Promise<string | null> {
      const folder = await projects.folderOf(id);
      return folder && insideProject(folder, path);
    },
  };
}
