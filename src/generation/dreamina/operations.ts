import type {
  DreaminaKind,
  DreaminaModel,
  DreaminaRegion,
  DreaminaState,
  DreaminaVoice,
} from "../../core/answers/dreamina.ts";

/** What generations can do on the creator's own Dreamina or Jimeng account. */

/** A project's page on the service. */
export type DreaminaCanvas = { canvasId: string; webUrl: string; name: string };

/** What a node of the canvas is told to make. */
export type DreaminaPlan = {
  mode: string;
  /** The words that follow the prompt in the program's command. */
  flags: string[];
};
/** A file of this computer, or the https address of a picture. */
export type DreaminaReference = { path: string } | { url: string };

/** `kind` is that of the canvas's node: speech and music are both "audio". */
type Take = { region: DreaminaRegion; kind: DreaminaKind; canvas: DreaminaCanvas };
export type DreaminaSubmission = Take & {
  plan: DreaminaPlan;
  prompt: string;
  refs: DreaminaReference[];
};
export type AcceptedTake = Take & { nodeId: string; submitId: string };
/** It waits for its credits to be approved, unless the service said that it needs no approval. */
export type PendingTake = AcceptedTake & { credits: number; confirm: boolean };
export type MadeFile = { path: string; width?: number; height?: number };

export type DreaminaGenerator = {
  /** Saves what is to be made, and has it priced. Nothing is spent yet. */
  submit(submission: DreaminaSubmission): Promise<{ approval: PendingTake }>;
  /** Spends the credits: from here on it is being made. */
  approve(pending: PendingTake): Promise<AcceptedTake>;
  /** The take, if it is being made though nobody heard the service's answer. */
  started(pending: PendingTake): Promise<AcceptedTake | null>;
  /** Waits for what is made and downloads it into a folder. */
  finish(
    accepted: AcceptedTake,
    into: { dir: string; signal: AbortSignal; report?(fraction: number): void },
  ): Promise<MadeFile[]>;
};

export type DreaminaOperations = DreaminaGenerator & {
  state(): Promise<DreaminaState>;
  models(kind: DreaminaKind): Promise<DreaminaModel[]>;
  voices(modelId: string): Promise<DreaminaVoice[]>;
  /** The same project always has the same one. */
  canvas(projectId: string): Promise<DreaminaCanvas>;
  /** The service asks for a new sign-in. */
  signInLost(region: DreaminaRegion): void;
  /** Whether the creator is asked before credits are spent. */
  spending(): Promise<"allow" | "ask">;
};

/** What the service is called where the creator signs in. */
export const dreaminaName = (region: DreaminaRegion | undefined) =>
  region === "global" ? "Dreamina" : "Jimeng";
