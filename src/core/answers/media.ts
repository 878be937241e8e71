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

/** A film or sound that the media engine reads for a page. Times are in seconds. */
type HostSource = {
  /** Its name in later calls. */
  source: string;
  startTime: number;
  origin: number;
  duration: number;
};
export type HostVideo = HostSource & { fileDuration: number };
export type HostSound = HostSource & { sampleRate: number; channels: number };

/** A frame, whose picture reaches the page by itself. */
export type HostFrame = { time: number; duration: number; width: number; height: number };

export type HostVideoFacts = {
  hasVideo: boolean;
  width: number;
  height: number;
  /** Degrees. */
  rotation: number;
  fileDuration: number;
  /** Its colours use all values, and not only those of television. */
  fullRange: boolean;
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

  [IPC.hostVideoOpen]: HostVideo | null;
  [IPC.hostVideoFrame]: HostFrame | null;
  [IPC.hostVideoClose]: void;
  [IPC.hostVideoProbe]: HostVideoFacts | null;
  [IPC.hostSoundOpen]: { found: boolean; sound?: HostSound | null };
  /** Samples with the channels side by side; null at the end. */
  [IPC.hostSoundRead]: { time: number; frames: number; data: Float32Array } | null;
};
