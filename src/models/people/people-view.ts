/*
 * Turns people and the kept faces of some media into what is shown of each person: where and when
 * they appear, for how long, and one picture. The members of a person lead to tracks, each track
 * is split into ranges, and the ranges are gathered by medium. Whoever has no track in the given
 * media is left out.
 */
import { roundedTo } from "../runtime/rounded.ts";
import type { Faces, PeopleSource, Track } from "./kept-faces.ts";
import { mediumOf, type Person } from "./people-file.ts";

export type Range = {
  /** In seconds. */
  from: number;
  to: number;
  /** Where the face is on average, in shares of the frame. */
  box: { x: number; y: number; w: number; h: number };
};
export type PersonView = {
  id: string;
  name?: string;
  /** How long they are seen. */
  seconds: number;
  appearances: { assetId?: string; label: string; path: string; ranges: Range[] }[];
  /** The address of a picture. */
  face: string | null;
};
/** A source and its faces, if it was looked through. */
export type Seen = { source: PeopleSource; faces: Faces | null };

const GAP_STEPS = 2.5;
const hundredths = roundedTo(2);

/** When and where somebody is seen: a track may have gaps. */
export function rangesOf({ boxes }: Pick<Track, "boxes">, step: number, duration: number): Range[] {
  const runs: Track["boxes"][] = [];
  for (const box of boxes) {
    const run = runs.at(-1);
    const last = run?.at(-1);
    // With a step of 0.5 a gap may be up to 1.25 seconds: boxes at 0, 0.5 and 1.5 make one run,
    // and one at 3 begins another.
    if (run && last && box[0] - last[0] <= GAP_STEPS * step) run.push(box);
    else runs.push([box]);
  }
  return runs.map((run) => {
    // A box stands for a whole step, so a run whose last box is at 1.5 ends at 2. Without this a
    // single box would last no time.
    const end = (run.at(-1)?.[0] ?? 0) + step;
    const mean = (at: 1 | 2 | 3 | 4) =>
      hundredths(run.reduce((sum, box) => sum + box[at], 0) / run.length);
    return {
      from: hundredths(run[0]?.[0] ?? 0),
      to: hundredths(duration > 0 ? Math.min(duration, end) : end),
      box: { x: mean(1), y: mean(2), w: mean(3), h: mean(4) },
    };
  });
}

/** The people seen in some media: those with a name first, then those seen longest. */
export function viewPeople(people: readonly Person[], seen: readonly Seen[]): PersonView[] {
  const bySig = new Map(seen.map((one) => [one.source.sig, one]));
  const tracksOf = new Map(
    seen.map(({ source, faces }) => [
      source.sig,
      new Map(faces?.tracks.map((track) => [track.id, track])),
    ]),
  );
  const views = people.flatMap(({ id, name, members }): PersonView[] => {
    const appearances = new Map<string, PersonView["appearances"][number]>();
    let seconds = 0;
    let best: Track | undefined;
    for (const key of members) {
      const sig = mediumOf(key);
      const { source, faces } = bySig.get(sig) ?? {};
      // The signature may itself contain "#": for "a#b#7" it is "a#b", and what follows the last
      // "#" is the track's number.
      const track = tracksOf.get(sig)?.get(Number(key.slice(sig.length + 1)));
      if (!source || !faces || !track) continue;
      const { assetId, label, path } = source;
      const appearance = appearances.get(sig) ?? {
        ...(assetId !== undefined && { assetId }),
        label,
        path,
        ranges: [],
      };
      appearances.set(sig, appearance);
      const ranges = rangesOf(track, faces.stepSec, faces.durationSec);
      appearance.ranges.push(...ranges);
      // A range cut short by the end of the film still counts as one step: 3 to 3.2 adds 0.5 when
      // the step is 0.5.
      for (const { from, to } of ranges) seconds += Math.max(faces.stepSec, to - from);
      if (!best || track.quality > best.quality) best = track;
    }
    if (!best) return [];
    // Members stand in the order they were added, which needn't be that of time.
    for (const { ranges } of appearances.values()) ranges.sort((a, b) => a.from - b.from);
    return [
      {
        id,
        ...(name !== undefined && { name }),
        seconds: hundredths(seconds),
        appearances: [...appearances.values()],
        face: best.face ? `data:image/jpeg;base64,${best.face}` : null,
      },
    ];
  });
  const named = ({ name }: PersonView) => (name === undefined ? 0 : 1);
  // Negative when only `a` has a name, which puts it first; the seconds decide only between two
  // people who both have a name or both lack one.
  return views.sort((a, b) => named(b) - named(a) || b.seconds - a.seconds);
}
