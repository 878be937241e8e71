/*
 * Names the files that models consist of and tells whether a model can run, which takes both the
 * runtime and its files on disk. Callers pass the place they were told, a file or a folder, and
 * the checks at the end lead it to one of two helpers. A folder is joined with its list of names
 * first, after which both ways are the same. Only existence is looked at, so a damaged file still
 * counts as there.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { runtimeAvailable } from "./runtime-available.ts";

/** The files of every model, and whether it can run. All of it is looked up afresh each time. */

export const SEPARATION_MODEL_FILE = "htdemucs_ft_vocals.onnx";
export const STEMS_MODEL_FILE = "htdemucs_6s.onnx";
export const ENHANCE_MODEL_FILE = "mossformer2_se_48k.onnx";
export const BEAT_MODEL_FILE = "final0.onnx";
export const FACE_ID_FILE = "sface.onnx";
export const PERSON_FILE = "selfie_multiclass.onnx";
export const DEPTH_FILE = "depth_anything_v2_small.onnx";
export const UPSCALE_FILE = "general-x4v3.onnx";
export const FRAMES_FILE = "rife-4.26.onnx";

export const DENOISE_FILES = { encoder: "enc.onnx", erb: "erb_dec.onnx", df: "df_dec.onnx" };
/**
 * A plain list does as well as a record, since only the values are checked.
 */
export const VIDEO_DENOISE_FILES = ["stage1.onnx", "stage2.onnx"];
export const FACE_FILES = {
  short: "blaze_face_short_range.onnx",
  full: "blaze_face_full_range.onnx",
  mesh: "face_landmarks_detector.onnx",
  blend: "face_blendshapes.onnx",
  selfie: "selfie_segmenter.onnx",
};
export const BODY_FILES = {
  palm: "hand_detector.onnx",
  hand: "hand_landmarks.onnx",
  poseDetector: "pose_detector.onnx",
  pose: "pose_landmarks_full.onnx",
};
/**
 * The settings are no model, but without them this one counts as unable to run too.
 */
export const OBJECT_FILES = {
  encoder: "vision_encoder.onnx",
  decoder: "mask_decoder.onnx",
  attention: "memory_attention.onnx",
  memory: "memory_encoder.onnx",
  settings: "memory.json",
};
export const BOX_FILES = {
  template: "template.onnx",
  backbone: "backbone.onnx",
  head: "head.onnx",
};

/** A model's file or folder, if the lane is told where it would be. */
type Place = string | null | undefined;

/**
 * One place that is null, undefined or empty is enough for false. The runtime is asked first, so
 * without it the disk isn't touched.
 */
const canRun = (...files: Place[]) =>
  runtimeAvailable() && files.every((file) => file && existsSync(file));
/**
 * Without the check of `folder`, a missing one would become "" and "enc.onnx" would be looked for
 * in the working directory.
 */
const canRunIn = (folder: Place, files: Record<string, string> | string[]) =>
  Boolean(folder) && canRun(...Object.values(files).map((file) => join(folder ?? "", file)));

export const subjectModelAvailable = (path: Place) => canRun(path);
export const denoiseModelAvailable = (folder: Place) => canRunIn(folder, DENOISE_FILES);
export const clipTextModelAvailable = (path: Place) => canRun(path);
export const clipImageModelAvailable = (path: Place, config: Place) => canRun(path, config);
export const personModelAvailable = (path: Place) => canRun(path);
export const faceModelAvailable = (folder: Place) => canRunIn(folder, FACE_FILES);
export const faceIdentityAvailable = (path: Place) => canRun(path);
export const separationModelAvailable = (path: Place) => canRun(path);
export const enhanceModelAvailable = (path: Place) => canRun(path);
export const beatModelAvailable = (path: Place) => canRun(path);
export const bodyModelAvailable = (folder: Place) => canRunIn(folder, BODY_FILES);
export const objectModelAvailable = (folder: Place) => canRunIn(folder, OBJECT_FILES);
export const boxModelAvailable = (folder: Place) => canRunIn(folder, BOX_FILES);
/**
 * Both places are needed: depth alone isn't enough.
 */
export const portraitModelAvailable = (model: { depth: Place; parts: Place }) =>
  canRun(model.depth, model.parts);
/**
 * What `place` means depends on the kind: for "denoise" it is the folder that holds both stages,
 * for the others the model file itself.
 */
export const qualityModelAvailable = (kind: "denoise" | "upscale" | "frames", place: Place) =>
  kind === "denoise" ? canRunIn(place, VIDEO_DENOISE_FILES) : canRun(place);
