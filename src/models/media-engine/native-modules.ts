import type { MediaAddon } from "../runtime/media-engine.ts";

/** A frame that the engine has handed to the presenter. Times are in seconds. */
export type DecodedFrame = {
  frameId: number;
  pixelFormat: string;
  colorSpace: unknown;
  width: number;
  height: number;
  time: number;
  duration: number;
};

/** The file "tavren-media.node": decodes with the system's own means. */
export type MediaModule = Omit<MediaAddon, "image"> & {
  connect(serviceName: string): unknown;
  frameAt(id: number, time: number, near: boolean): Promise<DecodedFrame>;
  release(frameId: number): unknown;
  /** How many frames were handed over and not yet released. */
  held(): number;
};

/** What the presenter gets of a frame: it stays on the graphics card. */
export type Surface = { width: number; height: number; ioSurface: Uint8Array };

/** The file "tavren-present.node": receives the frames from the engine's process. */
export type PresenterModule = {
  listen(serviceName: string): void;
  /** Gives nothing when the frame hasn't come within so many milliseconds. */
  take(frameId: number, patienceMs: number): Promise<Surface | null | undefined>;
  release(frameId: number): void;
};
