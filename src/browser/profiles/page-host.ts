import type { Page } from "../../platform/browser/pages.ts";
import type { BrowserProfile } from "./browser-profile.ts";
import type { HandoffSurface } from "./handoff-surface.ts";

export type PageViewRequest = {
  profile: BrowserProfile;
  partition: string;
  /** The hosts that the page may go to. None means all. */
  allowedDomains?: string[] | undefined;
  requiresVisible?: boolean | undefined;
  initialHandoffReason?: string | undefined;
  purposeLabel?: string | undefined;
  tabId?: string | undefined;
  newTab?: boolean | undefined;
  viewport?: { width: number; height: number } | undefined;
  signal?: AbortSignal | undefined;
};

export type AcquiredPage = {
  contents: Page;
  surface: HandoffSurface;
  /** Missing for a page that belongs to somebody else. */
  disposeView?: () => Promise<void>;
};

/** Where the pages of the application itself are shown. */
export type PageHost = {
  acquirePageView(request: PageViewRequest): Promise<AcquiredPage>;
  clearPartitionData?(partition: string): Promise<void>;
};
