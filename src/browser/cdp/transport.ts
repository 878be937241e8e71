import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { IN_APP } from "../../core/payloads/browser.ts";

export type Commands = ProtocolMapping.Commands;
export type Events = ProtocolMapping.Events;

/** A page of the application, a browser that it started, or a tab of the creator's own browser. */
export type TransportKind = typeof IN_APP | "chrome-cdp" | "live-user-chrome";

/** How a launched browser stands: in a window, in a minimised one, or without any. */
export type WindowMode = "headed" | "background-window" | "headless-new";

export type CdpCallOptions = {
  /** A frame or worker inside the page that has a session of its own. */
  sessionId?: string | undefined;
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
};

export type CdpSend = <M extends keyof Commands>(
  method: M,
  params?: Commands[M]["paramsType"][0],
  options?: CdpCallOptions,
) => Promise<Commands[M]["returnType"]>;

export type CdpEvent = {
  method: string;
  params: object;
  /** Missing for events of the page itself. */
  sessionId?: string;
};

export const DEFAULT_COMMAND_TIMEOUT_MS = 15_000;

/** The debugger's connection to one page, however that is reached. */
export type CdpTransport = {
  readonly transportKind: TransportKind;
  /** False for good once it has detached. */
  readonly isConnected: boolean;
  /** The process behind the page, where it is known. */
  readonly rootPid?: number | undefined;
  /** The processes that the application itself started for the page. */
  managedPids?(): ReadonlySet<number>;
  send: CdpSend;
  /** Each of these gives what ends the listening. */
  onMessage(listener: (event: CdpEvent) => void): () => void;
  onDetached(listener: (reason: string) => void): () => void;
  setWindowMode?(mode: WindowMode): Promise<void>;
  /** Detaches, and ends what was started for it. */
  close(): Promise<void>;
};
