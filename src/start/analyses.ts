/*
 * Starts the model-based analyses of media on the shared lanes and returns those that pages and
 * agents call on. Quality work runs on the video lane, the others on the models lane, and files
 * they make are registered through one helper.
 */
import { startBodies } from "../models/bodies/start-bodies.ts";
import { startPeople } from "../models/people/start-people.ts";
import { startQuality } from "../models/quality/start-quality.ts";
import { startSeparations } from "../models/separations/start-separations.ts";
import { ffprobePath } from "../shell/app-tools.ts";
import { startBeats } from "../storage/start-beats.ts";
import type { Models } from "./models.ts";
import type { StudioStorage } from "./storage.ts";

export type Analyses = ReturnType<typeof startAnalyses>;

/** What models find out about media and make of it, for pages and agents alike. */
export function startAnalyses({ storage, models }: { storage: StudioStorage; models: Models }) {
  const { findBySig, projectFolder, pathForSig } = storage;
  const { lanes } = models;
  // Registering takes and gives lists; this wraps it for one path, and an empty result becomes
  // null.
  const register = async (path: string) => (await storage.registerMedia([path]))[0] ?? null;

  const separations = startSeparations({
    lane: lanes.models,
    store: storage.media,
    findBySig,
    register,
    projectFolder,
  });
  // Its result isn't returned, unlike that of the others.
  startQuality({ lane: lanes.video, ffprobe: ffprobePath, findBySig, register, projectFolder });
  const beats = startBeats(storage, lanes.models);
  const people = startPeople({
    lane: lanes.models,
    dataDirOf: storage.projectDataFolder,
    pathForSig,
  });
  return { separations, beats, people, bodies: startBodies(lanes.models) };
}
