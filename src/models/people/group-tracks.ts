/*
 * Gives loose face tracks to people in two passes, changing the given file in place. Clear tracks
 * are compared with the known people first, and those that fit nobody are clustered into new
 * people. Unclear tracks come after that, so they can also join somebody whom the first pass has
 * just added. What still fits nobody then needs a group of at least two, or it stays loose for a
 * later call.
 */
import { breather } from "../runtime/breather.ts";
import { cosine } from "../runtime/cosine.ts";
import { unitLength } from "../runtime/unit-length.ts";
import { BREATHE_EVERY_MS, clusterTracks, SAME_PERSON } from "./cluster-tracks.ts";
import type { Track } from "./kept-faces.ts";
import { addPerson, type PeopleFile } from "./people-file.ts";

const CLEAR_FACE = 0.15;
const SAME_PERSON_UNCLEAR = 0.45;
/** How much better the best person must fit an unclear face than the next one. */
const UNCLEAR_MARGIN = 0.05;
const SAME_PERSON_UNCLEAR_ONLY = 0.6;

type Tracks = Map<string, Pick<Track, "embedding" | "quality">>;

/** The direction in which vectors point together. */
export function centroid(vectors: readonly Float32Array[]): Float32Array {
  const sum = new Float64Array(vectors[0]?.length ?? 0);
  for (const vector of vectors) {
    for (const [at, value] of vector.entries()) sum[at] = (sum[at] as number) + value;
  }
  return unitLength(sum);
}

/** Gives every track that belongs to nobody to a person, known or new. Unclear ones may wait. */
export async function groupTracks(file: PeopleFile, tracks: Tracks) {
  const taken = new Set(file.people.flatMap(({ members }) => members));
  const loose = [...tracks].filter(([key]) => !taken.has(key));
  const { strong = [], weak = [] } = Object.groupBy(loose, ([, { quality }]) =>
    quality >= CLEAR_FACE ? "strong" : "weak",
  );
  const strangers = await joinKnown(file, tracks, strong, ({ best }) => best >= SAME_PERSON);
  await addGroups(file, strangers, SAME_PERSON, 1);
  // An unclear face must also stand out: 0.50 for the best and 0.40 for the next joins, while 0.50
  // and 0.47 are too close and the track stays loose.
  const unclear = await joinKnown(
    file,
    tracks,
    weak,
    ({ best, second }) => best >= SAME_PERSON_UNCLEAR && best - second >= UNCLEAR_MARGIN,
  );
  await addGroups(file, unclear, SAME_PERSON_UNCLEAR_ONLY, 2);
}

type Loose = [key: string, track: { embedding: Float32Array }];

/** Gives tracks to the people who fit them, and back those that fit nobody. */
async function joinKnown(
  file: PeopleFile,
  tracks: Tracks,
  loose: Loose[],
  fits: (likeness: { best: number; second: number }) => boolean,
): Promise<Loose[]> {
  const breathe = breather(undefined, BREATHE_EVERY_MS);
  // Taken once, before any track is handed out, so a track that joins doesn't shift the centre for
  // those after it. People with no member in `tracks` get no centre and can't be matched here.
  const centres = file.people.flatMap((person) => {
    const seen = person.members.flatMap((key) => tracks.get(key)?.embedding ?? []);
    return seen.length > 0 ? { person, centre: centroid(seen) } : [];
  });
  const left: Loose[] = [];
  for (const [key, track] of loose) {
    await breathe();
    // With a single candidate `second` stays at -1, so the margin can't hold that track back.
    let [best, second] = [-1, -1];
    let nearest: (typeof centres)[number] | undefined;
    for (const candidate of centres) {
      const likeness = cosine(candidate.centre, track.embedding);
      if (likeness > best) {
        [best, second] = [likeness, best];
        nearest = candidate;
      } else if (likeness > second) second = likeness;
    }
    if (nearest && fits({ best, second })) nearest.person.members.push(key);
    else left.push([key, track]);
  }
  return left;
}

async function addGroups(file: PeopleFile, loose: Loose[], threshold: number, least: number) {
  const vectors = loose.map(([, { embedding }]) => embedding);
  for (const group of await clusterTracks(vectors, threshold)) {
    if (group.length < least) continue;
    addPerson(
      file,
      group.map((at) => (loose[at] as Loose)[0]),
    );
  }
}
