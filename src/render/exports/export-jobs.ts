import { randomBytes } from "node:crypto";
import { basename, dirname, join } from "node:path";
import type { FfmpegRun } from "../../platform/ffmpeg-run.ts";
import type { EncodedPicture } from "./encoded-picture.ts";
import type { ExportReport } from "./export-report.ts";
import type { ExportSound } from "./export-sound.ts";
import type { PictureSpec, ProresProfile } from "./formats.ts";

const MAX_NAME_BYTES = 255;

export type ExportSpec = PictureSpec & { prores?: ProresProfile | undefined };
export type Finished = { path: string; size: number };

/** A picture that is being made into a file, whole or in part. */
type Job = ExportSpec & {
  id: string;
  /** The page that it is made for. */
  owner: number;
  /** The file that is being written. */
  partial: string;
  scratch: string;
  /** Makes a picture of frames, or a file of sound alone. */
  encoder?: FfmpegRun | undefined;
  starting?: Promise<void> | undefined;
  /** Settles when the encoder has all frames so far. */
  lastFrame?: Promise<void>;
  /** A picture that the page encodes itself. */
  encoded?: EncodedPicture;
  finishing?: Promise<Finished>;
  stopping?: Promise<void>;
};

/** One export: a film, or its sound alone. */
export type Film = Job & {
  /** The path that the creator chose. */
  target: string;
  /** There was something at that path, which the creator has agreed to replace. */
  replaces: boolean;
  sound: ExportSound;
  report: ExportReport;
  /** For a picture that is drawn in parts: each part that is finished, at its place. */
  drawn?: (DrawnPart | undefined)[] | undefined;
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
export type FilmPart = Job & {
  film: Film;
  index: number;
  frames: { planned: number; sent: number };
};

export const isPart = (job: Film | FilmPart): job is FilmPart => "film" in job;

export const newExportId = () => randomBytes(12).toString("hex");

/** Beside the target, under its name as far as the disk takes that with the ending. */
export function partialPath(target: string, id: string): string {
  const ending = `.${id}.part`;
  let name = basename(target);
  while (Buffer.byteLength(name + ending) > MAX_NAME_BYTES) name = [...name].slice(0, -1).join("");
  return join(dirname(target), name + ending);
}
