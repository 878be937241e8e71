import type { DialogRecord } from "./dialog-guard.ts";

/** An element of a snapshot by its short name. */
export type AriaRef = {
  ref: string;
  snapshotId: string;
  navigationEpoch: number;
  frameId: string;
  sessionId?: string;
  backendDOMNodeId: number;
  role: string;
  name: string;
};

export type CaptureOptions = {
  interactiveOnly?: boolean;
  maxDepth?: number;
  maxNodes?: number;
  /** Only what lies in this element. */
  rootRef?: string;
  includeBounds?: boolean;
  signal?: AbortSignal | undefined;
};

export type AriaSnapshotResult = {
  snapshotId: string;
  navigationEpoch: number;
  url: string;
  title: string;
  tree: string;
  refCount: number;
  truncated: boolean;
  dialogs: DialogRecord[];
};

/** Tells what a page shows as an outline, in which elements have short names. */
export type AriaSnapshotEngine = {
  latestSnapshotId(): string | undefined;
  invalidateAll(): void;
  resolveRef(
    ref: string,
    options?: { allowOlderSameEpoch?: boolean; signal?: AbortSignal | undefined },
  ): Promise<AriaRef>;
  capture(options?: CaptureOptions): Promise<AriaSnapshotResult>;
};
