/*
 * Answers the calls by which pages pick, inspect, install, update, export and remove skills from
 * outside. A page first has a source inspected, which yields a token, and then installs by that
 * token. An archive must have been picked in the dialog before it can be inspected, and the set of
 * picked paths is shared by those two handlers for as long as the registration lives. The work
 * itself is done by the two objects passed in.
 */
import { realpath } from "node:fs/promises";
import { basename, resolve } from "node:path";
import type { SavedSkill, SkillUpdate } from "../../core/answers/skills.ts";
import { handle } from "../../core/handle.ts";
import { IPC } from "../../core/ipc-table.ts";
import { explained } from "../../core/mendable-faults.ts";
import { shellLanguage } from "../../core/settings.ts";
import { shellText } from "../../core/shell-messages.ts";
import { windowOf } from "../../platform/browser/windows.ts";
import { openDialog, saveDialog } from "../../platform/dialogs.ts";
import { writeAtomic } from "../../platform/files/write-file.ts";
import { toDesktopSkill } from "./external-record.ts";
import type { ExternalSkills } from "./external-skills.ts";
import type { SkillInspections } from "./skill-inspections.ts";
import { SkillSourceError } from "./skill-source-error.ts";

const EXTERNAL_ARCHIVE_RE = /\.(?:zip|skill)$/i;
/** What pages inspect, only pages can install. */
const UI = { sessionId: "ui" };

/** Lets pages look at skills from outside, install them, and look after those that are installed. */
export function registerExternalSkillsIpc(skills: ExternalSkills, inspections: SkillInspections) {
  /** The archives that the creator has picked. No page may name another file. */
  const pickedArchives = new Set<string>();

  handle(IPC.skillsPickExternalArchive, async ({ sender }) => {
    const name = shellText(shellLanguage(), "dialog.skillArchive");
    const filters = [{ name, extensions: ["zip", "skill"] }];
    const [chosen] = (await openDialog({ parent: windowOf(sender), files: true, filters })) ?? [];
    if (!chosen) return null;
    // Links are resolved here and again at inspection, so that both sides compare the same path.
    // Where that fails, the absolute form of the chosen path is used.
    const path = await realpath(chosen).catch(() => resolve(chosen));
    // The ending is checked on the resolved path: a link named a.zip that leads to notes.txt is
    // refused.
    if (!EXTERNAL_ARCHIVE_RE.test(path)) return null;
    pickedArchives.add(path);
    return { path };
  });

  handle(IPC.skillsInspectExternal, async (_call, { localArchivePath, source, skill, ref }) => {
    // Without an archive path the source is looked up as given, and only on this way are faults of
    // the source put into the creator's language.
    if (!localArchivePath) {
      return inspections.inspect({ source, skill, ref }, UI).catch(explainSource);
    }
    // A path that can't be resolved becomes empty, which is never in the set, since the set only
    // takes paths with an archive's ending.
    const path = await realpath(localArchivePath).catch(() => "");
    if (!pickedArchives.has(path))
      throw new Error("Choose a skill archive from the file picker first.");
    return inspections.inspect({ source: path, skill }, { ...UI, allowLocalFile: true });
  });

  handle(IPC.skillsInstallExternal, async (_call, { token, ...decided }) => {
    // The token stands for what was inspected earlier; the rest of the message carries what the
    // creator decided about it.
    const { record } = await inspections.installFromQuarantine(token, { ...UI, ...decided });
    return toDesktopSkill(record);
  });

  handle(IPC.skillsCheckExternalUpdate, async (_call, { id }): Promise<SkillUpdate> => {
    const update = await inspections.stageUpdate(id, UI);
    if (update.upToDate) return { upToDate: true };
    // Only these two parts go to the page, not whatever else the staged update holds.
    const { inspect, approval } = update;
    return { upToDate: false, inspect, approval };
  });

  handle(IPC.skillsSetExternalInvocation, async (_call, { id, policy }) =>
    toDesktopSkill(await skills.setInvocationPolicy(id, policy)),
  );

  handle(IPC.skillsRemoveExternal, async (_call, { id }) => {
    await skills.remove(id);
  });

  handle(IPC.skillsExportExternal, async ({ sender }, { id }): Promise<SavedSkill> => {
    // The package is built before the dialog opens because its file name is the one suggested
    // there. When building fails, no dialog appears; when the dialog is canceled, nothing is
    // written.
    const { fileName, zipBuffer } = await skills.exportPackage(id);
    const name = shellText(shellLanguage(), "dialog.skillPackage");
    const filter = { name, extensions: ["skill", "zip"] };
    const path = await saveDialog({ parent: windowOf(sender), defaultPath: fileName, filter });
    if (!path) return { canceled: true };
    await writeAtomic(path, zipBuffer);
    return { canceled: false, path, fileName: basename(path) };
  });
}

/** In English the fault says enough itself. */
function explainSource(error: unknown): never {
  // Faults of other kinds go on unchanged. A translated one keeps the first error as its cause.
  if (!(error instanceof SkillSourceError) || shellLanguage() === "en") throw error;
  throw new Error(explained("skill.none", error.message), { cause: error });
}
