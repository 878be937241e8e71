import type { CdpSend, Events, TransportKind } from "./transport.ts";

/** The world beside the page's own in which the application's scripts run. */
export const DEFAULT_WORLD_NAME = "tavren_automation";
export const DEFAULT_NAVIGATE_TIMEOUT_MS = 30_000;
export const DEFAULT_EVAL_TIMEOUT_MS = 15_000;

export type FrameInfo = {
  frameId: string;
  parentFrameId?: string;
  /** The frame's own session, when it is another site's. */
  sessionId?: string;
  url: string;
  securityOrigin: string;
  loaderId: string;
};

export type CdpSessionOptions = {
  /** The hosts that the page may go to. None means all. */
  allowedDomains?: string[] | undefined;
  /** The language that the page is to report. */
  localeOverride?: string | undefined;
  /** Judges the addresses to open in place of the session. */
  checkUrl?: ((address: string) => URL | Promise<URL>) | undefined;
};

export type NavigateOptions = {
  waitUntil?: "commit" | "domcontentloaded" | "load" | "networkAlmostIdle";
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
};

export type Navigated = { frameId: string; loaderId: string; url: string; status?: number };

export type EvaluateOptions = {
  frameId?: string | undefined;
  worldName?: string;
  timeoutMs?: number;
  returnByValue?: boolean;
  awaitPromise?: boolean;
  signal?: AbortSignal | undefined;
};

export type ScreenshotOptions = {
  format?: "jpeg" | "png" | "webp";
  quality?: number;
  clip?: { x: number; y: number; width: number; height: number; scale?: number };
  signal?: AbortSignal | undefined;
};

/** One page that is driven: where it is, its frames, and scripts in a world of their own. */
export type CdpSession = {
  readonly targetId: string;
  readonly transportKind: TransportKind;
  readonly isConnected: boolean;
  send: CdpSend;
  on<E extends keyof Events>(
    event: E,
    handler: (params: Events[E][0], sessionId?: string) => void,
  ): () => void;
  waitForEvent<E extends keyof Events>(
    event: E,
    predicate?: (params: Events[E][0], sessionId?: string) => boolean,
    options?: { timeoutMs?: number | undefined; signal?: AbortSignal | undefined },
  ): Promise<Events[E][0]>;
  navigate(url: string, options?: NavigateOptions): Promise<Navigated>;
  currentUrl(): Promise<string>;
  currentTitle(): Promise<string>;
  /** The page's own frame comes first. */
  frames(): Promise<FrameInfo[]>;
  mainFrameId(): Promise<string>;
  /** Grows by one whenever the page gets another document. */
  navigationEpoch(): number;
  evaluateInIsolatedWorld(expression: string, options?: EvaluateOptions): Promise<unknown>;
  captureScreenshot(options?: ScreenshotOptions): Promise<Buffer>;
  onNavigated(listener: (epoch: number, url: string) => void): () => void;
  onDetached(listener: (reason: string) => void): () => void;
  detach(): Promise<void>;
};
