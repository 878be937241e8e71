import { askEditor } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import { type MediaEntry, manifestAt } from "../../storage/project/project-manifest.ts";
import type { KitNeeds } from "../kit.ts";

/** What the project has noted of its media. */
export async function listedMedia(
  { projectDataFolder, projectFolder }: Pick<KitNeeds, "projectDataFolder" | "projectFolder">,
  projectId: string,
): Promise<MediaEntry[]> {
  const folder =
    (await projectDataFolder(projectId).catch(() => null)) ??
    (await projectFolder(projectId).catch(() => null));
  const manifest = folder ? await manifestAt(folder).catch(() => null) : null;
  return manifest?.media ?? [];
}

/**
 * Has the project's editor come before its files do: one that opens the project later finds them by itself,
 * and they would be listed twice.
 */
export async function editorFirst(
  { editors }: Pick<KitNeeds, "editors">,
  ctx: ToolContext,
  signal: AbortSignal | null,
) {
  await askEditor(editors, ctx, "tavren/media", { ids: [] }, { signal }).catch(() => {});
}

/**
 * What the project has already keeps its id and its name, wherever it is brought in from: else it would be
 * listed twice, or the creator's file would be renamed.
 */
export function knownAs(
  listed: MediaEntry[],
  sig: string,
  usualId: string,
): { assetId: string; label: string } | undefined {
  const known = listed.filter((one) => one.sig === sig && !one.hidden);
  const usual = known.find(({ assetId }) => assetId === usualId) ?? known[0];
  return usual && { assetId: usual.assetId, label: usual.label || usual.name };
}
