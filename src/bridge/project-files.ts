import { IPC } from "../core/ipc-table.ts";
import type { ProjectPlaceMedia } from "../core/payloads/projects.ts";
import { invoke } from "../platform/page-side/bridge-world.ts";
import type {
  GroupsView,
  PanelNews,
  PanelView,
  Relinked,
  Removal,
  RenamedFile,
  TranscriptHit,
} from "../storage/project-media/panel-answers.ts";
import { localFile, pathsOf } from "./media.ts";

/** What a page does with the files in a project's folder. */
export const projectFiles = {
  groups: (id: string) => invoke(IPC.projectsGroups, { id }) as Promise<GroupsView | null>,
  createGroup: (id: string, group: string) =>
    invoke(IPC.projectsCreateGroup, { id, group }) as Promise<GroupsView>,
  renameGroup: (id: string, from: string, to: string) =>
    invoke(IPC.projectsRenameGroup, { id, from, to }) as Promise<GroupsView>,
  removeGroup: (id: string, group: string) =>
    invoke(IPC.projectsRemoveGroup, { id, group }) as Promise<{
      view: GroupsView;
      removed: string[];
    }>,
  placeMedia: (id: string, items: ProjectPlaceMedia["items"]) =>
    invoke(IPC.projectsPlaceMedia, { id, items }) as Promise<GroupsView>,

  writeLut: (id: string, name: string, text: string) =>
    invoke(IPC.projectsWriteLut, { id, name, text }) as Promise<string | null>,
  readLut: (id: string, file: string) =>
    invoke(IPC.projectsReadLut, { id, file }) as Promise<string | null>,

  panel: (id: string) =>
    invoke(IPC.projectsPanel, { id }) as Promise<(PanelView & PanelNews) | null>,
  renameFile: (id: string, path: string, name: string) =>
    invoke(IPC.projectsRenameFile, { id, path, name }) as Promise<PanelView & RenamedFile>,
  moveFiles: (id: string, paths: string[], folder: string) =>
    invoke(IPC.projectsMoveFiles, { id, paths, folder }) as Promise<PanelView>,
  removeFiles: (id: string, paths: string[], inUse?: string[]) =>
    invoke(IPC.projectsRemoveFiles, { id, paths, inUse }) as Promise<PanelView & Removal>,
  trashFiles: (id: string, paths: string[]) =>
    invoke(IPC.projectsTrashFiles, { id, paths }) as Promise<PanelView & Removal>,
  relinkFile: (id: string, path: string) =>
    invoke(IPC.projectsRelinkFile, { id, path }) as Promise<{
      result: Relinked;
      view: PanelView;
    } | null>,
  searchFiles: (id: string, query: string) =>
    invoke(IPC.projectsSearchFiles, { id, query }) as Promise<TranscriptHit[]>,
  revealFile: (id: string, path: string) =>
    invoke(IPC.projectsRevealFile, { id, path }) as Promise<boolean>,
  openFile: (id: string, path: string) =>
    invoke(IPC.projectsOpenFile, { id, path }) as Promise<boolean>,

  /** Null when none of the files lies on disk. */
  async addFiles(id: string, files: File[], folder: string) {
    const paths = await pathsOf(files);
    return paths.length
      ? (invoke(IPC.projectsAddFiles, { id, paths, folder }) as Promise<{
          view: PanelView;
          added: string[];
        }>)
      : null;
  },

  /** Lets the creator choose files. Media are handed over, and all else is linked already. */
  async pickFiles(id: string, folder: string, folders?: boolean) {
    const options = folders ? { folders: true } : {};
    const picked = (await invoke(IPC.projectsPickFiles, { id, folder, ...options })) as {
      sigs: string[];
      linked: number;
    } | null;
    if (!picked) return null;
    const files: File[] = [];
    for (const sig of picked.sigs) {
      const found = await localFile(sig).catch(() => null);
      if (found) files.push(found.file);
    }
    return { files, linked: picked.linked };
  },
};
