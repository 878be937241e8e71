import { createRequire } from "node:module";
import { join } from "node:path";

/** The system's own engine for media, where the application comes with one. Times are in seconds. */
export type MediaAddon = {
  probe(path: string): Promise<{
    hasVideo: boolean;
    width: number;
    height: number;
    /** Degrees. */
    rotation: number;
    fileDuration: number;
  }>;
  open(path: string): Promise<VideoHandle | null>;
  image(
    id: number,
    time: number,
    width: number,
    height: number,
    isSquare: boolean,
  ): Promise<Uint8Array>;
  close(id: number): void;
  openSound(path: string, sampleRate?: number): Promise<SoundHandle | null>;
  readSound(
    id: number,
    start: number,
    length: number,
  ): Promise<{ time: number; frames: number; data: Float32Array } | null>;
  closeSound(id: number): void;
};

export type VideoHandle = {
  id: number;
  fileDuration: number;
  startTime: number;
  origin: number;
  duration: number;
};
export type SoundHandle = {
  id: number;
  sampleRate: number;
  channels: number;
  startTime: number;
  origin: number;
  duration: number;
};

let addon: MediaAddon | null = null;

/** Done once, as a model worker starts. Everywhere else media is read with ffmpeg. */
export function loadMediaEngine(folder: string | null, warn: (line: string) => void) {
  if (!folder || process.platform !== "darwin") return;
  try {
    addon = createRequire(import.meta.url)(join(folder, "tavren-media.node"));
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    warn(`media engine not loaded, reading media with ffmpeg: ${message}`);
  }
}

export function mediaAddon(): MediaAddon | null {
  return addon;
}
