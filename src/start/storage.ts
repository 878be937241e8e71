/*
 * Opens the projects and the media registry and installs the two schemes by which pages load media
 * and files of work folders. The result is the storage itself, extended with lookups that hide
 * which part answers them. Skills must be started first, because the work scheme also serves their
 * files.
 */
import type { PublicMediaEntry } from "../core/answers/media.ts";
import { isUiOrigin } from "../core/navigation.ts";
import { UI_ORIGIN } from "../core/origins.ts";
import { onShutdown } from "../core/shutdown.ts";
import { probeWithLength } from "../models/runtime/films/media-length.ts";
import { registerPaths, toPublic } from "../render/public-media.ts";
import { WorkFolders } from "../render/work-folders/work-folders.ts";
import { installWorkProtocol } from "../render/work-folders/work-scheme.ts";
import { ffprobePath } from "../shell/app-tools.ts";
import { installMediaProtocol } from "../shell/media-scheme.ts";
import { mimeFor } from "../storage/media/media-kinds.ts";
import { createStorage, pathForSig } from "../storage/storage.ts";
import type { Skills } from "./skills.ts";

export type StudioStorage = ReturnType<typeof startStorage>;

/** Opens what the creator keeps on this computer, and the schemes by which pages reach its files. */
export function startStorage({ skills }: { skills: Skills }) {
  const storage = createStorage({ probe: probeWithLength(ffprobePath) });
  const { projects, registry } = storage;
  // Flushes the registry at shutdown, so that entries not yet written are not lost.
  onShutdown("media registry", () => registry.flush());
  // Only requesters with a UI origin are allowed media by this scheme.
  installMediaProtocol(registry, { isAllowedRequester: isUiOrigin, uiOrigin: UI_ORIGIN });
  const workFolders = new WorkFolders();
  installWorkProtocol(workFolders, {
    mimeFor,
    skillFile: (path) => skills.store.read(path),
  });

  // The spread comes first, so a name below wins over the same name in `storage`.
  return {
    ...storage,
    workFolders,
    projectFolder: (id: string) => projects.folderOf(id),
    projectDataFolder: (id: string) => projects.dataDirOf(id),
    // Binds this storage to the imported function of the same name, so callers need only the
    // signature.
    pathForSig: (sig: string) => pathForSig(storage, sig),
    // Gives the public form of an entry, the one meant for pages, and passes null on when the
    // signature is unknown.
    async findBySig(sig: string): Promise<PublicMediaEntry | null> {
      const entry = await registry.resolveBySig(sig);
      return entry && toPublic(entry);
    },
    /** Makes files known to pages. What is no media is left out, unless any file will do. */
    registerMedia: (paths: string[], anyFile?: boolean) => registerPaths(registry, paths, anyFile),
  };
}
