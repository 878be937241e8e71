import type { IPC } from "../ipc-table.ts";

/** What was found out about a sound; only what was wanted is there. */
export type SoundScanResult = {
  durationSec: number;
  /** The loudest sample of each of many short spans, from 0 to 1. */
  peaks?: Float32Array;
  /** In dB, and null where there is nothing to hear. */
  level?: number | null;
  /** In LUFS, and null where there is nothing to hear. */
  loudness?: number | null;
  speech?: SpeechActivity;
};
export type SpeechActivity = { durationSec: number; frames: SpeechFrame[] };
export type SpeechFrame = {
  fromSec: number;
  toSec: number;
  /** From 0 to 1. */
  voiceProbability: number;
  rms: number;
};

/** A part of a film that lies within one shot, in seconds, and up to three small pictures of it. */
export type FootageShot = {
  id: string;
  assetId: string;
  start: number;
  end: number;
  frames: { base64: string; mime: "image/jpeg" }[];
};

export type SpeechExtract = {
  /** A whole file. */
  bytes: Uint8Array;
  /** When its first sample is heard in the film, in seconds. */
  offset: number;
  mime: "audio/mp4";
};

/** What frames show, as vectors that lie near those of the words for it. */
export type FrameEmbeddings = {
  /** In seconds, one for each frame. */
  times: Float32Array;
  /** `dim` values for each frame. */
  vectors: Float32Array;
  dim: number;
};

export type ScanAnswers = {
  /** The opacity of each point. */
  [IPC.visionMatte]: Uint8Array | null;
  [IPC.scanCancel]: void;
  [IPC.framesIndex]: FrameEmbeddings | null;
  /** For cuts their times in seconds, then the answers for footage and for speech. */
  [IPC.measure]: number[] | FootageShot[] | SpeechExtract | null;
  [IPC.soundScan]: SoundScanResult | null;
  /** A content signature. */
  [IPC.portraitSource]: string | null;
};
