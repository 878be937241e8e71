import { asList, asRecord } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import { clipsIn, placeOnce } from "../../agents/tool-server/place-once.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { type ClipFacts, clipNow } from "../media/media-sources.ts";

export type Placement = { backgroundClipIds: string[]; mutedClipId: string };

/** Two clips whose source is apart by less go on in each other: less than half a frame. */
const APART_SEC = 0.015;

/** A job outlives the call that began it, and half a placing would be worse than a late one. */
const unhurried = { signal: null };

/**
 * Puts a sound under a clip, in the place of the clip's own. The clip may have moved since it was named;
 * null when it has gone or plays something else now.
 */
export async function placeUnder(
  editors: EditorBridge,
  ctx: ToolContext,
  named: ClipFacts,
  assetId: string,
): Promise<Placement | null> {
  const clip = await clipNow(editors, ctx, named.id);
  if (clip?.assetId !== named.assetId) return null;
  const [startFrame, endFrame] = clip.frames;
  const { source, speed, volumeDb = 0 } = clip;
  const placed = {
    assetId,
    role: "music",
    startFrame,
    durationFrames: endFrame - startFrame,
    ...(source && { source }),
    ...(speed && { speed }),
    volumeDb,
    fades: await fadesOf(editors, ctx, clip),
  };
  const backgroundClipIds = await placeOnce(editors, ctx, placed, unhurried);
  const mutedClipId = clip.soundClipId;
  const items = [{ clipId: mutedClipId, mute: true }];
  await editorCall(editors, ctx, "set_clip_properties", { items }, unhurried);
  return { backgroundClipIds, mutedClipId };
}

/**
 * How a clip's sound begins and ends, in frames. Where a film is cut its sound has a short fade, which music
 * hasn't: without one the background would pop there.
 */
async function fadesOf(editors: EditorBridge, ctx: ToolContext, clip: ClipFacts) {
  const { data } = await editorCall(editors, ctx, "get_state", {}, unhurried);
  const pieces = clipsIn(data).filter(({ assetId }) => assetId === clip.assetId);
  const { fades, audio } = pieces.find(({ id }) => id === clip.id) ?? {};
  const told = asRecord(asRecord(audio).fades ?? fades);
  const isCut = (edge: 0 | 1) => {
    const sec = clip.source?.[edge];
    if (!sec) return false;
    return !pieces.some(({ frames, source }) => {
      const isNext = asList(frames)[1 - edge] === clip.frames[edge];
      return isNext && Math.abs(Number(asList(source)[1 - edge]) - sec) < APART_SEC;
    });
  };
  return { in: told.in || Number(isCut(0)), out: told.out || Number(isCut(1)) };
}

/** The clips that are on the timeline now. */
export async function clipIdsNow(editors: EditorBridge, ctx: ToolContext): Promise<Set<string>> {
  const { data } = await editorCall(editors, ctx, "get_state", {}, unhurried);
  return new Set(clipsIn(data).map(({ id }) => String(id)));
}
