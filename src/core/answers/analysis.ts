import type { IPC } from "../ipc-table.ts";
import type { PublicMediaEntry } from "./media.ts";

export type TempoSpan = { fromSec: number; toSec: number; bpm: number };

/** The beats of a sound, in seconds from its film's beginning. */
export type BeatAnalysis = {
  durationSec: number;
  /** Very long sounds are only heard for a while. */
  analysedSec: number;
  bpm: number | null;
  beatsPerBar: number | null;
  beats: number[];
  /** The beats that bars begin with. */
  downbeats: number[];
  tempo: TempoSpan[];
};

/** The new files, or why there are none; null where it can't be done. */
type Separated<Files> = Files | "no-sound" | null;

export type AnalysisAnswers = {
  [IPC.voiceClean]: "done" | "no-sound" | null;
  [IPC.voiceCleanCancel]: void;
  [IPC.voiceSeparate]: Separated<{ voice: PublicMediaEntry; background: PublicMediaEntry }>;
  [IPC.stemsSeparate]: Separated<PublicMediaEntry>;
  [IPC.voiceSeparateCancel]: void;
  [IPC.videoImproveCancel]: void;
  [IPC.beatsDetect]: BeatAnalysis | null;
};
