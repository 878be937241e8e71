/*
 * Registers the answers to requests that concern the whole studio: fonts, general facts, updates,
 * notices, media, scans and storage. It makes little itself, apart from the source of stills, and
 * mainly joins parts that were started earlier. Storage, models, the updater and the project turns
 * must therefore exist before `answerPages` is called.
 */
import { join } from "node:path";
import type { ProjectTurns } from "../agents/host/project-turns.ts";
import { registerIpcHandlers } from "../core/general-handlers.ts";
import { registerMediaHandlers } from "../core/media-handlers.ts";
import { registerScanHandlers } from "../core/scan-handlers.ts";
import { registerNotices } from "../core/third-party-notices.ts";
import { table } from "../models/store/model-pins.ts";
import { folder } from "../platform/identity.ts";
import { mediaHandleOf } from "../render/public-media.ts";
import { createStills } from "../render/stills.ts";
import { appToolsDir } from "../shell/app-tools.ts";
import { registerFontHandlers } from "../shell/fonts/computer-fonts.ts";
import { registerUpdateHandlers, type Updater } from "../shell/updates/updater.ts";
import { extensionsFor } from "../storage/media/media-kinds.ts";
import { registerStorageIpc } from "../storage/storage-ipc.ts";
import type { Models } from "./models.ts";
import type { StudioStorage } from "./storage.ts";

/**
 * `agentsReady` is a function and not a value, so that the answer can change after the handlers
 * are registered.
 */
type Needs = {
  storage: StudioStorage;
  models: Models;
  updater: Updater;
  projectTurns: ProjectTurns;
  agentsReady(): boolean;
  /** Clears up what others keep about a project that was removed. */
  projectRemoved(id: string): Promise<void>;
};

/** Answers what pages ask of the studio as a whole. Each feature answers for itself where it starts. */
export function answerPages(needs: Needs) {
  const { storage, models, projectTurns, agentsReady } = needs;
  const { projects, registry, findBySig } = storage;
  const { vision, lanes } = models;

  registerFontHandlers();
  registerIpcHandlers({ agentsReady, models: models.info });
  registerUpdateHandlers(needs.updater);
  registerNotices(table, appToolsDir());
  registerMediaHandlers({
    extensionsFor,
    register: storage.registerMedia,
    findBySig,
    stillOf: createStills({ folder: join(folder("userData"), "stills"), registry, vision }),
  });
  registerScanHandlers({
    models: lanes.models,
    frames: lanes.frames,
    vision,
    findBySig,
    // Pages name media by address while the registry knows handles, so the address is turned into
    // a handle first. One that holds no handle is still looked up, and the registry's answer is
    // passed on.
    findByAddress: (address) => registry.resolve(mediaHandleOf(address) ?? ""),
    notes: {
      // What a scan finds is noted with the projects under the file's signature, the same key that
      // `findBySig` takes.
      shots: (sig, cuts) => projects.noteShots(sig, cuts),
      sound: (sig, scan) => projects.noteSound(sig, scan),
    },
  });
  registerStorageIpc(storage, {
    models: lanes.models,
    removed: needs.projectRemoved,
    // Asked anew at each call, since turns begin and end while the app runs.
    turnActive: (id) => projectTurns.active(id),
  });
}
