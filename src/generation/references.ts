import { isAbsolute } from "node:path";
import { asList, asRecord, asText } from "../agents/runtimes/loosely.ts";
import type { ToolContext } from "../agents/tool-server/tool-contract.ts";
import type { MediaKind } from "../core/answers/media.ts";
import { filePath, isMiss, projectAssets } from "../kits/media/media-sources.ts";
import type { GenerationNeeds } from "./generation-needs.ts";

type Args = Record<string, unknown>;

/** An argument that names media. With a point it stands within another one. */
export type ReferenceField = { name: string; kinds: MediaKind[]; isList?: true };

const many = (name: string, kind: MediaKind): ReferenceField => ({
  name,
  kinds: [kind],
  isList: true,
});
const one = (name: string, ...kinds: MediaKind[]): ReferenceField => ({ name, kinds });

const FIELDS = new Map<string, ReferenceField[]>([
  ["generate_image", [many("referenceImages", "image")]],
  [
    "generate_video",
    [
      many("referenceImages", "image"),
      many("referenceVideos", "video"),
      many("referenceAudios", "audio"),
      one("firstFrame.image", "image"),
      one("lastFrame.image", "image"),
    ],
  ],
  [
    "lip_sync",
    [
      one("audioUrl", "audio", "video"),
      one("sourceImageUrl", "image"),
      one("sourceVideoUrl", "video"),
    ],
  ],
]);

/** The arguments of a tool that name media; none for most tools. */
export const referenceFields = (tool: string): ReferenceField[] => FIELDS.get(tool) ?? [];

export function referencesIn(args: Args, { name, isList }: ReferenceField): string[] {
  const [outer = "", inner] = name.split(".");
  const value = inner ? asRecord(args[outer])[inner] : args[outer];
  const given = isList ? asList(value) : [value];
  return given.map((ref) => asText(ref).trim()).filter(Boolean);
}

/** The arguments with other references in a field. */
export function withReferences(args: Args, { name, isList }: ReferenceField, refs: string[]): Args {
  const [outer = "", inner] = name.split(".");
  const value = isList ? refs : refs[0];
  return { ...args, [outer]: inner ? { ...asRecord(args[outer]), [inner]: value } : value };
}

/** What the maker can fetch by itself. */
const FETCHABLE = /^(https?|data):/i;

/**
 * Where a reference is: in a file of this computer, or elsewhere and to be handed on as it is. It is
 * missing when the agent can only have meant a file here, and there is none that serves.
 */
export type Located =
  { ref: string; path: string } | { ref: string; keep: true } | { ref: string; missing: true };

export async function locate(
  needs: Pick<GenerationNeeds, "editors" | "pathForSig">,
  ctx: ToolContext,
  ref: string,
  kinds: MediaKind[],
): Promise<Located> {
  if (FETCHABLE.test(ref)) return { ref, keep: true };
  if (isAbsolute(ref) || ctx.workspace) {
    const file = await filePath(ref, ctx);
    if (!isMiss(file) && kinds.includes(file.kind)) return { ref, path: file.path };
    if (!isMiss(file) || file.error === "not_media" || isAbsolute(ref)) {
      return { ref, missing: true };
    }
  }
  const id = ref.replace(/^@/, "").replace(/^local:/, "");
  const [asset] = await projectAssets(needs, ctx, [id]).catch(() => []);
  if (!asset || isMiss(asset) || !kinds.includes(asset.kind)) return { ref, keep: true };
  return { ref, path: asset.path };
}
