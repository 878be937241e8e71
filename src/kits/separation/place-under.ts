import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import { clipsIn, placeOnce } from "../../agents/tool-server/place-once.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { type ClipFacts, clipNow } from "../media/media-sources.ts";

export type Placement = { backgroundClipIds: string[]; mutedClipId: string };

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
  };
  const backgroundClipIds = await placeOnce(editors, ctx, placed, unhurried);
  const mutedClipId = clip.soundClipId;
  const items = [{ clipId: mutedClipId, mute: true }];
  await editorCall(editors, ctx, "set_clip_properties", { items }, unhurried);
  return { backgroundClipIds, mutedClipId };
}

/** The clips that are on the timeline now. */
export async function clipIdsNow(editors: EditorBridge, ctx: ToolContext): Promise<Set<string>> {
  const { data } = await editorCall(editors, ctx, "get_state", {}, unhurried);
  return new Set(clipsIn(data).map(({ id }) => String(id)));
}
