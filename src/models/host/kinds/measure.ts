/*
 * Answers `measure` by passing the request on with the worker's scratch folder.
 */
import type { MeasureRequest } from "../../../core/payloads/scans.ts";
import type { KindsOf } from "../kinds.ts";
import { measure } from "../measure/measure.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    measure: {
      asks: { path: string; request: MeasureRequest };
      /**
       * The answer's type is taken from the function itself, so it follows when `measure` changes
       * what it returns.
       */
      answers: Awaited<ReturnType<typeof measure>>;
    };
  }
}

export const kinds: KindsOf<"measure"> = ({ config }) => ({
  measure: ({ path, request }, { signal }) => measure(path, request, signal, config.scratch),
});
