/*
 * Connects the calls of pages to the stores: handlers take the fields of a message and pass them
 * to the projects, the media keep, the registry or the cache. Reading or saving the main part of a
 * project also tells the folder watch, which the document handlers provide. A film enters the keep
 * as an open, then writes, then a finish or an abort, tied to the page's `ownerId`, and counts as
 * running work in between.
 */
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { workEnded, workStarted } from "../core/running-work.ts";
import { onShutdown } from "../core/shutdown.ts";
import { showInFolder } from "../platform/system.ts";
import { answerDocuments } from "./document-ipc.ts";
import type { ProjectWatch } from "./documents/project-watch.ts";
import { answerPanel } from "./panel-ipc.ts";
import type { Storage } from "./storage.ts";
import { answerVoices, type VoiceLane } from "./voice-ipc.ts";

type Others = {
  /** Cleans voices. */
  models?: VoiceLane;
  /** Clears up what others keep about a project that was removed. */
  removed?: (id: string) => Promise<void>;
  /** Whether an agent is at work on a project. */
  turnActive?: (id: string) => boolean;
};

/** Answers what pages ask of the projects, of the media keep and of the studio cache. */
export function registerStorageIpc(storage: Storage, others: Others = {}) {
  // Comes first, since the project and panel handlers need the watch it returns.
  const watch = answerDocuments(storage, others.turnActive);
  answerProjects(storage, watch, others.removed);
  answerPanel(storage, watch);
  answerVoices(storage, others.models);
  answerMediaKeep(storage);
  answerCache(storage);
}

function answerProjects(
  { projects }: Storage,
  watch: ProjectWatch,
  removed: Others["removed"] = async () => {},
) {
  handle(IPC.projectsList, () => projects.list());
  handle(IPC.projectsRead, async (_call, { id, part }) => {
    const text = await projects.read(id, part);
    if (part === "project") watch.followSoon(id); // a folder that was deleted is there again
    return text;
  });
  // Saves under way. Shutdown waits for those in the set at that moment, and one that fails
  // doesn't cut short the wait for the others.
  const writes = new Set<Promise<void>>();
  onShutdown("project saves", () => Promise.allSettled(writes));
  handle(IPC.projectsWrite, async (_call, { id, part, json }) => {
    const written = projects.write(id, part, json);
    writes.add(written);
    // Taken out after a failure too, which still reaches the page through the `await`.
    await written.finally(() => writes.delete(written));
    if (part === "project") watch.followSoon(id); // a new title may have moved the folder
  });
  handle(IPC.projectsRemove, async (_call, { id }) => {
    await projects.remove(id);
    await removed(id).catch(() => {}); // the project itself has gone
  });
  handle(IPC.projectsCheckpoints, (_call, { id }) => projects.checkpoints(id));
  handle(IPC.projectsReveal, async (_call, { id }) => {
    const folder = await projects.folderOf(id);
    if (folder) await showInFolder(folder);
    return folder !== null;
  });
}

function answerMediaKeep({ media, registry }: Storage) {
  // Open, finish and abort must build the same key, or the work that was started would not be the
  // work that is ended.
  const workOf = (id: string) => `media:${id}`;

  handle(IPC.mediaKeepLink, async (_call, { path, sig }) => {
    // A path that can't be registered gives null here, and null has no signature to match.
    const entry = await registry.register(path).catch(() => null);
    return entry?.contentSig === sig;
  });
  handle(IPC.mediaKeepOpen, async ({ ownerId }, { expectedSize, ...meta }) => {
    const id = await media.open(ownerId, meta, expectedSize);
    // Noted after `open` has given an id, so a refused open leaves no work behind.
    workStarted(ownerId, workOf(id), "media");
    return id;
  });
  handle(IPC.mediaKeepWrite, ({ ownerId }, { id, chunk }) => media.write(ownerId, id, chunk));
  handle(IPC.mediaKeepFinish, async ({ ownerId }, { id }) => {
    try {
      return (await media.finish(ownerId, id)) !== null;
    } finally {
      // Runs when finishing throws as well, so a failed film doesn't go on counting as work.
      workEnded(ownerId, workOf(id));
    }
  });
  handle(IPC.mediaKeepAbort, ({ ownerId }, { id }) => {
    workEnded(ownerId, workOf(id));
    return media.abort(ownerId, id);
  });
  handle(IPC.mediaKeepHas, async (_call, { sig }) => (await registry.resolveBySig(sig)) !== null);
  handle(IPC.mediaKeepRemove, async (_call, { sig }) => {
    const path = await media.remove(sig);
    if (path) await registry.forgetPath(path);
  });
}

function answerCache({ cache, projects }: Storage) {
  handle(IPC.cacheGet, (_call, { key }) => cache.get(key));
  handle(IPC.cacheSet, (_call, { key, value }) => {
    cache.set(key, value);
    // For `asr:abc` this gives `abc`; a key with another prefix gives undefined. The `s` flag lets
    // the rest of the key contain line breaks.
    const [, transcribedSig] = /^asr:(.*)$/s.exec(key) ?? [];
    // An empty list is cached, but not noted in the projects.
    if (transcribedSig === undefined || !Array.isArray(value) || !value.length) return;
    projects.noteTranscript(transcribedSig, value).catch(() => {}); // the transcript itself is safe
  });
  handle(IPC.cacheDelete, (_call, { key }) => cache.delete(key));
  handle(IPC.cacheKeys, () => cache.keys());
  onShutdown("studio cache", () => cache.close());
}
