import type { EditorBridge } from "../agents/tool-server/editor-upstream.ts";
import type { ForwardTool } from "../agents/tool-server/forward-tool.ts";
import type { LocalTool } from "../agents/tool-server/tool-contract.ts";
import type { PublicMediaEntry } from "../core/answers/media.ts";
import type { Bodies } from "../models/bodies/bodies.ts";
import type { Lanes } from "../models/lanes.ts";
import type { People } from "../models/people/people.ts";
import type { Separations } from "../models/separations/separations.ts";
import type { ModelStore } from "../models/store/model-store.ts";
import type { ScratchFolder } from "../platform/files/scratch-folder.ts";
import type { Logger } from "../platform/log.ts";
import type { WorkFolders } from "../render/work-folders/work-folders.ts";
import type { Fetch } from "../shell/update-rule.ts";
import type { AccountSkills } from "../skills/account-skills.ts";
import type { ExternalSkills } from "../skills/external-skills.ts";
import type { SkillStore } from "../skills/skill-store.ts";
import type { Beats } from "../storage/media/beats.ts";
import type { BringIn } from "./media/landed-files.ts";
import type { LocalJobRunner } from "./media/local-job-runner.ts";
import type { OutsideSkillNeeds } from "./skills/outside-skill-tools.ts";

/** What all kits of tools have from the studio. */
export type KitNeeds = {
  /** The way to a project's editor. `editorCall` runs a studio tool there, `askEditor` asks the rest. */
  editors: EditorBridge;
  /** A studio tool by way of the project's editor, or of the site alone. */
  forward: ForwardTool;
  forwardToSite: ForwardTool;
  /** Asks the product's site, whose address is `origin`. */
  site: Fetch;
  origin: string;
  /** For what takes longer than a call may. */
  jobs: LocalJobRunner;
  /** Null for a project that has none. */
  projectFolder(projectId: string): Promise<string | null>;
  projectDataFolder(projectId: string): Promise<string | null>;
  /** Where the media of a project without a folder lie. Nobody has made it yet. */
  folderlessMediaDir(projectId: string): string;
  /** The same for the graphics that are drawn for it. */
  agentRendersDir(projectId: string): string;
  /** What can't be registered is left out. */
  registerMedia(paths: string[], anyFile?: boolean): Promise<PublicMediaEntry[]>;
  /** Where a medium lies on this computer, by its content signature. */
  pathForSig(sig: string): Promise<string | null>;
  /** Makes what a tool has made part of the project. `landFiles` also tells where it lies. */
  bringIn: BringIn;
  /** Notes what a session has brought in, for who started that session. */
  imported(sessionId: string, media: unknown[]): void;
  skills: {
    store: Pick<SkillStore, "read" | "files">;
    account: Pick<AccountSkills, "list" | "read">;
    externalSkills?: Pick<ExternalSkills, "listForProject" | "readSkill">;
    /** Keeps what the account's skills were when they were last read. Null while nobody is signed in. */
    keptDir(): Promise<string | null>;
  };
  /** Skills from outside: those that are installed, and the way by which others come in. */
  outsideSkills?: OutsideSkillNeeds;
  workFolders: WorkFolders;
  ffmpeg(): string;
  ffprobe(): string;
  lanes: Lanes;
  modelStore: ModelStore;
  separations: { voices: Separations; stems: Separations };
  beats: Beats;
  people: People;
  bodies: Bodies;
  /** A temporary folder for one call or job of a kit, which goes with `await using`. */
  scratch(kit: string, name: string): Promise<ScratchFolder>;
  log: Logger;
};

/** The tools that a kit gives to agents, in the order in which they see them. */
export type Kit = (needs: KitNeeds) => LocalTool[];
