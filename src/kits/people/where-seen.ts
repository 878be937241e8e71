/*
 * Turns the stretches in which a person is seen into an answer per medium: source seconds, and the
 * timeline frames of the clips that show them. Clips are gathered once from all tracks, then
 * matched to each medium through its content signature. Films have each stretch cut to the clip's
 * source range and converted to frames; photos take the whole clip.
 */
import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import type { PeopleSource } from "../../models/people/kept-faces.ts";
import type { PersonView, Range } from "../../models/people/people-view.ts";
import { numberOr } from "../media/picture-source.ts";

type ShownClip = {
  id: unknown;
  assetId: unknown;
  frames: [number, number];
  /** Photos need none. */
  source?: [number, number];
};

const MAX_RANGES = 200;
const USUAL_FPS = 30;
const LEAST_OVERLAP_SEC = 0.2;

/** When and where somebody is seen, in each medium and on the clips of a timeline that show it. */
export function whereSeen(
  { appearances }: PersonView,
  sources: readonly PeopleSource[],
  timeline: unknown,
) {
  const { canvas, tracks } = asRecord(timeline);
  const fps = numberOr(asRecord(canvas).fps, USUAL_FPS);
  const clips = shownClips(tracks);
  // Shared by all media, in order: with 150 and then 100 ranges, the second tells 50 and adds
  // `rangesTotal: 100`. Clips are still worked out from all ranges.
  let left = MAX_RANGES;
  return appearances.map(({ assetId, path, label, ranges }) => {
    const told = ranges.slice(0, left);
    left -= told.length;
    const medium = sources.find((one) => assetId !== undefined && one.assetId === assetId);
    // A project may list one film twice.
    const assets = sources.filter(({ sig }) => sig === medium?.sig).map((one) => one.assetId);
    const onTimeline = clips
      .filter((clip) => assets.includes(clip.assetId as string))
      .flatMap((clip) =>
        ranges.flatMap((range) =>
          medium?.still ? wholeClip(range, clip) : framesOf(range, clip, fps),
        ),
      );
    return {
      ...(assetId ? { assetId } : { path }),
      label,
      ranges: told.map(({ from, to, box }) => ({ source: [from, to], box })),
      ...(told.length < ranges.length && { rangesTotal: ranges.length }),
      ...(onTimeline.length > 0 && { onTimeline }),
    };
  });
}

function shownClips(tracks: unknown): ShownClip[] {
  return asList(tracks)
    .flatMap((track) => asList(asRecord(track).clips))
    .map(asRecord)
    .filter(
      ({ kind, frames }) => (kind === "narrative" || kind === "media") && Array.isArray(frames),
    ) as ShownClip[];
}

/** A photo stands still for as long as its clip is, wherever that was trimmed. */
const wholeClip = ({ box }: Range, { id, frames }: ShownClip) => ({ clipId: id, frames, box });

function framesOf({ from, to, box }: Range, { id, frames, source }: ShownClip, fps: number) {
  if (!Array.isArray(source)) return [];
  const [start, end] = [Math.max(from, source[0]), Math.min(to, source[1])];
  // Also drops stretches that miss the clip, whose overlap is negative.
  if (end - start < LEAST_OVERLAP_SEC) return [];
  // Source seconds per timeline second: source 2 to 6 on 50 frames at 25 fps gives 2, so second 4
  // lies 25 frames in. The tiny minimum prevents dividing by zero for a clip without length.
  const speed = (source[1] - source[0]) / Math.max(1e-6, (frames[1] - frames[0]) / fps);
  const frameAt = (sec: number) => Math.round(frames[0] + ((sec - source[0]) / speed) * fps);
  return [{ clipId: id, frames: [frameAt(start), frameAt(end)], box }];
}
