/*
 * Types for the services that the tools here are built from. The optional ones mark abilities the
 * tools can go without: they ask with `?.` or test for the member before they use it.
 */
import type { ScratchFolder } from "../../platform/files/scratch-folder.ts";
import type { AgentDesktopRunner } from "../agent-desktop.ts";
import type { ComputerSessionState } from "../element-refs.ts";
import type { GeometryGuard } from "../geometry-guard.ts";
import type { ComputerPermissionsManager } from "../permissions.ts";
import type { RecorderHelper, SemanticAction } from "../recording/recorder-helper.ts";
import type { TakeoverMonitor } from "../takeover/takeover-monitor.ts";
import type { Targets } from "../targets.ts";
import type { ComputerTrustGate } from "../trust/trust-gate.ts";

/** What the tools for other applications have in common. */
export type ComputerToolNeeds = {
  runner: AgentDesktopRunner;
  permissions: ComputerPermissionsManager;
  geometryGuard: GeometryGuard;
  trustGate: ComputerTrustGate;
  takeover: TakeoverMonitor;
  recorderHelper?: RecorderHelper;
  recorderService?: {
    /**
     * The observe and pointer tools pass their session ID as `chatId`.
     */
    hasActiveRecording(chatId: string): boolean;
    annotateSemanticAction(chatId: string, action: SemanticAction): void;
  };
  /** A temporary folder for one screenshot. */
  scratch(): Promise<ScratchFolder>;
  /** Without it, screenshots stay as large as they come. */
  downscalePng?(
    png: Buffer,
    maxDim: number,
  ): Promise<{ png: Buffer; width: number; height: number }>;
};

/**
 * `computerTools` makes `targets` out of this same `sessionState`. Both have to come from one
 * place, or refs stored by a snapshot would land in another state than the one targets are
 * resolved with.
 */
export type SharedNeeds = ComputerToolNeeds & {
  targets: Targets;
  sessionState: ComputerSessionState;
};
