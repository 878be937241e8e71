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

/** Who is seen in a project's media, and how many of its films and photos were looked through. */
export type PeoplePanel = {
  people: PanelPerson[];
  scanned: number;
  total: number;
  /** How far a scan is that is running: its progress goes from 0 to 1. */
  scanning: { done: number; total: number; progress: number } | null;
};
export type PanelPerson = {
  id: string;
  name?: string;
  /** How long they are seen. */
  seconds: number;
  /** The address of a picture. */
  face: string | null;
  /** In how many films and photos they are seen. */
  assets: number;
  appearances: { assetId: string; ranges: { from: number; to: number }[] }[];
};

/** The new files, or why there are none; null where it can't be done. */
type Separated<Files> = Files | "no-sound" | null;

export type AnalysisAnswers = {
  [IPC.voiceClean]: "done" | "no-sound" | null;
  [IPC.voiceCleanCancel]: void;
  [IPC.voiceSeparate]: Separated<{ voice: PublicMediaEntry; background: PublicMediaEntry }>;
  [IPC.stemsSeparate]: Separated<PublicMediaEntry>;
  [IPC.voiceSeparateCancel]: void;
  [IPC.videoImprove]: { media: PublicMediaEntry; durationSec: number; sound: boolean } | null;
  [IPC.videoImproveCancel]: void;
  [IPC.peopleList]: PeoplePanel | null;
  [IPC.peopleScan]: PeoplePanel | null;
  [IPC.peopleName]: boolean;
  [IPC.peopleForget]: true;
  [IPC.beatsDetect]: BeatAnalysis | null;
};
