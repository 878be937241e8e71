import type { EditorBridge } from "../agents/tool-server/editor-upstream.ts";
import type { LocalTool } from "../agents/tool-server/tool-contract.ts";
import type { PublicMediaEntry } from "../core/answers/media.ts";
import type { Logger } from "../platform/log.ts";
import type { LocalJobRunner } from "./media/local-job-runner.ts";

/** What all kits of tools have from the studio. */
export type KitNeeds = {
  /** The way to a project's editor. `editorCall` runs a studio tool there. */
  editors: EditorBridge;
  /** For what takes longer than a call may. */
  jobs: LocalJobRunner;
  /** Null for a project that has none. */
  projectFolder(projectId: string): Promise<string | null>;
  projectDataFolder(projectId: string): Promise<string | null>;
  /** What can't be registered is left out. */
  registerMedia(paths: string[], anyFile?: boolean): Promise<PublicMediaEntry[]>;
  /** Where a medium lies on this computer, by its content signature. */
  pathForSig(sig: string): Promise<string | null>;
  /** The temporary folder of a kit. Nobody has made it yet. */
  scratch(kit: string): string;
  log: Logger;
};

/** The tools that a kit gives to agents, in the order in which they see them. */
export type Kit = (needs: KitNeeds) => LocalTool[];
