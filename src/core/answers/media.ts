import type { IPC } from "../ipc-table.ts";

export type MediaKind = "video" | "audio" | "image";

/** A media file of this computer as pages and agents see it. */
export type PublicMediaEntry = {
  handle: string;
  /** Empty when the file has none. */
  contentSig: string;
  url: string;
  name: string;
  size: number;
  mtimeMs: number;
  mime: string;
  path: string;
};

export type MediaAnswers = {
  [IPC.mediaPick]: PublicMediaEntry[];
  [IPC.mediaRegister]: PublicMediaEntry[];
  [IPC.mediaStill]: PublicMediaEntry | null;
  [IPC.mediaResolveBySig]: Record<string, PublicMediaEntry | null>;
  [IPC.mediaFile]: PublicMediaEntry | null;
  /** Content signatures. */
  [IPC.openFilesTake]: string[];

  [IPC.mediaKeepLink]: boolean;
  [IPC.mediaKeepOpen]: string;
  [IPC.mediaKeepWrite]: void;
  [IPC.mediaKeepFinish]: boolean;
  [IPC.mediaKeepAbort]: void;
  [IPC.mediaKeepHas]: boolean;
  [IPC.mediaKeepRemove]: void;
};
