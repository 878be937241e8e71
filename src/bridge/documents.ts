import { IPC } from "../core/ipc-table.ts";
import { invoke } from "../platform/page-side/bridge-world.ts";
import type {
  DocumentVersion,
  ListedDocument,
  ProjectDocument,
  WriteResult,
} from "../storage/documents/document-answers.ts";
import { watchProject } from "./project-watch.ts";

type Created = { path: string } | null;

export const documents = {
  /** Documents of the kind "table" can be made. */
  tables: true,
  list: (id: string) => invoke(IPC.projectDocumentsList, { id }) as Promise<ListedDocument[]>,
  read: (id: string, path: string) =>
    invoke(IPC.projectDocumentsRead, { id, path }) as Promise<ProjectDocument | null>,
  write: (id: string, path: string, text: string, base: string | null) =>
    invoke(IPC.projectDocumentsWrite, { id, path, text, base }) as Promise<WriteResult>,
  create: (id: string, title?: string, kind?: "doc" | "table") =>
    invoke(IPC.projectDocumentsCreate, { id, title, kind }) as Promise<Created>,
  rename: (id: string, path: string, title: string) =>
    invoke(IPC.projectDocumentsRename, { id, path, title }) as Promise<Created>,
  remove: (id: string, path: string) =>
    invoke(IPC.projectDocumentsRemove, { id, path }) as Promise<boolean>,
  review: (id: string, path: string) =>
    invoke(IPC.projectDocumentsReview, { id, path }) as Promise<{ base: string } | null>,
  setReview: (id: string, path: string, base: string | null) =>
    invoke(IPC.projectDocumentsSetReview, { id, path, base }),
  versions: (id: string, path: string) =>
    invoke(IPC.projectDocumentsVersions, { id, path }) as Promise<DocumentVersion[]>,
  version: (id: string, path: string, version: string) =>
    invoke(IPC.projectDocumentsVersion, { id, path, version }) as Promise<string | null>,
  images: (id: string, path: string, srcs: string[]) =>
    invoke(IPC.projectDocumentsImages, { id, path, srcs }) as Promise<
      Record<string, string | null>
    >,
  watch: (id: string, change: (paths: string[]) => void) =>
    watchProject<{ id: string; paths: string[] }>(id, IPC.projectDocumentsChanged, ({ paths }) =>
      change(paths),
    ),
};
