/*
 * Reads, writes, reviews and lists the versions of a project's documents through the main process.
 * The id names the project, and the path names a document in it. News of changes comes through
 * watchProject, which gets the project's id and the channel to hear.
 */
import { IPC } from "../core/ipc-table.ts";
import { given, invoke } from "./invoke.ts";
import { watchProject } from "./project-watch.ts";

export const documents = {
  /** Documents of the kind "table" can be made. */
  tables: true,
  list: (id: string) => invoke(IPC.projectDocumentsList, { id }),
  read: (id: string, path: string) => invoke(IPC.projectDocumentsRead, { id, path }),
  // An empty text and a null base are both sent as they are, since neither passes through given.
  write: (id: string, path: string, text: string, base: string | null) =>
    invoke(IPC.projectDocumentsWrite, { id, path, text, base }),
  // create(id, "") sends { id, title: "" }, while create(id) sends { id } alone.
  create(id: string, title?: string, kind?: "doc" | "table") {
    const name = title === undefined ? {} : { title }; // an empty one is sent
    return invoke(IPC.projectDocumentsCreate, { id, ...name, ...given({ kind }) });
  },
  rename: (id: string, path: string, title: string) =>
    invoke(IPC.projectDocumentsRename, { id, path, title }),
  remove: (id: string, path: string) => invoke(IPC.projectDocumentsRemove, { id, path }),
  review: (id: string, path: string) => invoke(IPC.projectDocumentsReview, { id, path }),
  setReview: (id: string, path: string, base: string | null) =>
    invoke(IPC.projectDocumentsSetReview, { id, path, base }),
  versions: (id: string, path: string) => invoke(IPC.projectDocumentsVersions, { id, path }),
  version: (id: string, path: string, version: string) =>
    invoke(IPC.projectDocumentsVersion, { id, path, version }),
  images: (id: string, path: string, srcs: string[]) =>
    invoke(IPC.projectDocumentsImages, { id, path, srcs }),
  // The callback gets just the changed paths, as the caller already knows which project it
  // watches.
  watch: (id: string, change: (paths: string[]) => void) =>
    watchProject<{ id: string; paths: string[] }>(id, IPC.projectDocumentsChanged, ({ paths }) =>
      change(paths),
    ),
};
