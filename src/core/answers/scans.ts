import type { IPC } from "../ipc-table.ts";
import type { SentSoundScan } from "../sent-sound-scan.ts";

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

/** Whether the largest face's mouth is open in a frame. */
export type MouthObservation = {
  timeSec: number;
  faceDetected: boolean;
  mouthReadable: boolean;
  jawOpenScore: number | null;
  /** How far the lips are apart, in widths of the mouth. */
  lipApertureRatio: number | null;
  visiblyOpen: boolean;
  prominentFaceCount: number;
  backgroundFaceCount: number;
  /** In heights of the frame. */
  faceHeight?: number;
  /** How far the head is turned, from −1 to 1. */
  yaw?: number | null;
};

/** The faces that stand out in a frame, the largest first. Places are shares of its sides. */
export type PeopleFrame = { t: number; faces: PeopleFace[] };
export type PeopleFace = {
  x: number;
  y: number;
  w: number;
  h: number;
  /** How open the mouth is. Nobody asks where there is only one face. */
  mouth: number | null;
  /** Red, green and blue of 4 by 6 cells over the person, row by row. */
  look: number[];
};

/** Where people are in each of a film's frames, and how usable the frames are. */
export type GeometryScan = { frames: GeometryReading[]; quality: FrameQuality[] };
export type GeometryReading = {
  t: number;
  /** 1 for each cell of an 18 by 32 grid whose middle a person covers, row by row. */
  occ: Uint8Array;
  /** The largest face, in shares of the frame's sides. */
  face: { x: number; y: number; w: number; h: number } | null;
};
/** All but the time goes from 0 to 1. */
export type FrameQuality = {
  timeSec: number;
  sharpness: number;
  exposure: number;
  stability: number;
  subjectPresence?: number;
  subjectCenteredness?: number;
};

/** How much of a picture a thing covers, and where it lies. All are shares of the picture. */
export type MaskReading = {
  coverage: number;
  box: { x: number; y: number; w: number; h: number } | null;
};

/** How things were followed through a stretch of a film, in seconds of it. */
export type ObjectTracks = {
  from: number;
  step: number;
  count: number;
  objects: {
    /** The number of frames that show the thing. */
    present: number;
    /** When it wasn't seen. */
    lost: [start: number, end: number][];
    /** What was found where it had been marked. */
    prompts: ({ t: number } & MaskReading)[];
  }[];
};

export type ScanAnswers = {
  /** The opacity of each point. */
  [IPC.visionMatte]: Uint8Array | null;
  [IPC.scanCancel]: void;
  [IPC.framesIndex]: FrameEmbeddings | null;
  /** For cuts their times in seconds, then the answers for footage and for speech. */
  [IPC.measure]: number[] | FootageShot[] | SpeechExtract | null;
  [IPC.soundScan]: SentSoundScan | null;
  /** For mouths, for people and for geometry. */
  [IPC.framesScan]: MouthObservation[] | PeopleFrame[] | GeometryScan | null;
  /** With the key that the masks can be looked up by. */
  [IPC.objectsTrack]: ({ key: string } & ObjectTracks) | null;
  /** A content signature. */
  [IPC.portraitSource]: string | null;
};
