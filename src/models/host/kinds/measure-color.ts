/*
 * Answers `measureColor` by passing the path, the job and the signal to the colour measurement; it
 * reports no progress.
 */
import { type ColourJob, type ColourReading, measureColors } from "../colour/measure-colours.ts";
import type { KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    measureColor: {
      asks: { path: string; job: ColourJob };
      answers: ColourReading | null;
    };
  }
}

export const kinds: KindsOf<"measureColor"> = ({ config }) => ({
  measureColor: ({ path, job }, { signal }) => measureColors(config, path, job, signal),
});
