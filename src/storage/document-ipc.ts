import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { faultMessage, scoped } from "../core/log.ts";
import { MEDIA_HOST, MEDIA_SCHEME } from "../core/schemes.ts";
import { onShutdown } from "../core/shutdown.ts";
import { send } from "../platform/browser/ipc.ts";
import { type Page, pages } from "../platform/browser/pages.ts";
import { userPresence } from "../platform/browser/user-presence.ts";
import { documentImageFile } from "./documents/document-pictures.ts";
import { ProjectDocuments } from "./documents/project-documents.ts";
import { ProjectWatch } from "./documents/project-watch.ts";
import { disks } from "./media/reach-file.ts";
import type { Storage } from "./storage.ts";
import { trash } from "./trash.ts";

const log = scoped("projects");

/** Watches projects like a page does, but hears of nothing. */
const AGENTS = 0;
/** What an agent changed last is told a little after its turn. */
const LAST_CHANGES_MS = 3000;

/**
 * Answers what pages ask of the documents in projects, and tells pages of changes in the folders that
 * they watch. Gives the watch. `turnActive` says whether an agent is at work on a project.
 */
export function answerDocuments(
  { projects, registry }: Storage,
  turnActive?: (id: string) => boolean,
): ProjectWatch {
  const documents = new ProjectDocuments({
    inPlace: (id, job) => projects.inPlace(id, job),
    turnActive,
    trash,
    log: log.warn,
  });
  handle(IPC.projectDocumentsList, (_call, { id }) => documents.list(id));
  handle(IPC.projectDocumentsRead, (_call, { id, path }) => documents.read(id, path));
  handle(IPC.projectDocumentsWrite, (_call, { id, path, text, base }) =>
    documents.write(id, path, text, base),
  );
  handle(IPC.projectDocumentsCreate, (_call, { id, title, kind }) =>
    documents.create(id, title, kind),
  );
  handle(IPC.projectDocumentsRename, (_call, { id, path, title }) =>
    documents.rename(id, path, title),
  );
  handle(IPC.projectDocumentsRemove, (_call, { id, path }) => documents.remove(id, path));
  handle(IPC.projectDocumentsReview, (_call, { id, path }) => documents.review(id, path));
  handle(IPC.projectDocumentsSetReview, (_call, { id, path, base }) =>
    documents.setReview(id, path, base),
  );
  handle(IPC.projectDocumentsVersions, (_call, { id, path }) => documents.versions(id, path));
  handle(IPC.projectDocumentsVersion, (_call, { id, path, version }) =>
    documents.version(id, path, version),
  );

  /** Where the page finds a picture; another address when its file has changed. */
  async function addressOf(file: string): Promise<string | null> {
    const entry = await registry.register(file).catch(() => null);
    if (!entry) return null;
    const { handle, mtimeMs, size } = entry;
    return `${MEDIA_SCHEME}://${MEDIA_HOST}/${handle}?v=${Math.round(mtimeMs)}-${size}`;
  }
  handle(IPC.projectDocumentsImages, async (_call, { id, path, srcs }) => {
    const folder = await projects.folderOf(id);
    const addresses: [string, string | null][] = [];
    for (const src of srcs) {
      const file = folder && (await documentImageFile(folder, path, src));
      addresses.push([src, file ? await addressOf(file) : null]);
    }
    return Object.fromEntries(addresses);
  });

  const watch = watchFor(documents, (id) => projects.folderOf(id));
  projects.on("known", (id) => watch.tell(id));
  projects.on("replaced", () => watch.tellAllSoon());
  disks.on("answered", () => watch.tellAllSoon());
  // Agents also change documents of projects that nobody has open.
  projects.on("entered", (id) => {
    watch.add(id, AGENTS).catch((error) => log.warn(faultMessage(error)));
  });
  projects.on("left", (id) => {
    setTimeout(() => watch.remove(id, AGENTS), LAST_CHANGES_MS).unref();
  });
  // Who comes back from another program may have written a film or a logo anew there.
  userPresence.on("focus", (page) => page && watch.tellAllSoon());
  return watch;
}

function watchFor(documents: ProjectDocuments, folderOf: (id: string) => Promise<string | null>) {
  const tell = (owners: number[], channel: string, payload: object) => {
    for (const owner of owners) {
      const page = pages.byId(owner);
      if (page) send(page, channel, payload);
    }
  };
  const watch = new ProjectWatch({
    folderOf,
    changed: (id, owners) => tell(owners, IPC.projectsChanged, { id }),
    async documents(id, paths, owners) {
      await documents.changed(id, paths).catch((error) => log.warn(faultMessage(error)));
      tell(owners, IPC.projectDocumentsChanged, { id, paths });
    },
    started(id) {
      documents.watching(id).catch((error) => {
        log.warn(`the documents of ${id} are not followed: ${faultMessage(error)}`);
      });
    },
    stopped: (id) => void documents.forget(id),
    log: log.warn,
  });
  const watchers = new WeakSet<Page>();
  handle(IPC.projectsWatch, ({ sender, ownerId }, { id }) => {
    if (!watchers.has(sender)) {
      watchers.add(sender);
      // A page that was left or loaded again takes nothing back.
      sender.on("left", () => watch.removeOwner(ownerId));
    }
    return watch.add(id, ownerId);
  });
  handle(IPC.projectsUnwatch, ({ ownerId }, { id }) => watch.remove(id, ownerId));
  onShutdown("project folder watch", () => watch.close());
  return watch;
}
