/*
 * Looks up media files by asset id for callers that have no tool context of their own, so it
 * builds one in "edit" mode. An empty list, or one with blank ids only, gives an empty result
 * without a lookup.
 */
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { isMiss, projectAssets, type Source } from "./media-sources.ts";

/** Finds the files of a project's media for who isn't a tool. One that is missing fails them all. */
export async function resolveProjectMediaRefs(
  needs: Parameters<typeof projectAssets>[0],
  projectId: string,
  sessionId: string,
  assetIds: string[],
): Promise<(Pick<Source, "path" | "label" | "kind"> & { assetId: string })[]> {
  const ids = assetIds.map((id) =>
    id
      .replace(/^@/, "")
      .replace(/^local:/, "")
      .trim(),
  );
  const asked = ids.filter(Boolean);
  if (asked.length === 0) return [];
  const ctx: ToolContext = { projectId, sessionId, mode: "edit" };
  const sources = await projectAssets(needs, ctx, asked);
  return sources.map((source) => {
    if (isMiss(source)) throw new Error(`${source.error}: ${source.assetId ?? ""} — ${source.fix}`);
    const { assetId, label, path, kind } = source;
    return { assetId: assetId ?? label, path, label, kind };
  });
}
