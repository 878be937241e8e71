import { randomBytes } from "node:crypto";
import { basename, dirname, join } from "node:path";
import type { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import { nameWithEnd } from "../../platform/files/file-names.ts";
import type { EncodedPicture } from "./encoded-picture.ts";
import type { ExportReport } from "./export-report.ts";
import type { ExportSound } from "./export-sound.ts";
import type { PictureSpec, ProresProfile } from "./formats.ts";

export type ExportSpec = PictureSpec & { prores?: ProresProfile | undefined };
export type Finished = { path: string; size: number };

/** A picture comes in one of these ways, once it has begun. */
export type Picture =
  /** The encoder also makes a file of sound alone. `last` settles when it has all frames so far. */
  | { kind: "frames"; encoder: Promise<FfmpegRun>; last?: Promise<void> }
  /** Its page encodes it. */
  | { kind: "encoded"; file: EncodedPicture }
  /** Several windows draw it. Each part that is finished lies at its place. */
  | { kind: "parts"; parts: (DrawnPart | undefined)[] };

/** A picture that is being made into a file, whole or in part. */
type ExportJob = ExportSpec & {
  id: string;
  /** The page that it is made for. */
  owner: number;
  /** The file that is being written. */
  partial: string;
  scratch: string;
  picture?: Picture | undefined;
  finishing?: Promise<Finished>;
  stopping?: Promise<void>;
};

/** One export: a film, or its sound alone. */
export type Film = ExportJob & {
  /** The path that the creator chose. */
  target: string;
  /** What lay at that path, which the creator has agreed to replace. Null when there was nothing. */
  replaces: string | null;
  /** The content signatures of all media that it may show or play. */
  sources: Set<string>;
  sound: ExportSound;
  report: ExportReport;
  joining?: FfmpegRun;
  /** Parts that were given up and may still remove their files. */
  endingParts: Set<Promise<void>>;
  isComplete: boolean;
};

export type DrawnPart = {
  path: string;
  /** What tells its stream from another; missing for a part that was sent as frames. */
  stream?: string | undefined;
  durationSec?: number | undefined;
};

/** Some frames of a film, drawn in a window of their own. */
export type FilmPart = ExportJob & {
  film: Film;
  index: number;
  frames: { planned: number; sent: number };
};

export const isPart = (job: Film | FilmPart): job is FilmPart => "film" in job;

export const newExportId = () => randomBytes(12).toString("hex");

/** Beside the target, under its name as far as the disk takes that with the ending. */
export function partialPath(target: string, id: string): string {
  return join(dirname(target), nameWithEnd(basename(target), `.${id}.part`));
}
