/*
 * Passes a page's requests about one project's files on, each under the project's id. Files cross
 * over in two forms: those that the page holds become paths on disk before they are sent, and
 * picked media come back as sigs, from which File objects are made again.
 */
import { IPC } from "../core/ipc-table.ts";
import type { ProjectPlaceMedia } from "../core/payloads/projects.ts";
import { invoke } from "./invoke.ts";
import { filesOf, pathsOf } from "./media.ts";

/** What a page does with the files in a project's folder. */
export const projectFiles = {
  groups: (id: string) => invoke(IPC.projectsGroups, { id }),
  createGroup: (id: string, group: string) => invoke(IPC.projectsCreateGroup, { id, group }),
  renameGroup: (id: string, from: string, to: string) =>
    invoke(IPC.projectsRenameGroup, { id, from, to }),
  removeGroup: (id: string, group: string) => invoke(IPC.projectsRemoveGroup, { id, group }),
  placeMedia: (id: string, items: ProjectPlaceMedia["items"]) =>
    invoke(IPC.projectsPlaceMedia, { id, items }),

  writeLut: (id: string, name: string, text: string) =>
    invoke(IPC.projectsWriteLut, { id, name, text }),
  readLut: (id: string, file: string) => invoke(IPC.projectsReadLut, { id, file }),

  panel: (id: string) => invoke(IPC.projectsPanel, { id }),
  renameFile: (id: string, path: string, name: string) =>
    invoke(IPC.projectsRenameFile, { id, path, name }),
  moveFiles: (id: string, paths: string[], folder: string) =>
    invoke(IPC.projectsMoveFiles, { id, paths, folder }),
  removeFiles: (id: string, paths: string[], inUse?: string[]) =>
    invoke(IPC.projectsRemoveFiles, { id, paths, inUse }),
  trashFiles: (id: string, paths: string[]) => invoke(IPC.projectsTrashFiles, { id, paths }),
  relinkFile: (id: string, path: string) => invoke(IPC.projectsRelinkFile, { id, path }),
  searchFiles: (id: string, query: string) => invoke(IPC.projectsSearchFiles, { id, query }),
  revealFile: (id: string, path: string) => invoke(IPC.projectsRevealFile, { id, path }),
  openFile: (id: string, path: string) => invoke(IPC.projectsOpenFile, { id, path }),

  /** Null when none of the files lies on disk. */
  async addFiles(id: string, files: File[], folder: string) {
    // Files without a path are dropped without a word: of three files, one of which exists only in
    // memory, two are added.
    const paths = await pathsOf(files);
    return paths.length ? invoke(IPC.projectsAddFiles, { id, paths, folder }) : null;
  },

  /** Lets the creator choose files. Media are handed over, and all else is linked already. */
  async pickFiles(id: string, folder: string, folders?: boolean) {
    // The key is left out unless folders is true, so false and undefined send the same request.
    const options = folders ? { folders: true } : {};
    const picked = await invoke(IPC.projectsPickFiles, { id, folder, ...options });
    // Without an answer there is nothing to turn into files, and the caller gets null instead of
    // empty lists.
    if (!picked) return null;
    // A file that can't be had any more is left out, so there may be fewer files than sigs.
    return { files: await filesOf(picked.sigs), linked: picked.linked };
  },
};
