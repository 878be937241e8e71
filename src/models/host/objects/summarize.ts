/*
 * Turns a pack of masks into the answer for a job: for each object the frames that show it, the
 * gaps between them and a reading of its mask at each prompt. Objects are matched by their
 * position, so the job must list them in the order of the pack.
 */
import type { ObjectTracks } from "../../../core/answers/scans.ts";
import { thousandths } from "../../runtime/rounded.ts";
import { readMask } from "./masks.ts";
import { frameIndex, type MattePack, maskOf } from "./matte-pack.ts";
import type { TrackJob } from "./plan-track.ts";

export function summarize(pack: MattePack, job: TrackJob): ObjectTracks {
  const { from, step, count } = pack;
  const objects = job.objects.map(({ prompts }, object) => ({
    ...presence(pack, object),
    prompts: prompts.map(({ t }) => ({
      t,
      ...readMask(maskOf(pack, object, frameIndex(pack, t))),
    })),
  }));
  return { from, step, count, objects };
}

function presence({ from, step, count, packed }: MattePack, object: number) {
  const lost: [start: number, end: number][] = [];
  const timeOf = (frame: number) => thousandths(from + frame * step);
  let present = 0;
  let gone: number | null = null;
  // The loop runs one step past the last frame to close a gap that lasts to the end. Gaps end
  // where the next frame begins: empty frames 6 to 8 from 0 s on give [0.2, 0.3].
  for (let frame = 0; frame <= count; frame++) {
    const isSeen = Boolean(packed[object]?.[frame]?.length);
    if (isSeen) present++;
    if (isSeen || frame === count) {
      if (gone !== null) lost.push([timeOf(gone), timeOf(frame)]);
      gone = null;
    } else gone ??= frame;
  }
  return { present, lost };
}
