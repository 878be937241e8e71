/*
 * Answers a picture's RGBA bytes with what the subject model's `matte` gives for them, or `null`.
 */
import { SubjectModel } from "../../runtime/subject-model.ts";
import type { Host, KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    subject: {
      asks: { rgba: Uint8Array; width: number; height: number };
      answers: Uint8Array | null;
    };
  }
}

/**
 * This model has providers of its own in the config, apart from `gpuProviders`.
 */
export const subjectModel = ({ config }: Host) =>
  new SubjectModel(config.subjectModel, config.subjectProviders);

export const kinds: KindsOf<"subject"> = (host) => {
  const subject = host.one(subjectModel);
  return {
    subject: ({ rgba, width, height }) => subject.matte(rgba, width, height),
  };
};
