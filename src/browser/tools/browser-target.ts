import type { CdpSession, CdpSessionOptions } from "../cdp/cdp-session.ts";
import type { CdpTransport, WindowMode } from "../cdp/transport.ts";
import type { BrowserProfile } from "../profiles/browser-profile.ts";
import type { HandoffSurface } from "../profiles/handoff-surface.ts";
import type { AriaSnapshotEngine } from "./aria-snapshot.ts";
import type { DialogGuard } from "./dialog-guard.ts";
import type { TrustedInputDriver } from "./input-driver.ts";
import type { NetworkInterceptor } from "./network-interceptor.ts";
import type { FileUploadGuard } from "./upload-guard.ts";
import type { UploadDeps } from "./upload-sources.ts";

/** One page that is driven, with all that drives it. */
export type BrowserTarget = {
  readonly id: string;
  readonly profile: BrowserProfile;
  readonly cdp: CdpSession;
  readonly aria: AriaSnapshotEngine;
  readonly input: TrustedInputDriver;
  readonly uploads: FileUploadGuard;
  readonly network: NetworkInterceptor;
  readonly dialogs: DialogGuard;
  readonly surface: HandoffSurface;
  /** Lets the page work as if it stood in front. */
  keepAwake(enabled: boolean): Promise<void>;
  setWindowMode?(mode: WindowMode): Promise<void>;
  managedPids(): ReadonlySet<number>;
  close(): Promise<void>;
};

export type TargetInit = CdpSessionOptions & {
  id?: string;
  profile: BrowserProfile;
  surface: HandoffSurface;
  uploadDeps?: UploadDeps | undefined;
};

export type ExternalChromeOptions = TargetInit & {
  userDataDir: string;
  windowMode: WindowMode;
  executablePath?: string | undefined;
  preferWebSocketFallback?: boolean | undefined;
  locale?: string | undefined;
  signal?: AbortSignal | undefined;
};

/** Makes targets of pages, and knows those that live. */
export type CdpController = {
  attachTransport(transport: CdpTransport, init: TargetInit): Promise<BrowserTarget>;
  launchOrAttachExternalChrome(options: ExternalChromeOptions): Promise<BrowserTarget>;
  getTarget(targetId: string): BrowserTarget | undefined;
  managedBrowserPids(): Set<number>;
  disposeAll(): Promise<void>;
};
