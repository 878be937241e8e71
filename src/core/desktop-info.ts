import type { ModelPackageState } from "./answers/models.ts";

/** What a page learns of the application and this computer as it loads. */
export type DesktopInfo = ModelInfo & {
  uiOrigin: string;
  siteOrigin: string;
  /** Whether agents can be used. */
  agents: boolean;
  appVersion: string;
  platform: string;
  arch: string;
};

/** What models can do on this computer, also those that are fetched when they are first needed. */
export type ModelInfo = {
  denoise: boolean;
  clipText: boolean;
  clipImage: boolean;
  faces: boolean;
  objects: boolean;
  separation: boolean;
  stems: boolean;
  beats: boolean;
  people: boolean;
  portrait: boolean;
  videoQuality: ("denoise" | "upscale" | "slow_motion" | "frame_rate")[];
  /** What separates a person from the background here, if anything does. */
  person: "vision" | "app" | null;
  modelStore: ModelPackageState[] | null;
};
