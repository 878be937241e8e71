import { asList, asRecord, asText } from "../../agents/runtimes/loosely.ts";
import { editorCall } from "../../agents/tool-server/editor-call.ts";
import type { ToolContext } from "../../agents/tool-server/tool-contract.ts";
import type { PeopleSource } from "../../models/people/kept-faces.ts";
import type { KitNeeds } from "../kit.ts";
import { filePath, isMiss, projectAssets } from "../media/media-sources.ts";
import { signedSources } from "../media/signed-sources.ts";

const ASSETS_AT_ONCE = 20;

const textsIn = (list: unknown) =>
  asList(list)
    .map((one) => asText(one).trim())
    .filter(Boolean);

/**
 * The films and photos that a call is about: files of this computer, assets, or all of the project's. What
 * can't be used is left out.
 */
export async function peopleSources(
  needs: KitNeeds,
  args: Record<string, unknown>,
  ctx: ToolContext,
  signal: AbortSignal,
): Promise<PeopleSource[]> {
  const paths = textsIn(args.paths);
  const found = [];
  if (paths.length > 0) {
    for (const path of paths) found.push(await filePath(path, ctx));
  } else {
    const asked = textsIn(args.assetIds);
    const ids = asked.length > 0 ? asked : await pictureAssets(needs, ctx, signal);
    for (let at = 0; at < ids.length; at += ASSETS_AT_ONCE) {
      found.push(...(await projectAssets(needs, ctx, ids.slice(at, at + ASSETS_AT_ONCE))));
    }
  }
  const pictures = found.flatMap((one) => (isMiss(one) || one.kind === "audio" ? [] : one));
  return (await signedSources(needs, pictures)).flatMap((source) => {
    if (!source) return [];
    const { sig, path, label, kind, assetId } = source;
    return [{ sig, path, label, still: kind === "image", ...(assetId && { assetId }) }];
  });
}

/** All footage of the project itself: a library has pictures of people nobody means. */
async function pictureAssets(
  { editors }: KitNeeds,
  ctx: ToolContext,
  signal: AbortSignal,
): Promise<string[]> {
  const { data } = await editorCall(editors, ctx, "get_state", {}, { signal });
  return asList(asRecord(data).assets)
    .map(asRecord)
    .filter(({ kind, library }) => (kind === "video" || kind === "image") && !library)
    .map(({ id }) => asText(id))
    .filter(Boolean);
}
