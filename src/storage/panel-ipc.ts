/*
 * Registers the handlers through which pages work on a project's groups, LUTs and files. Groups go
 * straight to the project store, and LUTs run inside its `inPlace`, which hands them the project's
 * folder. The panel's files go through one panel object made from the same store. Revealing,
 * opening and relinking first turn the page's path into a file with `fileOf`, and do nothing when
 * that gives null.
 */
import { stat } from "node:fs/promises";
import { extname } from "node:path";
import { handle } from "../core/handle.ts";
import { IPC } from "../core/ipc-table.ts";
import { windowOf } from "../platform/browser/windows.ts";
import { openDialog } from "../platform/dialogs.ts";
import { openPath, showInFolder } from "../platform/system.ts";
import type { ProjectWatch } from "./documents/project-watch.ts";
import { kindFor } from "./media/media-kinds.ts";
import { readProjectLut, writeProjectLut } from "./project/project-luts.ts";
import { createPanel } from "./project-panel.ts";
import type { Storage } from "./storage.ts";

const MAX_PICKED = 500;

/** Answers what pages ask of the files in a project's folder. */
export function answerPanel(storage: Storage, watch: ProjectWatch) {
  const { projects, registry } = storage;
  const panel = createPanel(projects);

  handle(IPC.projectsGroups, (_call, { id }) => projects.groups(id));
  handle(IPC.projectsCreateGroup, (_call, { id, group }) => projects.createGroup(id, group));
  handle(IPC.projectsRenameGroup, (_call, { id, from, to }) => projects.renameGroup(id, from, to));
  handle(IPC.projectsRemoveGroup, (_call, { id, group }) => projects.removeGroup(id, group));
  handle(IPC.projectsPlaceMedia, (_call, { id, items }) => projects.placeMedia(id, items));

  handle(IPC.projectsWriteLut, (_call, { id, name, text }) =>
    projects.inPlace(id, (folder) => writeProjectLut(folder, name, text)),
  );
  handle(IPC.projectsReadLut, (_call, { id, file }) =>
    projects.inPlace(id, (folder) => readProjectLut(folder, file)),
  );

  handle(IPC.projectsPanel, async (_call, { id }) => {
    const view = await panel.panel(id);
    // Reached only once the view has been made: when `panel` fails, the watch is not asked to
    // follow.
    watch.followSoon(id); // a folder that was deleted is there again
    return view;
  });
  handle(IPC.projectsRenameFile, (_call, { id, path, name }) => panel.renameFile(id, path, name));
  handle(IPC.projectsMoveFiles, (_call, { id, paths, folder }) =>
    panel.moveFiles(id, paths, folder),
  );
  handle(IPC.projectsRemoveFiles, (_call, { id, paths, inUse }) =>
    panel.removeFiles(id, paths, inUse),
  );
  handle(IPC.projectsTrashFiles, (_call, { id, paths }) => panel.trashFiles(id, paths));
  handle(IPC.projectsSearchFiles, (_call, { id, query }) => panel.searchFiles(id, query));
  handle(IPC.projectsAddFiles, (_call, { id, paths, folder }) => panel.addFiles(id, paths, folder));

  handle(IPC.projectsRevealFile, async (_call, { id, path }) => {
    const file = await panel.fileOf(id, path);
    if (file) await showInFolder(file);
    return file !== null;
  });
  handle(IPC.projectsOpenFile, async (_call, { id, path }) => {
    const file = await panel.fileOf(id, path);
    return file !== null && (await openPath(file)) === "";
  });

  /** Media come back as signatures, for the editor to list them. All else is linked at once. */
  handle(IPC.projectsPickFiles, async ({ sender }, { id, folder, folders }) => {
    // On macOS a dialog for files takes folders too. Elsewhere one dialog can't offer both, so
    // `folders` decides which it is.
    const picked = await openDialog({
      parent: windowOf(sender),
      files: !folders,
      folders: folders || process.platform === "darwin",
      multi: true,
    });
    // Null tells the page that nothing was picked, unlike an answer with no signatures and nothing
    // linked.
    if (!picked?.length) return null;
    const sigs: string[] = [];
    const others: string[] = [];
    const failures: unknown[] = [];
    for (const path of picked.slice(0, MAX_PICKED)) {
      const file = await stat(path).catch(() => null);
      // What can't be looked at is passed over without counting as a failure, so it alone never
      // makes the call throw.
      if (!file) continue;
      // Folders and files of no media kind are gathered for one `addFiles` call after the loop;
      // media are registered one by one.
      if (!file.isFile() || kindFor(path) === null) {
        others.push(path);
        continue;
      }
      // The catch notes the error and gives undefined, so the loop goes on with the next path.
      const entry = await registry.register(path).catch((error) => void failures.push(error));
      if (entry?.contentSig) sigs.push(entry.contentSig);
    }
    // One of many may be left out, but who gets none at all has to hear why.
    if (failures.length > 0 && sigs.length + others.length === 0) throw failures[0];
    // `linked` counts what `addFiles` says it added, not the paths that were picked.
    const linked = others.length ? (await panel.addFiles(id, others, folder)).added.length : 0;
    return { sigs, linked };
  });

  handle(IPC.projectsRelinkFile, async ({ sender }, { id, path }) => {
    const file = await panel.fileOf(id, path);
    if (!file) return null;
    const extension = extname(file).slice(1);
    // For `clip.mov` the filter holds both mov and MOV, since some file choosers mind the case. A
    // file without an extension gets no filter.
    const extensions = [extension, extension.toUpperCase()];
    const [chosen] =
      (await openDialog({
        parent: windowOf(sender),
        files: true,
        filters: extension ? [{ name: extension.toUpperCase(), extensions }] : [],
      })) ?? [];
    // A closed dialog leaves `chosen` undefined and answers null, as a path without a file does.
    return chosen === undefined ? null : panel.relinkFile(id, path, chosen);
  });
}
