/*
 * Lines recordings up on the clock of the first one by comparing their sound. Pictures among the
 * listed sources become error entries, the paths of all usable sources go to the sound matcher in
 * one call, and its answers are paired back by position. Trouble with the first recording ends the
 * whole call, while any other that cannot be matched stays in the result as an entry with its own
 * error.
 */
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { isMiss, listedSources, type Source } from "../media/media-sources.ts";
import { refOf } from "../media/picture-source.ts";

const SYNC_FIX =
  "It has no sound to match; line it up by a moment seen in both pictures (a clap, a door), found with read_footage.";

export type SyncNeeds = Pick<KitNeeds, "editors" | "pathForSig"> & {
  lanes: { models: Pick<KitNeeds["lanes"]["models"], "syncSound"> };
};

const soundless = (source: Source) => ({
  ...refOf(source),
  label: source.label,
  error: "no_sound",
  fix: SYNC_FIX,
});

/** Lays recordings of one shoot on the clock of the first one, by their sound. */
export async function syncRecordings(
  needs: SyncNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
) {
  const listed = await listedSources(needs, args, ctx);
  if (listed.length < 2) {
    throw new Error(
      "at least two different recordings are needed: the first is the clock, the others are lined up on it",
    );
  }
  const sources = listed.map((one) =>
    !isMiss(one) && one.kind === "image" ? soundless(one) : one,
  );
  const [clock, ...others] = sources;
  if (!clock || "error" in clock) {
    throw new Error(
      `the first recording is the clock the others are measured on, and it cannot be read here (${clock?.error}): put a recording on this computer first`,
    );
  }
  const heard = sources.filter((one): one is Source => !("error" in one));
  const paths = heard.map(({ path }) => path);
  const offsets = (await needs.lanes.models.syncSound(paths, signal)) ?? [];
  // The clock passed the check above, so it is the first of `heard` and offsets[0] is its own. No
  // answer at all has become an empty list and ends here too.
  if (!offsets[0]) {
    throw new Error(
      `${clock.label} has no sound to line the others up on; put a recording with sound first`,
    );
  }
  const recordings = others.map((one) => {
    if ("error" in one) return one;
    // Offsets follow the order of `heard`, not of `others`: with a clock, an unreadable source and
    // a talk, the talk is second in `heard` and takes offsets[1].
    const found = offsets[heard.indexOf(one)];
    if (!found) return soundless(one);
    const { startsAtSec, match, overlapSec, drift } = found;
    const about = { ...refOf(one), label: one.label };
    return { ...about, startsAtSec, match, overlapSec, ...(drift && { drift }) };
  });
  return { clock: { ...refOf(clock), label: clock.label }, recordings };
}
