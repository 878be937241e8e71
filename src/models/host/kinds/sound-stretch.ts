/*
 * Connects the lane's `stretchFile` requests to the function that does the work, passing on the
 * host's config, progress and the stop signal.
 */
import {
  type StretchedFile,
  type StretchJob,
  stretchFile,
} from "../../runtime/stretch/stretch-file.ts";
import type { KindsOf } from "../kinds.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    stretchFile: { asks: { job: StretchJob }; answers: StretchedFile | null };
  }
}

export const kinds: KindsOf<"stretchFile"> = ({ config }) => ({
  stretchFile: ({ job }, { progress, signal }) => stretchFile(config, job, progress, signal),
});
