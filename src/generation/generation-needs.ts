import type { Picks } from "../agents/host/generation-settings.ts";
import type { HelperResult, HelperRuns } from "../agents/host/helper-runs.ts";
import type { AgentId } from "../core/answers/agents.ts";
import type { KitNeeds } from "../kits/kit.ts";
import type { DreaminaOperations } from "./dreamina/operations.ts";
import type { MadeKind } from "./picks.ts";

/** What generations have from the studio. */
export type GenerationNeeds = Pick<
  KitNeeds,
  | "site"
  | "origin"
  | "editors"
  | "registerMedia"
  | "pathForSig"
  | "projectFolder"
  | "jobs"
  | "ffmpeg"
  | "ffprobe"
  | "scratch"
  | "bringIn"
> & {
  /** The creator's picks of who makes what. */
  models(): Picks;
  /** Takes the pick of a kind back. */
  forget(kind: MadeKind): unknown;
  ownGeneration: {
    /** Whether an agent could make media itself now; null for an unknown one. */
    agent: HelperRuns["ownGenerator"];
    /** Has an agent make something in a short session of its own. */
    delegate(order: Parameters<HelperRuns["delegate"]>[0]): Promise<HelperResult>;
    /** Tells a conversation that it came to nothing. */
    failed(sessionId: string, about: { agentId: AgentId; what: string; error: string }): void;
  };
  /** Missing in a studio without the service. */
  dreamina?: DreaminaOperations;
};
