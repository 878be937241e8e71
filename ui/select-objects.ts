/*
 * Turns things picked in one frame of a clip into a tracking job, and ties that job to the clip by
 * a key. The picked frame becomes a time in the source film, and the key is made from the film's
 * signature and the job. Tracking starts without being awaited, so the caller gets a job id at
 * once.
 */
import { changeClip } from "./clip-tools.ts";
import { type MatteJob, matteKey } from "./matte-key.ts";
import { CANVAS, readTimeline } from "./timeline.ts";

type Picked = {
  box?: { x: number; y: number; w: number; h: number };
  points?: { x: number; y: number; keep?: boolean }[];
};
type Asked = { clipId?: string; frame?: number; objects?: Picked[] };

/** Cuts chosen things out of a clip. They are followed while the agent goes on. */
export async function selectObjects(projectId: string, { clipId, frame, objects = [] }: Asked) {
  const { objectMatte } = window.tavrenDesktop;
  // A project without a timeline ends in the same unknown_clip error as a wrong id.
  const { comp, context } = (await readTimeline(projectId)) ?? { comp: {} };
  const clip = comp.clips?.find(({ id }) => id === clipId);
  const asset = context?.localAssets?.find(({ assetId }) => assetId === clip?.assetId);
  if (!clip || !asset?.contentSig) {
    throw new Error(`unknown_clip: the timeline has no film ${clipId}`);
  }
  if (!objectMatte) throw new Error("objects_unavailable: nothing can be followed here");
  const [from, to] = clip.source;
  const seen = (frame ?? clip.startFrame) - clip.startFrame + 0.5; // as the frame is drawn
  // At 30 frames a second, frame 45 of a clip that starts at 30, with speed 2 and source start 10,
  // gives 10 + 15.5 / 30 × 2, about 11.03 s. The source's end is the limit.
  const t = Math.min(to, from + (seen / CANVAS.fps) * clip.speed);
  const prompts = objects.map(({ box, points = [] }) => ({
    t,
    ...(box && { box }),
    points: points.map(({ keep = true, ...point }) => ({ ...point, keep })),
  }));
  // Each picked thing becomes an object of its own with a single prompt.
  const job: MatteJob = { from, to, objects: prompts.map((prompt) => ({ prompts: [prompt] })) };
  const key = await matteKey(asset.contentSig, job);
  objectMatte.track(asset.contentSig, job).catch(console.error); // the job's row tells the agent
  await changeClip(projectId, clipId, (one) => ({ ...one, objects: key }));
  return { clipId, jobId: `matte_${key}` };
}
