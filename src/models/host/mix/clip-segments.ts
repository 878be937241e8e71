/*
 * Translates a planned clip from source time into timeline time, once as beeps for its masked
 * words and once as a segment for the mix. Both take their defaults from audioClipDefaults, so
 * they agree on start, trim and speed.
 */
import { dbToGain } from "../../../studio/clip-gain.ts";
import { durationInPlace, type SoundFacts } from "../../runtime/sound/sound.ts";
import { isAudioFxActive } from "./audio-fx.ts";
import { audioClipDefaults, audioClipWindow, buildScopedEnvelope } from "./clip-timing.ts";
import type { MixSegment, PlanClip, Tone } from "./mix-plan.ts";

/** The beeps over a clip's masked words, as times of the film. */
export function clipTones({ clip, masks = [] }: PlanClip): Tone[] {
  const { startSec, inSec, outSec, speed } = audioClipDefaults(clip);
  // With a start of 10, an inSec of 2 and double speed, source second 6 lies at 10 + 4 / 2 = 12.
  const timelineAt = (sourceSec: number) => startSec + (sourceSec - inSec) / speed;
  return masks.flatMap(({ start, end, audio }) => {
    const from = Math.max(start, inSec);
    const to = Math.min(end, outSec);
    // A mask wholly outside the trimmed part ends up with to at or before from.
    if (audio !== "beep" || to <= from) return [];
    return [{ timelineStart: timelineAt(from), timelineEnd: timelineAt(to) }];
  });
}

/** A clip as one more segment, or nothing where it isn't heard. */
export function clipSegment(
  { clip, masks }: PlanClip,
  sound: SoundFacts,
  totalSec: number,
  key: string,
): MixSegment | null {
  const { startSec, inSec, outSec, speed, volumeDb } = audioClipDefaults(clip);
  const planned = Math.min(totalSec, audioClipWindow(clip, totalSec).end);
  // An unknown length becomes Infinity, so it never wins the minimum below.
  const known = sound.duration > 0 ? durationInPlace(sound) : Infinity;
  const srcEnd = Math.min(outSec, inSec + (planned - startSec) * speed, known);
  if (planned <= startSec || srcEnd <= inSec) return null;
  // The volume is set to 0 dB because gain carries it already; otherwise it would count twice.
  const gainAt = buildScopedEnvelope({ ...clip, volumeDb: 0 }, masks, totalSec);
  return {
    key,
    srcStart: inSec,
    srcEnd,
    timelineStart: startSec,
    timelineEnd: known < Infinity ? startSec + (srcEnd - inSec) / speed : planned,
    gain: dbToGain(volumeDb),
    // The mix asks in seconds since the segment's start, the envelope in timeline seconds.
    fadeAt: (sec) => gainAt(startSec + sec),
    ...(isAudioFxActive(clip.audioFx) && { audioFx: clip.audioFx }),
    ...(clip.preservePitch === false && { preservePitch: false }),
  };
}
