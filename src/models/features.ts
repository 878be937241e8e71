/*
 * Works out which features a lane can offer and which have their models on the disk, from one
 * table of rules. Each rule pairs the config keys that must be set with a check of those paths.
 * The two exported functions differ only in the test they hand to a shared filter, which walks the
 * table and collects the names that pass. The speech feature is listed with its package but has no
 * rule, so neither function returns it.
 */
import type { ModelHostConfig } from "./lane-protocol.ts";
import {
  beatModelAvailable,
  bodyModelAvailable,
  boxModelAvailable,
  clipImageModelAvailable,
  clipTextModelAvailable,
  denoiseModelAvailable,
  enhanceModelAvailable,
  faceIdentityAvailable,
  faceModelAvailable,
  objectModelAvailable,
  personModelAvailable,
  portraitModelAvailable,
  qualityModelAvailable,
  separationModelAvailable,
  subjectModelAvailable,
} from "./runtime/model-files.ts";
import { runtimeAvailable } from "./runtime/runtime-available.ts";

/** The model packages that each feature needs. */
export const FEATURE_MODELS = {
  subject: ["birefnet"],
  denoise: ["dfn3"],
  clipText: ["siglip2"],
  clipImage: ["siglip2"],
  person: ["portrait"],
  face: ["mediapipe"],
  separation: ["demucs"],
  stems: ["demucs6s"],
  enhance: ["mossformer2"],
  beats: ["beatthis"],
  faceId: ["mediapipe", "faceid"],
  object: ["edgetam"],
  box: ["nanotrack"],
  body: ["pose"],
  portrait: ["depth", "portrait"],
  videoDenoise: ["fastdvdnet"],
  upscale: ["realesrgan"],
  interpolate: ["rife"],
  speech: ["whisper"],
} satisfies Record<string, string[]>;

/**
 * The satisfies clause checks the table without widening its keys, so this is a union of the exact
 * names. A row added above doesn't compile until RULES has an entry for it too.
 */
export type Feature = keyof typeof FEATURE_MODELS;

/**
 * The two halves answer different questions: a path can be set while nothing lies there, so a
 * feature may be configured and not installed.
 */
type Rule = {
  /** A lane offers the feature when it is told where all of this is. */
  needs: (keyof ModelHostConfig)[];
  isInstalled: (config: ModelHostConfig) => boolean;
};

/**
 * Shared by face and faceId, so the two can't disagree on whether the face models are there.
 */
const isFaceInstalled: Rule["isInstalled"] = ({ faceDir }) => faceModelAvailable(faceDir);

/** No lane recognises speech: that has a program of its own. */
const RULES: Record<Exclude<Feature, "speech">, Rule> = {
  subject: {
    needs: ["subjectModel"],
    isInstalled: ({ subjectModel }) => subjectModelAvailable(subjectModel),
  },
  denoise: {
    needs: ["denoiseDir"],
    isInstalled: ({ denoiseDir }) => denoiseModelAvailable(denoiseDir),
  },
  clipText: {
    needs: ["clipText"],
    isInstalled: ({ clipText }) => clipTextModelAvailable(clipText),
  },
  clipImage: {
    needs: ["clipImage", "clipConfig"],
    isInstalled: ({ clipImage, clipConfig }) => clipImageModelAvailable(clipImage, clipConfig),
  },
  person: {
    needs: ["personModel"],
    isInstalled: ({ personModel }) => personModelAvailable(personModel),
  },
  face: { needs: ["faceDir"], isInstalled: isFaceInstalled },
  separation: {
    needs: ["separationModel"],
    isInstalled: ({ separationModel }) => separationModelAvailable(separationModel),
  },
  stems: {
    needs: ["stemsModel"],
    // Uses the same check as separation, only with the path of another model.
    isInstalled: ({ stemsModel }) => separationModelAvailable(stemsModel),
  },
  enhance: {
    needs: ["enhanceModel"],
    isInstalled: ({ enhanceModel }) => enhanceModelAvailable(enhanceModel),
  },
  beats: {
    needs: ["beatModel"],
    isInstalled: ({ beatModel }) => beatModelAvailable(beatModel),
  },
  faceId: {
    needs: ["faceDir", "faceIdModel"],
    // The identity model alone isn't enough, and it is only looked for once the face models are
    // found.
    isInstalled: (config) => isFaceInstalled(config) && faceIdentityAvailable(config.faceIdModel),
  },
  object: {
    needs: ["objectDir", "mattesDir"],
    // Of mattesDir this only asks that it is set, while the models in objectDir are looked up.
    isInstalled: ({ objectDir, mattesDir }) =>
      objectModelAvailable(objectDir) && Boolean(mattesDir),
  },
  box: { needs: ["boxDir"], isInstalled: ({ boxDir }) => boxModelAvailable(boxDir) },
  body: { needs: ["bodyDir"], isInstalled: ({ bodyDir }) => bodyModelAvailable(bodyDir) },
  portrait: {
    needs: ["depthModel", "personModel"],
    isInstalled: ({ depthModel, personModel }) =>
      portraitModelAvailable({ depth: depthModel, parts: personModel }),
  },
  videoDenoise: {
    needs: ["videoDenoiseDir"],
    isInstalled: ({ videoDenoiseDir }) => qualityModelAvailable("denoise", videoDenoiseDir),
  },
  upscale: {
    needs: ["upscaleModel"],
    isInstalled: ({ upscaleModel }) => qualityModelAvailable("upscale", upscaleModel),
  },
  interpolate: {
    needs: ["framesModel"],
    isInstalled: ({ framesModel }) => qualityModelAvailable("frames", framesModel),
  },
};

/** The features that a lane could have, by what it is told. Without the runtime no model can run. */
export function configuredFeatures(config: ModelHostConfig): Set<Feature> {
  if (!runtimeAvailable()) return new Set();
  // A key that is null, undefined or empty counts as not told. With only faceDir set, face passes
  // but faceId doesn't, as faceIdModel is missing.
  return featuresWhere(({ needs }) => needs.every((key) => config[key]));
}

/** The features whose models are on the disk and can run. */
export function installedFeatures(config: ModelHostConfig): Set<Feature> {
  return featuresWhere(({ isInstalled }) => isInstalled(config));
}

/**
 * Features come out in the order of RULES, in a new set that the caller may change.
 */
function featuresWhere(holds: (rule: Rule) => boolean): Set<Feature> {
  const found = Object.entries(RULES).filter(([, rule]) => holds(rule));
  // Object.entries gives its keys as plain strings. The cast holds because RULES is typed to have
  // feature names as its only keys.
  return new Set(found.map(([feature]) => feature as Feature));
}
