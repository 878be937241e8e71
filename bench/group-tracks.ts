/*
 * Makes 2000 and 4000 random vectors scattered around a set of centres, before anything is timed,
 * then runs clusterTracks on both sets and returns the medians with their ratio.
 */
import { clusterTracks } from "../src/models/people/cluster-tracks.ts";
import { unitLength } from "../src/models/runtime/unit-length.ts";
import { mediansMs } from "../tests/medians.ts";

const TRACKS = 2000;
const TRACKS_EACH = 40;
const VALUES = 128;

/** The time to group face tracks into people, and that for twice as many. */
export default async function groupTracks(): Promise<string[]> {
  const some = () => Float32Array.from({ length: VALUES }, () => Math.random() - 0.5);
  const tracksOf = (count: number) => {
    // 2000 tracks give 50 people and 4000 give 100, so the people double while each of them keeps
    // 40 tracks.
    const people = Array.from({ length: count / TRACKS_EACH }, some);
    return Array.from({ length: count }, (_, at) => {
      const noise = some();
      const person = people[at % people.length] as Float32Array;
      // The noise is halved, to at most 0.25 a value against the person's 0.5, so tracks of one
      // person are alike but not equal.
      return unitLength(person.map((value, place) => value + (noise[place] ?? 0) / 2));
    });
  };
  const [few, many] = [tracksOf(TRACKS), tracksOf(2 * TRACKS)];
  const [once = 0, twice = 0] = await mediansMs(
    5,
    () => clusterTracks(few),
    () => clusterTracks(many),
  );
  // Work that grows with the square of the tracks would give a ratio of about 4.
  return [
    `${TRACKS} tracks: ${once.toFixed(0)} ms, twice as many: ${twice.toFixed(0)} ms`,
    `ratio: ${(twice / once).toFixed(2)} (at most 5)`,
  ];
}
