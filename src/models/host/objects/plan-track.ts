import type { ObjectsTrack } from "../../../core/payloads/scans.ts";
import type { ObjectPrompt } from "../../runtime/objects/object-model.ts";
import { frameIndex } from "./matte-pack.ts";

/** Seconds between the frames on which things are looked for. */
export const MATTE_STEP = 1 / 30;
/** Times that lie a hair off through rounding still count. */
const HAIR = 1e-6;

export type TrackJob = ObjectsTrack["job"];
/** The frames of a stretch, in seconds of the film. Each is taken at the middle of its time. */
export type Stretch = { from: number; step: number; count: number };
export type TrackPlan = Stretch & {
  /** The first frame on which each thing was marked. */
  starts: number[];
  /** How each thing was marked, by frame. */
  conditions: Map<number, ObjectPrompt>[];
};

export function planTrack(job: TrackJob, duration: number): TrackPlan {
  const from = Math.min(duration, Math.max(0, job.from));
  const wanted = Math.ceil((Math.min(job.to, duration) - from) / MATTE_STEP - HAIR);
  const there = Math.floor((duration - from) / MATTE_STEP - 0.5 + HAIR) + 1;
  const stretch = { from, step: MATTE_STEP, count: Math.max(1, Math.min(wanted, there)) };

  const conditions = job.objects.map(({ prompts }) => {
    const marks = new Map<number, ObjectPrompt>();
    for (const { t, points = [], box } of prompts) {
      const frame = frameIndex(stretch, t);
      const earlier = marks.get(frame);
      marks.set(frame, {
        points: [...(earlier?.points ?? []), ...points],
        box: box ?? earlier?.box,
      });
    }
    return marks;
  });
  if (conditions.length === 0 || conditions.some(({ size }) => size === 0)) {
    throw new Error("every object needs a prompt");
  }
  return { ...stretch, starts: conditions.map((marks) => Math.min(...marks.keys())), conditions };
}
