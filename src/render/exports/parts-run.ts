import type { NativeExportParts } from "../../core/payloads/exports.ts";
import type { PartWindow } from "./export-windows.ts";

export type PartsRequest = Omit<NativeExportParts, "exportId"> & {
  /** The language of the editor's page. */
  locale: string;
};
export type FrameRange = { startFrame: number; endFrame: number };
export type Progress = (done: number, total: number) => void;

/** Frames that one window draws at a time. */
export type PartChunk = { index: number; range: FrameRange; drawn: number; isFinished: boolean };

export type PartWorker = {
  token: string;
  window?: PartWindow;
  hasTaken: boolean;
  openedOnce: boolean;
  /** What it draws now. */
  chunk: PartChunk | undefined;
  isOpening: boolean;
  /** The part of the export that it draws into. */
  partId?: string | undefined;
  isFinishing: boolean;
  /** Its end is no fault any more. */
  isRetired: boolean;
  /** Whether it can encode its picture itself, once it has said so. */
  canEncode?: boolean;
};

/** One export whose picture several windows draw. */
export type PartsRun = {
  owner: number;
  exportId: string;
  /** Let go once every window has it. */
  request?: PartsRequest | undefined;
  chunks: PartChunk[];
  /** The next range to hand out. */
  nextChunk: number;
  workers: PartWorker[];
  state: "starting" | "running" | "over" | "done";
  isAwaited: boolean;
  /** True when every window has begun. */
  starting: PromiseWithResolvers<boolean>;
  /** Whether every window encodes its own picture. */
  encoding: PromiseWithResolvers<boolean>;
  finishing: PromiseWithResolvers<void>;
  progress: Progress;
  deadline?: NodeJS.Timeout;
};

export const lengthOf = ({ startFrame, endFrame }: FrameRange) => endFrame - startFrame;

export const framesIn = (ranges: FrameRange[]) =>
  ranges.reduce((total, range) => total + lengthOf(range), 0);

/** How many windows draw: as many as wanted, but none without a range. */
export function windowCount({ parts, workers }: Pick<PartsRequest, "parts" | "workers">): number {
  const wanted = Number.isFinite(workers) ? Math.floor(workers as number) : parts.length;
  return Math.min(Math.max(1, wanted), parts.length);
}

/** There are more ranges than windows, so that each window draws several. */
export const isPooled = ({ chunks, workers }: PartsRun) => chunks.length > workers.length;

export const hasEnded = ({ state }: PartsRun) => state === "over" || state === "done";
