export type HandoffInfo = { reason: string; bannerKey: string };

export type CreatorResolution =
  "creator_confirmed" | "creator_cancelled" | "resolved_automatically" | "timed_out";

/** How a driven page is shown to the creator, who may have to do something in it. */
export type HandoffSurface = {
  isVisible(): boolean | Promise<boolean>;
  showForHandoff(info: HandoffInfo): Promise<void>;
  hideToBackground(): Promise<void>;
  /** Whether the creator has put the page away before anybody waited for them. */
  isRefused?(): boolean;
  waitForCreatorResolution(options: {
    pollPredicate?: () => Promise<boolean>;
    pollIntervalMs?: number;
    timeoutMs: number;
    signal?: AbortSignal | undefined;
  }): Promise<CreatorResolution>;
};
