import { startExports } from "../render/exports/start-exports.ts";
import { startStages } from "../render/start-stages.ts";
import { ffmpegPath } from "../shell/app-tools.ts";
import { pageBridge } from "../shell/main-window.ts";
import { currentUiDir } from "../shell/ui-files.ts";
import type { Site } from "./site.ts";
import type { StudioStorage } from "./storage.ts";

type Needs = {
  site: Site;
  storage: StudioStorage;
  mixExport: Parameters<typeof startExports>[0]["mixExport"];
  /** The folder in which a project's agents work, and then those of other accounts. */
  workspacesOf(projectId: string): Promise<string[]>;
  /** Frees all that is held for a page. */
  releaseOwned(pageId: number): void;
};

/** Makes films, and draws what web pages add to them. */
export function startRendering({ site, storage, mixExport, workspacesOf, releaseOwned }: Needs) {
  const exports = startExports({
    ffmpegPath,
    bridge: pageBridge,
    releaseOwned,
    findBySig: storage.findBySig,
    mixExport,
    telemetry: site.telemetry,
  });
  const stages = startStages({
    workFolders: storage.workFolders,
    workspacesOf,
    uiDir: currentUiDir,
  });
  return { exports, stages };
}
