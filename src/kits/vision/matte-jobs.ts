/*
 * Lets the following of objects be read and waited for like other jobs, though nothing is stored
 * here: each question asks the lane for the matte's present state.
 */
import type { MatteState } from "../../models/host/objects/matte-store.ts";
import { type LocalJobSource, pollUntil } from "../media/job-sources.ts";

const PREFIX = "matte_";
const KIND = "select_objects";

/** The following of things that an agent has chosen in the editor. The id ends with the matte's key. */
export function matteJobs(lane: {
  objectState(key: string): Promise<MatteState | null>;
}): LocalJobSource {
  const stateOf = (id: string) => lane.objectState(id.slice(PREFIX.length));
  return {
    prefix: PREFIX,
    async read(id) {
      const state = await stateOf(id);
      // No state means that the following has ended without a result, so it is told as failed.
      if (!state) {
        const error =
          "The objects stopped being followed (the project closed, or the footage could not be read); call select_objects again.";
        return { id, kind: KIND, status: "failed", error };
      }
      if (state.finished) return { id, kind: KIND, status: "succeeded" };
      // Rounded to hundredths: 1 of 3 gives 0.33. A count of 0 gives 0 instead of a division by
      // zero.
      const progress = state.count > 0 ? Math.round((100 * state.done) / state.count) / 100 : 0;
      return { id, kind: KIND, status: "running", progress };
    },
    settled: (id, _ctx, signal) =>
      pollUntil(async () => {
        // A vanished matte ends the wait as well; otherwise it would last until the signal stops
        // it. Reading the job then tells which end it was.
        const state = await stateOf(id);
        return !state || state.finished;
      }, signal),
  };
}
