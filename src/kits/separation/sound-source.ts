/*
 * Turns the one source named in a call into a sound file, and keeps the clip's facts beside it
 * when a clip was named, which is how the tools know whether they can place a result.
 */
import { asText } from "../../agents/runtimes/loosely.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { KitNeeds } from "../kit.ts";
import { type ClipFacts, clipFacts } from "../media/media-sources.ts";
import { type SoundFile, soundAtPath, soundOfAsset } from "../media/sound-files.ts";

export type SeparationSource = SoundFile & { clip?: ClipFacts };

/** The sound that a call names as `clipId`, `assetId` or `path`. */
export async function sourceOf(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
): Promise<SeparationSource> {
  // Trimmed first, so a blank argument counts as not passed: a clipId of " " beside a real path is
  // accepted.
  const [clipId, assetId, path] = [args.clipId, args.assetId, args.path].map((one) =>
    asText(one).trim(),
  );
  if ([clipId, assetId, path].filter(Boolean).length !== 1) {
    throw new Error("source_needed: pass exactly one of clipId, assetId or path");
  }
  if (path) return soundAtPath(needs, ctx, path);
  if (assetId) return soundOfAsset(needs, ctx, assetId);
  const clip = await clipFacts(needs.editors, ctx, clipId ?? "");
  return { ...(await soundOfAsset(needs, ctx, clip.assetId)), clip };
}
