/*
 * Answers `person` with a matte for one picture of raw pixels.
 */
import { PersonModel } from "../../runtime/person-model.ts";
import type { Host, KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    person: {
      asks: { rgba: Uint8Array; width: number; height: number };
      answers: Uint8Array | null;
    };
  }
}

/**
 * Exported for the cut-out kind, which passes the same function to `host.one` and so doesn't make
 * a second model.
 */
export const personModel = ({ config }: Host) =>
  new PersonModel(config.personModel, config.gpuProviders);

export const kinds: KindsOf<"person"> = (host) => {
  const person = host.one(personModel);
  return {
    person: ({ rgba, width, height }) => person.matte(rgba, width, height),
  };
};
