/*
 * Creates three lanes, each a ModelProcess with its own configuration. The configuration is
 * layered: a base that all lanes share, then the lane's own fields spread over it, which win where
 * a name occurs in both. Model paths are joined onto the folder that the store gives for a package
 * id. What a lane reports line by line ends up in one log, as warnings.
 */
import { join } from "node:path";
import { scoped } from "../core/log.ts";
import { folder } from "../platform/identity.ts";
import {
  ffmpegPath,
  ffprobePath,
  mediaEngineDir,
  stretchHelperPath,
  visionHelperPath,
} from "../shell/app-tools.ts";
import type { ModelHostConfig } from "./lane-protocol.ts";
import { ModelProcess, type ModelSupply } from "./model-process.ts";
import {
  BEAT_MODEL_FILE,
  DEPTH_FILE,
  ENHANCE_MODEL_FILE,
  FACE_ID_FILE,
  FRAMES_FILE,
  PERSON_FILE,
  SEPARATION_MODEL_FILE,
  STEMS_MODEL_FILE,
  UPSCALE_FILE,
} from "./runtime/model-files.ts";

export type Lanes = Record<"models" | "frames" | "video", ModelProcess>;

const log = scoped("models");

/**
 * The application's lanes: one for most models and jobs, one for what pages show live, and one that
 * makes videos better, which takes long.
 */
export function createLanes(store: ModelSupply & { dir(id: string): string }): Lanes {
  const gpuProviders = process.platform === "win32" ? ["webgpu", "dml"] : ["webgpu"];
  // No provider is set for subjects here; the models lane alone fills that list. LaneWorkers puts
  // empty lists in place of both once a worker with GPU providers has crashed.
  const common: ModelHostConfig = {
    media: mediaEngineDir(),
    ffmpeg: ffmpegPath(),
    ffprobe: ffprobePath(),
    stretch: stretchHelperPath(),
    gpuProviders,
    subjectProviders: [],
  };
  // This only builds a path. It doesn't look on the disk, so a path in the configuration doesn't
  // prove that the model is there.
  const inPackage = (id: string, ...path: string[]) => join(store.dir(id), ...path);
  const live: Partial<ModelHostConfig> = {
    faceDir: inPackage("mediapipe"),
    personModel: inPackage("portrait", PERSON_FILE),
    depthModel: inPackage("depth", DEPTH_FILE),
  };
  const lane = (name: string, own: Partial<ModelHostConfig>) =>
    new ModelProcess(name, { ...common, ...own }, (line) => log.warn(line), store);

  // A missing vision helper becomes undefined, and LaneWorkers hands the configuration over as
  // JSON, which leaves out such a field.
  return {
    models: lane("models", {
      ...live,
      subjectProviders: gpuProviders,
      subjectModel: inPackage("birefnet", "lite.onnx"),
      denoiseDir: inPackage("dfn3"),
      clipText: inPackage("siglip2", "b16", "text.onnx"),
      clipImage: inPackage("siglip2", "b16", "image.onnx"),
      clipConfig: inPackage("siglip2", "b16", "config.json"),
      separationModel: inPackage("demucs", SEPARATION_MODEL_FILE),
      stemsModel: inPackage("demucs6s", STEMS_MODEL_FILE),
      enhanceModel: inPackage("mossformer2", ENHANCE_MODEL_FILE),
      beatModel: inPackage("beatthis", BEAT_MODEL_FILE),
      faceIdModel: inPackage("faceid", FACE_ID_FILE),
      bodyDir: inPackage("pose"),
      objectDir: inPackage("edgetam"),
      boxDir: inPackage("nanotrack"),
      mattesDir: join(folder("userData"), "mattes"),
      visionHelper: visionHelperPath() ?? undefined,
    }),
    frames: lane("frames", { ...live, portraitDir: join(folder("userData"), "portrait") }),
    video: lane("video", {
      videoDenoiseDir: inPackage("fastdvdnet"),
      upscaleModel: inPackage("realesrgan", UPSCALE_FILE),
      framesModel: inPackage("rife", FRAMES_FILE),
    }),
  };
}
