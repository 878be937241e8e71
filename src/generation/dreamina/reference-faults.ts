/*
 * Checks a call's references against the limits of one mode and gives the first fault found as a
 * sentence. The checks run from the special case of a last frame, through each kind of media, to
 * the totals, so the most exact message wins.
 */
import type { DreaminaKind, DreaminaReferenceLimits } from "../../core/answers/dreamina.ts";
import { MEDIA_KINDS } from "./catalog.ts";

const MODES = new Map([
  ["t2i", "a picture from a prompt alone"],
  ["i2i", "a picture from reference images"],
  ["t2v", "a video from a prompt alone"],
  ["first_last_frame", "a video from a first frame (and a last frame)"],
  ["m2v", "a video from reference images, videos or audio"],
]);
const REF_NOUN = { image: "image", video: "video", audio: "audio clip" };
const REF_NOUNS = { image: "images", video: "videos", audio: "audio clips" };

export const textOfMode = (mode: string) => MODES.get(mode) ?? mode;

/** What is wrong with a call's references, for a mode that takes only some; null when nothing is. */
export function referenceFault(
  account: string,
  mode: string,
  { min, max, kinds, anyOf }: DreaminaReferenceLimits,
  refs: { kind: DreaminaKind }[],
): string | null {
  const making = textOfMode(mode);
  const count = refs.length;
  // This must come before the general checks: with max 1 and two images, they would speak of a
  // number of references and not of the last frame.
  if (mode === "first_last_frame" && count > max) {
    return `${account} opens a video on a first frame but takes no last frame: leave lastFrame out.`;
  }
  for (const kind of MEDIA_KINDS) {
    const given = refs.filter((ref) => ref.kind === kind).length;
    // A kind without limits gets a cap of 0, so a single reference of it is refused below.
    const { min: floor, max: cap } = kinds[kind] ?? { min: 0, max: 0 };
    const noun = (number: number) => (number === 1 ? REF_NOUN : REF_NOUNS)[kind];
    const has = `for ${making}; this call has ${given}.`;
    if (given > cap && cap > 0) {
      return `${account} takes at most ${cap} reference ${noun(cap)} ${has}`;
    }
    if (given > cap) return `${account} takes no reference ${REF_NOUNS[kind]} for ${making}.`;
    if (given < floor) return `${account} needs at least ${floor} reference ${noun(floor)} ${has}`;
  }
  const inAll = `for ${making}; this call has ${count}.`;
  // Each kind can be within its cap while the sum is not: two images and two videos, each capped
  // at 2, exceed a max of 3.
  if (count > max) return `${account} takes at most ${max} references in all ${inAll}`;
  if (count < min) return `${account} needs at least ${min} references ${inAll}`;
  // The kinds' own floors may all be 0, so this is what asks for one of several kinds.
  if (anyOf && !refs.some(({ kind }) => anyOf.includes(kind))) {
    const nouns = anyOf.map((kind) => REF_NOUN[kind]).join(" or ");
    return `${account} needs at least one reference ${nouns} for ${making}.`;
  }
  return null;
}
