import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { EditorBridge } from "../../agents/tool-server/editor-upstream.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { type ClipFacts, clipNow } from "../media/media-sources.ts";

/**
 * Has a clip play the whole of another medium. What plays silently has no use for the clip's sound. Null
 * when the clip has gone, or shows something else than when it was named.
 */
export async function swapInto(
  editors: EditorBridge,
  ctx: ToolContext,
  named: ClipFacts,
  { assetId, durationSec, silent }: { assetId: string; durationSec: number; silent: boolean },
) {
  const { id: clipId, soundClipId } = named;
  const shown = (clip: ClipFacts | null) => JSON.stringify([clip?.assetId, clip?.source]);
  if (shown(await clipNow(editors, ctx, clipId)) !== shown(named)) return null;
  const ask = (name: string, args: Record<string, unknown>) =>
    editorCall(editors, ctx, name, args, { signal: null }); // half a swap would be worse than a late one
  await ask("swap_clip_media", { clipId, assetId });
  await ask("set_clip_properties", { items: [{ clipId, source: [0, durationSec] }] });
  if (!silent) return { clipId, assetId };
  await ask("set_clip_properties", { items: [{ clipId: soundClipId, mute: true }] });
  return { clipId, assetId, mutedClipId: soundClipId };
}
