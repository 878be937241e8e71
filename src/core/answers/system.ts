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

/** Whether usage is told to the site, and whether the environment forbids it for good. */
export type TelemetryState = { enabled: boolean; lockedByEnv: boolean };

/** A face of a font that is installed on the computer. */
export type ComputerFont = {
  family: string;
  /** Its Chinese name, where that is another. */
  localizedFamily?: string | undefined;
  style: string;
  weight: number;
  italic: boolean;
  /** Those it can write, such as "latin" and "zh-Hans". */
  scripts: string[];
  /** Names it to whoever wants to read it. */
  token: string;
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

  [IPC.fontsComputerList]: ComputerFont[];
  [IPC.fontsComputerRead]: { bytes: Uint8Array; fileName: string } | null;

  [IPC.menuSetContext]: void;
  [IPC.menuNativeEdit]: void;

  [IPC.telemetryTrack]: void;
  [IPC.telemetryGet]: TelemetryState;
  [IPC.telemetrySet]: TelemetryState;

  [IPC.cacheGet]: unknown;
  [IPC.cacheSet]: void;
  [IPC.cacheDelete]: void;
  [IPC.cacheKeys]: string[];
};
