import type { PanelNews, PanelView } from "../core/answers/panel.ts";
import { panelView } from "./panel/media-panel.ts";
import { linkFiles, relinkFile } from "./panel/outside-files.ts";
import { moveFiles, removeFiles, renameFile, trashFiles } from "./panel/panel-changes.ts";
import { insideProject } from "./panel/panel-paths.ts";
import { searchTranscripts } from "./panel/transcript-search.ts";
import { manifestAt, type Project } from "./project/project-manifest.ts";
import { storedTimeline } from "./project/project-parts.ts";
import { noSuchProject, type ProjectFolders } from "./project-folders.ts";
import { namesFromFinder } from "./project-media/media-book.ts";
import type { MediaDeps } from "./project-media/media-deps.ts";
import { follow } from "./project-media/media-follow.ts";
import { takeNewContent } from "./project-media/tidy-project.ts";
import { mediaShownBy } from "./project-media/wanted-media.ts";

/** The media panel: what lies in a project's folder, and what the creator does with it there. */
export function createPanel(projects: ProjectFolders) {
  /** What was done before a failure is stored too. */
  async function change<T>(
    id: string,
    job: (folder: string, project: Project, deps: MediaDeps) => Promise<T>,
  ): Promise<{ result: T; view: PanelView }> {
    const done = await projects.workOnMedia(id, async (folder, project, deps) => {
      const { seen } = await follow(folder, project.manifest, deps.now());
      try {
        const result = await job(folder, project, deps);
        return { result, view: await panelView(folder, project.manifest, seen) };
      } catch (error) {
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
      return projects.workOnMedia(id, async (folder, { manifest }, deps) => {
        const now = deps.now();
        const found = await follow(folder, manifest, now, true);
        const renamed = namesFromFinder(manifest);
        const content = await takeNewContent(folder, manifest, { ...found, now }, deps);
        const removed = [...found.removed, ...content.removed];
        return {
          ...(await panelView(folder, manifest, found.seen)),
          ...(content.added.length && { added: content.added }),
          ...(renamed.size && { renamed: Object.fromEntries(renamed) }),
          ...(removed.length && { removed }),
          ...(manifest.replaced && { replaced: manifest.replaced }),
        };
      });
    },

    async renameFile(id: string, path: string, name: string) {
      const { result, view } = await change(id, (folder, { manifest }) =>
        renameFile(folder, manifest, path, name),
      );
      return { ...view, ...result };
    },

    async moveFiles(id: string, paths: string[], into: string) {
      const done = await change(id, (folder, { manifest }) =>
        moveFiles(folder, manifest, paths, into),
      );
      return done.view;
    },

    /** `inUse` are signatures that the editor still needs, beside those that the timeline shows. */
    async removeFiles(id: string, paths: string[], inUse: string[]) {
      const { result, view } = await change(id, async (folder, project, { trash }) => {
        const timeline = (await storedTimeline(project)) ?? {};
        const needed = new Set([...inUse, ...mediaShownBy(timeline).keys()]);
        return removeFiles(folder, project.manifest, paths, needed, trash);
      });
      return { ...view, ...result };
    },

    async trashFiles(id: string, paths: string[]) {
      const { result, view } = await change(id, (folder, { manifest }, { trash }) =>
        trashFiles(folder, manifest, paths, trash),
      );
      return { ...view, ...result };
    },

    async addFiles(id: string, paths: string[], into: string) {
      const { result, view } = await change(id, (folder, _project, { linkable }) =>
        linkFiles(folder, paths, into, linkable),
      );
      return { view, added: result };
    },

    relinkFile(id: string, path: string, chosen: string) {
      return change(id, (folder, { manifest }, deps) =>
        relinkFile(folder, manifest, path, chosen, deps),
      );
    },

    async searchFiles(id: string, query: string) {
      const stateFolder = await projects.dataDirOf(id);
      const manifest = stateFolder && (await manifestAt(stateFolder));
      return manifest ? searchTranscripts(stateFolder, manifest, query) : [];
    },

    /** Where a file of the panel lies, or would lie. Null for no such project. */
    async fileOf(id: string, path: string): Promise<string | null> {
      const folder = await projects.folderOf(id);
      return folder && insideProject(folder, path);
    },
  };
}
