import type { IPC } from "../ipc-table.ts";
import type { NativeExportParts } from "../payloads/exports.ts";

/** What a page's own encoder is to make. */
export type ExportEncoding = {
  format: "h264" | "hevc";
  width: number;
  height: number;
  fps: number;
  bitrate: number;
};

type OpenedExport =
  | { canceled: true }
  | {
      canceled: false;
      exportId: string;
      /** Where the creator wants the file. */
      path: string;
      /** For a page that can encode the picture itself. */
      encode?: ExportEncoding;
    };

type Finished = { path: string; size: number };
type PartRange = { index: number; startFrame: number; endFrame: number };

/** What one export window draws. */
export type ExportPart = PartRange &
  Pick<NativeExportParts, "projectId" | "document" | "render" | "cover"> & {
    encode?: ExportEncoding;
    /** There may be more to draw after this range. */
    pooled?: true;
  };

export type ExportAnswers = {
  [IPC.nativeExportOpen]: OpenedExport;
  [IPC.nativeExportAudio]: void;
  [IPC.nativeExportFrame]: void;
  [IPC.nativeExportWrite]: void;
  [IPC.nativeExportFinish]: Finished;
  [IPC.nativeExportAbort]: void;
  /** Whether the mix has become the export's sound. */
  [IPC.nativeExportMix]: boolean;
  /** How many windows should draw at once. */
  [IPC.nativeExportWorkers]: number;
  /** Whether every window has begun. */
  [IPC.nativeExportParts]: boolean;
  [IPC.nativeExportPartsDone]: void;

  [IPC.exportPartTake]: ExportPart;
  /** Whether every window encodes its own picture. */
  [IPC.exportPartEncoder]: boolean;
  /** The part's id. */
  [IPC.exportPartOpen]: string;
  [IPC.exportPartProgress]: void;
  [IPC.exportPartFinish]: Finished & { more: boolean };
  [IPC.exportPartClaim]: PartRange | null;
  [IPC.exportPartFail]: void;
};
