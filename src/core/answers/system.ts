import type { IPC } from "../ipc-table.ts";
import type { ThirdPartyNotices } from "./notices.ts";

/** How far the application's own update has come. */
export type UpdateState = {
  status:
    | "disabled"
    | "idle"
    | "checking"
    | "available"
    | "up-to-date"
    | "downloading"
    | "downloaded"
    | "error";
  channel: "stable" | "beta";
  version?: string;
  progress?: { percent: number; transferred: number; total: number; bytesPerSecond: number };
  error?: string;
  /** When a check last came to an end, in ms since 1970. */
  checkedAt?: number;
};

export type SystemAnswers = {
  [IPC.updateGet]: UpdateState;
  [IPC.updateCheck]: UpdateState;
  [IPC.updateInstall]: void;
  [IPC.uiReady]: void;
  /** The number that ends it. */
  [IPC.powerPrevent]: number;
  [IPC.powerAllow]: void;
  [IPC.openExternal]: void;
  [IPC.thirdPartyNotices]: ThirdPartyNotices;
  [IPC.appLog]: void;
  [IPC.appLanguage]: void;

  [IPC.cacheGet]: unknown;
  [IPC.cacheSet]: void;
  [IPC.cacheDelete]: void;
  [IPC.cacheKeys]: string[];
};
