import type { QualityModels } from "../../runtime/quality/quality-models.ts";
import type { FrameStream } from "./frame-stream.ts";

/** What the ways to make a film better have in common. */
export type Making = {
  nets: QualityModels;
  stream: FrameStream;
  /** The size of the frames that the stream gives. */
  width: number;
  height: number;
  /** How many of them are to be made better. */
  count: number;
  /** Reads the next frame as a model takes it; false at the film's end. */
  readPlanes(planes: Float32Array, paddedWidth: number, paddedHeight: number): Promise<boolean>;
  /** Takes the next picture of the new film as soon as the one before is gone. */
  write(pixels: Uint16Array): Promise<void>;
  /** The same for one that a model has drawn: the upper left part of its planes. */
  writeDrawn(planes: Float32Array, paddedWidth: number, paddedHeight: number): Promise<void>;
  progress(fraction: number): void;
  signal: AbortSignal;
};

export const paddedTo = (multiple: number) => (side: number) =>
  Math.ceil(side / multiple) * multiple;
