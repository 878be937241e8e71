/*
 * Answers `cutOut` by giving the job three sources of mattes: people, a subject, and objects that
 * were followed before. People and subjects go through `matteOf`, which prefers the computer's
 * vision program and falls back on a model, while objects come from the matte store. The models
 * and the store are made by functions of the neighbouring kinds, so `host.one` hands out the same
 * instances that those use.
 */
import type { PersonModel } from "../../runtime/person-model.ts";
import type { SubjectModel } from "../../runtime/subject-model.ts";
import { VisionHelper } from "../../vision-helper.ts";
import { type CutOutJob, type CutOutResult, cutOutFile } from "../cut-out/cut-out-file.ts";
import type { Host, KindsOf } from "../kinds.ts";
import { matteStore } from "./objects.ts";
import { personModel } from "./person.ts";
import { subjectModel } from "./subject.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    cutOut: { asks: { job: CutOutJob }; answers: CutOutResult };
  }
}

const visionProgram = ({ config }: Host) =>
  new VisionHelper(config.visionHelper ?? null, (line) => console.error(`vision: ${line}`));

export const kinds: KindsOf<"cutOut"> = (host) => {
  const vision = host.one(visionProgram);
  const person = host.one(personModel);
  const subject = host.one(subjectModel);
  const objects = host.one(matteStore);

  /** The computer's own program comes first. Where it fails, a model may still do it. */
  async function matteOf(
    mode: "photo" | "video" | "subject",
    model: PersonModel | SubjectModel,
    ...frame: [rgba: Uint8Array, width: number, height: number]
  ) {
    if (!vision.available) return model.matte(...frame);
    // Only a rejection leads to the model; a null from the program is passed on as its answer. If
    // the model isn't installed either, the program's own error is thrown, since that tells what
    // went wrong.
    return vision.matte(...frame, mode).catch((error) => {
      if (!model.available) throw error;
      return model.matte(...frame);
    });
  }

  const tools = {
    ...host.config,
    people: (rgba: Uint8Array, width: number, height: number, still: boolean) =>
      matteOf(still ? "photo" : "video", person, rgba, width, height),
    subject: (rgba: Uint8Array, width: number, height: number) =>
      matteOf("subject", subject, rgba, width, height),
    // These mattes are looked up by key and time, so the vision program has no part in them.
    objects: (key: string, time: number) => objects.frame(key, time),
  };
  return {
    cutOut: ({ job }, { progress, signal }) => cutOutFile(tools, job, progress, signal),
  };
};
