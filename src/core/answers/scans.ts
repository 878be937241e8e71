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

export type ScanAnswers = {
  /** The opacity of each point. */
  [IPC.visionMatte]: Uint8Array | null;
  [IPC.scanCancel]: void;
  [IPC.soundScan]: SoundScanResult | null;
  /** A content signature. */
  [IPC.portraitSource]: string | null;
};
