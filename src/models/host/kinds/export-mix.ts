/*
 * Answers `mixExport` by passing the plan, the file paths and the output path to the mixer with
 * the worker's config; no model is involved.
 */
import type { KindsOf } from "../kinds.ts";
import { mixExport } from "../mix/mix-export.ts";
import type { MixPlan } from "../mix/mix-plan.ts";

declare module "../kinds.ts" {
  interface LaneKinds {
    mixExport: {
      /** `paths` says where the file of each content signature lies. */
      asks: { plan: MixPlan; paths: Record<string, string>; out: string };
      answers: { frames: number };
    };
  }
}

export const kinds: KindsOf<"mixExport"> = ({ config }) => ({
  mixExport: ({ plan, paths, out }, { progress, signal }) =>
    mixExport(config, plan, paths, out, progress, signal),
});
